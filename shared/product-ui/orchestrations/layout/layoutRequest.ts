/*
 * Turns an editor graph and the canvas's measurements into the request that a layout takes, and a
 * successful result back into graph commands. createLayoutRequest pairs each node with its size,
 * adds group settings to containers, and gets the edges from layoutEdges, which ranks each edge
 * among its source's ports. The digest covers the graph and all options. The functions share no
 * state and leave the graph as it is.
 */
import {
  GROUP_HEADER,
  GROUP_PADDING,
  withMembers,
} from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type {
  OrchestrationDefinition,
  OrchestrationEdge,
  OrchestrationLayoutDirection,
  OrchestrationNode,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { edgeOutcome, nodePorts } from "@corvane/client-sdk/orchestrations/ports.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import type {
  OrchestrationLayoutEdge,
  OrchestrationLayoutNode,
  OrchestrationLayoutRequest,
  OrchestrationLayoutSuccess,
  Size,
} from "./records.ts";

/** What the canvas measured, and for which direction the node was drawn then. */
export interface LayoutMeasurement extends Size {
  /**
   * Part of the digest too, since the digest takes in the whole options object.
   */
  readonly direction: OrchestrationLayoutDirection;
}

export interface EditorLayoutOptions {
  readonly direction: OrchestrationLayoutDirection;
  /** By node. */
  readonly measurements: Readonly<Record<string, LayoutMeasurement>>;
  /** Only these may move; all when absent. */
  readonly nodeIds?: readonly string[];
}

/** Multiples of the canvas's grid. */
const SPACING = { node: 48, layer: 72, clearance: 24 } as const;
/** Of a node that isn't drawn, since it stands in a folded group. */
const HIDDEN_SIZE: Size = { width: 240, height: 80 };
const MINIMUM_GROUP = { minimumWidth: 240, minimumHeight: 120 } as const;

type LayoutGraph = Pick<OrchestrationDefinition, "nodes" | "edges">;

/**
 * Plain text of the input, so another order of nodes, edges or keys gives another digest even when
 * the graph means the same.
 */
export const layoutDigest = (graph: LayoutGraph, options: EditorLayoutOptions): string =>
  JSON.stringify([graph.nodes, graph.edges, options]);

/** The contents of each container that nothing else in it leads to. */
function entriesByContainer({ nodes, edges }: LayoutGraph): Map<string | undefined, string[]> {
  const groups = new Map(nodes.map(({ id, groupId }) => [id, groupId]));
  // Only edges within one container count. With a and b in a group and edges x→a from outside and
  // a→b, a stays an entry and b doesn't.
  const entered = new Set(
    edges
      .filter(({ sourceNodeId, targetNodeId }) => groups.get(sourceNodeId) === groups.get(targetNodeId))
      .map(({ targetNodeId }) => targetNodeId),
  );
  // Top-level nodes share the key undefined. A container whose nodes all lead to one another in a
  // cycle gets no key, hence the fallback to an empty list when it is read.
  const entries = Map.groupBy(
    nodes.filter(({ id }) => !entered.has(id)),
    ({ groupId }) => groupId,
  );
  return new Map(entries.entries().map(([groupId, members]) => [groupId, members.map(({ id }) => id)]));
}

const containerMembers = (
  { id, componentKey, minimized }: OrchestrationNode,
  entries: ReadonlyMap<string | undefined, readonly string[]>,
): Partial<OrchestrationLayoutNode> => ({
  isGroup: true,
  // Nobody sees what a folded group holds.
  preserveContents: minimized,
  fitContents: !minimized,
  visualGroup: componentKey === "native.group",
  contentPadding: GROUP_PADDING,
  contentInsetY: GROUP_PADDING + GROUP_HEADER,
  contentEntryIds: entries.get(id) ?? [],
  ...(!minimized && MINIMUM_GROUP),
});

function layoutEdge(edge: OrchestrationEdge, source: OrchestrationNode | undefined): OrchestrationLayoutEdge {
  // An edge whose source isn't in the graph is laid out as if that node had no ports.
  const ports = source ? nodePorts(source) : { inputs: [], outputs: [], branches: [] };
  const outcome = edgeOutcome(ports, edge);
  // The port's index; an unknown name comes after the last, so 3 among three ports.
  const order = (names: readonly { readonly name: string }[], name: string) => {
    const place = names.findIndex((port) => port.name === name);
    return place < 0 ? names.length : place;
  };
  const common = {
    id: edge.id,
    source: edge.sourceNodeId,
    target: edge.targetNodeId,
    targetPort: edge.targetPort,
    controlPort: outcome,
  };
  // Comes after every regular port: with two branches and one output the order is 2, one past the
  // last branch.
  if (outcome === "error")
    return {
      ...common,
      sourcePortOrder: Math.max(ports.branches.length, ports.outputs.length),
      branchKind: "ERROR",
    };
  if (ports.branches.length === 0)
    return { ...common, sourcePortOrder: order(ports.outputs, edge.sourcePort) };
  // approvalSource describes the source node, so its rejected edge carries it as well as the
  // approved one.
  return {
    ...common,
    sourcePortOrder: order(ports.branches, outcome),
    alignAllBranches: true,
    sharedSourceTrunk: true,
    approvalSource: ports.branches.some(({ name }) => name === "approved"),
    ...(outcome === "rejected" && { branchKind: "REJECTED" }),
  };
}

export const layoutEdges = ({ nodes, edges }: LayoutGraph): OrchestrationLayoutEdge[] => {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  return edges.map((edge) => layoutEdge(edge, byId.get(edge.sourceNodeId)));
};

/** Fails as long as a node hasn't been drawn. */
export function createLayoutRequest(
  graph: LayoutGraph,
  options: EditorLayoutOptions,
): OrchestrationLayoutRequest {
  const { direction, measurements, nodeIds } = options;
  const entries = entriesByContainer(graph);
  const minimized = graph.nodes.filter((node) => node.minimized).map(({ id }) => id);
  const folded = withMembers(graph.nodes, minimized);
  const nodes = graph.nodes.map((node): OrchestrationLayoutNode => {
    const { id, componentKey, position, groupId, frozen } = node;
    // Asks about the node's group, not the node: a folded group that stands in no folded group
    // itself must still have been measured.
    const isHidden = groupId !== undefined && folded.has(groupId);
    const measured = Object.hasOwn(measurements, id) ? measurements[id] : isHidden && HIDDEN_SIZE;
    if (!measured || measured.width <= 0 || measured.height <= 0)
      throw new Error("ORCHESTRATION_LAYOUT_MEASUREMENT_REQUIRED");
    const component = findComponent(componentKey);
    return {
      id,
      x: position.x,
      y: position.y,
      width: measured.width,
      height: measured.height,
      frozen,
      decoration: component?.role === "decoration" && !component.isContainer,
      groupId,
      parentId: groupId,
      ...(component?.isContainer && containerMembers(node, entries)),
    };
  });
  // An empty nodeIds still means "SELECTION", with nothing in scope; only an absent one means
  // "ALL".
  return {
    nodes,
    edges: layoutEdges(graph),
    scope: nodeIds ? "SELECTION" : "ALL",
    scopeNodeIds: nodeIds ?? [],
    direction,
    spacing: SPACING,
    graphDigest: layoutDigest(graph, options),
  };
}

/** The edits that a layout comes to, to be made as one step; none when all is in place. */
export function layoutCommands(
  { nodes }: Pick<OrchestrationDefinition, "nodes">,
  { positions, groupSizes = {} }: OrchestrationLayoutSuccess,
  layoutDirection: OrchestrationLayoutDirection,
): OrchestrationGraphCommand[] {
  // Nodes whose config already has both dimensions yield no command. Otherwise the new size
  // overrides those two keys and the rest of the config is carried over.
  const resized = nodes.flatMap(({ id, config }): OrchestrationGraphCommand[] => {
    const size = ownValue(groupSizes, id);
    if (!size || (config["width"] === size.width && config["height"] === size.height)) return [];
    return [{ type: "UPDATE_NODE", nodeId: id, config: { ...config, ...size } }];
  });
  // The direction travels only with the move, so a result without positions yields resizes at
  // most.
  const hasMoved = Object.keys(positions).length > 0;
  return [...(hasMoved ? [{ type: "MOVE_NODES", positions, layoutDirection } as const] : []), ...resized];
}
