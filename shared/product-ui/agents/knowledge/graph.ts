/*
 * Two pure functions prepare a knowledge graph for display: one lists what a node is connected to,
 * the other gives nodes a column and a row. Both leave out edges that lead to a node absent from
 * the graph.
 */
import type {
  KnowledgeGraph,
  KnowledgeGraphEdge,
  KnowledgeGraphNode,
} from "@corvane/client-sdk/agents/knowledge.ts";

export interface GraphNeighbour {
  readonly direction: "incoming" | "outgoing";
  readonly edge: KnowledgeGraphEdge;
  readonly relatedNode: KnowledgeGraphNode;
}

export function graphNeighbours(
  { nodes, edges }: KnowledgeGraph,
  nodeId: string,
  compare: (one: string, other: string) => number,
): GraphNeighbour[] {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  return edges
    .flatMap((edge): GraphNeighbour[] => {
      // A loop passes this test first, so it is listed once, as outgoing, with the node as its own
      // neighbour.
      const isOutgoing = edge.sourceNodeId === nodeId;
      if (!isOutgoing && edge.targetNodeId !== nodeId) return [];
      const relatedNode = byId.get(isOutgoing ? edge.targetNodeId : edge.sourceNodeId);
      return relatedNode ? [{ direction: isOutgoing ? "outgoing" : "incoming", edge, relatedNode }] : [];
    })
    .toSorted(
      (one, other) =>
        compare(one.direction, other.direction) ||
        compare(one.edge.predicate, other.edge.predicate) ||
        compare(one.relatedNode.label, other.relatedNode.label),
    );
}

/** Lays the graph out as a tree from left to right: each node beside the first one that leads to it. */
export function layOutGraph({ nodes, edges }: KnowledgeGraph): Map<string, { column: number; row: number }> {
  const known = new Set(nodes.map(({ id }) => id));
  const outgoing = Map.groupBy(edges, ({ sourceNodeId }) => sourceNodeId);
  const places = new Map<string, { column: number; row: number }>();
  let nextRow = 0;
  // Goes depth first and records the place before following edges, which is what ends a cycle.
  function place(id: string, column: number): void {
    if (places.has(id) || !known.has(id)) return;
    const row = nextRow;
    places.set(id, { column, row });
    for (const { targetNodeId } of outgoing.get(id) ?? []) place(targetNodeId, column + 1);
    // Only a node that placed no child uses up a row; a parent shares its first child's. With a
    // leading to b and c, a and b get row 0 and c gets row 1.
    if (nextRow === row) nextRow += 1;
  }
  for (const { id } of nodes) place(id, 0);
  return places;
}
