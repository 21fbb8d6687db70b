/*
 * Lays out a graph's main way through the given layout function, then each piece beside it alone,
 * and puts those pieces into lanes on either side. The inner functions share `starts`, the
 * position of each node across the flow, and `lanes`, so their order counts: approvals are aligned
 * before branches are measured, and every branch has its lane before lanes get a position.
 * Positions along the flow are worked out last, from the ranks. Undefined means that this way of
 * laying out doesn't apply, while a failed partial layout is returned as it is.
 */
import type { OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import { connectedComponents } from "./components.ts";
import { known } from "./known.ts";
import { computeLayerGap } from "./layerGap.ts";
import { findReconvergentMergeTargets } from "./mergeTargets.ts";
import {
  axesOf,
  compareInEnglish,
  compareLayoutIds,
  isInBounds,
  isPrimary,
  layoutSuccess,
  nodeGapOf,
  placedNodes,
  pointOn,
  type OrchestrationLayoutEdge,
  type OrchestrationLayoutNode,
  type OrchestrationLayoutRequest,
  type OrchestrationLayoutResult,
} from "./records.ts";

/**
 * Left is towards smaller values on the cross axis and right towards larger ones, whichever way
 * the graph flows.
 */
type Side = "left" | "right";

/**
 * Shared by branches whose ranks don't overlap. They hold the same object, so a start set later
 * reaches all of them.
 */
interface Lane {
  /**
   * The highest rank taken so far; a branch may join only if it begins beyond it.
   */
  last: number;
  width: number;
  /** Of the branches in it, the outermost they must stand clear of. */
  boundary: number;
  /**
   * Stays 0 until placeLanes has run.
   */
  start: number;
}

interface SideBranch {
  /** As they stand when laid out alone. */
  readonly members: readonly OrchestrationLayoutNode[];
  /**
   * Lowest and highest rank of the members, both inclusive.
   */
  readonly first: number;
  readonly last: number;
  /**
   * Taken off a member's cross position, this gives its offset within the branch.
   */
  readonly minimum: number;
  readonly width: number;
  readonly boundaries: Readonly<Record<Side, number>>;
  /**
   * Edges from the main way into the branch, one for each source, port order and target, so that
   * parallel edges aren't weighed twice.
   */
  readonly feeders: readonly OrchestrationLayoutEdge[];
}

/** The nodes on the main way through the graph; undefined when there is nothing beside it. */
function spineOf({ nodes, edges }: OrchestrationLayoutRequest) {
  const merges = findReconvergentMergeTargets(nodes, edges);
  const spineEdges = edges.filter(
    (edge) => (edge.alignAllBranches || isPrimary(edge)) && !merges.has(edge.target),
  );
  // Nodes that nothing leads to start the main way. If there are none, as in a pure cycle, the
  // spine is empty and the layout doesn't apply.
  const entered = new Set(edges.map(({ target }) => target));
  const outgoing = Map.groupBy(spineEdges, ({ source }) => source);
  const spine = new Set(nodes.filter(({ id }) => !entered.has(id)).map(({ id }) => id));
  // The set grows while it is walked; each id is visited once, so cycles end.
  for (const id of spine) for (const { target } of outgoing.get(id) ?? []) spine.add(target);
  // Something must be left over beside the main way, and none of it may lead back in: a lane has
  // no place for an edge that rejoins the spine.
  const applies =
    spine.size > 0 &&
    spine.size < nodes.length &&
    !edges.some(({ source, target }) => !spine.has(source) && spine.has(target));
  return applies ? { spine, edges: spineEdges.filter(({ source }) => spine.has(source)) } : undefined;
}

/** Lays out the main way first, and beside it, in lanes, what branches off; undefined when that can't be told. */
export function layoutPrimarySpineWithSideLanes(
  request: OrchestrationLayoutRequest,
  ranks: ReadonlyMap<string, number>,
  layout: (part: OrchestrationLayoutRequest) => OrchestrationLayoutResult,
): OrchestrationLayoutResult | undefined {
  const { nodes, edges, direction } = request;
  if (request.scope !== "ALL") return undefined;
  // Lanes move nodes freely and know nothing of containers, so one such node rules the whole graph
  // out.
  if (nodes.some((node) => node.frozen || node.decoration || node.isGroup || node.groupId !== undefined))
    return undefined;
  const main = spineOf(request);
  if (!main) return undefined;
  const { spine } = main;

  const axes = axesOf(direction);
  const { cross, crossExtent } = axes;
  const gap = nodeGapOf(request);
  const spineNodes = nodes.filter(({ id }) => spine.has(id));
  const spineLayout = layout({ ...request, nodes: spineNodes, edges: main.edges });
  if (!spineLayout.ok) return spineLayout;

  const extents = new Map(nodes.map((node) => [node.id, node[crossExtent]]));
  const starts = new Map(placedNodes(spineNodes, spineLayout).map((node) => [node.id, node[cross]]));
  const startOf = (id: string) => known(starts.get(id));
  const endOf = (id: string) => startOf(id) + known(extents.get(id));
  const centreOf = (id: string) => startOf(id) + known(extents.get(id)) / 2;
  const rankOf = (id: string) => known(ranks.get(id));
  const outgoing = Map.groupBy(edges, ({ source }) => source);
  const onward = Map.groupBy(main.edges, ({ source }) => source);

  // Has to come before the branches are measured, because their boundaries are read from the
  // shifted starts.
  alignApprovals();
  const branches: SideBranch[] = [];
  const outside = nodes.filter(({ id }) => !spine.has(id));
  for (const members of connectedComponents(outside, edges)) {
    const ids = new Set(members.map(({ id }) => id));
    // Within the branch all edges count alike, so the kind that set one beside the main way is
    // overwritten in a copy.
    const alone = layout({
      ...request,
      nodes: outside.filter(({ id }) => ids.has(id)),
      edges: edges
        .filter(({ source, target }) => ids.has(source) && ids.has(target))
        .map((edge) => ({ ...edge, branchKind: "PRIMARY" })),
    });
    if (!alone.ok) return alone;
    branches.push(measureBranch(placedNodes(members, alone), ids));
  }
  // Lanes are reused by comparing ranks, which works only if branches come by rising first rank.
  // The ids settle ties, so the outcome doesn't hang on the order in which branches were found.
  branches.sort(
    (one, other) =>
      one.first - other.first ||
      one.last - other.last ||
      compareLayoutIds(known(one.members[0]).id, known(other.members[0]).id),
  );

  const lanes: Record<Side, Lane[]> = { left: [], right: [] };
  // Choosing and taking alternate, so each branch sees the lanes that earlier ones have filled.
  const placed = branches.map((branch) => {
    const side = chooseSide(branch);
    return { ...branch, side, lane: takeLane(branch, side) };
  });
  // Waits until all lanes are taken, since a later branch can still widen a lane or push its
  // boundary outwards.
  placeLanes();
  placeBranches();
  return result();

  /** Makes room for the rejected way of an approval whose approved way goes straight on. */
  function alignApprovals(): void {
    // Goes down the ranks so that an approval further on is centred after the shifts before it.
    const byRank = [...spine].sort(
      (one, other) => rankOf(one) - rankOf(other) || compareInEnglish(one, other),
    );
    for (const id of byRank) {
      const outcomes = (outgoing.get(id) ?? []).filter(
        (edge) => edge.approvalSource && edge.alignAllBranches,
      );
      const [inner = [], outer = []] = [true, false].map((isInner) =>
        outcomes.filter(({ target }) => spine.has(target) === isInner),
      );
      const [edge] = inner;
      // Needs exactly one way that stays on the spine and at least one that leaves it.
      if (!edge || inner.length > 1 || outer.length === 0) continue;
      // The ways that leave must all have their ports on the same side of the one that stays; an
      // equal order or a mix leaves no clear side to free.
      const [side = 0, ...others] = new Set(
        outer.map(({ sourcePortOrder }) => Math.sign(sourcePortOrder - edge.sourcePortOrder)),
      );
      if (side === 0 || others.length > 0) continue;

      // Half the target's extent plus half the gap. With 200 and 48 the target's centre goes 124
      // to one side of the approval's, so a node of equal size centred 124 to the other side is
      // exactly one gap away.
      const room = (known(extents.get(edge.target)) + gap) / 2;
      const shift = centreOf(id) - side * room - centreOf(edge.target);
      const moving = new Set([edge.target]);
      // Everything further along the main way moves too, which keeps its inner alignment.
      for (const member of moving) for (const { target } of onward.get(member) ?? []) moving.add(target);
      // If another node outside the moving ones leads into them, the shift would pull them away
      // from it.
      const isEntered = edges.some(
        ({ source, target }) => moving.has(target) && !moving.has(source) && source !== id,
      );
      // True if a moved node would come closer than the gap to a spine node of its rank that stays
      // put.
      const isBlocked = () =>
        moving
          .values()
          .some((member) =>
            spine
              .values()
              .some(
                (other) =>
                  !moving.has(other) &&
                  rankOf(other) === rankOf(member) &&
                  startOf(member) + shift < endOf(other) + gap &&
                  endOf(member) + shift + gap > startOf(other),
              ),
          );
      if (isEntered || isBlocked()) continue;
      for (const member of moving) starts.set(member, startOf(member) + shift);
    }
  }

  function measureBranch(members: readonly OrchestrationLayoutNode[], ids: ReadonlySet<string>): SideBranch {
    const memberRanks = members.map(({ id }) => rankOf(id));
    const last = Math.max(...memberRanks);
    const minimum = Math.min(...members.map((member) => member[cross]));
    const width = Math.max(...members.map((member) => member[cross] + member[crossExtent])) - minimum;
    const feeders = edges.filter(({ source, target }) => spine.has(source) && ids.has(target));
    const sources = feeders.map(({ source }) => source);
    const nearest = Math.min(...sources.map(rankOf));
    // The spine nodes that the branch passes: for a source at rank 1 and a branch ending at rank
    // 4, those of ranks 2 to 4. If there are none, the sources themselves are the measure.
    const beside = [...spine].filter((id) => rankOf(id) > nearest && rankOf(id) <= last);
    const references = beside.length > 0 ? beside : sources;
    // The centre terms put the branch's middle at least a gap beyond each source's. With a source
    // centred at 500, a width of 200 and a gap of 48, the left boundary is at most 600, so the
    // branch spans at most 352 to 552, centred at 452.
    return {
      members,
      first: Math.min(...memberRanks),
      last,
      minimum,
      width,
      boundaries: {
        left: Math.min(...references.map(startOf), ...sources.map((id) => centreOf(id) + width / 2)),
        right: Math.max(...references.map(endOf), ...sources.map((id) => centreOf(id) - width / 2)),
      },
      feeders: [
        ...new Map(
          feeders.map((edge) => [JSON.stringify([edge.source, edge.sourcePortOrder, edge.target]), edge]),
        ).values(),
      ],
    };
  }

  /** The side where the branch's edges cross fewer of the main way, or else are shorter. */
  function chooseSide(branch: SideBranch): Side {
    // Only estimates, without touching the lanes: the start comes from this branch's own boundary
    // and the lanes further in, and may differ from the final one.
    const trial = (side: Side) => {
      // Must pick the same lane as takeLane. When none is free, all lanes lie further in than the
      // new one.
      const free = lanes[side].findIndex(({ last }) => last < branch.first);
      const before = free < 0 ? lanes[side] : lanes[side].slice(0, free);
      const width = Math.max(branch.width, lanes[side][free]?.width ?? 0);
      const inner = before.reduce((sum, lane) => sum + lane.width + gap, 0);
      const start =
        side === "left"
          ? branch.boundaries.left - inner - gap - width
          : branch.boundaries.right + inner + gap;
      let crossings = 0;
      let length = 0;
      for (const edge of branch.feeders) {
        const target = known(branch.members.find(({ id }) => id === edge.target));
        const exit =
          startOf(edge.source) + (edge.sourceAnchor?.[cross] ?? known(extents.get(edge.source)) / 2);
        const entry = start + target[cross] - branch.minimum + target[crossExtent] / 2;
        length += Math.abs(exit - entry);
        for (const other of onward.get(edge.source) ?? []) {
          const apart =
            edge.sourceAnchor && other.sourceAnchor
              ? edge.sourceAnchor[cross] - other.sourceAnchor[cross]
              : 0;
          // Anchors decide when they are more than 0.5 apart, otherwise the port order does.
          const order = Math.abs(apart) > 0.5 ? apart : edge.sourcePortOrder - other.sourcePortOrder;
          // Going left crosses each main edge that leaves further left. A feeder of order 1 beside
          // a main edge of order 0 costs one crossing on the left and none on the right; equal
          // orders cost nothing.
          if (side === "left" ? order > 0 : order < 0) crossings += 1;
        }
      }
      return { crossings, length };
    };
    const [left, right] = [trial("left"), trial("right")];
    if (left.crossings !== right.crossings) return left.crossings < right.crossings ? "left" : "right";
    // A tie goes to the right.
    return left.length < right.length - Number.EPSILON ? "left" : "right";
  }

  function takeLane({ first, last, width, boundaries }: SideBranch, side: Side): Lane {
    const outermost = side === "left" ? Math.min : Math.max;
    const free = lanes[side].find((lane) => lane.last < first);
    if (!free) {
      const lane = { last, width, boundary: boundaries[side], start: 0 };
      lanes[side].push(lane);
      return lane;
    }
    // Always a rise, as the lane was free only because its last rank lay before this branch's
    // first.
    free.last = last;
    free.width = Math.max(free.width, width);
    free.boundary = outermost(free.boundary, boundaries[side]);
    return free;
  }

  // Works outwards from the spine. On the left with a gap of 48, a lane with boundary 400 and
  // width 200 starts at 152, and the next, with boundary 500 and width 100, at 4.
  function placeLanes(): void {
    let edge = Infinity;
    for (const lane of lanes.left) {
      edge = Math.min(lane.boundary, edge) - gap - lane.width;
      lane.start = edge;
    }
    edge = -Infinity;
    for (const lane of lanes.right) {
      lane.start = Math.max(lane.boundary + gap, edge);
      edge = lane.start + lane.width + gap;
    }
  }

  function placeBranches(): void {
    const outsidePlaced: string[] = [];
    for (const { members, first, last, minimum, width, side, lane } of placed) {
      // Nodes of earlier branches on the ranks that this one spans.
      const blockers = outsidePlaced.filter((id) => rankOf(id) >= first && rankOf(id) <= last);
      let { start } = lane;
      const inTheWay = () =>
        blockers.filter((id) => start < endOf(id) + gap && start + width + gap > startOf(id));
      // Each step moves outwards past all nodes in the way, then looks again, because the new
      // place may meet others. It ends since a passed node can't be met again.
      for (let ids = inTheWay(); ids.length > 0; ids = inTheWay())
        start =
          side === "left"
            ? Math.min(...ids.map((id) => startOf(id) - gap - width))
            : Math.max(...ids.map((id) => endOf(id) + gap));
      for (const member of members) {
        starts.set(member.id, start + member[cross] - minimum);
        outsidePlaced.push(member.id);
      }
    }
  }

  function result(): OrchestrationLayoutResult | undefined {
    const layers = Map.groupBy(nodes, ({ id }) => rankOf(id));
    const layerStarts: number[] = [];
    let flow = Math.min(...nodes.map((node) => node[axes.flow]));
    // A rank without nodes has no depth but still adds its gap.
    for (let rank = 0; rank <= Math.max(...layers.keys()); rank += 1) {
      layerStarts.push(flow);
      const deepest = Math.max(0, ...(layers.get(rank) ?? []).map((node) => node[axes.flowExtent]));
      flow += deepest + computeLayerGap(request, ranks, rank);
    }
    // Brings the smallest cross position back to where the request's nodes had it, so that the
    // graph doesn't drift with each layout.
    const shift = Math.min(...nodes.map((node) => node[cross])) - Math.min(...starts.values());
    const positions = new Map<string, OrchestrationPoint>(
      nodes.map(({ id }) => [id, pointOn(axes, known(layerStarts[rankOf(id)]), startOf(id) + shift)]),
    );
    // A single node out of bounds discards the whole result, and the caller gets the same
    // undefined as when the layout doesn't apply.
    return nodes.every((node) => isInBounds({ ...node, ...known(positions.get(node.id)) }))
      ? layoutSuccess(request, positions)
      : undefined;
  }
}
