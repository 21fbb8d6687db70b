/*
 * Layers a graph by its longest paths: nodes are taken in topological order, and each pushes its
 * targets at least one layer behind itself. Ids decide which of several ready nodes goes first, so
 * the order in which the request lists them doesn't show in the result. Decorations, and edges
 * that touch one, stay out. A cancelled layout or a cycle gives a failure in place of the ranking.
 */
import { known } from "./known.ts";
import {
  compareLayoutIds,
  layoutFailure,
  type IsCancelled,
  type OrchestrationLayoutEdge,
  type OrchestrationLayoutFailure,
  type OrchestrationLayoutNode,
  type OrchestrationLayoutRequest,
} from "./records.ts";

export interface LayoutRanking {
  /** All nodes but decorations, by id. */
  readonly workNodes: readonly OrchestrationLayoutNode[];
  /** Those between them, one for each source port and target. */
  readonly workEdges: readonly OrchestrationLayoutEdge[];
  readonly ranks: ReadonlyMap<string, number>;
  readonly topologicalOrder: readonly OrchestrationLayoutNode[];
}

/** Gives every node the first layer behind all that lead to it. */
export function rankNodes(
  request: OrchestrationLayoutRequest,
  isCancelled: IsCancelled,
): LayoutRanking | OrchestrationLayoutFailure {
  const workNodes = request.nodes
    .filter(({ decoration }) => !decoration)
    .sort((one, other) => compareLayoutIds(one.id, other.id));
  const places = new Map(workNodes.map(({ id }, place) => [id, place]));
  const sorted = request.edges
    .filter(({ source, target }) => places.has(source) && places.has(target))
    .sort(
      (one, other) =>
        compareLayoutIds(one.source, other.source) ||
        one.sourcePortOrder - other.sourcePortOrder ||
        compareLayoutIds(one.target, other.target) ||
        compareLayoutIds(one.id, other.id),
    );
  // Sorting has put edges of equal source, port and target side by side, so a look at the one
  // before finds the repeats. The smallest id stays.
  const workEdges = sorted.filter((edge, at) => {
    const before = sorted[at - 1];
    return (
      before?.source !== edge.source ||
      before.sourcePortOrder !== edge.sourcePortOrder ||
      before.target !== edge.target
    );
  });

  // The hint is a floor, as ranks are only raised later. In A → B → C with a hint of 3 on B, the
  // ranks are 0, 3 and 4; without it 0, 1 and 2.
  const ranks = new Map(workNodes.map(({ id, rankHint = 0 }) => [id, rankHint]));
  const outgoing = Map.groupBy(workEdges, ({ source }) => source);
  const left = new Map(workNodes.map(({ id }) => [id, 0]));
  for (const { target } of workEdges) left.set(target, known(left.get(target)) + 1);

  const ready = workNodes.filter(({ id }) => left.get(id) === 0);
  const topologicalOrder: OrchestrationLayoutNode[] = [];
  for (let node = ready.shift(); node; node = ready.shift()) {
    if (isCancelled()) return layoutFailure(request, "CANCELLED");
    topologicalOrder.push(node);
    const next = known(ranks.get(node.id)) + 1;
    for (const { target } of outgoing.get(node.id) ?? []) {
      if (known(ranks.get(target)) < next) ranks.set(target, next);
      const count = known(left.get(target)) - 1;
      left.set(target, count);
      if (count > 0) continue;
      // Keeps `ready` sorted by place: with 1 and 4 waiting, 2 goes between them.
      const place = known(places.get(target));
      const before = ready.findIndex(({ id }) => known(places.get(id)) > place);
      ready.splice(before < 0 ? ready.length : before, 0, known(workNodes[place]));
    }
  }
  if (topologicalOrder.length < workNodes.length) {
    // Nodes behind a cycle never reach zero either, so they are named too.
    const unranked = [...left].filter(([, count]) => count > 0).map(([id]) => id);
    return layoutFailure(request, "CYCLE", unranked);
  }
  return { workNodes, workEdges, ranks, topologicalOrder };
}
