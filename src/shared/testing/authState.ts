/*
 * Builds signed-in states for tests, with one default workspace for each given id.
 */
import type { SignedInState, SignedInWorkspace } from "../identity/authState.ts";

/**
 * The name and slug come from the `id` argument, so "a" gets the slug "a-slug". `rest` is spread
 * last and wins, but an `id` given there leaves both as they were.
 */
export const testWorkspace = (id: string, rest: Partial<SignedInWorkspace> = {}): SignedInWorkspace => ({
  id,
  tenantId: "t1",
  name: id,
  slug: `${id}-slug`,
  workItemPrefix: "WI",
  description: "",
  agentContext: "",
  role: "OWNER",
  version: 1,
  membershipVersion: 1,
  ...rest,
});

/** Ann, signed in with these workspaces, in the first unless another or none is named. */
export const testSignedInState = (
  ids: readonly string[],
  current: string | null = ids[0] ?? null,
): SignedInState => ({
  authenticated: true,
  actorId: "ann",
  appearance: "system",
  displayName: "Ann",
  locale: "zh-CN",
  ...(current !== null && { currentWorkspaceId: current }),
  selectionVersion: 1,
  workspaces: ids.map((id) => testWorkspace(id)),
});
