import type { EditableGraph } from "./applyGraphCommand.ts";
import type { GraphChanges } from "./productRecords.ts";

interface Item {
  readonly id: string;
}

/** Edits keep the parts of an item that they don't change, above all its configuration. */
function isSame<Kind extends Item>(one: Kind | undefined, other: Kind): boolean {
  if (!one || one === other) return one === other;
  const keys = new Set([...Object.keys(one), ...Object.keys(other)]) as Set<keyof Kind>;
  return Array.from(keys).every(
    (key) => one[key] === other[key] || JSON.stringify(one[key]) === JSON.stringify(other[key]),
  );
}

/** What to do with one list to get the other. Edits keep what they don't change, so few items are compared. */
function itemChanges<Kind extends Item>(from: readonly Kind[], to: readonly Kind[]) {
  if (from === to) return { changed: [], removedIds: [] };
  const [before, after] = [new Map(from.map((item) => [item.id, item])), new Set(to.map(({ id }) => id))];
  return {
    changed: to.filter((item) => !isSame(before.get(item.id), item)),
    removedIds: from.flatMap(({ id }) => (after.has(id) ? [] : [id])),
  };
}

export function graphChanges(from: EditableGraph, to: EditableGraph): GraphChanges {
  const [nodes, edges] = [itemChanges(from.nodes, to.nodes), itemChanges(from.edges, to.edges)];
  return {
    nodes: nodes.changed,
    edges: edges.changed,
    removedNodeIds: nodes.removedIds,
    removedEdgeIds: edges.removedIds,
    selectedNodeIds: to.selectedNodeIds,
    viewport: to.viewport,
  };
}

/** Changed items stay in their place, new ones come last. */
export function withItems<Kind extends Item>(
  items: readonly Kind[],
  changed: readonly Kind[],
  removedIds: readonly string[],
): readonly Kind[] {
  const [changes, removed] = [new Map(changed.map((item) => [item.id, item])), new Set(removedIds)];
  const kept = items.flatMap((item) => {
    if (removed.has(item.id)) return [];
    const change = changes.get(item.id);
    changes.delete(item.id);
    return [change ?? item];
  });
  return [...kept, ...changes.values()];
}

/** The same for every client and for the control plane, so that all of them hold one graph. */
export const withGraphChanges = <Graph extends EditableGraph>(
  graph: Graph,
  changes: GraphChanges,
): Graph => ({
  ...graph,
  nodes: withItems(graph.nodes, changes.nodes, changes.removedNodeIds),
  edges: withItems(graph.edges, changes.edges, changes.removedEdgeIds),
  selectedNodeIds: changes.selectedNodeIds,
  viewport: changes.viewport,
});
