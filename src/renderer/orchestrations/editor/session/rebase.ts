/*
 * Carries unsent edits over to a newer graph that somebody else has changed. `rebaseEdits` replays
 * the commands on two graphs in step, the one they were made on and the latest one, drops or trims
 * what no longer has a target and merges node settings field by field. Its result holds the
 * commands to send, together with the conflicts the user should hear of. `withEdits` lays
 * unconfirmed commands over a graph for display, and `changedNodeIds` finds what differs between
 * two versions.
 */
import {
  applyGraphCommand,
  type EditableGraph,
} from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { ownValue, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { replaceEqualDeep } from "@tanstack/react-query";
import { isHistoryCommand, type QueuedCommand } from "./queue.ts";

/** A setting that two people have changed at the same time; the graph now has the user's own value. */
export interface ContestedField {
  readonly nodeId: string;
  readonly field: string;
  /** Undefined: they removed it. */
  readonly theirs: unknown;
}

export interface RebasedEdits {
  readonly commands: readonly QueuedCommand[];
  readonly contested: readonly ContestedField[];
  /** Edited here and deleted elsewhere: with the user's edits, to be put back. */
  readonly deletedNodes: readonly OrchestrationNode[];
}

/**
 * `replaceEqualDeep` returns its first argument when the second has the same content, so comparing
 * references is enough here.
 */
export const isEqual = (one: unknown, other: unknown): boolean => replaceEqualDeep(one, other) === one;

/** `theirs` with what `mine` changes in `before`. */
function mergeConfiguration(before: ValueRecord, mine: ValueRecord, theirs: ValueRecord) {
  const merged = new Map(Object.entries(theirs));
  const contested: string[] = [];
  // Keys that stand only in `theirs` aren't visited and so survive, such as a field that a
  // colleague has added.
  for (const key of new Set([...Object.keys(before), ...Object.keys(mine)])) {
    // What the user left alone keeps the colleague's value.
    if (isEqual(ownValue(before, key), ownValue(mine, key))) continue;
    const their = ownValue(theirs, key);
    // Contested means three different values: with "old" before, "mine" here and "theirs" there,
    // the field is reported. If both chose the same value, or they didn't touch it, there is
    // nothing to tell.
    if (!isEqual(their, ownValue(before, key)) && !isEqual(their, ownValue(mine, key))) contested.push(key);
    // The user's value wins even when contested, and a field that the user removed is removed
    // there too.
    if (Object.hasOwn(mine, key)) merged.set(key, mine[key]);
    else merged.delete(key);
  }
  return { config: Object.fromEntries(merged), contested };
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
      // The end of the edge that isn't the new node itself. If that one was deleted, the node is
      // still added, but without the edge.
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
      // Lists shrink to what still exists: of three edges with one deleted elsewhere, two are
      // sent. An emptied list drops the command.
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
    // An undo would take back what somebody else has done.
    case "UNDO_GRAPH":
    case "REDO_GRAPH":
      return undefined;
    case "SET_VIEWPORT":
    case "PASTE_NODES":
    case "REPLACE_GRAPH":
      return command;
  }
}

/**
 * Undo, redo and paste leave the local graph alone; their outcome comes with the control plane's
 * answer.
 */
const apply = (graph: EditableGraph, command: QueuedCommand): EditableGraph =>
  isHistoryCommand(command) || command.type === "PASTE_NODES"
    ? graph
    : applyGraphCommand(graph, command as Parameters<typeof applyGraphCommand>[1]);

/** The graph with edits that the control plane hasn't confirmed. */
export const withEdits = <Graph extends EditableGraph>(
  graph: Graph,
  commands: readonly QueuedCommand[],
): Graph => commands.reduce(apply, graph) as Graph;

/** Edits made on `base`, as they apply to `latest`, which somebody else has made of it meanwhile. */
export function rebaseEdits(
  commands: readonly QueuedCommand[],
  base: EditableGraph,
  latest: EditableGraph,
): RebasedEdits {
  const contested: ContestedField[] = [];
  const deletedNodes = new Map<string, OrchestrationNode>();
  const rebased: QueuedCommand[] = [];
  // `mine` follows the commands as they were made, `theirs` as they will be sent.
  let [mine, theirs] = [base, latest];
  for (const command of commands) {
    // Each edit is measured against the state just before it. With `count` 0 in the base, 5 from a
    // colleague and edits to 1 and then 2, only the first edit is contested; by the second,
    // `theirs` already holds 1.
    const before = mine;
    mine = apply(mine, command);
    let possible = stillPossible(command, theirs);
    if (command.type === "UPDATE_NODE") {
      const edited = mine.nodes.find(({ id }) => id === command.nodeId);
      const former = before.nodes.find(({ id }) => id === command.nodeId);
      const present = theirs.nodes.find(({ id }) => id === command.nodeId);
      // A later edit of the same node replaces the entry, so the node is offered with the last
      // settings the user gave it.
      if (edited && !present) deletedNodes.set(edited.id, edited);
      if (former && present) {
        const merged = mergeConfiguration(former.config, command.config, present.config);
        possible = { ...command, config: merged.config };
        contested.push(
          ...merged.contested.map((field) => ({
            nodeId: command.nodeId,
            field,
            theirs: ownValue(present.config, field),
          })),
        );
      }
    }
    if (!possible) continue;
    rebased.push(possible);
    // Later commands may depend on this one: without it, the update of a node that was added a
    // moment ago would find no node and be dropped.
    theirs = apply(theirs, possible);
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
  for (const node of after.nodes) if (!isEqual(former.get(node.id), node)) changed.add(node.id);
  const formerEdges = new Map(before.edges.map((edge) => [edge.id, edge]));
  const present = new Set(after.nodes.map(({ id }) => id));
  const edges = [
    ...after.edges.filter((edge) => !isEqual(formerEdges.get(edge.id), edge)),
    ...before.edges.filter(({ id }) => !after.edges.some((edge) => edge.id === id)),
  ];
  // An edge that was added, changed or removed marks the node it enters, if `after` still has it:
  // removing the edge from a to b marks b, but not when b went with it.
  for (const { targetNodeId } of edges) if (present.has(targetNodeId)) changed.add(targetNodeId);
  return changed;
}
