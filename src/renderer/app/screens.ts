import { lazyScreen } from "./lazyScreen.tsx";

/** Whoever is signed in and has a workspace sees few of these at a start, and waits for none of their code. */

export const DesktopLoginPage = lazyScreen(
  async () => (await import("../login/DesktopLoginPage.tsx")).DesktopLoginPage,
);
export const WorkspaceOverlay = lazyScreen(
  async () => (await import("../workspace/WorkspaceOverlay.tsx")).WorkspaceOverlay,
);
// TEMPORARY, until the invitations' and the onboarding's screens are there: both gates pass by themselves.
import { useEffect } from "react";
export function InvitationOverlay({ onFinished }: Record<string, unknown>) {
  useEffect(() => (onFinished as () => void)(), [onFinished]);
  return null;
}
export function PersonalInvitationsOverlay({ onDone }: Record<string, unknown>) {
  useEffect(() => (onDone as () => void)(), [onDone]);
  return null;
}
export const DesktopPersonalizationOverlay = InvitationOverlay;
