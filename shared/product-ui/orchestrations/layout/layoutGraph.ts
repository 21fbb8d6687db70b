/*
 * Decides how a layout request is handled and hands it to the step that fits. Limits and validity
 * are checked first; then groups, decorations and unconnected parts are taken off in turn, and
 * what is left goes to the spine layout or to the general layers. Several steps call back into the
 * same entry with a smaller or simpler request, so each must remove the condition that led to it.
 * Failures are returned as results and passed up unchanged.
 */
import type { OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import { connectedComponents } from "./components.ts";
import { computeBranchEdgeRouting } from "./edgeRouting.ts";
import { layoutGroupedOrchestrationGraph } from "./groupedLayout.ts";
import { known } from "./known.ts";
import { placeInLayers } from "./layeredPlacement.ts";
import { layoutPrimarySpineWithSideLanes } from "./primarySpine.ts";
import { rankNodes } from "./ranking.ts";
import {
  axesOf,
  compareLayoutIds,
  isBoundedCoordinate,
  isInBounds,
  layoutFailure,
  layoutSuccess,
  nodeGapOf,
  OrchestrationLayoutLimits,
  placedNodes,
  pointOn,
  type IsCancelled,
  type OrchestrationLayoutEdge,
  type OrchestrationLayoutNode,
  type OrchestrationLayoutRequest,
  type OrchestrationLayoutResult,
} from "./records.ts";

/**
 * The entry function with cancellation already bound, handed to the steps that lay out a part of
 * their request.
 */
type Layout = (part: OrchestrationLayoutRequest) => OrchestrationLayoutResult;

const isPositive = (value: number) => isBoundedCoordinate(value) && value > 0;
const isExtent = (value: number) => isBoundedCoordinate(value) && value >= 0;
const isCount = (value: number) => Number.isSafeInteger(value) && value >= 0;
/**
 * An optional value may be missing, but if it is there it has to pass.
 */
const ifPresent = <Value>(value: Value | undefined, isValid: (present: Value) => boolean) =>
  value === undefined || isValid(value);

const hasUniqueIds = (items: readonly { readonly id: string }[]) =>
  items.every(({ id }) => id !== "") && new Set(items.map(({ id }) => id)).size === items.length;

function isValid({
  nodes,
  edges,
  scope,
  scopeNodeIds,
  direction,
  graphDigest,
  spacing,
}: OrchestrationLayoutRequest) {
  const ids = new Set(nodes.map(({ id }) => id));
  const areKnown = (some: readonly string[]) => some.every((id) => ids.has(id));
  // A rank hint must be below the number of nodes. Entry and exit ids are checked for groups
  // alone; on other nodes they are ignored.
  const isValidNode = (node: OrchestrationLayoutNode) =>
    [node.x, node.y].every(isBoundedCoordinate) &&
    [node.width, node.height].every(isPositive) &&
    ifPresent(node.rankHint, (hint) => isCount(hint) && hint < nodes.length) &&
    [node.minimumWidth, node.minimumHeight].every((size) => ifPresent(size, isPositive)) &&
    [node.contentPadding, node.contentInsetY].every((size) => ifPresent(size, isExtent)) &&
    (!node.isGroup || areKnown([...(node.contentEntryIds ?? []), ...(node.contentExitIds ?? [])]));
  const isAnchor = ({ x, y }: OrchestrationPoint) => isBoundedCoordinate(x) && isBoundedCoordinate(y);
  const isValidEdge = (edge: OrchestrationLayoutEdge) =>
    areKnown([edge.source, edge.target]) &&
    isCount(edge.sourcePortOrder) &&
    ifPresent(edge.minimumGap, isExtent) &&
    [edge.sourceAnchor, edge.targetAnchor].every((anchor) => ifPresent(anchor, isAnchor));
  // Spacing must have exactly three entries, each above 0. Repeated scope ids are refused as well,
  // and not merged.
  return (
    ["ALL", "SELECTION", "INSERTED_SUBGRAPH"].includes(scope) &&
    ["DOWN", "RIGHT"].includes(direction) &&
    graphDigest !== "" &&
    Object.keys(spacing).length === 3 &&
    [spacing.node, spacing.layer, spacing.clearance].every(isPositive) &&
    hasUniqueIds(nodes) &&
    nodes.every(isValidNode) &&
    hasUniqueIds(edges) &&
    edges.every(isValidEdge) &&
    new Set(scopeNodeIds).size === scopeNodeIds.length &&
    areKnown(scopeNodeIds)
  );
}

/** Leaves branches that are still being made where they are, and room for them. */
function layoutAroundPending(request: OrchestrationLayoutRequest, layout: Layout): OrchestrationLayoutResult {
  const { nodes } = request;
  const { cross } = axesOf(request.direction);
  // The pending nodes take part like any other, which is what keeps room for them. Clearing the
  // flag stops the inner call from coming back here.
  const result = layout({
    ...request,
    nodes: nodes.map((node) => ({ ...node, pendingBranch: undefined })),
  });
  if (!result.ok) return result;
  const settled = nodes.filter(({ pendingBranch }) => !pendingBranch);
  const placed = placedNodes(settled, result);
  // Pairs the old and new place of each node by position in the list, so both lists must keep the
  // same order. Nodes in groups and decorations do not decide the shift.
  const topLevel = settled.flatMap((node, at) =>
    node.groupId === undefined && !node.decoration ? [[node[cross], known(placed[at])[cross]] as const] : [],
  );
  // Without the pending nodes the rest may start further along than before. If its least cross
  // place was 0 and is now 80, everything moves by -80. A frozen node or a partial scope rules
  // this out, since fixed nodes would move too.
  const mayShift = request.scope === "ALL" && !settled.some(({ frozen }) => frozen) && topLevel.length > 0;
  const shift = mayShift
    ? Math.min(...topLevel.map(([before]) => before)) - Math.min(...topLevel.map(([, after]) => after))
    : 0;
  const shifted = placed.map((node) => ({ ...node, [cross]: node[cross] + shift }));
  const lost = shift === 0 ? undefined : shifted.find((node) => !isInBounds(node));
  if (lost) return layoutFailure(request, "CONSTRAINT_CONFLICT", [lost.id]);
  // Pending nodes are missing from these positions, so they stay where they are.
  return layoutSuccess(request, new Map(shifted.map(({ id, x, y }) => [id, { x, y }])), result.groupSizes);
}

/** Puts notes and the like in one row beside the graph. */
function layoutWithDecorations(
  request: OrchestrationLayoutRequest,
  layout: Layout,
  isCancelled: IsCancelled,
): OrchestrationLayoutResult {
  const axes = axesOf(request.direction);
  const gap = nodeGapOf(request);
  const nodes = request.nodes.toSorted((one, other) => compareLayoutIds(one.id, other.id));
  const flowNodes = nodes.filter(({ decoration }) => !decoration);
  const ids = new Set(flowNodes.map(({ id }) => id));
  // Edges that touch a decoration go as well, because an edge to a node outside the request would
  // make it invalid.
  const result = layout({
    ...request,
    nodes: flowNodes,
    edges: request.edges.filter(({ source, target }) => ids.has(source) && ids.has(target)),
    scope: "ALL",
    scopeNodeIds: [],
  });
  if (!result.ok) return result;
  const placed = placedNodes(flowNodes, result);
  const isEmpty = placed.length === 0;
  // The row starts one gap beyond the furthest node: with a last node at 80, 40 high, and a gap of
  // 40, it stands at 160.
  const beside = isEmpty
    ? 0
    : Math.max(...placed.map((node) => node[axes.cross] + node[axes.crossExtent])) + gap;
  let cursor = isEmpty ? 0 : Math.min(...placed.map((node) => node[axes.flow]));
  const positions = new Map<string, OrchestrationPoint>(placed.map(({ id, x, y }) => [id, { x, y }]));
  // Sorting is stable and the nodes came in by id, so decorations of equal order stay sorted by
  // id.
  const decorations = nodes
    .filter(({ decoration }) => decoration)
    .sort(({ order = 0 }, { order: otherOrder = 0 }) => order - otherOrder);
  for (const node of decorations) {
    if (isCancelled()) return layoutFailure(request, "CANCELLED");
    const position = pointOn(axes, cursor, beside);
    if (!isInBounds({ ...node, ...position }))
      return layoutFailure(request, "CONSTRAINT_CONFLICT", [node.id]);
    positions.set(node.id, position);
    cursor += node[axes.flowExtent] + gap;
  }
  return layoutSuccess(request, positions);
}

/** Lays out parts that no edge connects one after the other, each with the lanes of its edges. */
function stackComponents(
  request: OrchestrationLayoutRequest,
  components: readonly (readonly OrchestrationLayoutNode[])[],
  layout: Layout,
): OrchestrationLayoutResult {
  const { nodes, edges, direction, spacing } = request;
  const axes = axesOf(direction);
  const { flow, cross, crossExtent } = axes;
  const flowStart = Math.min(...nodes.map((node) => node[flow]));
  const crossStart = Math.min(...nodes.map((node) => node[cross]));
  const places = new Map<string, { readonly flow: number; readonly cross: number }>();
  let cursor = crossStart;
  for (const component of components) {
    const ids = new Set(component.map(({ id }) => id));
    const members = nodes.filter(({ id }) => ids.has(id));
    // Checking the source is enough, since both ends of an edge belong to the same part.
    const inner = edges.filter(({ source }) => ids.has(source));
    const result = layout({ ...request, nodes: members, edges: inner, scope: "ALL", scopeNodeIds: [] });
    if (!result.ok) return result;
    const placed = placedNodes(members, result);
    const routes = computeBranchEdgeRouting(placed, inner, direction, spacing.clearance);
    const lanes = Object.values(routes).map(({ lane }) => lane);
    // Lanes can run outside the nodes, so they widen the part by one clearance. Nodes from 0 to 40
    // with a lane at 60 and a clearance of 20 take up 0 to 80, and with a gap of 40 the next part
    // starts at 120.
    const low = Math.min(
      ...placed.map((node) => node[cross]),
      ...lanes.map((lane) => lane - spacing.clearance),
    );
    const high = Math.max(
      ...placed.map((node) => node[cross] + node[crossExtent]),
      ...lanes.map((lane) => lane + spacing.clearance),
    );
    const first = Math.min(...placed.map((node) => node[flow]));
    // Each part is moved to the same start along the flow and to the cursor across it.
    for (const node of placed)
      places.set(node.id, { flow: node[flow] - first + flowStart, cross: node[cross] - low + cursor });
    cursor += high - low + nodeGapOf(request);
  }
  // A lane before the first node pushes that node away from the start. This moves all parts back
  // together, so that the first node, and not the lane, stands where the graph began.
  const shift = crossStart - Math.min(...places.values().map((place) => place.cross));
  const positions = new Map<string, OrchestrationPoint>();
  for (const node of nodes) {
    const place = known(places.get(node.id));
    const position = pointOn(axes, place.flow, place.cross + shift);
    if (!isInBounds({ ...node, ...position }))
      return layoutFailure(request, "CONSTRAINT_CONFLICT", [node.id]);
    positions.set(node.id, position);
  }
  return layoutSuccess(request, positions);
}

/**
 * Answers where the nodes of a graph should stand. The same request always has the same answer; nothing that it is
 * given is changed.
 */
export function layoutOrchestrationGraph(
  request: OrchestrationLayoutRequest,
  isCancelled: IsCancelled = () => false,
): OrchestrationLayoutResult {
  const { nodes, edges } = request;
  const layout: Layout = (part) => layoutOrchestrationGraph(part, isCancelled);
  // Comes before validation; the inner call does all the checks once the flags are cleared.
  if (nodes.some(({ pendingBranch }) => pendingBranch)) return layoutAroundPending(request, layout);
  if (isCancelled()) return layoutFailure(request, "CANCELLED");
  // Counting is cheap, so an oversized graph is refused before each node and edge is looked at.
  if (nodes.length > OrchestrationLayoutLimits.nodes || edges.length > OrchestrationLayoutLimits.edges)
    return layoutFailure(request, "LIMIT_EXCEEDED");
  if (!isValid(request)) return layoutFailure(request, "INVALID_GRAPH");
  if (nodes.some(({ isGroup, groupId }) => isGroup || groupId !== undefined))
    return layoutGroupedOrchestrationGraph(request, isCancelled, layout);

  const isWhole = request.scope === "ALL" && !nodes.some(({ frozen }) => frozen);
  const hasDecorations = nodes.some(({ decoration }) => decoration);
  if (isWhole && hasDecorations) return layoutWithDecorations(request, layout, isCancelled);

  // Ranking covers the whole graph before it is split, so a circle in one part refuses the request
  // before any part is laid out.
  const ranking = rankNodes(request, isCancelled);
  // A failure has an "ok" field and a ranking does not, which is how they are told apart.
  if ("ok" in ranking) return ranking;
  // Rank hints skip both the split into parts and the spine, and go straight to the layers.
  if (!nodes.some(({ rankHint }) => rankHint !== undefined)) {
    if (isWhole) {
      const byId = nodes.toSorted((one, other) => compareLayoutIds(one.id, other.id));
      const components = connectedComponents(byId, edges);
      // A single part must not be stacked: it would come back here as the same request without
      // end.
      if (components.length > 1) return stackComponents(request, components, layout);
    }
    const result = layoutPrimarySpineWithSideLanes(request, ranking.ranks, layout);
    // The spine layout may give no result, in which case the general layers take over. A failure
    // does count as a result and is returned.
    if (result) return result;
  }
  return placeInLayers(request, ranking, isCancelled);
}
