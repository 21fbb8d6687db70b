/*
 * Lays out the signed-in workspace: a window bar with the workspace switcher, account menu and
 * window controls, the welcome canvas under it, and on demand an overlay for selecting or creating
 * a workspace. Everything shown comes from the props, apart from the personal preferences, which
 * are queried here. The component keeps no copy of the sign-in or of the overlay's mode: new
 * sign-in states go out through `onState`, while overlay and personalization requests go to
 * `frame.change` and take effect once `state` comes back changed.
 */
import { canCreateWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import type { Translate } from "@corvane/localization";
import { ProductToaster } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { AccountMenu } from "@corvane/product-ui/shell/AccountMenu.tsx";
import { WelcomeCanvas } from "@corvane/product-ui/shell/WelcomeCanvas.tsx";
import { WindowBar } from "@corvane/product-ui/shell/WindowBar.tsx";
import { WorkspaceSwitcher } from "@corvane/product-ui/shell/WorkspaceSwitcher.tsx";
import type { DesktopAuthState, SignedInState, SignedInWorkspace } from "../../shared/identity/authState.ts";
import { workspaceEntry } from "../workspace/workspaceEntries.ts";
import { workspaceError } from "../workspace/workspaceError.ts";
import { desktopProfileAvatarUrl } from "./avatarUrls.ts";
import type { DesktopFrame } from "./desktopFrame.ts";
import type { FrameState } from "./frameState.ts";
import { WorkspaceOverlay } from "./screens.ts";
import { signOut } from "./signOut.ts";
import { WindowControls } from "./WindowControls.tsx";

/**
 * `account` and `workspace` are already narrowed to a signed-in user with a chosen workspace, so
 * the component has no branch for their absence. The caller decides which of the account's
 * workspaces is the current one.
 */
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
  const { applicationInfo, logoutPending, workspaceOverlay } = state;
  // The canvas doesn't wait for this query. Until preferences arrive `partner` is undefined, and
  // an error becomes a text whose retry is `refetch`, so the user's and the workspace's names show
  // in either case.
  const {
    data: preferences,
    error,
    refetch,
  } = useQuery({
    key: ["productSettings", "personalPreferences"],
    load: () => productSettings.getPersonalPreferences(workspace.id),
  });
  // The answer to a switch is a whole sign-in state, which `onState` passes upwards; a failed
  // switch never reaches it, so the current workspace stays. While it runs, the page is marked
  // busy and the switcher is told so.
  const { mutate: switchTo, isPending: switching } = useMutation(
    (workspaceId: string) => identity.selectWorkspace(workspaceId),
    { errors: { fallback: "desktop.workspace.switchFailed" }, onSuccess: (next) => onState(next) },
  );
  // The overlay stands beside `main` and not inside it, because `main` becomes inert while an
  // overlay is open and would take the overlay with it. The bar's window controls go inert too, so
  // a floating second set is rendered for that time. With `workspaceOverlay` at "create", for
  // example, the overlay starts in that mode and closing it sets the field back to undefined,
  // which makes `main` usable again. Roles that may not create a workspace get no `onCreate`.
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
              onSelect={switchTo}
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
            failure={error === undefined ? undefined : { text: workspaceError(error, t), onRetry: refetch }}
            onWorkspaces={() => frame.change({ workspaceOverlay: "select" })}
            onPersonalize={() => frame.change({ replayingPersonalization: true })}
            translate={t}
          />
        </div>
      </main>
      <ProductToaster />
      {workspaceOverlay && (
        <>
          <WorkspaceOverlay
            controller={identity}
            membershipController={memberships}
            initialMode={workspaceOverlay}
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
