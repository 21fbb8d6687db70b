import type {
  OrchestrationLayoutDirection,
  OrchestrationPoint,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationEdgeRoute } from "../../layout/edgeRouting.ts";

const RADIUS = 8;
/** Closer than this, two runs are one. */
const SAME = 1;

export interface EdgeEnds {
  readonly source: OrchestrationPoint;
  readonly target: OrchestrationPoint;
}

export interface EdgePath {
  readonly path: string;
  /** Where its name and its button stand. */
  readonly label: OrchestrationPoint;
}

/** Of an edge that runs down: where it turns into its lane, and out of it again unless its target is there. */
export interface EdgeTurns {
  readonly turn: number;
  readonly lane: number;
  readonly entry?: number | undefined;
}

export interface DrawnRoute extends OrchestrationEdgeRoute {
  /** Found by the canvas where the route would lead behind a node. */
  readonly turns?: EdgeTurns;
}

/** Straight runs with rounded corners. */
function roundedPath(points: readonly OrchestrationPoint[]): string {
  const [first, ...rest] = points;
  if (!first) return "";
  let path = `M${first.x} ${first.y}`;
  let before = first;
  for (const [index, corner] of rest.entries()) {
    const after = rest[index + 1];
    if (!after) {
      path += `L${corner.x} ${corner.y}`;
      break;
    }
    const toward = (other: OrchestrationPoint) => {
      const [dx, dy] = [other.x - corner.x, other.y - corner.y];
      const share = Math.min(RADIUS / Math.hypot(dx, dy), 0.5);
      return { x: corner.x + dx * share, y: corner.y + dy * share };
    };
    const [from, to] = [toward(before), toward(after)];
    path += `L${from.x} ${from.y}Q${corner.x} ${corner.y} ${to.x} ${to.y}`;
    before = corner;
  }
  return path;
}

/** Undefined when the target isn't below the source. */
export function edgeTurns(
  { source, target }: EdgeEnds,
  route: DrawnRoute | undefined,
): EdgeTurns | undefined {
  const room = target.y - source.y;
  if (room < 2 * RADIUS) return undefined;
  const isWithin = (y: number | undefined): y is number => y !== undefined && y > source.y && y < target.y;
  const middle = source.y + room / 2;
  if (!route) return { turn: middle, lane: target.x };
  const { turns } = route;
  if (turns && isWithin(turns.turn) && (turns.entry ?? turns.turn) < target.y)
    return turns.entry === undefined ? { ...turns, lane: target.x } : turns;
  const { sourceBend, targetBend, forkCross, sharedTargetBus, separateLane, lane, exitOffset, entryOffset } =
    route;
  const entry = target.y - entryOffset;
  const bend = isWithin(sourceBend) ? sourceBend : undefined;
  const cross = sharedTargetBus ?? forkCross;
  if (cross !== undefined && bend !== undefined) return { turn: bend, lane: cross, entry };
  // Only branches that pass other nodes have a lane of their own.
  if (separateLane !== undefined && !isWithin(targetBend)) {
    const exit = bend ?? source.y + exitOffset;
    return isWithin(exit) && entry > exit
      ? { turn: exit, lane, entry }
      : { turn: middle, lane: target.x, entry };
  }
  return { turn: bend ?? (isWithin(targetBend) ? targetBend : middle), lane: target.x, entry };
}

const turned = ({ x, y }: OrchestrationPoint) => ({ x: y, y: x });

/** Undefined for an edge that runs back. */
export function edgePath(
  ends: EdgeEnds,
  direction: OrchestrationLayoutDirection,
  route?: DrawnRoute,
): EdgePath | undefined {
  const place = direction === "DOWN" ? (point: OrchestrationPoint) => point : turned;
  const [source, target] = [place(ends.source), place(ends.target)];
  const found = edgeTurns({ source, target }, route);
  if (!found) return undefined;
  const { turn, lane, entry } = found;
  const label = place({ x: lane, y: turn });
  if (Math.abs(source.x - target.x) < SAME && Math.abs(lane - target.x) < SAME)
    return { path: roundedPath([ends.source, ends.target]), label };
  const points = [source, { x: source.x, y: turn }, { x: lane, y: turn }];
  if (entry !== undefined && Math.abs(lane - target.x) >= SAME)
    points.push({ x: lane, y: entry }, { x: target.x, y: entry });
  const corner = (point: OrchestrationPoint, index: number, all: readonly OrchestrationPoint[]) => {
    const before = all[index - 1];
    return !before || Math.hypot(point.x - before.x, point.y - before.y) >= SAME;
  };
  return { path: roundedPath([...points, target].filter(corner).map(place)), label };
}
