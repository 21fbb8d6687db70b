/*
 * Tells whether two definitions put edges in the same lanes. Edges and positions are compared by
 * identity, so edits must replace what they change, never alter it in place.
 */
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";

/** Typing into a setting moves nothing, so that the edges keep their lanes. */
export const isDrawnAlike = (one: OrchestrationDefinition, other: OrchestrationDefinition) =>
  one.edges === other.edges &&
  one.viewport.layoutDirection === other.viewport.layoutDirection &&
  one.nodes.length === other.nodes.length &&
  one.nodes.every((node, index) => {
    // A changed node with branches never counts as alike, since its settings can change its ways
    // out.
    const before = other.nodes[index];
    return (
      node === before ||
      (node.id === before?.id &&
        node.position === before.position &&
        node.groupId === before.groupId &&
        node.minimized === before.minimized &&
        findComponent(node.componentKey)?.branches === undefined)
    );
  });
