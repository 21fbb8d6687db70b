/*
 * Picks the screen for the gate that the caller worked out from the frame's state. The screens
 * don't choose what comes next: they report through callbacks into the frame, whose changed state
 * leads to another gate and another render. Most of them get the window controls laid on top;
 * personalization and the shell are the exceptions.
 */
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { WaitingPage } from "@corvane/product-ui/start/WaitingPage.tsx";
import { useCallback, useMemo, type ReactNode } from "react";
import { currentWorkspace } from "../../shared/identity/authState.ts";
import { PersonalInvitationsOverlay } from "../invitations/PersonalInvitationsOverlay.tsx";
import { DesktopPersonalizationOverlay } from "../onboarding/DesktopPersonalizationOverlay.tsx";
import { WorkspaceShell } from "../shell/WorkspaceShell.tsx";
import type { DesktopFrame } from "./desktopFrame.ts";
import { accountOf, type FrameState } from "./frameState.ts";
import type { Gate } from "./gates.ts";
import { DesktopLoginPage, InvitationOverlay, WorkspaceOverlay } from "./screens.ts";
import { WindowControls } from "./WindowControls.tsx";

interface GateScreenProps {
  readonly frame: DesktopFrame;
  readonly state: FrameState;
  readonly gate: Gate;
}

/** One gate's screen over the whole window, or the workspace when none is left. */
export function GateScreen({ frame, state, gate }: GateScreenProps) {
  const translate = useTranslate();
  const { identity, memberships, productSettings } = frame.desktop;
  const { loginError } = state;
  // The state callback is bound to this id, so it changes with the account but stays the same
  // through other changes of state.
  const actorId = accountOf(state.auth)?.actorId;
  // Screens reload when their callbacks change.
  const onState = useMemo(() => frame.updateAuthOf(actorId), [frame, actorId]);
  // Bound to the key of the gate on screen, so a late call still names that gate and not the one
  // that has replaced it.
  const onDone = useCallback(() => frame.passGate(gate.key), [frame, gate.key]);
  const windowControls = <WindowControls floating frame={frame} state={state} translate={translate} />;
  const withControls = (screen: ReactNode) => (
    <>
      {screen}
      {windowControls}
    </>
  );

  // There is no default case, so a new kind of gate needs its own case here or nothing is rendered
  // for it.
  switch (gate.shows) {
    case "checking":
      return withControls(<WaitingPage message={translate("desktop.shell.checkingSession")} />);

    case "login":
      return withControls(
        <DesktopLoginPage
          controller={identity}
          initialError={loginError && translate(loginError)}
          onAuthenticated={onState}
        />,
      );

    // `onClose` is a function only if the account has a current workspace. Without one there is
    // nothing to go back to, and the overlay gets a falsy value instead.
    case "invitation":
      return withControls(
        <InvitationOverlay
          controller={identity}
          credential={gate.invitationCode}
          state={gate.account}
          platformAddress={state.applicationInfo?.apiUrl}
          onClose={currentWorkspace(gate.account) && onDone}
          onFinished={onDone}
          onState={onState}
        />,
      );

    // A timeout has its own way out: it skips the network gates as a group, where `onDone` passes
    // just this one.
    case "personalInvitations":
      return withControls(
        <PersonalInvitationsOverlay
          controller={identity}
          hasWorkspaces={gate.account.workspaces.length > 0}
          onDone={onDone}
          onTimeout={frame.skipNetworkGates}
          onState={onState}
        />,
      );

    // This screen gets no `onDone`, so it can't simply be passed. It reports a new account state
    // or a created workspace instead.
    case "workspaces":
      return withControls(
        <WorkspaceOverlay
          controller={identity}
          membershipController={memberships}
          state={gate.account}
          lostWorkspace={state.lostWorkspace}
          onState={onState}
          onWorkspaceCreated={frame.workspaceCreated}
        />,
      );

    // The controls are handed in as a prop, which leaves their placement to the overlay.
    case "personalization":
      return (
        <DesktopPersonalizationOverlay
          controller={identity}
          productSettingsController={productSettings}
          workspaceId={gate.workspace.id}
          replay={gate.replay}
          newWorkspace={gate.newWorkspace}
          windowControls={windowControls}
          onFinished={onDone}
          onState={onState}
        />
      );

    // The shell gets the frame and its state but no controls from here.
    case "shell":
      return <WorkspaceShell frame={frame} state={state} onState={onState} />;
  }
}
