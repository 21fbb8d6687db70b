/*
 * Works out hints for drawing edges that would otherwise overlap, as one record per edge id; an
 * edge that needs none has no entry. Four passes share a scene and write to its `routes` map, and
 * their order matters. Lanes beside passed nodes come first because they set whole records, the
 * two bend passes then add to what they find, and the joining of rejections comes last because it
 * reads the fork flag of the pass before. The map is turned into a plain record at the end.
 */
import type { OrchestrationLayoutDirection } from "@corvane/client-sdk/orchestrations/graph.ts";
import { known } from "./known.ts";
import { findReconvergentMergeTargets } from "./mergeTargets.ts";
import {
  axesOf,
  compareInEnglish,
  compareLayoutIds,
  isPrimary,
  type Axes,
  type OrchestrationLayoutEdge,
  type Rectangle,
} from "./records.ts";

/** Where the canvas draws an edge that its plain connector would put on top of others. */
export interface OrchestrationEdgeRoute {
  /** Across the flow: where the edge runs along it. */
  readonly lane: number;
  /** Along the flow, from the source to the turn into the lane, and from the turn out of it to the target. */
  readonly exitOffset: number;
  readonly entryOffset: number;
  readonly separateLane?: boolean;
  /** Along the flow: the common bend of all edges into one port, and of all that leave through one trunk. */
  readonly targetBend?: number;
  readonly sourceBend?: number;
  readonly approvalFork?: boolean;
  /** Across the flow: where an outcome of an approval runs. */
  readonly forkCross?: number;
  /** Across the flow: where rejections that meet at one target run together. */
  readonly sharedTargetBus?: number;
}

export interface PositionedNode extends Rectangle {
  readonly id: string;
  readonly parentId?: string | undefined;
}

const portOf = ({ targetPort = "in" }: OrchestrationLayoutEdge) => targetPort;

/**
 * Edges with the same key leave through one exit and so share a lane. JSON writes an undefined
 * port order as null, which still gives a stable key.
 */
const exitKey = ({ source, controlPort, branchKind, sourcePortOrder }: OrchestrationLayoutEdge) =>
  JSON.stringify([source, controlPort ?? branchKind ?? "PRIMARY", sourcePortOrder]);

interface Scene {
  readonly nodes: readonly PositionedNode[];
  readonly byId: ReadonlyMap<string, PositionedNode>;
  /** Those between two of the nodes. */
  readonly edges: readonly OrchestrationLayoutEdge[];
  readonly axes: Axes;
  readonly clearance: number;
  readonly routes: Map<string, OrchestrationEdgeRoute>;
}

const flowEnd = ({ flow, flowExtent }: Axes, node: PositionedNode) => node[flow] + node[flowExtent];
const crossEnd = ({ cross, crossExtent }: Axes, node: PositionedNode) => node[cross] + node[crossExtent];
const crossCentre = ({ cross, crossExtent }: Axes, node: PositionedNode) =>
  node[cross] + node[crossExtent] / 2;
/**
 * An anchor counts from the target's own corner, so the target's position is added; without one,
 * the edge enters at the middle.
 */
const entryLine = ({ cross, crossExtent }: Axes, target: PositionedNode, edge: OrchestrationLayoutEdge) =>
  target[cross] + (edge.targetAnchor?.[cross] ?? target[crossExtent] / 2);

/**
 * An empty list would give an infinity, so callers leave out empty groups first.
 */
const least = (values: readonly number[]) => Math.min(...values);
const most = (values: readonly number[]) => Math.max(...values);

/** Lanes for what leaves the main flow, beside the nodes that it passes. */
function routeBranches({ nodes, byId, edges, axes, clearance, routes }: Scene) {
  const { flow, cross } = axes;
  const merges = findReconvergentMergeTargets(nodes, edges);
  const branches = Map.groupBy(
    edges.filter((edge) => !isPrimary(edge) || merges.has(edge.target)),
    ({ target }) => target,
  );
  for (const [targetId, group] of branches) {
    const target = known(byId.get(targetId));
    // The id settles ties, so lanes are numbered alike whatever order the edges come in.
    const sorted = group.toSorted((one, other) => {
      const [source, otherSource] = [known(byId.get(one.source)), known(byId.get(other.source))];
      return (
        source[flow] - otherSource[flow] ||
        source[cross] - otherSource[cross] ||
        compareLayoutIds(one.id, other.id)
      );
    });
    // The index in this list is the lane number, counted per exit and not per edge.
    const exits = [...new Set(sorted.map(exitKey))];
    const sources = sorted.map(({ source }) => known(byId.get(source)));
    const start = least(sources.map((source) => source[flow]));
    // The sources count as passed too, because a lane has to clear them as well. When every source
    // starts beyond the target, the list is empty and this pass gives the group no lane.
    const passed = nodes.filter(
      (node) => node !== target && node[flow] >= start && node[flow] <= target[flow],
    );
    if (passed.length === 0) continue;

    // Lanes run on the low side only if all sources lie higher than the target; mixed positions go
    // to the high side.
    const isLow = sources.every((source) => source[cross] > target[cross]);
    const side = isLow ? -1 : 1;
    const edgeOf = (spanned: readonly PositionedNode[]) =>
      isLow ? least(spanned.map((node) => node[cross])) : most(spanned.map((node) => crossEnd(axes, node)));
    const boundary = edgeOf(passed);
    const entries = sorted.map((edge) => entryLine(axes, target, edge));
    // The space between the passed nodes and the nearest entry into the target. It is negative
    // when the entry lies within their span, and then the lanes go outside everything.
    const room = isLow ? boundary - most(entries) : least(entries) - boundary;
    // A full clearance is needed at both ends and at least half of one between lanes. With a
    // clearance of 20 and three exits that is 40 + 20 = 60; a room of exactly 60 gives a step of
    // 10 and lanes at 20, 30 and 40 from the boundary.
    const fits = room >= 2 * clearance + (Math.max(0, exits.length - 1) * clearance) / 2;
    const step = exits.length > 1 ? Math.min(clearance, (room - 2 * clearance) / (exits.length - 1)) : 0;
    const outer = edgeOf([...passed, target]);
    for (const edge of sorted) {
      const exit = exits.indexOf(exitKey(edge));
      // The offsets run in opposite directions so that the turns are staggered: with three exits
      // and a clearance of 20, they leave after 20, 40 and 60 and enter 60, 40 and 20 before the
      // target.
      routes.set(edge.id, {
        lane: fits ? boundary + side * (clearance + step * exit) : outer + side * clearance * (exit + 1),
        exitOffset: clearance * (exit + 1),
        entryOffset: clearance * (exits.length - exit),
        ...(exits.length > 1 && { separateLane: true }),
      });
    }
  }
  return branches;
}

/** One bend for all edges into a port, halfway from the last of their sources. */
function bendBeforeTargets({ nodes, byId, edges, axes, clearance, routes }: Scene): void {
  const { flow, cross } = axes;
  for (const group of Map.groupBy(edges, (edge) => `${portOf(edge)}\0${edge.target}`).values()) {
    // Edges from one exit already run together, so a port reached from a single exit needs no
    // common bend.
    const exits = [...new Map(group.map((edge) => [exitKey(edge), edge])).values()];
    if (exits.length < 2) continue;
    const target = known(byId.get(known(group[0]).target));
    const line = entryLine(axes, target, known(group[0]));
    const sources = exits.map(({ source }) => known(byId.get(source)));
    const lastEnd = most(sources.map((source) => flowEnd(axes, source)));
    // Sources that end at 100 and 160 and a target that starts at 240 give a bend at 200.
    const bend = (lastEnd + target[flow]) / 2;
    // The bend is used only if the straight run from it to the target stays a clearance away from
    // all other nodes, and if all sources have the target's parent.
    const isClear =
      target[flow] - lastEnd >= 2 * clearance &&
      sources.every(({ parentId }) => parentId === target.parentId) &&
      nodes.every(
        (node) =>
          node === target ||
          flowEnd(axes, node) + clearance <= bend ||
          node[flow] - clearance >= target[flow] ||
          crossEnd(axes, node) + clearance <= line ||
          node[cross] - clearance >= line,
      );
    // The edges get a route even when the bend is not clear; lanes from the earlier pass are kept,
    // and others fall back to the target's centre.
    for (const { id } of group)
      routes.set(id, {
        ...(routes.get(id) ?? {
          lane: crossCentre(axes, target),
          exitOffset: clearance,
          entryOffset: clearance,
        }),
        ...(isClear && { targetBend: bend }),
      });
  }
}

/**
 * `low` and `high` span the centres of the source and its targets across the flow. Trunks can only
 * collide when these spans come near each other within one `scope`, the parent of the source.
 */
interface Trunk {
  readonly bend: number;
  readonly low: number;
  readonly high: number;
  readonly scope: string | undefined;
}

/** The place in a range that is nearest to its middle and clear of other trunks, or else the emptiest. */
function trunkBend(start: number, end: number, neighbours: readonly Trunk[], clearance: number): number {
  // The caller makes sure that `start` is not beyond `end`. In a range of 0 to 100 with another
  // trunk at 50 and a clearance of 20, the middle is taken, 30 and 70 are equally near, and the
  // lower one, 30, wins.
  const middle = (start + end) / 2;
  const others = neighbours.map(({ bend }) => bend);
  const free = [middle, start, end, ...others.flatMap((bend) => [bend - clearance, bend + clearance])]
    .filter((bend) => bend >= start && bend <= end)
    .sort((one, other) => Math.abs(one - middle) - Math.abs(other - middle) || one - other)
    .find((bend) => others.every((other) => Math.abs(bend - other) >= clearance - 0.000001));
  if (free !== undefined) return free;
  // With no free place, the middle of the widest gap is taken: trunks at 5 and 20 in a range of 0
  // to 30 give 12.5.
  const between = others.filter((bend) => bend > start && bend < end).sort((one, other) => one - other);
  const points = [start, ...between, end];
  let widest = 0;
  for (let at = 1; at + 1 < points.length; at += 1)
    if (known(points[at + 1]) - known(points[at]) > known(points[widest + 1]) - known(points[widest]))
      widest = at;
  return (known(points[widest]) + known(points[widest + 1])) / 2;
}

/** One bend for all edges that leave a node through one trunk, apart from the trunks beside it. */
function bendBehindSources({ byId, edges, axes, clearance, routes }: Scene): void {
  const { flow, cross } = axes;
  const trunks: Trunk[] = [];
  const groups = Map.groupBy(
    edges.filter(({ sharedSourceTrunk }) => sharedSourceTrunk),
    ({ source }) => source,
  );
  // Each trunk only avoids those placed before it, so the order of the sources decides which one
  // gets its preferred place.
  const sources = [...groups.keys()]
    .map((id) => known(byId.get(id)))
    .sort(
      (one, other) =>
        one[flow] - other[flow] || one[cross] - other[cross] || compareInEnglish(one.id, other.id),
    );
  for (const source of sources) {
    const group = known(groups.get(source.id));
    const end = flowEnd(axes, source);
    // A trunk needs a clearance on either side of its bend. Targets that are nearer, or behind the
    // source, keep whatever route they had.
    const reaching = group.filter(({ target }) => known(byId.get(target))[flow] >= end + 2 * clearance);
    // Distinct targets are counted over the whole group, so a single reachable target still gets
    // the bend if the trunk also leads elsewhere.
    if (new Set(group.map(({ target }) => target)).size < 2 || reaching.length === 0) continue;
    const targets = reaching.map(({ target }) => known(byId.get(target)));
    const centre = crossCentre(axes, source);
    const centres = [centre, ...targets.map((target) => crossCentre(axes, target))];
    const [low, high] = [least(centres), most(centres)];
    const scope = source.parentId;
    const neighbours = trunks.filter(
      (trunk) => trunk.scope === scope && trunk.low <= high + clearance && trunk.high + clearance >= low,
    );
    const nearest = least(targets.map((target) => target[flow]));
    const bend = trunkBend(end + clearance, nearest - clearance, neighbours, clearance);
    trunks.push({ bend, low, high, scope });

    const approvals = reaching.filter(({ approvalSource }) => approvalSource);
    const rejected = approvals.find(({ controlPort }) => controlPort === "rejected");
    const isFork = rejected && approvals.some(({ controlPort }) => controlPort === "approved");
    // `Math.sign` gives 0 for a target straight ahead, and the fallback then puts the rejection on
    // the high side. The approval always takes the opposite one.
    const rejectedSide = rejected
      ? Math.sign(crossCentre(axes, known(byId.get(rejected.target))) - centre) || 1
      : 1;
    const forkCross = ({ controlPort, target }: OrchestrationLayoutEdge) => {
      const side = controlPort === "rejected" ? rejectedSide : -rejectedSide;
      // A target on its outcome's side is met at its own centre. Otherwise the edge first swings
      // out: with a centre of 100, a clearance of 20 and the approval on the low side, an approved
      // target at 130 gives 100 - 80 = 20.
      const distance = side * (crossCentre(axes, known(byId.get(target))) - centre);
      return centre + side * (distance > 0 ? distance : 4 * clearance);
    };
    for (const edge of reaching) {
      const isOutcome =
        isFork && edge.approvalSource && (edge.controlPort === "approved" || edge.controlPort === "rejected");
      // Spreading the earlier route first keeps its lane and target bend.
      routes.set(edge.id, {
        ...(routes.get(edge.id) ?? { lane: centre, exitOffset: clearance, entryOffset: clearance }),
        sourceBend: bend,
        ...(group.some(({ approvalSource }) => approvalSource) && { approvalFork: true }),
        ...(isOutcome && { forkCross: forkCross(edge) }),
      });
    }
  }
}

/** Rejections of several approvals run together into their common target. */
function joinRejections(
  { byId, axes, routes }: Scene,
  branches: ReadonlyMap<string, readonly OrchestrationLayoutEdge[]>,
): void {
  for (const [targetId, group] of branches) {
    const target = known(byId.get(targetId));
    // One edge that is no rejection, has another parent or did not get a fork is enough to keep
    // the whole group apart. The fork test also guarantees that each edge has a route to extend
    // below.
    const joins =
      new Set(group.map(({ source }) => source)).size > 1 &&
      new Set(group.map(portOf)).size === 1 &&
      group.every(
        (edge) =>
          edge.sharedSourceTrunk &&
          edge.approvalSource &&
          edge.controlPort === "rejected" &&
          known(byId.get(edge.source)).parentId === target.parentId &&
          routes.get(edge.id)?.approvalFork,
      );
    if (!joins) continue;
    for (const { id } of group) {
      // A separate lane would contradict the shared run, so the flag is dropped.
      const { separateLane: _, ...route } = known(routes.get(id));
      routes.set(id, { ...route, sharedTargetBus: crossCentre(axes, target) });
    }
  }
}

export function computeBranchEdgeRouting(
  nodes: readonly PositionedNode[],
  edges: readonly OrchestrationLayoutEdge[],
  direction: OrchestrationLayoutDirection,
  clearance: number,
): Readonly<Record<string, OrchestrationEdgeRoute>> {
  // Every distance here is a multiple of the clearance, so a zero, negative or non-finite one
  // yields no routes at all.
  if (!Number.isFinite(clearance) || clearance <= 0) return {};
  const routes = new Map<string, OrchestrationEdgeRoute>();
  const byId = new Map(nodes.map((node) => [node.id, node]));
  // Dropping edges with an unknown end here is what lets the passes look up both ends without a
  // check. The name hides the imported helper inside this function.
  const known = edges.filter(({ source, target }) => byId.has(source) && byId.has(target));
  const scene = { nodes, byId, edges: known, axes: axesOf(direction), clearance, routes };
  const branches = routeBranches(scene);
  bendBeforeTargets(scene);
  bendBehindSources(scene);
  joinRejections(scene, branches);
  return Object.fromEntries(routes);
}
