import { findComponent, newNodeConfiguration } from "./components/registry.ts";
import type { OrchestrationDefinition, OrchestrationNode, OrchestrationPoint } from "./graph.ts";
import type { OrchestrationGraphCommand } from "./graphCommands.ts";

/** What the commands change. */
export type EditableGraph = Pick<OrchestrationDefinition, "nodes" | "edges" | "selectedNodeIds" | "viewport">;

/** Between a group's frame and its members; above them stands its name. */
export const GROUP_PADDING = 24;
export const GROUP_HEADER = 40;

type Command<Type> = Extract<OrchestrationGraphCommand, { readonly type: Type }>;

function changeNodes<Graph extends EditableGraph>(
  graph: Graph,
  ids: readonly string[],
  change: (node: OrchestrationNode) => OrchestrationNode,
): Graph {
  const changed = new Set(ids);
  return { ...graph, nodes: graph.nodes.map((node) => (changed.has(node.id) ? change(node) : node)) };
}

const withGroup = ({ groupId: _former, ...node }: OrchestrationNode, groupId: string | undefined) =>
  groupId === undefined ? node : { ...node, groupId };

/** The nodes with everything that stands in them, at any depth. */
export function withMembers(nodes: readonly OrchestrationNode[], ids: Iterable<string>): Set<string> {
  const members = Map.groupBy(nodes, ({ groupId }) => groupId);
  const found = new Set(ids);
  // A set's iteration also visits what is added meanwhile.
  for (const id of found) for (const member of members.get(id) ?? []) found.add(member.id);
  return found;
}

function deleteNodes<Graph extends EditableGraph>(graph: Graph, ids: readonly string[]): Graph {
  const deleted = withMembers(graph.nodes, ids);
  return {
    ...graph,
    nodes: graph.nodes.filter(({ id }) => !deleted.has(id)),
    edges: graph.edges.filter(
      ({ sourceNodeId, targetNodeId }) => !deleted.has(sourceNodeId) && !deleted.has(targetNodeId),
    ),
    selectedNodeIds: graph.selectedNodeIds.filter((id) => !deleted.has(id)),
  };
}

/** Until a node has been measured. The canvas draws a group around whatever stands in it. */
const NODE_SIZE = { width: 240, height: 60 };

const sizeOf = ({ config }: OrchestrationNode) => ({
  width: Number(config["width"]) || NODE_SIZE.width,
  height: Number(config["height"]) || NODE_SIZE.height,
});

/** The nodes with a new group around those selected; undefined for fewer than two, or when one of them is gone. */
export function groupSelectedNodes(
  nodes: readonly OrchestrationNode[],
  selectedIds: readonly string[],
  groupId: string,
  label: string,
): OrchestrationNode[] | undefined {
  const chosen = new Set(selectedIds);
  const selected = nodes.filter(({ id }) => chosen.has(id));
  if (chosen.size < 2 || selected.length < chosen.size || nodes.some(({ id }) => id === groupId))
    return undefined;
  // What stands in a chosen group stays there.
  const members = selected.filter((node) => node.groupId === undefined || !chosen.has(node.groupId));
  const outer = new Set(members.map((node) => node.groupId));
  const x = Math.min(...members.map(({ position }) => position.x)) - GROUP_PADDING;
  const y = Math.min(...members.map(({ position }) => position.y)) - GROUP_PADDING - GROUP_HEADER;
  const right = Math.max(...members.map((node) => node.position.x + sizeOf(node).width)) + GROUP_PADDING;
  const bottom = Math.max(...members.map((node) => node.position.y + sizeOf(node).height)) + GROUP_PADDING;
  const group: OrchestrationNode = {
    id: groupId,
    componentKey: "native.group",
    position: { x, y },
    config: { ...newNodeConfiguration("native.group"), label, width: right - x, height: bottom - y },
    frozen: false,
    minimized: false,
  };
  return [
    withGroup(group, outer.size === 1 ? members[0]?.groupId : undefined),
    ...nodes.map((node) => (members.includes(node) ? withGroup(node, groupId) : node)),
  ];
}

function groupNodes<Graph extends EditableGraph>(graph: Graph, command: Command<"GROUP_NODES">): Graph {
  const { nodeIds, label, groupId } = command;
  const ids = new Set(graph.nodes.map(({ id }) => id));
  const present = nodeIds.filter((id) => ids.has(id));
  const nodes = groupId === undefined ? undefined : groupSelectedNodes(graph.nodes, present, groupId, label);
  return nodes ? { ...graph, nodes } : graph;
}

function ungroupNodes<Graph extends EditableGraph>(graph: Graph, groupIds: readonly string[]): Graph {
  const groups = new Map(
    graph.nodes.flatMap((node) =>
      groupIds.includes(node.id) && node.componentKey === "native.group" ? [[node.id, node] as const] : [],
    ),
  );
  const outerOf = (groupId: string | undefined) => {
    const passed = new Set<string>();
    let id = groupId;
    while (id !== undefined && groups.has(id) && !passed.has(id)) {
      passed.add(id);
      id = groups.get(id)?.groupId;
    }
    return id !== undefined && groups.has(id) ? undefined : id;
  };
  const freed = graph.nodes.map((node) =>
    node.groupId !== undefined && groups.has(node.groupId) ? withGroup(node, outerOf(node.groupId)) : node,
  );
  return deleteNodes({ ...graph, nodes: freed }, [...groups.keys()]);
}

const snap = ({ x, y }: OrchestrationPoint, size: number) => ({
  x: Math.round(x / size) * size,
  y: Math.round(y / size) * size,
});

/**
 * The graph after an edit, with everything unchanged still the same object. Edits of nodes that are gone change
 * nothing. Undo, redo and paste need what only the control plane holds.
 */
export function applyGraphCommand<Graph extends EditableGraph>(
  graph: Graph,
  command: Exclude<OrchestrationGraphCommand, { readonly type: "UNDO_GRAPH" | "REDO_GRAPH" | "PASTE_NODES" }>,
): Graph {
  const { nodes, edges } = graph;
  const has = (id: string) => nodes.some((node) => node.id === id);
  switch (command.type) {
    case "ADD_NODE":
      return has(command.node.id) ? graph : { ...graph, nodes: [...nodes, command.node] };
    case "ADD_CONNECTED_NODE": {
      const added = applyGraphCommand(graph, { type: "ADD_NODE", node: command.node });
      return applyGraphCommand(added, { type: "ADD_EDGE", edge: command.edge });
    }
    case "ADD_EDGE": {
      const { id, sourceNodeId, targetNodeId } = command.edge;
      if (edges.some((edge) => edge.id === id) || !has(sourceNodeId) || !has(targetNodeId)) return graph;
      return { ...graph, edges: [...edges, command.edge] };
    }
    case "UPDATE_EDGE": {
      const { type: _type, edgeId, ...change } = command;
      return {
        ...graph,
        edges: edges.map((edge) => (edge.id === edgeId ? { ...edge, ...change } : edge)),
      };
    }
    case "UPDATE_NODE":
      return changeNodes(graph, [command.nodeId], (node) => ({ ...node, config: command.config }));
    case "REPLACE_NODE_COMPONENT": {
      const componentKey = command.targetComponentKey;
      if (!findComponent(componentKey)) return graph;
      return changeNodes(graph, [command.nodeId], (node) => ({
        ...node,
        componentKey,
        config: newNodeConfiguration(componentKey),
      }));
    }
    case "DELETE_EDGES":
      return { ...graph, edges: edges.filter(({ id }) => !command.edgeIds.includes(id)) };
    case "DELETE_NODES":
      return deleteNodes(graph, command.nodeIds);
    case "SELECT_NODES":
      return { ...graph, selectedNodeIds: command.nodeIds.filter(has) };
    case "COPY_NODES":
      return graph;
    case "MOVE_NODES": {
      const { positions, layoutDirection } = command;
      const moved = changeNodes(graph, Object.keys(positions), (node) => ({
        ...node,
        position: positions[node.id] ?? node.position,
      }));
      return layoutDirection ? { ...moved, viewport: { ...moved.viewport, layoutDirection } } : moved;
    }
    case "SET_VIEWPORT":
      return { ...graph, viewport: command.viewport };
    case "SNAP_NODES":
      return changeNodes(graph, command.nodeIds, (node) => ({
        ...node,
        position: snap(node.position, command.gridSize),
      }));
    case "GROUP_NODES":
      return groupNodes(graph, command);
    case "UNGROUP_NODES":
      return ungroupNodes(graph, command.groupIds);
    case "SET_FROZEN":
      return changeNodes(graph, command.nodeIds, (node) => ({ ...node, frozen: command.frozen }));
    case "SET_MINIMIZED":
      return changeNodes(graph, command.nodeIds, (node) => ({ ...node, minimized: command.minimized }));
    case "REPLACE_GRAPH":
      return {
        ...graph,
        nodes: command.nodes,
        edges: command.edges,
        viewport: command.viewport,
        selectedNodeIds: [],
      };
  }
}
