import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { meetingBase } from "@corvane/client-sdk/meetings/commands.ts";
import { localScope, type LocalIdentity } from "../identity/localScope.ts";
import { workspaceScope, type ScopeIdentity, type WorkspaceScope } from "../identity/workspaceScope.ts";

export type MeetingIdentity = ScopeIdentity & LocalIdentity;

/** Whose meetings a call is about. The workspace need not be the current one. */
export interface MeetingAccess extends WorkbenchOwnerScope {
  readonly base: string;
}

export interface AuthorizedAccess extends MeetingAccess {
  readonly token: string;
  /** The same access with a token that is still good. Fails once another login has taken over. */
  readonly renew: () => Promise<AuthorizedAccess>;
}

const DENIED = "MEETING_ACCESS_DENIED";
const RULES = { denied: DENIED, changed: DENIED, signedOut: DENIED, isForAll: true };

export const accessDenied = () => new Error(DENIED);

export const isAccessDenied = (failure: unknown): boolean =>
  failure instanceof Error && failure.message === DENIED;

const meetingAccess = ({ tenantId, workspaceId, actorId }: WorkbenchOwnerScope): MeetingAccess => ({
  base: meetingBase(tenantId, workspaceId),
  tenantId,
  workspaceId,
  actorId,
});

/** Names a member's meetings in one workspace. */
export const accessKey = ({ base, actorId }: Pick<MeetingAccess, "base" | "actorId">): string =>
  `${base}:${actorId}`;

const authorized = (scope: WorkspaceScope): AuthorizedAccess => ({
  ...meetingAccess(scope),
  token: scope.bearer,
  renew: async () => authorized(await scope.renew()),
});

export const authorizeMeetings = async (
  identity: MeetingIdentity,
  workspaceId: string,
): Promise<AuthorizedAccess> => authorized(await workspaceScope(identity, RULES)(workspaceId));

/** What is saved on this computer can be named without a connection. */
export const localMeetingAccess = async (
  identity: MeetingIdentity,
  workspaceId: string,
): Promise<MeetingAccess> => meetingAccess(await localScope(identity, RULES)(workspaceId));

/** A check for after each wait: fails once another account or login has taken over, or the workspace is gone. */
export async function holdAccess(
  identity: MeetingIdentity,
  { workspaceId, actorId }: MeetingAccess,
): Promise<() => Promise<void>> {
  const scopeOf = localScope(identity, RULES);
  const scope = await scopeOf(workspaceId);
  if (scope.actorId !== actorId) throw accessDenied();
  return async () => {
    await scope.verify().catch(() => {
      throw accessDenied();
    });
    await scopeOf(workspaceId);
  };
}
