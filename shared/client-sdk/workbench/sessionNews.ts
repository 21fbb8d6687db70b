import type { WorkbenchSessionState } from "./sessions.ts";

/**
 * What the member hears when their conversation comes to a state, wherever they are. Permissions are told of one by one,
 * since the conversation runs on meanwhile.
 */
export const SESSION_NEWS = {
  starting: undefined,
  running: undefined,
  recovering: undefined,
  stopping: undefined,
  // Somebody has done that there.
  paused: undefined,
  cancelled: undefined,
  restored: undefined,
  waiting_input: "CLARIFICATION",
  waiting_external: "STOPPED",
  blocked: "STOPPED",
  usage_limited: "STOPPED",
  budget_limited: "STOPPED",
  completed: "COMPLETED",
  completed_degraded: "DEGRADED",
  failed: "FAILED",
} as const satisfies Record<WorkbenchSessionState, string | undefined>;
