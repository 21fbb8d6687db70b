import type { DesktopAuthCore } from "../core.ts";
import { invitationCredentials } from "./credentials.ts";
import { onboarding } from "./onboarding.ts";
import { personalInvitations } from "./personal.ts";

/** How an account comes into workspaces: by link, by invitations of its own, and by its first questions. */
export const invitationOperations = (core: DesktopAuthCore) => ({
  ...invitationCredentials(core),
  ...personalInvitations(core),
  ...onboarding(core),
});
