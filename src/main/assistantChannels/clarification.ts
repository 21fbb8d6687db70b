/*
 * Builds a function that passes a workbench answer to the request that waits for it. It resolves
 * the workspace's scope, compares its actor and tenant with the session's owner, uploads the
 * attachments and sends the answer with their file ids. The order matters: a denied owner causes
 * no upload.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import type { ResolvedWorkbenchAttachment } from "../workbench/filePorts.ts";
import type { CloudClarificationPort } from "../workbench/ports.ts";

export interface ClarificationUploads {
  uploadWorkbenchAttachments(
    workspaceId: string,
    attachments: readonly ResolvedWorkbenchAttachment[],
  ): Promise<readonly string[]>;
}

const DENIED = "WORKBENCH_OWNER_SCOPE_DENIED";

/** Takes an answer from the workbench to the cloud assistant that waits for it. */
export function cloudClarificationPort(
  identity: ScopeIdentity,
  client: ControlPlaneClient,
  uploads: ClarificationUploads,
): CloudClarificationPort {
  const scopeOf = workspaceScope(identity, { denied: DENIED }, client);
  return async ({ workspaceId, prompt, userText }, { id, ownerScope }, requestId, attachments, signal) => {
    const { api, actorId, tenantId } = await scopeOf(workspaceId);
    // A session without an owner scope is denied here too, before its tenant is read.
    if (actorId !== ownerScope?.actorId || tenantId !== ownerScope.tenantId) throw new Error(DENIED);
    const fileIds =
      attachments.length > 0 ? await uploads.uploadWorkbenchAttachments(workspaceId, attachments) : [];
    // An abort during the upload takes effect here, before the answer is sent.
    signal.throwIfAborted();
    const { session } = await api.answerAssistantClarificationV1(id, requestId, {
      prompt,
      userText,
      fileIds: [...fileIds],
    });
    return session;
  };
}
