import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";

/** Screens before or over the workspace that most starts never show. Those that all pass come with the frame. */

export const DesktopLoginPage = lazyScreen(
  async () => (await import("../login/DesktopLoginPage.tsx")).DesktopLoginPage,
);
export const InvitationOverlay = lazyScreen(
  async () => (await import("../invitations/InvitationOverlay.tsx")).InvitationOverlay,
);
export const WorkspaceOverlay = lazyScreen(
  async () => (await import("../workspace/WorkspaceOverlay.tsx")).WorkspaceOverlay,
);
