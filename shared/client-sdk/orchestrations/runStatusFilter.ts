/** What the run list's filters stand for. Cancelled runs belong to none. */
const GROUPS: Readonly<Record<string, readonly string[]>> = {
  RUNNING: ["RUNNING", "LEASED", "STARTING", "PREPARING", "PAUSING", "CANCELLING"],
  PAUSED: ["PAUSED", "QUEUED", "AWAITING_APPROVAL", "WAITING"],
  COMPLETED: ["COMPLETED", "SUCCEEDED"],
  FAILED: ["FAILED", "EXPIRED", "TIMED_OUT"],
};

/** The filter is "ALL", a group, or any single status. */
export const orchestrationRunStatusMatches = (status: string, filter: string): boolean =>
  filter === "ALL" ||
  (Object.hasOwn(GROUPS, filter) ? GROUPS[filter]?.includes(status) : status === filter) === true;
