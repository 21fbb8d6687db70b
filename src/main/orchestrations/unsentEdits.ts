/*
 * Lists, loads and keeps the unsent edits of orchestrations as plain strings, filed by owner and
 * orchestration id. Each operation turns the workspace id into an owner through the local identity
 * and hands that owner to the store.
 */
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import type { unsentEditsRequests } from "../../shared/orchestrations/unsentEditsRequests.ts";
import { localScope, type LocalIdentity } from "../identity/localScope.ts";
import { ORCHESTRATION_SCOPE, requireOrchestrationId } from "./scope.ts";

export interface UnsentEditsStore {
  readonly list: (owner: WorkbenchOwnerScope) => Promise<readonly string[]>;
  readonly load: (owner: WorkbenchOwnerScope, orchestrationId: string) => Promise<string | undefined>;
  /**
   * Returns no promise, so a caller can't wait here for the edits to be stored.
   */
  readonly keep: (owner: WorkbenchOwnerScope, orchestrationId: string, edits: string) => void;
}

export type UnsentEditsService = GroupService<typeof unsentEditsRequests>;

/** Works without a connection. What a page keeps while its workspace is being left is still that workspace's. */
export function unsentEditsOperations(
  identity: LocalIdentity,
  store: UnsentEditsStore,
  /** Nobody waits for the list: it starts work in the background. */
  calm: () => Promise<void>,
): UnsentEditsService {
  const scopeOf = localScope(identity, { ...ORCHESTRATION_SCOPE, isForAll: true });
  return {
    async listUnsentEdits(workspaceId) {
      // The owner is resolved after this wait, so the list belongs to whoever is the member by
      // then.
      await calm();
      return store.list(await scopeOf(workspaceId));
    },
    async loadUnsentEdits(workspaceId, orchestrationId) {
      requireOrchestrationId(orchestrationId);
      return store.load(await scopeOf(workspaceId), orchestrationId);
    },
    async keepUnsentEdits(workspaceId, orchestrationId, actorId, edits) {
      requireOrchestrationId(orchestrationId);
      const owner = await scopeOf(workspaceId);
      // The page says whose edits it holds. If it sends member A while the scope now resolves to
      // member B, the call fails before the store is touched, and A's text isn't filed under B.
      if (owner.actorId !== actorId) throw new Error(ORCHESTRATION_SCOPE.denied);
      store.keep(owner, orchestrationId, edits);
    },
  };
}
