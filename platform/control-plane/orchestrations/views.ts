/*
 * Shapes stored orchestrations for clients, as a full definition with its graph or as a short
 * summary without it. The secrets in a definition's steps depend on the caller: editors get them
 * through withSealedSecrets, others through withMaskedSecrets. A summary needs the record alone,
 * so no graph is loaded for it.
 */
import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { withMaskedSecrets } from "@corvane/client-sdk/orchestrations/configurationSecrets.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationSummary } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { canEdit } from "./access.ts";
import { countOwnSteps } from "./history.ts";
import { withSealedSecrets } from "./stepSecrets.ts";
import { loadGraph, type StoredOrchestration } from "./store.ts";

/**
 * Returns a copy and leaves the given graph as it was, so callers can go on using the unmasked
 * one. Other properties of the graph pass through.
 */
export const masked = <Graph extends Pick<EditableGraph, "nodes">>(graph: Graph): Graph => ({
  ...graph,
  nodes: graph.nodes.map(withMaskedSecrets),
});

/** Nobody gets to see the keys in it; whoever may change it can keep them. */
export function presentDefinition(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  record: StoredOrchestration,
  graph = loadGraph(plane, record.id),
): OrchestrationDefinition & { readonly tenantId: string; readonly workspaceId: string } {
  const { id, tenantId, workspaceId, name, description, version } = record;
  const { createdAt, updatedAt } = record;
  // The step counts are taken from the graph as loaded, before sealing or masking.
  return {
    id,
    tenantId,
    workspaceId,
    name,
    description,
    version,
    ...(canEdit(plane, caller)
      ? { ...graph, nodes: graph.nodes.map((node) => withSealedSecrets(plane, caller, node)) }
      : masked(graph)),
    ...countOwnSteps(plane, caller, id, graph),
    createdAt,
    updatedAt,
  };
}

export function presentSummary(record: StoredOrchestration): OrchestrationSummary {
  const { id, name, description, version, nodeCount, entryComponentKeys, activeVersion } = record;
  const { createdBy, updatedBy, createdAt, updatedAt, deletedAt, enabled } = record;
  // Being disabled outranks having an active version, so a published orchestration that is
  // switched off shows as DISABLED. A published one that hasn't been activated is still a DRAFT,
  // though latestVersionNumber already counts it.
  return present({
    id,
    name,
    description,
    version,
    nodeCount,
    entryComponentKeys,
    status: enabled ? (activeVersion ? "PUBLISHED" : "DRAFT") : "DISABLED",
    activeVersion: activeVersion ?? undefined,
    hasUnpublishedChanges: record.graphVersion !== record.publishedGraphVersion,
    latestVersionNumber: record.publications,
    createdBy,
    updatedBy,
    createdAt,
    updatedAt,
    deletedAt: deletedAt ?? undefined,
  });
}
