/*
 * Reduces a nested graph to what one level of it needs for its layout. Projection rewrites edges
 * between deep nodes as edges between the level's members, and turns each route that leaves a
 * member, runs outside the group and returns to another member into one edge with a minimum gap.
 * Condensing then takes the projected edges, finds members that lead to one another, and replaces
 * the edges among them with a common layer and an offset for each member. Anchors are translated
 * along the way, so distances still refer to the real nodes.
 */
import type {
  OrchestrationLayoutDirection,
  OrchestrationPoint,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import { known } from "./known.ts";
import {
  axesOf,
  compareLayoutIds,
  type IsCancelled,
  type OrchestrationLayoutEdge,
  type OrchestrationLayoutNode,
} from "./records.ts";

/** The nodes in an order in which every edge leads on. */
function topologicalOrder(
  nodes: readonly OrchestrationLayoutNode[],
  outgoing: ReadonlyMap<string, readonly OrchestrationLayoutEdge[]>,
): Set<string> {
  // Counts the edges into each node that have not been followed yet; a node joins the order when
  // its count reaches zero. Nodes on a cycle, or behind one, never do and are left out.
  const left = new Map(nodes.map(({ id }) => [id, 0]));
  for (const edges of outgoing.values())
    for (const { target } of edges) left.set(target, known(left.get(target)) + 1);
  const order = new Set([...left.keys()].filter((id) => left.get(id) === 0).sort(compareLayoutIds));
  // The Set grows while it is iterated, so it serves as both queue and result.
  for (const id of order)
    for (const { target } of outgoing.get(id) ?? []) {
      const count = known(left.get(target)) - 1;
      left.set(target, count);
      if (count === 0) order.add(target);
    }
  return order;
}

/**
 * The edges between the members of a group, or of the top level: those between nodes in them, and one for each way
 * that leaves the group and comes back to another member.
 */
export function projectEdgesToGroupLevel(
  nodes: ReadonlyMap<string, OrchestrationLayoutNode>,
  edges: readonly OrchestrationLayoutEdge[],
  representativeOf: (id: string) => string | undefined,
  direction: OrchestrationLayoutDirection,
  isCancelled: IsCancelled,
  pathGap: number,
): OrchestrationLayoutEdge[] {
  const { flow, flowExtent } = axesOf(direction);
  const outgoing = Map.groupBy(edges, ({ source }) => source);
  const order = topologicalOrder([...nodes.values()], outgoing);
  const ids = new Set(edges.map(({ id }) => id));
  const projected: OrchestrationLayoutEdge[] = [];

  function anchorIn(
    representative: string,
    id: string,
    anchor: OrchestrationPoint | undefined,
    isSource: boolean,
  ): OrchestrationPoint | undefined {
    // An anchor on the member itself is already relative to it. For a deeper node it is moved into
    // the member's coordinates: a node at x 130 in a group at x 100 with an anchor at 80 gives
    // 110.
    if (id === representative) return anchor;
    const node = known(nodes.get(id));
    const outer = known(nodes.get(representative));
    const along = isSource ? node[flowExtent] : 0;
    const { x, y } =
      anchor ?? (direction === "DOWN" ? { x: node.width / 2, y: along } : { x: along, y: node.height / 2 });
    return { x: node.x - outer.x + x, y: node.y - outer.y + y };
  }

  // The two edges differ only for a way back: `first` gives the source side and the general
  // fields, `last` the target side.
  function add(
    first: OrchestrationLayoutEdge,
    last: OrchestrationLayoutEdge,
    source: string,
    target: string,
    further: Partial<OrchestrationLayoutEdge>,
  ): void {
    projected.push({
      ...first,
      ...further,
      source,
      target,
      targetPort: last.targetPort ?? first.targetPort,
      sourceAnchor: anchorIn(source, first.source, first.sourceAnchor, true),
      targetAnchor: anchorIn(target, last.target, last.targetAnchor, false),
    });
  }

  const exitOf = ({ source, sourceAnchor }: OrchestrationLayoutEdge) =>
    sourceAnchor?.[flow] ?? known(nodes.get(source))[flowExtent];
  const entryOf = ({ targetAnchor }: OrchestrationLayoutEdge) => targetAnchor?.[flow] ?? 0;

  function addWaysBack(edge: OrchestrationLayoutEdge, from: string): void {
    // The span starts with the distance from the source's end to its actual exit, which is 0
    // without anchors. The first gap is added only when the way is finished.
    const span = exitOf(edge) - known(nodes.get(edge.source))[flowExtent] - entryOf(edge);
    // For each node, the longest way found so far and the edge by which it arrives.
    const longest = new Map([[edge.target, { last: edge, span }]]);
    // In topological order, all ways into a node have been compared before it is passed on from.
    for (const id of order) {
      const way = longest.get(id);
      if (!way) continue;
      const to = representativeOf(id);
      // A way ends at the first other member it meets. One that comes back to the member it left
      // is followed further. Through an outside node 100 long, with a gap of 50, the minimum gap
      // becomes 50 + 100 + 50 = 200.
      if (to !== undefined && to !== from) {
        let pathId = `\0${JSON.stringify([edge.id, way.last.id, from, to])}`;
        while (ids.has(pathId)) pathId += ":";
        ids.add(pathId);
        add(edge, way.last, from, to, { id: pathId, minimumGap: Math.max(0, pathGap + way.span) });
        continue;
      }
      for (const next of outgoing.get(id) ?? []) {
        const known = longest.get(next.target);
        const reached = way.span + exitOf(next) + pathGap - entryOf(next);
        // Equal spans are settled by edge id, because the last edge determines the port and the
        // anchor.
        if (!known || reached > known.span || (reached === known.span && next.id < known.last.id))
          longest.set(next.target, { last: next, span: reached });
      }
    }
  }

  for (const edge of edges) {
    // Cancelling returns the edges gathered so far and reports nothing itself.
    if (isCancelled()) break;
    const source = representativeOf(edge.source);
    const target = representativeOf(edge.target);
    if (source === undefined || source === target) continue;
    if (target === undefined) addWaysBack(edge, source);
    else add(edge, edge, source, target, {});
  }
  return projected;
}

export interface CondensedLevel {
  readonly edges: readonly OrchestrationLayoutEdge[];
  /** Only when there are cycles: the members' layers, and how far each stands back in its layer. */
  readonly cycles?: {
    readonly rankHints: ReadonlyMap<string, number>;
    readonly offsets: ReadonlyMap<string, number>;
  };
}

/** Tarjan's algorithm; the parts that others lead to come first. */
function stronglyConnectedComponents(
  members: readonly string[],
  outgoing: ReadonlyMap<string, readonly OrchestrationLayoutEdge[]>,
): string[][] {
  const components: string[][] = [];
  const indexes = new Map<string, number>();
  const stack: string[] = [];
  const pending = new Set<string>();
  // Returns the lowest index that the node can reach among those still on the stack. If that is
  // its own, everything from it upwards on the stack is one component.
  function visit(id: string): number {
    const index = indexes.size;
    let lowest = index;
    indexes.set(id, index);
    stack.push(id);
    pending.add(id);
    for (const { target } of outgoing.get(id) ?? [])
      if (!indexes.has(target)) lowest = Math.min(lowest, visit(target));
      else if (pending.has(target)) lowest = Math.min(lowest, known(indexes.get(target)));
    if (lowest === index) {
      const component = stack.splice(stack.indexOf(id));
      for (const member of component) pending.delete(member);
      components.push(component);
    }
    return lowest;
  }
  for (const id of members) if (!indexes.has(id)) visit(id);
  return components;
}

/** Two groups can lead to each other without a cycle among the nodes in them: then they share a layer. */
export function condenseStronglyConnectedComponents(
  members: readonly string[],
  edges: readonly OrchestrationLayoutEdge[],
  nodes: ReadonlyMap<string, OrchestrationLayoutNode>,
  direction: OrchestrationLayoutDirection,
  pathGap: number,
): CondensedLevel {
  const { flow, flowExtent } = axesOf(direction);
  const outgoing = Map.groupBy(edges, ({ source }) => source);
  const components = stronglyConnectedComponents(members, outgoing);
  // As many components as members means that no two lead to each other, so the edges can stay as
  // they are.
  if (components.length === members.length) return { edges };

  const componentOf = new Map(
    components.flatMap((component, at) => component.map((id) => [id, at] as const)),
  );
  const isInner = ({ source, target }: OrchestrationLayoutEdge) =>
    componentOf.get(source) === componentOf.get(target);
  const ranks = components.map(() => 0);
  // Components come with targets first, so counting down visits each one after all that lead to
  // it, and its rank is final by then.
  for (let at = components.length - 1; at >= 0; at -= 1)
    for (const edge of known(components[at]).flatMap((id) => outgoing.get(id) ?? [])) {
      const target = known(componentOf.get(edge.target));
      if (target !== at) ranks[target] = Math.max(known(ranks[target]), known(ranks[at]) + 1);
    }

  const offsets = new Map(members.map((id) => [id, 0]));
  const innerEdges = Map.groupBy(edges.filter(isInner), ({ source }) => known(componentOf.get(source)));
  for (const [at, component] of components.entries()) {
    let hasChanged = true;
    // Offsets that can settle do so within as many passes as there are members. If the last pass
    // still changes one, they would keep growing round a loop, and the whole component goes back
    // to zero.
    for (let pass = 0; hasChanged && pass < component.length; pass += 1) {
      hasChanged = false;
      for (const { source, target, sourceAnchor, targetAnchor } of innerEdges.get(at) ?? []) {
        const exit = sourceAnchor?.[flow] ?? known(nodes.get(source))[flowExtent];
        // A source at offset 0 with its exit at 80, a target anchor at 30 and a gap of 50 put the
        // target at 100.
        const offset = known(offsets.get(source)) + exit - (targetAnchor?.[flow] ?? 0) + pathGap;
        if (offset <= known(offsets.get(target))) continue;
        offsets.set(target, offset);
        hasChanged = true;
      }
    }
    if (hasChanged) for (const id of component) offsets.set(id, 0);
  }
  return {
    edges: edges.filter((edge) => !isInner(edge)),
    cycles: {
      rankHints: new Map(members.map((id) => [id, known(ranks[known(componentOf.get(id))])])),
      offsets,
    },
  };
}
