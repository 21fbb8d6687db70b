/*
 * Shows a panel that names the workspace that is gone and offers a button to create another,
 * together with the signed-in name and a way to log out. It holds no state of its own: both
 * actions go straight to the callbacks it is given.
 */
import type { Translate } from "@corvane/localization";
import { Button } from "../components/buttons/Button.tsx";
import { StartLayout } from "../start/StartLayout.tsx";
import { StartPanel } from "../start/StartPanel.tsx";
import { SignedInAs } from "./SignedInAs.tsx";

interface ProductWorkspaceLostPageProps {
  /**
   * Fills the `name` placeholder of the heading, where `wrap-anywhere` lets a long name without
   * spaces break instead of overflowing.
   */
  readonly workspaceName: string;
  readonly displayName: string;
  readonly onCreate: () => void;
  readonly onLogout: () => void;
  readonly translate: Translate;
}

/** For somebody whose only workspace is gone: a new one is seldom what they want first. */
export function ProductWorkspaceLostPage({
  workspaceName: name,
  displayName,
  onCreate,
  onLogout,
  translate: t,
}: ProductWorkspaceLostPageProps) {
  return (
    <StartLayout
      panel={
        <StartPanel className="animate-appear">
          <h2 className="text-xl font-semibold wrap-anywhere">{t("desktop.workspace.lost", { name })}</h2>
          <p className="mt-2 mb-5 text-muted">{t("desktop.workspace.lostHint")}</p>
          <Button onClick={onCreate}>{t("desktop.workspace.create")}</Button>
        </StartPanel>
      }
    >
      <SignedInAs name={displayName} onLogout={onLogout} translate={t} />
    </StartLayout>
  );
}
