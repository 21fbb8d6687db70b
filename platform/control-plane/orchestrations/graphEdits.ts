/*
 * Applies graph commands to a stored orchestration and keeps its history, tool servers and record
 * in step with the graph. Single commands and batches both end in the same edit: the graph is
 * loaded, the commands run on it in memory, and the outcome is saved before the record is updated.
 * Commands that only concern one person's view save the graph but leave the record alone. Secrets
 * hidden from a client are restored from the stored graph before a command is applied, and a batch
 * seals them again in its answer.
 */
import {
  applyGraphCommand,
  withMembers,
  type EditableGraph,
} from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { withStoredSecrets } from "@corvane/client-sdk/orchestrations/configurationSecrets.ts";
import {
  MAX_GRAPH_EDGES,
  MAX_GRAPH_NODES,
  type OrchestrationNode,
  type OrchestrationPoint,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import { graphChanges, withGraphChanges } from "@corvane/client-sdk/orchestrations/graphChanges.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { copyOfGraph } from "@corvane/client-sdk/orchestrations/graphCopies.ts";
import type {
  GraphBatch,
  GraphBatchResult,
  GraphChanges,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { newId } from "../ids.ts";
import { keepOwnPlaced, placedAnywhere, placeServers } from "../mcpServers/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { idempotent } from "../storage/idempotency.ts";
import { requireEditor, requirePresent } from "./access.ts";
import { addStep, countOwnSteps, travelHistory } from "./history.ts";
import { modelsIn } from "./modelUse.ts";
import {
  loadGraph,
  orchestrationTable,
  saveGraph,
  VERSION_CONFLICT,
  type StoredOrchestration,
} from "./store.ts";
import { withOpenSecrets, withSealedSecrets } from "./stepSecrets.ts";
import { chosenToolServers, toolServersIn } from "./toolSteps.ts";

/** They say what somebody looks at, so they conflict with nobody's edits and raise no version. */
const personalCommands: readonly OrchestrationGraphCommand["type"][] = [
  "SELECT_NODES",
  "COPY_NODES",
  "SET_VIEWPORT",
];

const isPersonal = ({ type }: OrchestrationGraphCommand) => personalCommands.includes(type);
const isTravel = ({ type }: OrchestrationGraphCommand) => type === "UNDO_GRAPH" || type === "REDO_GRAPH";

/**
 * One buffer for each person and orchestration, so copying replaces only the caller's own earlier
 * copy. It is saved and loaded like a graph, under this id.
 */
const copyBufferId = ({ actorId }: WorkspaceCaller, orchestrationId: string) =>
  `copies:${orchestrationId}:${actorId}`;

/** The graph with its history while commands are applied to it. */
function openGraph(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  record: StoredOrchestration,
  stored: EditableGraph,
) {
  let graph = stored;
  // Shared by all commands of one edit: withOpenSecrets receives it for incoming nodes, and
  // applyBatch later passes the same set to withSealedSecrets.
  const typed = new Set<string>();
  // Reads the current graph when it is called, so it must run after the change that it records.
  const remember = (before: EditableGraph, isWhole: boolean) =>
    addStep(plane, caller, { id: record.id, before, after: graph, isWhole });

  function copy(nodeIds: readonly string[]): void {
    // The set can hold more than the ids asked for, so nodes and edges are both filtered by it. An
    // edge is copied only if both its ends are, or it would point to a node that the buffer lacks.
    const copied = withMembers(graph.nodes, nodeIds);
    saveGraph(plane, caller, copyBufferId(caller, record.id), {
      ...graph,
      nodes: graph.nodes.filter(({ id }) => copied.has(id)),
      edges: graph.edges.filter(
        ({ sourceNodeId, targetNodeId }) => copied.has(sourceNodeId) && copied.has(targetNodeId),
      ),
      selectedNodeIds: [],
    });
  }

  function paste({ x, y }: OrchestrationPoint): void {
    const { nodes, edges } = copyOfGraph(loadGraph(plane, copyBufferId(caller, record.id)));
    // A node stays in its group only if that group is in the graph or among the pasted nodes. If
    // the group has been deleted since the copy, the node is pasted without one.
    const ids = new Set([...graph.nodes, ...nodes].map(({ id }) => id));
    // Positions are shifted by the offset: a node copied at (100, 40) and pasted with (20, 20)
    // lands at (120, 60).
    const pasted = nodes.map(({ groupId, position, ...node }) => ({
      ...node,
      position: { x: position.x + x, y: position.y + y },
      ...(groupId !== undefined && ids.has(groupId) && { groupId }),
    }));
    // An empty buffer leaves the selection as it was; otherwise the pasted nodes become the
    // selection.
    graph = {
      ...graph,
      nodes: [...graph.nodes, ...pasted],
      edges: [...graph.edges, ...edges],
      selectedNodeIds: pasted.length > 0 ? pasted.map(({ id }) => id) : graph.selectedNodeIds,
    };
  }

  /** What a client got hidden must not replace what it stands for. */
  function withRealValues<Command extends OrchestrationGraphCommand>(command: Command): Command {
    const real = <Node extends Pick<OrchestrationNode, "id" | "componentKey" | "config">>(
      node: Node,
    ): Node => {
      // The stored node is matched by id and sealed first, so that the client's config is
      // completed from the same form that clients are given. A node that is new to the graph has
      // no stored config to draw on.
      const stored = graph.nodes.find(({ id }) => id === node.id);
      const known = stored && withSealedSecrets(plane, caller, stored).config;
      return withOpenSecrets(
        plane,
        caller,
        { ...node, config: withStoredSecrets(node.config, known) },
        typed,
      );
    };
    // This command brings only a config, so the rest of the node is taken from the graph. For an
    // unknown node the command passes on unchanged, and applyGraphCommand deals with it.
    if (command.type === "UPDATE_NODE") {
      const node = graph.nodes.find(({ id }) => id === command.nodeId);
      return node ? { ...command, config: real({ ...node, config: command.config }).config } : command;
    }
    if (command.type === "ADD_NODE" || command.type === "ADD_CONNECTED_NODE")
      return { ...command, node: real(command.node) };
    return command.type === "REPLACE_GRAPH" ? { ...command, nodes: command.nodes.map(real) } : command;
  }

  // A group without an id gets one here and goes through once more with it. Undo and redo fall
  // through without effect, because apply handles them with the history.
  function edit(command: OrchestrationGraphCommand): void {
    if (command.type === "GROUP_NODES" && command.groupId === undefined)
      edit({ ...command, groupId: newId() });
    else if (command.type === "COPY_NODES") copy(command.nodeIds);
    else if (command.type === "PASTE_NODES") paste(command.offset);
    else if (command.type !== "UNDO_GRAPH" && command.type !== "REDO_GRAPH")
      graph = applyGraphCommand(graph, withRealValues(command));
  }

  return {
    // Three commands make three undo steps, or a single one from the opened graph to the final one
    // if isOneStep is set. Undo and redo add no step of their own when commands are recorded
    // singly. The size limits are checked after the last command, so a batch may exceed them on
    // the way, and the error comes before editGraph saves the graph.
    apply(commands: readonly OrchestrationGraphCommand[], isOneStep: boolean): void {
      for (const command of commands) {
        const former = graph;
        if (command.type === "UNDO_GRAPH" || command.type === "REDO_GRAPH") {
          const direction = command.type === "UNDO_GRAPH" ? "undo" : "redo";
          graph = travelHistory(plane, caller, record.id, graph, direction);
        } else {
          edit(command);
          if (!isOneStep) remember(former, false);
        }
      }
      if (isOneStep) remember(stored, true);
      if (graph.nodes.length > MAX_GRAPH_NODES || graph.edges.length > MAX_GRAPH_EDGES)
        throw new ApiError(422, "ORCHESTRATION_GRAPH_TOO_LARGE");
    },
    // A getter, because the variable is reassigned by each edit: a plain property would keep the
    // graph as it was at opening.
    get graph() {
      return graph;
    },
    /** The keys that the commands hold in clear. */
    typed,
  };
}

/** What lists show of a graph. */
export const graphFacts = ({ nodes }: Pick<EditableGraph, "nodes">) => ({
  nodeCount: nodes.length,
  models: modelsIn({ nodes }),
  entryComponentKeys: [
    ...new Set(
      nodes.map(({ componentKey }) => componentKey).filter((key) => findComponent(key)?.role === "entry"),
    ),
  ],
});

interface Edit {
  readonly commands: readonly OrchestrationGraphCommand[];
  readonly isOneStep: boolean;
  /** Of the event. */
  readonly payload?: ValueRecord;
}

/** Call it inside a transaction. Returns the record after the edit and what the graph was before. */
function editGraph(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  record: StoredOrchestration,
  { commands, isOneStep, payload = {} }: Edit,
) {
  const before = loadGraph(plane, record.id);
  const opened = openGraph(plane, caller, record, before);
  opened.apply(commands, isOneStep);
  const changes = graphChanges(before, opened.graph);
  // Clients apply the changes to the graph that they have: the order of the nodes must come out the same.
  const graph = withGraphChanges(before, changes);
  // Saved even for personal commands, since what they change is part of the graph.
  saveGraph(plane, caller, record.id, graph);
  const { typed } = opened;
  // An empty list of commands also counts as personal, so it ends here too, with no event and the
  // record unchanged.
  if (commands.every(isPersonal)) return { record, changes, graph, typed };
  const chosen = chosenToolServers(before.nodes, graph.nodes, commands);
  // A whole graph comes from a file, a template or a copy, where somebody else may have named the caller's connector.
  const isWhole = commands.some(({ type }) => type === "REPLACE_GRAPH");
  // What the caller has edited beside it is their own choice.
  const edited = isWhole ? chosenToolServers(graph.nodes, graph.nodes, commands) : [];
  const shared = isWhole ? placedAnywhere(plane, chosen) : chosen;
  placeServers(plane, caller, record.id, [...edited, ...shared]);
  // Afterwards it takes a version without them.
  if (record.publications === 0) keepOwnPlaced(plane, caller, record.id, toolServersIn(graph.nodes));
  const write = {
    id: record.id,
    tag: null,
    eventType: "OrchestrationGraphChanged",
    payload,
  };
  // graphVersion is derived from the version that the update itself sees, not from the record read
  // earlier: at version 7 it becomes 8.
  const updated = orchestrationTable.update(plane, caller, write, ({ version }) => ({
    ...graphFacts(graph),
    graphVersion: version + 1,
    updatedBy: caller.actorId,
  }));
  return { record: updated, changes, graph, typed };
}

/**
 * The error names the current version and who last changed the record, so a client can say whose
 * edit came first.
 */
function requireCurrent(record: StoredOrchestration, version: number): void {
  if (record.version === version) return;
  throw new ApiError(409, VERSION_CONFLICT, { version: record.version, changedBy: record.updatedBy });
}

/** One command, at the version that the caller has just read. */
export const applyCommand = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  version: number,
  command: OrchestrationGraphCommand,
) =>
  plane.transaction(() => {
    requireEditor(plane, caller);
    const record = requirePresent(plane, caller, id);
    requireCurrent(record, version);
    return editGraph(plane, caller, record, { commands: [command], isOneStep: false });
  });

/** Each batch is applied once, however often it is sent; the changes come with the first answer only. */
export function applyBatch(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  { expectedVersion, commandId, commands, atomicHistory, ...proposal }: GraphBatch,
): GraphBatchResult {
  // Checked outside the idempotent call, so a repeated batch needs the right to edit as well.
  requireEditor(plane, caller);
  // Undo and redo move through the history, so they can't be part of a batch that is recorded as
  // one step of it.
  if (atomicHistory && commands.some(isTravel)) throw new ApiError(422, "ORCHESTRATION_COMMAND_INVALID");
  let changes: GraphChanges | undefined;
  // The expected version is left out of the input, so sending the same commands again with another
  // version still counts as the same request.
  const request = {
    actorId: caller.actorId,
    operation: "applyOrchestrationGraphMutationBatch",
    key: commandId,
    input: [id, atomicHistory, commands],
  };
  const result = idempotent(plane, request, () => {
    const record = requirePresent(plane, caller, id);
    const changesNothing = commands.every(isPersonal);
    // A batch of purely personal commands is accepted at any version.
    if (!changesNothing) requireCurrent(record, expectedVersion);
    const edited = editGraph(plane, caller, record, {
      commands,
      isOneStep: atomicHistory,
      payload: { commandId, ...proposal },
    });
    // What is being typed comes back as it is.
    const nodes = edited.changes.nodes.map((node) => withSealedSecrets(plane, caller, node, edited.typed));
    // Set in the outer variable and not returned, so the stored result doesn't contain it. When a
    // batch is repeated this callback doesn't run, and the changes stay undefined.
    changes = { ...edited.changes, nodes };
    const { version, updatedAt } = edited.record;
    // Counted after the edit, so the steps that this batch added are included.
    const steps = countOwnSteps(plane, caller, id, edited.graph);
    // A caller who hasn't seen the latest edits must not take their version for its own.
    return { version: changesNothing ? expectedVersion : version, ...steps, updatedAt };
  });
  return present({ ...result, changes });
}
