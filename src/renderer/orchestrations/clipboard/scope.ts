/*
 * Gives the clipboard its scope of actor, tenant and workspace, as one object that stays the same
 * until one of them changes.
 */
import type { OrchestrationClipboardScope } from "@corvane/client-sdk/orchestrations/clipboard/scope.ts";
import { useMemo } from "react";
import { useAccount, useWorkspace } from "../../data/pageContext.ts";

export function useClipboardScope(): OrchestrationClipboardScope {
  const { actorId } = useAccount();
  const { id: workspaceId, tenantId } = useWorkspace();
  return useMemo(() => ({ actorId, tenantId, workspaceId }), [actorId, tenantId, workspaceId]);
}
