import {
  createKnowledgeCenterClient,
  type KnowledgeCenterClient,
} from "@corvane/client-sdk/knowledge/client.ts";
import { useMemo } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";

/**
 * The knowledge centre of the current workspace, for its own pages and for those that cite it or add to it. It stays
 * the same until the member or the workspace changes.
 */
export function useKnowledgeClient(): KnowledgeCenterClient {
  const { knowledgeCenter } = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId, tenantId } = useWorkspace();
  return useMemo(
    () =>
      createKnowledgeCenterClient({
        scope: { tenantId, workspaceId, actorId },
        transport: (path, body) => knowledgeCenter.request(workspaceId, path, body),
        // An upload is cancelled through its redaction job, not through the signal.
        upload: (file, libraryId, maintenance, _signal, privacy) =>
          knowledgeCenter.uploadFile(workspaceId, libraryId, maintenance, file, { ...privacy }),
      }),
    [knowledgeCenter, tenantId, workspaceId, actorId],
  );
}
