import { lazyScreen } from "./lazyScreen.tsx";

/** What comes before the workspace, or over it. Nobody waits for the code of a screen that isn't shown. */

const personalization = () => import("../onboarding/DesktopPersonalizationOverlay.tsx");

export const DesktopLoginPage = lazyScreen(
  async () => (await import("../login/DesktopLoginPage.tsx")).DesktopLoginPage,
);
export const InvitationOverlay = lazyScreen(
  async () => (await import("../invitations/InvitationOverlay.tsx")).InvitationOverlay,
);
export const PersonalInvitationsOverlay = lazyScreen(async () => {
  // It comes next, and is gone as quickly for most.
  void personalization();
  return (await import("../invitations/PersonalInvitationsOverlay.tsx")).PersonalInvitationsOverlay;
});
export const WorkspaceOverlay = lazyScreen(
  async () => (await import("../workspace/WorkspaceOverlay.tsx")).WorkspaceOverlay,
);
export const DesktopPersonalizationOverlay = lazyScreen(
  async () => (await personalization()).DesktopPersonalizationOverlay,
);
