import type { DesktopRequestIntent } from "../runtimeIdentity/canonical.ts";

/** What a desktop vouches for when somebody starts a run there. The control plane builds the same from the request. */
export const automationStartIntent = (
  digest: (values: DesktopRequestIntent) => string,
  workspaceId: string,
  /** The automation, or the run to repeat. */
  id: string,
  idempotencyKey: string,
): string => digest([workspaceId, digest(["AUTOMATION_RUN_START", id, idempotencyKey])]);
