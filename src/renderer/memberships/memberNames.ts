/*
 * Holds the parts of the member name refresh that need no component: the context for revision and
 * refresh, the guarded read, and the comparisons that decide whether names have changed. The read
 * marks an answer that no longer fits the window with one fixed error, which the cancellation
 * check later recognizes by its text.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import {
  retryWorkspaceMemberRead,
  type MemberRefreshReason,
} from "@corvane/client-sdk/memberships/memberRefresh.ts";
import type { WorkspaceMemberName, WorkspaceMemberNames } from "@corvane/client-sdk/memberships/records.ts";
import { createContext, use } from "react";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";

/**
 * Stands for two cases, an answer for another account and an aborted read. The check below
 * compares this exact text.
 */
const SCOPE_DENIED = "DESKTOP_MEMBERSHIP_WORKSPACE_SCOPE_DENIED";

export interface WorkspaceMembersRefresh {
  /** Moves only when a name or the set of members has changed: put it in the key of a query that embeds names. */
  readonly revision: number;
  readonly refresh: () => Promise<void>;
}

export const MembersRefreshContext = createContext<WorkspaceMembersRefresh>({
  revision: 0,
  // Outside the provider a refresh resolves without doing anything.
  refresh: async () => {},
});

export const useDesktopWorkspaceMembers = (): WorkspaceMembersRefresh => use(MembersRefreshContext);

export async function loadDesktopWorkspaceMemberNames(
  controller: Pick<DesktopBridgeApi["memberships"], "loadMemberNames">,
  workspaceId: string,
  actorId: string,
  signal: AbortSignal,
  reason: MemberRefreshReason = "background",
): Promise<WorkspaceMemberNames> {
  try {
    // The await keeps a rejection inside the try, so the catch below can replace it.
    return await retryWorkspaceMemberRead(async () => {
      const names = await controller.loadMemberNames(workspaceId, reason);
      if (names.actorId !== actorId) throw new Error(SCOPE_DENIED);
      return names;
    }, signal);
  } catch (failure) {
    // Once the read is aborted, whatever went wrong is reported as the expected cancellation
    // rather than as a failure of its own.
    throw signal.aborted ? new Error(SCOPE_DENIED) : failure;
  }
}

/** The read belongs to a workspace that the window has left. */
export const isExpectedWorkspaceMemberRefreshCancellation = (failure: unknown): boolean =>
  failureText(failure).replace(/^Error:\s*/, "") === SCOPE_DENIED;

/**
 * Sorting makes the order of the answer irrelevant: members b2 and a1 give the same text as a1 and
 * b2. A new name, a new member or a missing one changes it; an avatar doesn't.
 */
export const namesFingerprint = (members: readonly WorkspaceMemberName[]): string =>
  JSON.stringify(members.map(({ actorId, displayName }) => `${actorId},${displayName}`).toSorted());

/**
 * Returns the very same object unless the account and workspace match and the name differs, since
 * the caller takes a new object as a change to store.
 */
export function applyWorkspaceMemberDisplayName(
  current: SignedInState,
  actorId: string,
  workspaceId: string,
  displayName: string,
): SignedInState {
  const applies = current.actorId === actorId && current.currentWorkspaceId === workspaceId;
  return applies && current.displayName !== displayName ? { ...current, displayName } : current;
}
