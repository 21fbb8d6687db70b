import { knowledgeCenterBase } from "@corvane/client-sdk/knowledge/resources.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import type { CaptureScope } from "./capture/ports.ts";

/** Whose knowledge centre a request reaches. It never leaves the host. */
export interface KnowledgeAccess extends CaptureScope {
  readonly token: string;
  /** Call after a wait: fails once the account or the login is another one. */
  readonly verify: () => Promise<void>;
}

export const accessDenied = () => new Error("accessDenied");

export function knowledgeAccess(identity: ScopeIdentity) {
  const scopeOf = workspaceScope(identity, {
    denied: "accessDenied",
    changed: "accessDenied",
    isForAll: true,
  });
  return async (workspaceId: string): Promise<KnowledgeAccess> => {
    const { tenantId, actorId, sessionId, bearer, verify } = await scopeOf(workspaceId);
    return { base: knowledgeCenterBase(tenantId, workspaceId), actorId, sessionId, token: bearer, verify };
  };
}
