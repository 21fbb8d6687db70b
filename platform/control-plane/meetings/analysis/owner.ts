import { requireMembership } from "../../workspaces/membership.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import type { StoredMeeting } from "../store.ts";

/** For models that work on a meeting after its owner's request has ended. Throws when they have left the workspace. */
export function callerFor(
  plane: ControlPlane,
  { workspaceId, actorId, locale }: StoredMeeting,
  signal: AbortSignal,
): WorkspaceCaller {
  const { role, tenantId } = requireMembership(plane, { actorId }, workspaceId);
  return { actorId, sessionId: "", workspaceId, tenantId, role, locale, signal };
}
