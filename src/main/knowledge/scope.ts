import { knowledgeCenterBase } from "@corvane/client-sdk/knowledge/resources.ts";
import type { IdentityPort } from "../identity/ports.ts";
import type { CaptureScope } from "./capture/ports.ts";

export type KnowledgeIdentity = Pick<IdentityPort, "status" | "localSessionIdentity"> & {
  readonly loadAccessToken: () => Promise<string>;
};

/** Whose knowledge centre a request reaches. It never leaves the host. */
export type KnowledgeAccess = CaptureScope;

export const accessDenied = () => new Error("accessDenied");

export async function authorizeKnowledge(
  identity: KnowledgeIdentity,
  workspaceId: string,
): Promise<KnowledgeAccess> {
  const before = await identity.localSessionIdentity?.();
  const state = await identity.status();
  const workspace = state.authenticated ? state.workspaces.find(({ id }) => id === workspaceId) : undefined;
  if (!state.authenticated || !workspace) throw accessDenied();
  const { actorId } = state;
  const token = await identity.loadAccessToken();
  const after = await identity.localSessionIdentity?.();
  const isSameLogin =
    !before ||
    (before.actorId === actorId && after?.actorId === actorId && after.sessionId === before.sessionId);
  if (!isSameLogin) throw accessDenied();
  return {
    base: knowledgeCenterBase(workspace.tenantId, workspaceId),
    actorId,
    token,
    ...(after && { sessionId: after.sessionId }),
  };
}

export const isSameAccess = (one: KnowledgeAccess, other: KnowledgeAccess): boolean =>
  one.base === other.base && one.actorId === other.actorId && one.token === other.token;
