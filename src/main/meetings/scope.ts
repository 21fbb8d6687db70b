import { meetingBase } from "@corvane/client-sdk/meetings/commands.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";

export type MeetingIdentity = Pick<
  DesktopAuthService,
  "status" | "localStatus" | "loadAccessToken" | "localSessionIdentity"
>;

/** Whose meetings a call is about. The workspace need not be the current one. */
export interface MeetingAccess {
  readonly base: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
}

export interface AuthorizedAccess extends MeetingAccess {
  readonly token: string;
}

export const accessDenied = () => new Error("MEETING_ACCESS_DENIED");

export const isAccessDenied = (failure: unknown): boolean =>
  failure instanceof Error && failure.message === "MEETING_ACCESS_DENIED";

export function meetingAccess(state: DesktopAuthState, workspaceId: string): MeetingAccess {
  const workspace = state.authenticated ? state.workspaces.find(({ id }) => id === workspaceId) : undefined;
  if (!state.authenticated || !workspace) throw accessDenied();
  const { tenantId } = workspace;
  return { base: meetingBase(tenantId, workspaceId), tenantId, workspaceId, actorId: state.actorId };
}

/** Names a member's meetings in one workspace. */
export const accessKey = ({ base, actorId }: Pick<MeetingAccess, "base" | "actorId">): string =>
  `${base}:${actorId}`;

export async function authorizeMeetings(
  identity: MeetingIdentity,
  workspaceId: string,
): Promise<AuthorizedAccess> {
  const access = meetingAccess(await identity.status(), workspaceId);
  return { ...access, token: await identity.loadAccessToken() };
}

/**
 * A check for after each wait: fails once another account or login has taken over, or the workspace is gone. A
 * refreshed token of the same login is fine.
 */
export async function holdAccess(
  identity: MeetingIdentity,
  access: MeetingAccess,
): Promise<() => Promise<void>> {
  const login = await identity.localSessionIdentity();
  const verify = async () => {
    const { actorId, sessionId } = await identity.localSessionIdentity().catch(() => {
      throw accessDenied();
    });
    if (sessionId !== login.sessionId || actorId !== access.actorId) throw accessDenied();
    const now = meetingAccess(await identity.localStatus(), access.workspaceId);
    if (accessKey(now) !== accessKey(access)) throw accessDenied();
  };
  await verify();
  return verify;
}
