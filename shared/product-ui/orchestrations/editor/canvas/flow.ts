/*
 * Turns a stored definition into the nodes and edges that React Flow draws. Both projections first
 * find out which nodes a folded container hides, then let that container stand for them, and both
 * hand back the former object where nothing has changed, so that unaffected parts needn't be drawn
 * again. Nodes end with frames fitted around their members, a step that can also run alone on live
 * positions. Handles on screen are fewer than ports, so there are translations in both directions.
 */
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type {
  OrchestrationDefinition,
  OrchestrationEdge,
  OrchestrationLayoutDirection,
  OrchestrationNode,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import type { Translate } from "@corvane/localization/translator.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import { Position, type Edge, type Node } from "@xyflow/react";
import type { OrchestrationEdgeRoute } from "../../layout/edgeRouting.ts";
import { sourcePorts } from "../connections.ts";
import { connectionName } from "../validation/labels.ts";
import type { NodeIssue } from "../validation/nodeIssues.ts";
import { defaultNodeSize, isContainer, type MeasuredSizes } from "./geometry.ts";
import { enclosingGroups, frameAround } from "./groups.ts";
import { cachedPorts, toCanvasEdges, toCanvasNode, type CanvasNodeType } from "./projection.ts";

/** Where edges leave and arrive on screen. Several ports can share one. */
export const MAIN_SOURCE = "out";
export const MAIN_TARGET = "in";
export const BRANCH_SOURCE = "condition-out";
/**
 * Tells a branch's own handle from the fixed ones: "branch:high" stands for the port "high".
 */
const BRANCH = "branch:";

export const branchHandle = (name: string) => BRANCH + name;

export interface EditorNodeData extends Record<string, unknown> {
  readonly node: OrchestrationNode;
  readonly direction: OrchestrationLayoutDirection;
  /**
   * The first problem to show is picked by whoever builds the map; here it is compared by
   * identity.
   */
  readonly issue: NodeIssue | undefined;
  /** The ways on that no edge takes yet. */
  readonly openPorts: readonly string[];
  /** Inputs beside the usual one that an edge enters. */
  readonly sideInputs: readonly string[];
  /** How many nodes a folded container hides. */
  readonly hiddenCount: number;
}

export type EditorNode = Node<EditorNodeData, CanvasNodeType>;

export interface EditorEdgeData extends Record<string, unknown> {
  /**
   * The stored edge, with its real ends, even where a folded container is drawn in place of one.
   */
  readonly edge: OrchestrationEdge;
  readonly controlPort: string;
  readonly direction: OrchestrationLayoutDirection;
  /**
   * Comes from the analysis, which lags behind edits a little.
   */
  readonly hasIssue: boolean;
  /** The node that names the edge, if it leaves by one of several ways. */
  readonly labelledBy: OrchestrationNode | undefined;
  readonly route: OrchestrationEdgeRoute | undefined;
  /** It is pointed at, or leads on from the selected node: it shows how to insert something. */
  readonly isActive: boolean;
}

export type EditorEdge = Edge<EditorEdgeData, "flow">;

/** The port that stands behind a handle. */
export function portOfHandle(node: OrchestrationNode, handleId: string | null | undefined): string {
  if (handleId?.startsWith(BRANCH)) return handleId.slice(BRANCH.length);
  // A shared handle doesn't say which port is meant, so the first source port is taken. Any other
  // id, such as "error", is itself a port's name.
  const isMain = !handleId || handleId === MAIN_SOURCE || handleId === BRANCH_SOURCE;
  return isMain ? (sourcePorts(cachedPorts(node))[0]?.name ?? MAIN_SOURCE) : handleId;
}

/**
 * The way back from portOfHandle, though not its exact inverse: branches are drawn from one shared
 * handle, so which one it was has to come from the edge's control port.
 */
function sourceHandle(node: OrchestrationNode | undefined, controlPort: string): string {
  if (!node) return MAIN_SOURCE;
  const { branches, outputs } = cachedPorts(node);
  // Failures have a handle of their own at the side, if the node has such an output.
  if (controlPort === "error" && outputs.some(({ name }) => name === "error")) return "error";
  return branches.length > 0 ? BRANCH_SOURCE : MAIN_SOURCE;
}

/**
 * A port that the node doesn't have falls back to the usual input, so that the edge still ends at
 * a handle that is drawn.
 */
const targetHandle = (node: OrchestrationNode | undefined, port: string): string =>
  node && port !== MAIN_TARGET && cachedPorts(node).inputs.some(({ name }) => name === port)
    ? port
    : MAIN_TARGET;

export interface FlowContext {
  readonly issues: ReadonlyMap<string, NodeIssue>;
  readonly edgeIssues?: ReadonlySet<string>;
  readonly routes?: Readonly<Record<string, OrchestrationEdgeRoute>>;
  readonly t?: Translate | undefined;
}

/** The outermost folded container around each node that one hides. */
function foldedInto(nodes: readonly OrchestrationNode[]): Map<string, string> {
  // Without a folded container nothing is hidden, and the walk up from each node is spared.
  if (!nodes.some((node) => node.minimized && isContainer(node))) return new Map();
  const byId = new Map(nodes.map((node) => [node.id, node]));
  return new Map(
    nodes.flatMap((node) => {
      // The last match is the outermost: for a node in a folded container within another folded
      // one, the outer one counts, as the inner is hidden too.
      const folded = enclosingGroups(node, byId).findLast((group) => group.minimized && isContainer(group));
      return folded ? [[node.id, folded.id] as const] : [];
    }),
  );
}

const NONE: readonly string[] = [];

/**
 * The lists are built anew on each projection, so identity would never match for them.
 */
const sameList = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((item, index) => item === other[index]);

/**
 * Where a node's edges will arrive and leave, until it has been drawn and measured: so only what is on screen has to
 * be drawn at the beginning.
 */
function expected(
  node: OrchestrationNode,
  direction: OrchestrationLayoutDirection,
  sideInputs: readonly string[],
) {
  // Nothing is measured yet, so the default size has to do.
  const { width, height } = defaultNodeSize(node);
  const [before, after, beside] =
    direction === "DOWN"
      ? [Position.Top, Position.Bottom, Position.Left]
      : [Position.Left, Position.Right, Position.Top];
  // Relative to the node's own corner: at 240 by 58, the bottom handle is at 120, 58 and the right
  // one at 240, 29.
  const places = {
    [Position.Top]: { x: width / 2, y: 0 },
    [Position.Bottom]: { x: width / 2, y: height },
    [Position.Left]: { x: 0, y: height / 2 },
    [Position.Right]: { x: width, y: height / 2 },
  };
  const handle = (type: "source" | "target", id: string, position: Position) => ({
    id,
    type,
    position,
    ...places[position],
  });
  // The main and the branch handle share a place; offering both lets an edge find its handle
  // whichever kind the node has.
  return {
    initialWidth: width,
    initialHeight: height,
    handles: [
      handle("target", MAIN_TARGET, before),
      ...sideInputs.map((name) => handle("target", name, beside)),
      handle("source", MAIN_SOURCE, after),
      handle("source", BRANCH_SOURCE, after),
      handle("source", "error", direction === "DOWN" ? Position.Right : Position.Bottom),
    ],
  };
}

/** Frames lie below edges, and outer ones below inner ones. */
const layerOf = (node: OrchestrationNode, byId: ReadonlyMap<string, OrchestrationNode>) =>
  isContainer(node) && !node.minimized ? enclosingGroups(node, byId).length - 100 : 1;

/** Nodes as the canvas draws them. Those whose data hasn't changed stay the same objects. */
export function toFlowNodes(
  { nodes, edges, viewport }: OrchestrationDefinition,
  { issues }: FlowContext,
  former: readonly EditorNode[] = [],
): EditorNode[] {
  const known = new Map(former.map((node) => [node.id, node]));
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const folded = foldedInto(nodes);
  const hidden = new Map<string, number>();
  // Counted for the outermost container, nested containers included: a folded one holding a
  // container with two nodes hides three.
  for (const into of folded.values()) hidden.set(into, (hidden.get(into) ?? 0) + 1);
  const taken = new Map<string, Set<string>>();
  const entered = new Map<string, string[]>();
  // One pass over the edges gathers which ways out are taken and which side inputs are entered,
  // both by node.
  for (const edge of toCanvasEdges({ nodes, edges })) {
    if (edge.targetHandle !== MAIN_TARGET)
      entered.set(edge.target, [...(entered.get(edge.target) ?? []), edge.targetHandle]);
    const ports = taken.get(edge.source) ?? new Set();
    taken.set(edge.source, ports.add(edge.data.controlPort));
  }
  const direction = viewport.layoutDirection ?? "DOWN";
  const flow = nodes.map((node): EditorNode => {
    const issue = issues.get(node.id);
    // A port of kind "output" counts as taken once an edge with the control port "completed"
    // leaves the node, whatever the port is called. Other ports are looked up by name.
    const openPorts = sourcePorts(cachedPorts(node)).flatMap(({ name, kind }) =>
      taken.get(node.id)?.has(kind === "output" ? "completed" : name) ? [] : [name],
    );
    const sideInputs = entered.get(node.id) ?? NONE;
    const hiddenCount = hidden.get(node.id) ?? 0;
    const isHidden = folded.has(node.id);
    const before = known.get(node.id);
    // Covers what the node's data and visibility depend on. Position is left out, as it is checked
    // separately.
    const same =
      before?.data.node === node &&
      before.data.issue === issue &&
      before.data.direction === direction &&
      before.data.hiddenCount === hiddenCount &&
      (before.hidden ?? false) === isHidden &&
      sameList(before.data.openPorts, openPorts) &&
      sameList(before.data.sideInputs, sideInputs);
    // The former position may be that of a drag; if it isn't the stored one, the node is built
    // again at its stored place. Its data object then stays the same, so that a mere move doesn't
    // change what the node says.
    if (same && before.position === node.position) return before;
    const { type, position } = toCanvasNode(node);
    // Starting from the former node keeps what the canvas has added to it, such as its measured
    // size. A new node starts with expected handles instead.
    return {
      ...(before ?? expected(node, direction, sideInputs)),
      id: node.id,
      type,
      position,
      // The ways that are open stand beside the node, where another may be near.
      zIndex:
        layerOf(node, byId) + Number(cachedPorts(node).branches.some(({ name }) => openPorts.includes(name))),
      hidden: isHidden,
      draggable: !node.frozen,
      // Inside a frame, the canvas itself is meant.
      ...(type === "container" && { style: { pointerEvents: "none" } }),
      data: same ? before.data : { node, direction, issue, openPorts, sideInputs, hiddenCount },
    };
  });
  // Comes last, because a frame depends on where its members stand.
  return withFrames(flow);
}

/** Fits containers around what stands in them now, also while it is being dragged. */
export function withFrames(flow: EditorNode[]): EditorNode[] {
  if (!flow.some(({ type }) => type === "container")) return flow;
  // During a drag the canvas's position is ahead of the stored one; such nodes are copied with the
  // live position, leaving the definition untouched.
  const placed = flow.map(({ data, position }) =>
    data.node.position === position ? data.node : { ...data.node, position },
  );
  const byId = new Map(placed.map((node) => [node.id, node]));
  const members = new Map<string, OrchestrationNode[]>();
  for (const [index, node] of placed.entries()) {
    // Hidden members don't stretch a frame, and nodes outside of containers have none to stretch.
    if (flow[index]?.hidden || node.groupId === undefined) continue;
    // A node is listed for each container around it, not just the nearest, so that an outer frame
    // grows with what stands in an inner one.
    for (const { id } of enclosingGroups(node, byId)) {
      const list = members.get(id);
      if (list) list.push(node);
      else members.set(id, [node]);
    }
  }
  const sizes = measuredSizes(flow);
  return flow.map((node, index) => {
    const group = placed[index];
    if (node.type !== "container" || !group) return node;
    const { width, height } = frameAround(group, members.get(node.id) ?? [], withoutFrames(sizes, byId));
    // A frame of unchanged size stays the same object, which matters while this runs again and
    // again during a drag.
    return node.width === width && node.height === height ? node : { ...node, width, height };
  });
}

/** An inner frame's measured size is that of before the drag; its own members say how large it is now. */
const withoutFrames = (sizes: MeasuredSizes, byId: ReadonlyMap<string, OrchestrationNode>): MeasuredSizes =>
  Object.fromEntries(
    Object.entries(sizes).filter(([id]) => {
      const node = byId.get(id);
      return node && !(isContainer(node) && !node.minimized);
    }),
  );

/**
 * Nodes not measured yet, or measured as zero, have no entry; the analysis uses a default size for
 * those.
 */
export const measuredSizes = (flow: readonly EditorNode[]): MeasuredSizes =>
  Object.fromEntries(
    flow.flatMap(({ id, measured }) =>
      measured?.width && measured.height
        ? [[id, { width: measured.width, height: measured.height }] as const]
        : [],
    ),
  );

export function toFlowEdges(
  definition: OrchestrationDefinition,
  { edgeIssues, routes = {}, t }: FlowContext,
  former: readonly EditorEdge[] = [],
): EditorEdge[] {
  const known = new Map(former.map((edge) => [edge.id, edge]));
  const byId = new Map(definition.nodes.map((node) => [node.id, node]));
  const folded = foldedInto(definition.nodes);
  const stored = new Map(definition.edges.map((edge) => [edge.id, edge]));
  const direction = definition.viewport.layoutDirection ?? "DOWN";
  return toCanvasEdges(definition).flatMap((canvasEdge): EditorEdge[] => {
    // Looked up by id, so that data holds the stored object, whose identity is what the comparison
    // below relies on.
    const edge = stored.get(canvasEdge.id);
    if (!edge) return [];
    const { controlPort } = canvasEdge.data;
    // A folded container stands for everything in it.
    const source = folded.get(edge.sourceNodeId) ?? edge.sourceNodeId;
    const target = folded.get(edge.targetNodeId) ?? edge.targetNodeId;
    // Both ends are in the same folded container, so there is nothing left to draw.
    if (source === target) return [];
    // Where a container stands in for an end, its main handle is used: the hidden node's ports
    // aren't on it.
    const from = source === edge.sourceNodeId ? sourceHandle(byId.get(source), controlPort) : MAIN_SOURCE;
    const to = target === edge.targetNodeId ? targetHandle(byId.get(target), edge.targetPort) : MAIN_TARGET;
    const hasIssue = edgeIssues?.has(edge.id) ?? false;
    // "completed" is the plain way on and needs no name.
    const labelledBy = controlPort === "completed" ? undefined : byId.get(edge.sourceNodeId);
    const isWhole = source === edge.sourceNodeId && target === edge.targetNodeId;
    // Lanes were computed between the real nodes, so they don't fit once an end has been replaced
    // by a container.
    const route = isWhole ? ownValue(routes, edge.id) : undefined;
    // The spoken name uses the real nodes, even when one of them is hidden.
    const [one, other] = [byId.get(edge.sourceNodeId), byId.get(edge.targetNodeId)];
    const ariaLabel = t && one && other && connectionName(one, controlPort, other, definition.nodes, t);
    const before = known.get(edge.id);
    // Whether the edge is active isn't compared: this projection doesn't decide it and just
    // carries it over, starting with false.
    const isSame =
      before?.data?.edge === edge &&
      before.ariaLabel === ariaLabel &&
      before.data.controlPort === controlPort &&
      before.data.direction === direction &&
      before.data.hasIssue === hasIssue &&
      before.data.labelledBy === labelledBy &&
      before.data.route === route &&
      before.source === source &&
      before.target === target &&
      before.sourceHandle === from &&
      before.targetHandle === to;
    if (isSame) return [before];
    return [
      {
        ...before,
        id: edge.id,
        type: "flow",
        source,
        target,
        sourceHandle: from,
        targetHandle: to,
        ...(ariaLabel !== undefined && { ariaLabel }),
        data: {
          edge,
          controlPort,
          direction,
          hasIssue,
          labelledBy,
          route,
          isActive: before?.data?.isActive ?? false,
        },
      },
    ];
  });
}

/** Of a scope, or of the whole graph: where a run begins there, "Start" before any other. */
export function findScopeEntryNode(
  nodes: readonly OrchestrationNode[],
  groupId?: string,
): OrchestrationNode | undefined {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  // Climbs from the node through its groups until it meets the scope asked for, or the top, which
  // counts when no scope was given.
  const belongs = (node: OrchestrationNode): boolean => {
    const passed = new Set<string>();
    let id = node.groupId;
    while (id !== undefined) {
      const group = byId.get(id);
      // Checked before the id is compared, so a scope that isn't a plain group never matches:
      // asking for a loop finds nothing. A missing parent or groups that hold each other also end
      // the climb here.
      if (group?.componentKey !== "native.group" || passed.has(id)) return false;
      if (id === groupId) return true;
      passed.add(id);
      id = group.groupId;
    }
    return groupId === undefined;
  };
  const entries = nodes.filter((node) => findComponent(node.componentKey)?.role === "entry" && belongs(node));
  // Without a start node, the first entry in the definition's order is taken; undefined if there
  // is none.
  return entries.find(({ componentKey }) => componentKey === "native.start") ?? entries[0];
}
