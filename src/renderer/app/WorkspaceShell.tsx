import { canCreateWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { Translate } from "@corvane/localization";
import { ProductToaster, productToast } from "@corvane/product-ui/components/ProductToaster.tsx";
import { useLocale } from "@corvane/product-ui/i18n/useTranslate.ts";
import { AccountMenu } from "@corvane/product-ui/shell/AccountMenu.tsx";
import { WelcomeCanvas } from "@corvane/product-ui/shell/WelcomeCanvas.tsx";
import { WindowBar } from "@corvane/product-ui/shell/WindowBar.tsx";
import { WorkspaceSwitcher } from "@corvane/product-ui/shell/WorkspaceSwitcher.tsx";
import { useCallback, useState } from "react";
import type { DesktopAuthState, SignedInState, SignedInWorkspace } from "../../shared/identity/authState.ts";
import { useLoaded } from "../useLoaded.ts";
import { workspaceEntry } from "../workspace/workspaceEntries.ts";
import { workspaceError } from "../workspace/workspaceError.ts";
import { desktopProfileAvatarUrl } from "./avatarUrls.ts";
import type { DesktopFrame } from "./desktopFrame.ts";
import type { FrameState } from "./frameState.ts";
import { WorkspaceOverlay } from "./screens.ts";
import { signOut } from "./signOut.ts";
import { WindowControls } from "./WindowControls.tsx";

interface WorkspaceShellProps {
  readonly frame: DesktopFrame;
  readonly state: FrameState;
  readonly account: SignedInState;
  readonly workspace: SignedInWorkspace;
  readonly onState: (state: DesktopAuthState) => void;
  readonly translate: Translate;
}

/** The workspace that the user works in: the window's bar, and below it the sheet that is worked on. */
export function WorkspaceShell({
  frame,
  state,
  account,
  workspace,
  onState,
  translate: t,
}: WorkspaceShellProps) {
  const { identity, memberships, productSettings } = frame.desktop;
  const locale = useLocale();
  const { applicationInfo, logoutPending, workspaceOverlay } = state;
  const [switching, setSwitching] = useState(false);
  const loadPreferences = useCallback(
    () => productSettings.getPersonalPreferences(workspace.id),
    [productSettings, workspace.id],
  );
  const { value: preferences, failure, retry } = useLoaded(loadPreferences);

  const switchTo = async (workspaceId: string) => {
    setSwitching(true);
    try {
      onState(await identity.selectWorkspace(workspaceId));
    } catch {
      productToast.error(t("desktop.workspace.switchFailed"));
    }
    setSwitching(false);
  };
  return (
    <>
      <main
        className="desktop-shared-shell flex h-full flex-col bg-canvas"
        data-platform={applicationInfo?.os}
        aria-busy={switching}
        inert={workspaceOverlay !== undefined}
      >
        <WindowBar
          start={
            <WorkspaceSwitcher
              workspaces={account.workspaces.map((each) => workspaceEntry(each, t))}
              current={workspaceEntry(workspace, t)}
              busy={switching}
              onSelect={(id) => void switchTo(id)}
              onManage={() => frame.change({ workspaceOverlay: "select" })}
              onCreate={
                canCreateWorkspace(workspace.role)
                  ? () => frame.change({ workspaceOverlay: "create" })
                  : undefined
              }
              translate={t}
            />
          }
          end={
            <>
              <AccountMenu
                name={account.displayName}
                caption={account.email ?? t("common.signedInAccount")}
                avatarUrl={account.avatar && desktopProfileAvatarUrl(workspace.id, account.avatar)}
                logoutPending={logoutPending}
                onLogout={() => void signOut(frame, t)}
                translate={t}
              />
              <WindowControls frame={frame} state={state} translate={t} />
            </>
          }
        />
        <div className="workbench-shell mx-2 mb-2 min-h-0 grow overflow-clip rounded-lg border border-line bg-surface shadow-raised">
          <WelcomeCanvas
            name={account.displayName}
            workspaceName={workspace.name}
            partner={
              preferences && {
                name: preferences.digitalPartnerIdentity,
                picture: `./assets/digital-companions/${preferences.digitalPartnerAvatar}.png`,
              }
            }
            failure={failure && { text: workspaceError(failure.reason, t), onRetry: retry }}
            onWorkspaces={() => frame.change({ workspaceOverlay: "select" })}
            onPersonalize={() => frame.change({ replayingPersonalization: true })}
            translate={t}
          />
        </div>
      </main>
      <ProductToaster locale={locale} />
      {workspaceOverlay && (
        <>
          <WorkspaceOverlay
            controller={identity}
            membershipController={memberships}
            initialMode={workspaceOverlay}
            locale={locale}
            state={account}
            onState={onState}
            onWorkspaceCreated={frame.workspaceCreated}
            onClose={() => frame.change({ workspaceOverlay: undefined })}
          />
          <WindowControls floating frame={frame} state={state} translate={t} />
        </>
      )}
    </>
  );
}
