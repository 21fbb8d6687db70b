/*
 * Builds the layers that placement walks through and puts the items of each in an order with few
 * crossings. Nodes and passing points become items joined by segments, which both ends share. The
 * arrays are reordered in place, and the index of an item must match its place in the array,
 * because the ordering steps read the neighbours' indexes. Layers are created first, then sorted
 * by what leads to them, and in a full layout refined by port order and swaps.
 */
import { known } from "./known.ts";
import type { LayoutRanking } from "./ranking.ts";
import {
  compareLayoutIds,
  type IsCancelled,
  type OrchestrationLayoutEdge,
  type OrchestrationLayoutNode,
  type OrchestrationLayoutRequest,
} from "./records.ts";

/** A node in its layer, or the point where a long edge passes through one. */
export interface LayerItem {
  readonly id: string;
  readonly rank: number;
  /** None for a passing edge. */
  readonly node?: OrchestrationLayoutNode;
  /**
   * Size across the flow. A passing edge gets that of the widest node in the graph.
   */
  readonly extent: number;
  readonly incoming: Segment[];
  readonly outgoing: Segment[];
  /** Place in the layer. */
  index: number;
  /** Where it starts, across the flow. */
  position: number;
}

/** An edge, or the piece of one between two layers. */
export interface Segment {
  readonly source: LayerItem;
  readonly target: LayerItem;
  /**
   * The first piece of a split edge keeps the port of the edge; the pieces after it have 0.
   */
  readonly sourcePortOrder: number;
}

export type Layers = LayerItem[][];

/**
 * Must run after each reordering of a whole layer, or later steps compare stale places.
 */
const number = (layer: readonly LayerItem[]) => {
  for (const [index, item] of layer.entries()) item.index = index;
};

export function createLayers(
  request: OrchestrationLayoutRequest,
  { topologicalOrder, workEdges, ranks }: LayoutRanking,
  crossExtent: "width" | "height",
  splitsLongEdges: boolean,
): Layers {
  const itemOf = (id: string, rank: number, extent: number, node?: OrchestrationLayoutNode): LayerItem => ({
    id,
    rank,
    extent,
    ...(node && { node }),
    incoming: [],
    outgoing: [],
    index: 0,
    position: 0,
  });
  // An empty graph gives -1 and so no layers at all.
  const highest = topologicalOrder.reduce((most, { id }) => Math.max(most, known(ranks.get(id))), -1);
  const layers: Layers = Array.from({ length: highest + 1 }, () => []);
  const items = new Map<string, LayerItem>();
  let widest = 0;
  for (const node of topologicalOrder) {
    const item = itemOf(node.id, known(ranks.get(node.id)), node[crossExtent], node);
    items.set(node.id, item);
    known(layers[item.rank]).push(item);
    widest = Math.max(widest, item.extent);
  }

  const nodeIds = new Set(request.nodes.map(({ id }) => id));
  // Keyed by target and rank, so long edges to the same target join in one point per layer.
  const passing = new Map<string, LayerItem>();
  function passingItem(target: string, rank: number): LayerItem {
    const key = `\0${target}:${rank}`;
    const before = passing.get(key);
    if (before) return before;
    let id = key;
    // The suffix keeps the made-up id apart from the ids of real nodes, since ids settle ties in
    // the sort.
    while (nodeIds.has(id)) id += ":";
    const item = itemOf(id, rank, widest);
    passing.set(key, item);
    known(layers[rank]).push(item);
    return item;
  }

  const connect = (source: LayerItem, target: LayerItem, sourcePortOrder: number) => {
    const segment = { source, target, sourcePortOrder };
    source.outgoing.push(segment);
    target.incoming.push(segment);
  };
  for (const edge of workEdges) {
    const target = known(items.get(edge.target));
    let from = known(items.get(edge.source));
    let port = edge.sourcePortOrder;
    // An edge from rank 0 to rank 3 gets points in ranks 1 and 2 and thus three segments. Without
    // splitting, one segment spans the whole distance.
    for (let rank = from.rank + 1; splitsLongEdges && rank < target.rank; rank += 1) {
      const next = passingItem(edge.target, rank);
      connect(from, next, port);
      from = next;
      port = 0;
    }
    connect(from, target, port);
  }
  for (const layer of layers) number(layer);
  return layers;
}

/** Puts every item near the middle of what leads to it. */
export function orderLayersByBarycentre(layers: Layers, edges: readonly OrchestrationLayoutEdge[]): void {
  // Goes from the first layer on, so the sources' indexes are final for this pass when a layer
  // reads them.
  for (const layer of layers) {
    const keys = new Map(
      layer.map((item) => {
        // The port adds a fraction to the index of the source. With three edges, ports 0 and 1 of
        // a source at index 2 give 2 and 2.25, so the targets follow the ports.
        const places = item.incoming.map(
          ({ source, sourcePortOrder }) => source.index + sourcePortOrder / (edges.length + 1),
        );
        return [item, places.length > 0 ? places.reduce((sum, place) => sum + place, 0) / places.length : 0];
      }),
    );
    // Equal middles fall back to the given order if both nodes have one, then to the id, which
    // keeps the result independent of the input order.
    layer.sort((one, other) => {
      const order = one.node?.order;
      const otherOrder = other.node?.order;
      return (
        known(keys.get(one)) - known(keys.get(other)) ||
        (order !== undefined && otherOrder !== undefined && order - otherOrder) ||
        compareLayoutIds(one.id, other.id)
      );
    });
    number(layer);
  }
}

/** Puts the targets of each node in the order of its ports, unless two nodes disagree about it. */
function keepPortOrder(layer: LayerItem[]): void {
  const sources = new Set(layer.flatMap(({ incoming }) => incoming.map(({ source }) => source)));
  const after = new Map<LayerItem, LayerItem[]>();
  const missing = new Map<LayerItem, number>();
  for (const { outgoing } of sources) {
    if (outgoing.length < 2) continue;
    // Each pair of ports yields a rule that the target of the lower port comes first. A pair found
    // twice is listed and counted twice, so the counts still come down to 0 below.
    for (const first of outgoing)
      for (const second of outgoing) {
        if (first.sourcePortOrder >= second.sourcePortOrder || first.target === second.target) continue;
        if (first.target.rank !== known(layer[0]).rank || second.target.rank !== known(layer[0]).rank)
          continue;
        const targets = after.get(first.target);
        if (targets) targets.push(second.target);
        else after.set(first.target, [second.target]);
        missing.set(second.target, (missing.get(second.target) ?? 0) + 1);
      }
  }
  if (after.size === 0) return;
  const left = [...layer];
  const ordered: LayerItem[] = [];
  while (left.length > 0) {
    // Taking the first free item keeps the earlier order wherever the ports demand nothing.
    const at = left.findIndex((item) => !missing.get(item));
    // No free item means the rules form a circle. Only the copy has been emptied, so the layer
    // stays as it was.
    if (at < 0) return;
    const [item] = left.splice(at, 1) as [LayerItem];
    ordered.push(item);
    for (const target of after.get(item) ?? []) missing.set(target, known(missing.get(target)) - 1);
  }
  layer.splice(0, layer.length, ...ordered);
  number(layer);
}

/** How many edges cross fewer when the second stands before the first. */
function crossingsSaved({ incoming, outgoing }: LayerItem, other: LayerItem): number {
  let saved = 0;
  // Each pair adds 1 if it crosses now, takes away 1 if it would cross after the swap, and adds
  // nothing if both share an end. Sources at 3 and 1 give 1, in favour of swapping.
  for (const { source } of incoming)
    for (const { source: otherSource } of other.incoming)
      saved += Math.sign(source.index - otherSource.index);
  for (const { target } of outgoing)
    for (const { target: otherTarget } of other.outgoing)
      saved += Math.sign(target.index - otherTarget.index);
  return saved;
}

/**
 * Such a pair must not be swapped, even if that would save crossings.
 */
const followsPorts = (one: LayerItem, other: LayerItem) =>
  one.incoming.some(({ source, sourcePortOrder }) =>
    other.incoming.some((second) => second.source === source && sourcePortOrder < second.sourcePortOrder),
  );

/**
 * Applies the port order first, then swaps neighbours until no swap helps. Since a swap must lower
 * the number of crossings, the loop comes to an end. When cancelled it just stops, with indexes
 * still matching, and the caller has to ask again whether it was cancelled.
 */
export function orderLayerByPortConstraints(layers: Layers, isCancelled: IsCancelled): void {
  for (const layer of layers) if (layer.length > 1) keepPortOrder(layer);
  // A layer can only change again once itself or one beside it has.
  const settled = new Set<number>();
  for (let hasSwapped = true; hasSwapped && !isCancelled();) {
    hasSwapped = false;
    for (let rank = layers.length - 1; rank >= 0; rank -= 1) {
      if (settled.has(rank)) continue;
      // Marked before the scan, so that a swap within it can put the layer back among those to
      // visit.
      settled.add(rank);
      const layer = known(layers[rank]);
      for (let at = 0; at + 1 < layer.length; at += 1) {
        const [one, other] = [known(layer[at]), known(layer[at + 1])];
        if (crossingsSaved(one, other) <= 0 || followsPorts(one, other)) continue;
        [layer[at], layer[at + 1]] = [other, one];
        other.index = at;
        one.index = at + 1;
        hasSwapped = true;
        for (const changed of [rank - 1, rank, rank + 1]) settled.delete(changed);
      }
    }
  }
}
