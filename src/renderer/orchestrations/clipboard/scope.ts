import {
  retainOrchestrationClipboardScope,
  type OrchestrationClipboardScope,
} from "@corvane/client-sdk/orchestrations/clipboard/scope.ts";
import { useEffect, useMemo } from "react";
import { useAccount, useWorkspace } from "../../data/pageContext.ts";

export function useClipboardScope(): OrchestrationClipboardScope {
  const { actorId } = useAccount();
  const { id: workspaceId, tenantId } = useWorkspace();
  return useMemo(() => ({ actorId, tenantId, workspaceId }), [actorId, tenantId, workspaceId]);
}

/** What was copied keeps its secrets until the account or the workspace is left. */
export function OrchestrationClipboard(): undefined {
  const scope = useClipboardScope();
  useEffect(() => retainOrchestrationClipboardScope(scope), [scope]);
}
