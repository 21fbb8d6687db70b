/*
 * Looks for edges whose drawn line would run behind a node and gives them turns that avoid it.
 * Nodes become boxes on a cross and a flow axis, so everything below is worked out as if the flow
 * ran down. For each edge, `anotherWay` tests the present line with `isFree` and then tries
 * candidates in order of preference, taking the first free one. An edge keeps its route when it is
 * already free, can't be judged here or has no free candidate.
 */
import type { OrchestrationLayoutDirection } from "@corvane/client-sdk/orchestrations/graph.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import type { PositionedNode } from "../../layout/edgeRouting.ts";
import { axesOf, type OrchestrationLayoutEdge } from "../../layout/records.ts";
import { edgeTurns, type DrawnRoute, type EdgeEnds, type EdgeTurns } from "./edgePath.ts";

/** A line this close to a node seems to end there. */
const MARGIN = 4;

/** As if the flow ran down. */
interface Box {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

function isFree(
  { source, target }: EdgeEnds,
  { turn, lane, entry = turn }: EdgeTurns,
  others: readonly Box[],
) {
  // Down to the turn, across to the lane, along it to the entry, across to the target and down
  // into it. Without an entry of its own, the stretch along the lane shrinks to a point. The
  // downward runs must be given from top to bottom, as their ends aren't sorted below.
  const runs = [
    [source.x, source.x, source.y, turn],
    [source.x, lane, turn, turn],
    [lane, lane, turn, entry],
    [lane, target.x, entry, entry],
    [target.x, target.x, entry, target.y],
  ] as const;
  return !others.some(({ left, right, top, bottom }) =>
    runs.some(
      ([from, to, start, end]) =>
        Math.min(from, to) < right + MARGIN &&
        Math.max(from, to) > left - MARGIN &&
        start < bottom + MARGIN &&
        end > top - MARGIN,
    ),
  );
}

/** The routes, with another way for each edge that would run behind a node and need not. */
export function passNodes(
  nodes: readonly PositionedNode[],
  edges: readonly OrchestrationLayoutEdge[],
  direction: OrchestrationLayoutDirection,
  clearance: number,
  routes: Readonly<Record<string, DrawnRoute>>,
): Readonly<Record<string, DrawnRoute>> {
  const { flow, flowExtent, cross, crossExtent } = axesOf(direction);
  const boxes = new Map(
    nodes.map((node) => [
      node.id,
      {
        parentId: node.parentId,
        left: node[cross],
        right: node[cross] + node[crossExtent],
        top: node[flow],
        bottom: node[flow] + node[flowExtent],
      },
    ]),
  );
  // Only boxes with the same parent are compared; a surrounding group would otherwise seem to
  // block every edge inside it.
  const siblings = Map.groupBy(boxes.values(), ({ parentId }) => parentId);

  function anotherWay(edge: OrchestrationLayoutEdge): DrawnRoute | undefined {
    const [source, target] = [boxes.get(edge.source), boxes.get(edge.target)];
    if (!source || !target || source.parentId !== target.parentId) return undefined;
    // Tools are given from the side.
    if (edge.targetPort !== undefined && edge.targetPort !== "in") return undefined;
    // The first and last heights for a turn. From a bottom of 100 to a top of 172, a clearance of
    // 30 leaves 130 to 142, while 40 leaves no room.
    const [first, last] = [source.bottom + clearance, target.top - clearance];
    if (first >= last) return undefined;
    // Boxes wholly above the source or below the target's top can't be in the way.
    const others = (siblings.get(source.parentId) ?? []).filter(
      (box) =>
        box !== source && box !== target && box.bottom + MARGIN > source.top && box.top - MARGIN < target.top,
    );
    if (others.length === 0) return undefined;
    // Failures leave at the side.
    const leavesAside = edge.branchKind === "ERROR";
    const start = leavesAside
      ? { x: source.right, y: (source.top + source.bottom) / 2 }
      : { x: (source.left + source.right) / 2, y: source.bottom };
    const ends = { source: start, target: { x: (target.left + target.right) / 2, y: target.top } };
    const route = ownValue(routes, edge.id);
    const turns = edgeTurns(ends, route);
    if (!turns || isFree(ends, turns, others)) return undefined;

    const distance = (lane: number) => Math.abs(lane - ends.source.x) + Math.abs(lane - ends.target.x);
    // Lanes just past either side of each box, the shortest detour first; of two equal ones, the
    // one with the larger coordinate.
    const beside = others
      .flatMap(({ left, right }) => [left - clearance, right + clearance])
      .sort((one, other) => distance(one) - distance(other) || other - one);
    const turn = route?.sourceBend ?? first;
    const entry = route?.targetBend ?? last;
    // In order of preference: straight into the target, the lane of the present route, then the
    // lanes beside the boxes.
    const lanes = [ends.target.x, ...(route ? [route.lane] : []), ...new Set(beside)];
    const found = [
      ...(leavesAside ? lanes.filter((lane) => lane > source.right) : []).map((lane) => ({
        turn: start.y + clearance,
        lane,
        entry,
      })),
      { turn, lane: ends.target.x },
      { turn: entry, lane: ends.target.x },
      ...lanes.map((lane) => ({ turn, lane, entry })),
    ].find((way: EdgeTurns) => (way.entry ?? way.turn) >= way.turn && isFree(ends, way, others));
    return found && { exitOffset: clearance, entryOffset: clearance, lane: found.lane, turns: found };
  }

  const changed = edges.flatMap((edge) => {
    const way = anotherWay(edge);
    return way ? [[edge.id, way] as const] : [];
  });
  // With nothing to change, the caller gets its own object back.
  return changed.length > 0 ? { ...routes, ...Object.fromEntries(changed) } : routes;
}
