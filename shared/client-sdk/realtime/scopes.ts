export const REALTIME_SCOPE_TYPES = [
  "workspace",
  "workspace_members",
  "work_item",
  "pull_request",
  "pull_request_collection",
  "execution",
  "execution_collection",
  "agent_execution",
  "runtime",
  "group_chat",
  "orchestration_run",
  "orchestration_run_collection",
  "orchestration_assistant",
  "orchestration_definition",
] as const;

export type RealtimeScopeType = (typeof REALTIME_SCOPE_TYPES)[number];

/** What a subscriber follows. The id of a collection is its workspace's. */
export interface RealtimeScope {
  readonly type: RealtimeScopeType;
  readonly id: string;
}
