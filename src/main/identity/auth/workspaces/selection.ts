/*
 * Decides which workspace the account and this desktop go on in. One reading of the memberships
 * supplies the candidates, the account's present choice and the version that guards the write. The
 * control plane is told first and the desktop remembers afterwards, so a failed write leaves the
 * desktop's selection as it was.
 */
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import type {
  MembershipsRecord,
  WorkspaceRecord,
} from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";
import type { DesktopAuthState } from "../../../../shared/identity/authState.ts";
import type { DesktopAuthCore } from "../core.ts";
import { versionTag } from "../records.ts";
import { workspaceSummaries } from "../stateRead.ts";

/** Makes the workspace the account's choice, unless it has made another since `memberships` were read. */
export const selectForAccount = (
  { client }: DesktopAuthCore,
  { accessToken }: LoginSession,
  { current }: MembershipsRecord,
  workspaceId: string,
): Promise<WorkspaceRecord> =>
  client.selectWorkspaceV1(workspaceId, versionTag(current?.version ?? 0), accessToken);

/**
 * Callers check this before they remember the selection, so an answer about another workspace is
 * not recorded as success.
 */
export function requireSelected({ id }: WorkspaceRecord, workspaceId: string): void {
  if (id !== workspaceId) throw new Error("DESKTOP_WORKSPACE_RESPONSE_INVALID");
}

/** Keeps the desktop's workspace if the account still has it; otherwise finds another one to go on in. */
export async function selectLandingWorkspace(
  core: DesktopAuthCore,
  session: LoginSession,
): Promise<DesktopAuthState> {
  const { client } = core;
  const memberships = await client.listWorkspacesV1(session.accessToken);
  const available = await workspaceSummaries(client, memberships, session.accessToken);
  // Returns the id only if it is among the available workspaces, so a stale or absent id becomes
  // undefined.
  const find = (wanted: string | undefined) => available.find(({ id }) => id === wanted)?.id;
  if (find(core.desktopWorkspaceId(session)) === undefined) {
    const chosen = find(memberships.current?.workspaceId);
    // The account's choice goes before the first in the list. With a and b available and a choice
    // of c, which is gone, `chosen` is undefined and the landing is a.
    const landing = chosen ?? available[0]?.id;
    // Nothing is written when the account has already chosen this workspace, or when there is none
    // to choose.
    if (landing !== undefined && landing !== chosen) {
      await selectForAccount(core, session, memberships, landing);
    }
    // Runs with undefined too when no workspace is left, so that the desktop's old selection isn't
    // simply passed over.
    core.rememberDesktopWorkspaceSelection(session, landing);
  }
  return core.refreshStatus();
}
