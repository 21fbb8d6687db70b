import { actAs } from "../../executions/queue.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import type { StoredMeeting } from "../store.ts";

/** For models that work on a meeting after its owner's request has ended. Throws when they have left the workspace. */
export const callerFor = (
  plane: ControlPlane,
  meeting: StoredMeeting,
  signal: AbortSignal,
): WorkspaceCaller => ({
  ...actAs(plane, meeting),
  signal,
});
