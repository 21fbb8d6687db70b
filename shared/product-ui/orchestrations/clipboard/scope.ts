/*
 * Takes the actor, tenant and workspace ids from the screen context and memoizes them, so the
 * scope object keeps its identity until one of the ids changes.
 */
import type { OrchestrationClipboardScope } from "@corvane/client-sdk/orchestrations/clipboard/scope.ts";
import { useMemo } from "react";
import { useOrchestrationsScreen } from "../context.ts";

export function useClipboardScope(): OrchestrationClipboardScope {
  const { actorId, workspaceId, tenantId } = useOrchestrationsScreen();
  return useMemo(() => ({ actorId, tenantId, workspaceId }), [actorId, tenantId, workspaceId]);
}
