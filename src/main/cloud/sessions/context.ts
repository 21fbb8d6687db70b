import {
  cloudRequestFailure,
  type CloudWorkbenchSessionClient,
} from "@corvane/client-sdk/cloud/sessionClient.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { identityChanged } from "../../identity/ownerAccess.ts";
import { hasMessage } from "../../workbench/engine/failures.ts";
import type { WorkbenchSessionStore } from "../../workbench/sessionStore.ts";
import type { SessionOwnership } from "./ownership.ts";

export interface CloudIdentity extends WorkbenchOwnerScope {
  readonly accessToken: string;
}

/** What the parts of the synchronised store share. */
export interface SyncContext {
  readonly local: WorkbenchSessionStore;
  readonly client: CloudWorkbenchSessionClient;
  readonly ownership: SessionOwnership;
  readonly resolve: (workspaceId: string) => Promise<CloudIdentity>;
  readonly onError: (error: unknown) => void;
  /** From a save to its upload, before a follow-up or a retry, and the longest that a message waits for its upload. */
  readonly delays: { readonly uploadMs: number; readonly retryMs: number; readonly confirmMs: number };
}

export function requireOwner(owner: WorkbenchOwnerScope | undefined): WorkbenchOwnerScope {
  if (!owner) throw new Error("WORKBENCH_OWNER_REQUIRED");
  return owner;
}

export async function credentials(
  { resolve }: SyncContext,
  owner: WorkbenchOwnerScope,
): Promise<CloudIdentity> {
  const identity = await resolve(owner.workspaceId);
  if (!sameWorkbenchOwner(owner, identity)) throw identityChanged();
  return identity;
}

/** The arguments with which the client's calls for one session begin. */
export async function sessionCall(context: SyncContext, owner: WorkbenchOwnerScope | undefined, id: string) {
  const { tenantId, workspaceId, accessToken } = await credentials(context, requireOwner(owner));
  return [tenantId, workspaceId, id, accessToken] as const;
}

export const isCloudConflict = (failure: unknown) => hasMessage(failure, cloudRequestFailure(409));

export function absentIfMissing(failure: unknown): undefined {
  if (!hasMessage(failure, cloudRequestFailure(404))) throw failure;
  return undefined;
}

export const isMirrored = (session: StoredWorkbenchSession): boolean =>
  !session.remoteRecord &&
  (session.executionLocation === "cloud" || session.cloudSynced === true) &&
  session.experience !== "digital-companion";
