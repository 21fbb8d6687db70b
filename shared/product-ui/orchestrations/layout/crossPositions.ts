/*
 * Places the items of ordered layers across the flow by writing to their `position` in place. The
 * layers are first centred on one another; a pass from first to last then draws items towards
 * their sources, and one from last to first draws them towards their children and restores the
 * gaps. Merges are centred next, and a graph whose items all carry nodes may take its positions
 * from the aligned branches instead. The shift at the end has to come last, since it measures the
 * smallest position reached.
 */
import { computeAlignedBranchOffsets } from "./alignedBranches.ts";
import { known } from "./known.ts";
import { alignedEdges } from "./layerGap.ts";
import type { LayerItem, Layers } from "./layers.ts";
import type { LayoutRanking } from "./ranking.ts";
import { axesOf, nodeGapOf, type IsCancelled, type OrchestrationLayoutRequest } from "./records.ts";

const endOf = ({ position, extent }: LayerItem) => position + extent;

/** Where an item of this extent starts when it is centred over the others. */
const centredOver = (items: readonly LayerItem[], extent: number) => {
  // Callers pass at least one item, as none would give NaN. Items at 0 to 100 and 140 to 240 with
  // an extent of 60 give (0 + 240 - 60) / 2 = 90.
  let start = Infinity;
  let end = -Infinity;
  for (const item of items) {
    start = Math.min(start, item.position);
    end = Math.max(end, endOf(item));
  }
  return (start + end - extent) / 2;
};

const sourcesOf = ({ incoming }: LayerItem) => incoming.map(({ source }) => source);

function centreLayers(layers: Layers, gap: number): void {
  const lengths = layers.map((layer) =>
    layer.reduce((length, { extent }) => length + extent, gap * (layer.length - 1)),
  );
  const widest = Math.max(0, ...lengths);
  for (const [rank, layer] of layers.entries()) {
    let cursor = (widest - known(lengths[rank])) / 2;
    for (const item of layer) {
      item.position = cursor;
      cursor += item.extent + gap;
    }
  }
}

/** Moves what several nodes lead to, with all behind it, to their middle, where there is room. */
function centreMerges(layers: Layers, gap: number): void {
  for (const item of layers.flat()) {
    const sources = sourcesOf(item);
    const rank = sources[0]?.rank;
    if (!item.node || sources.length < 2) continue;
    if (sources.some((source) => !source.node || source.rank !== rank)) continue;
    const delta = centredOver(sources, item.extent) - item.position;
    if (Math.abs(delta) < 0.001) continue;
    const moving = new Set([item]);
    // A Set also iterates over what is added during its loop, so this gathers everything
    // downstream, each item once.
    for (const { outgoing } of moving) for (const { target } of outgoing) moving.add(target);
    const isBlocked = moving
      .values()
      .some((member) =>
        known(layers[member.rank]).some(
          (other) =>
            member.position + delta < endOf(other) + gap &&
            endOf(member) + delta + gap > other.position &&
            !moving.has(other),
        ),
      );
    if (!isBlocked) for (const member of moving) member.position += delta;
  }
}

/** Gives every item of a whole graph its place across the flow; false when cancelled. */
export function computeCrossPositions(
  request: OrchestrationLayoutRequest,
  { workNodes, workEdges, ranks }: LayoutRanking,
  layers: Layers,
  isCancelled: IsCancelled,
): boolean {
  const { cross, crossExtent } = axesOf(request.direction);
  const gap = nodeGapOf(request);
  const items = new Map(layers.flat().map((item) => [item.id, item]));
  const outgoing = Map.groupBy(workEdges, ({ source }) => source);
  const incoming = Map.groupBy(workEdges, ({ target }) => target);
  centreLayers(layers, gap);

  for (const layer of layers)
    for (const [at, item] of layer.entries()) {
      const sources = sourcesOf(item);
      if (!item.node || sources.length === 0 || sources.some(({ node }) => !node)) continue;
      // One of several children stays put here: centring each over the shared source would pull
      // them all to one spot. The next pass can centre the source over them instead.
      if (sources.length === 1 && known(outgoing.get(known(sources[0]).id)).length > 1) continue;
      const [before, after] = [layer[at - 1], layer[at + 1]];
      // The item before has already been moved, the one after has not. If both limits clash,
      // `least` wins, which keeps the order in the layer.
      const least = before ? endOf(before) + gap : -Infinity;
      const most = after ? after.position - gap - item.extent : Infinity;
      item.position = Math.max(least, Math.min(most, centredOver(sources, item.extent)));
    }

  // Going backwards means that children have their places before a parent is centred over them.
  for (const layer of layers.toReversed()) {
    let end = -Infinity;
    for (const item of layer) {
      if (isCancelled()) return false;
      const passing = sourcesOf(item).filter(({ node }) => !node);
      if (item.node && passing.length > 0) {
        const centre = Math.max(...passing.map(({ position, extent }) => position + extent / 2));
        item.position = Math.max(item.position, centre - item.extent / 2);
      } else if (item.node) {
        const children = alignedEdges(outgoing.get(item.id) ?? []).flatMap(({ target }) =>
          ranks.get(target) === item.rank + 1 && known(incoming.get(target)).length === 1
            ? known(items.get(target))
            : [],
        );
        if (children.length > 0) item.position = centredOver(children, item.extent);
      }
      item.position = Math.max(item.position, end + gap);
      end = endOf(item);
    }
  }

  centreMerges(layers, gap);

  if (items.size === workNodes.length) {
    const offsets = computeAlignedBranchOffsets(workNodes, workEdges, crossExtent, gap);
    for (const [id, position] of offsets ?? []) known(items.get(id)).position = position;
  }

  const placed = workNodes.map(({ id }) => known(items.get(id)).position);
  // With a smallest requested position of 40 and a smallest computed one of -10, everything moves
  // by 50, so the graph keeps its edge.
  const shift = Math.min(...workNodes.map((node) => node[cross])) - Math.min(...placed);
  for (const item of items.values()) item.position += shift;
  return true;
}
