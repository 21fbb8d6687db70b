/*
 * Lets a signed-in user pick a workspace, with optional ways to create one, manage them or go
 * back. The parent does the opening and owns `busy`; the page remembers just the id picked last. A
 * pick runs from `WorkspaceList` through `select`, which records the id and then calls `onSelect`.
 * While the parent holds `busy`, that id goes back to the list as `openingId` and marks the entry
 * there.
 */
import type { Translate } from "@corvane/localization";
import Plus from "lucide-react/icons/plus";
import Settings from "lucide-react/icons/settings";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { BackButton } from "../start/BackButton.tsx";
import { StartLayout } from "../start/StartLayout.tsx";
import { StartPanel } from "../start/StartPanel.tsx";
import { SignedInAs } from "./SignedInAs.tsx";
import { WorkspaceList, type WorkspaceEntry } from "./WorkspaceList.tsx";

interface ProductWorkspaceSelectPageProps {
  readonly workspaces: readonly WorkspaceEntry[];
  readonly currentWorkspaceId?: string | undefined;
  readonly displayName: string;
  /**
   * While true, picks are ignored and the create and manage buttons are disabled; going back and
   * logging out are not blocked here.
   */
  readonly busy: boolean;
  readonly onSelect: (workspaceId: string) => void;
  /**
   * Leaving out this, `onManage` or `onClose` leaves out its button as well.
   */
  readonly onCreate?: (() => void) | undefined;
  readonly onManage?: (() => void) | undefined;
  readonly onClose?: (() => void) | undefined;
  readonly onLogout: () => void;
  readonly translate: Translate;
}

export function ProductWorkspaceSelectPage({
  workspaces,
  currentWorkspaceId,
  displayName,
  busy,
  onSelect,
  onCreate,
  onManage,
  onClose,
  onLogout,
  translate: t,
}: ProductWorkspaceSelectPageProps) {
  // Not cleared after an opening: it is passed on only while `busy` holds, so the mark goes as
  // soon as `busy` is false again.
  const [chosenId, setChosenId] = useState<string>();
  const select = (workspaceId: string) => {
    // `WorkspaceList` is not told about `busy`, so clicks and Enter still arrive here and a second
    // pick has to be stopped before it replaces the first.
    if (busy) return;
    setChosenId(workspaceId);
    onSelect(workspaceId);
  };
  return (
    <StartLayout
      panel={
        <StartPanel className="max-h-[max(28rem,calc(100vh-8rem))] animate-appear">
          {onClose && <BackButton label={t("desktop.invitation.backWorkbench")} onBack={onClose} />}
          <h2 className="mb-4 text-xl font-semibold">{t("desktop.workspace.choose")}</h2>
          <WorkspaceList
            workspaces={workspaces}
            currentWorkspaceId={currentWorkspaceId}
            openingId={busy ? chosenId : undefined}
            onSelect={select}
            translate={t}
            className="grow"
          />
          <div className="-mx-2.5 mt-4 -mb-2 flex flex-wrap justify-between">
            {onCreate && (
              <Button tone="ghost" className="px-2.5" disabled={busy} onClick={onCreate}>
                <Plus aria-hidden="true" className="size-4" />
                {t("desktop.workspace.create")}
              </Button>
            )}
            {onManage && (
              <Button tone="ghost" className="px-2.5" disabled={busy} onClick={onManage}>
                <Settings aria-hidden="true" className="size-4" />
                {t("desktop.workspace.settings")}
              </Button>
            )}
          </div>
        </StartPanel>
      }
    >
      <SignedInAs name={displayName} onLogout={onLogout} translate={t} />
    </StartLayout>
  );
}
