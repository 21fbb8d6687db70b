import {
  applyGraphCommand,
  type EditableGraph,
} from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { withItems } from "@corvane/client-sdk/orchestrations/graphChanges.ts";
import {
  bringOver,
  isEqual,
  isStill,
  mergeConfiguration,
  type ContestedField,
  type EditsBase,
} from "./difference.ts";
import { isHistoryCommand, type QueuedCommand } from "./queue.ts";

export interface RebasedEdits {
  readonly commands: readonly QueuedCommand[];
  readonly contested: readonly ContestedField[];
  /** Edited here and deleted elsewhere: with the user's edits, to be put back. */
  readonly deletedNodes: readonly OrchestrationNode[];
}

/** The command as far as its nodes and edges still exist; undefined when nothing of it is left. */
function stillPossible(command: QueuedCommand, { nodes, edges }: EditableGraph): QueuedCommand | undefined {
  const has = (id: string) => nodes.some((node) => node.id === id);
  const inKnownGroup = (node: OrchestrationNode): OrchestrationNode => {
    const { groupId, ...free } = node;
    return groupId === undefined || has(groupId) ? node : free;
  };
  switch (command.type) {
    case "ADD_NODE":
      return { ...command, node: inKnownGroup(command.node) };
    case "ADD_CONNECTED_NODE": {
      const { edge, ...rest } = command;
      const node = inKnownGroup(command.node);
      const [other] = [edge.sourceNodeId, edge.targetNodeId].filter((id) => id !== node.id);
      return other !== undefined && has(other) ? { ...command, node } : { ...rest, type: "ADD_NODE", node };
    }
    case "ADD_EDGE":
      return has(command.edge.sourceNodeId) && has(command.edge.targetNodeId) ? command : undefined;
    case "UPDATE_EDGE":
      return edges.some(({ id }) => id === command.edgeId) ? command : undefined;
    case "UPDATE_NODE":
    case "REPLACE_NODE_COMPONENT":
      return has(command.nodeId) ? command : undefined;
    case "DELETE_EDGES": {
      const edgeIds = command.edgeIds.filter((id) => edges.some((edge) => edge.id === id));
      return edgeIds.length > 0 ? { ...command, edgeIds } : undefined;
    }
    case "MOVE_NODES": {
      const positions = Object.entries(command.positions).filter(([id]) => has(id));
      return positions.length > 0 ? { ...command, positions: Object.fromEntries(positions) } : undefined;
    }
    case "UNGROUP_NODES": {
      const groupIds = command.groupIds.filter(has);
      return groupIds.length > 0 ? { ...command, groupIds } : undefined;
    }
    case "SELECT_NODES":
    case "COPY_NODES":
    case "DELETE_NODES":
    case "SNAP_NODES":
    case "GROUP_NODES":
    case "SET_FROZEN":
    case "SET_MINIMIZED": {
      const nodeIds = command.nodeIds.filter(has);
      return nodeIds.length > 0 ? { ...command, nodeIds } : undefined;
    }
    case "SET_VIEWPORT":
    case "PASTE_NODES":
    case "REPLACE_GRAPH":
    // They reach the user's own steps only.
    case "UNDO_GRAPH":
    case "REDO_GRAPH":
      return command;
  }
}

const apply = (graph: EditableGraph, command: QueuedCommand): EditableGraph =>
  isHistoryCommand(command) || command.type === "PASTE_NODES"
    ? graph
    : applyGraphCommand(graph, command as Parameters<typeof applyGraphCommand>[1]);

/** The graph with edits that the control plane hasn't confirmed. */
export const withEdits = <Graph extends EditableGraph>(
  graph: Graph,
  commands: readonly QueuedCommand[],
): Graph => commands.reduce(apply, graph) as Graph;

/**
 * Whether the step writes whole nodes or graphs, also where it changes little: moving a node into a group deletes it
 * and adds it again.
 */
function writesWhole(step: readonly QueuedCommand[]): boolean {
  const deleted = new Set(
    step.flatMap((command) => (command.type === "DELETE_NODES" ? command.nodeIds : [])),
  );
  return step.some(
    (command) =>
      command.type === "REPLACE_GRAPH" || (command.type === "ADD_NODE" && deleted.has(command.node.id)),
  );
}

/** Commands that share a group are one step. */
function stepsOf(commands: readonly QueuedCommand[]): readonly (readonly QueuedCommand[])[] {
  const steps: QueuedCommand[][] = [];
  for (const command of commands) {
    const last = steps.at(-1);
    const group = command.clientHistoryGroup;
    if (last && group !== undefined && last[0]?.clientHistoryGroup === group) last.push(command);
    else steps.push([command]);
  }
  return steps;
}

/** What `rebaseEdits` has to know of the graph on which the edits were made. */
export function baseOfEdits(commands: readonly QueuedCommand[], { nodes, edges }: EditableGraph): EditsBase {
  if (stepsOf(commands).some(writesWhole)) return { nodes, edges };
  const ids = new Set(
    commands.flatMap((command) => (command.type === "UPDATE_NODE" ? [command.nodeId] : [])),
  );
  return { nodes: nodes.filter(({ id }) => ids.has(id)) };
}

/** The graph as it was, as far as it is known; the rest is as in `latest`. */
export function withBase<Graph extends EditableGraph>(latest: Graph, { nodes, edges }: EditsBase): Graph {
  return edges ? { ...latest, nodes, edges } : { ...latest, nodes: withItems(latest.nodes, nodes, []) };
}

/** Edits made on `base`, as they apply to `latest`, which somebody else has made of it meanwhile. */
export function rebaseEdits(
  commands: readonly QueuedCommand[],
  base: EditableGraph,
  latest: EditableGraph,
): RebasedEdits {
  const contested: ContestedField[] = [];
  const deletedNodes = new Map<string, OrchestrationNode>();
  const rebased: QueuedCommand[] = [];
  let [mine, theirs] = [base, latest];

  function keep(command: QueuedCommand): void {
    rebased.push(command);
    theirs = apply(theirs, command);
  }

  function bring(command: QueuedCommand): void {
    const before = mine;
    mine = apply(mine, command);
    const possible = stillPossible(command, theirs);
    if (command.type !== "UPDATE_NODE") return possible && keep(possible);
    const { nodeId, config } = command;
    const of = ({ nodes }: EditableGraph) => nodes.find(({ id }) => id === nodeId);
    const [edited, former, present] = [of(mine), of(before), of(theirs)];
    if (edited && !present) deletedNodes.set(edited.id, edited);
    if (!possible || !former || !present) return possible && keep(possible);
    const merged = mergeConfiguration(nodeId, former.config, config, present.config);
    contested.push(...merged.contested);
    return keep({ ...command, config: merged.config });
  }

  for (const step of stepsOf(commands)) {
    if (writesWhole(step)) {
      const before = mine;
      mine = withEdits(mine, step);
      const brought = bringOver(before, mine, theirs);
      const { nodes, edges, viewport } = brought.graph;
      contested.push(...brought.contested);
      for (const node of brought.deletedNodes) deletedNodes.set(node.id, node);
      keep({ type: "REPLACE_GRAPH", nodes, edges, viewport });
    } else for (const command of step) bring(command);
  }
  // What the user has deleted too needs no return.
  const left = new Set(mine.nodes.map(({ id }) => id));
  return {
    commands: rebased,
    contested,
    deletedNodes: [...deletedNodes.values()].filter(({ id }) => left.has(id)),
  };
}

/** The nodes that differ, also by an edge that enters or leaves them. */
export function changedNodeIds(before: EditableGraph, after: EditableGraph): Set<string> {
  const changed = new Set<string>();
  const former = new Map(before.nodes.map((node) => [node.id, node]));
  for (const node of after.nodes) if (!isStill(former.get(node.id), node)) changed.add(node.id);
  const formerEdges = new Map(before.edges.map((edge) => [edge.id, edge]));
  const present = new Set(after.nodes.map(({ id }) => id));
  const edges = [
    ...after.edges.filter((edge) => !isEqual(formerEdges.get(edge.id), edge)),
    ...before.edges.filter(({ id }) => !after.edges.some((edge) => edge.id === id)),
  ];
  for (const { targetNodeId } of edges) if (present.has(targetNodeId)) changed.add(targetNodeId);
  return changed;
}
