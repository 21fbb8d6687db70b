import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type {
  MembershipsRecord,
  WorkspaceRecord,
} from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import type { DesktopAuthCore } from "../core.ts";
import { strongVersion } from "../records.ts";

/** Makes the workspace the account's choice, unless it has made another since `memberships` were read. */
export const selectForAccount = (
  { client }: DesktopAuthCore,
  { accessToken }: LoginSession,
  { current }: MembershipsRecord,
  workspaceId: string,
): Promise<WorkspaceRecord> =>
  client.selectWorkspaceV1(workspaceId, strongVersion(current?.version ?? 0), accessToken);

export function requireSelected({ id }: WorkspaceRecord, workspaceId: string): void {
  if (id !== workspaceId) throw new Error("DESKTOP_WORKSPACE_RESPONSE_INVALID");
}
