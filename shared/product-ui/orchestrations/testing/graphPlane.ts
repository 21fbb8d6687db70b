/*
 * Plays the server for graph sessions in memory, with one definition shared by all authors.
 * Batches arrive through an author's ports or through the colleague's edit, and both end in the
 * same apply function, which checks, changes and records. Tests queue faults to lose or refuse the
 * sends that follow, and read the batches to see what was sent. Each author has undo steps of
 * their own, though the version is common to all.
 */
import { OrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import type { OrchestrationDefinition, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import type { GraphBatchResult } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { bringOver } from "../editor/session/difference.ts";
import { isHistoryCommand, type GraphTransaction } from "../editor/session/queue.ts";
import { withEdits } from "../editor/session/rebase.ts";
import type { GraphSessionPorts } from "../editor/session/session.ts";

export const node = (id: string, config = {}): OrchestrationNode => ({
  id,
  componentKey: "native.output",
  position: { x: 0, y: 0 },
  config,
  frozen: false,
  minimized: false,
});
export const add = (id: string) => ({ type: "ADD_NODE", node: node(id) }) as const;
export const update = (nodeId: string, config: Record<string, unknown>) =>
  ({ type: "UPDATE_NODE", nodeId, config }) as const;

const refusal = (status: number, code: string) =>
  new OrchestrationApiError({ status, code, message: code, details: {} });

/** Applies each batch once, and can lose a request or its response. */
export function graphPlane(nodes: readonly OrchestrationNode[] = []) {
  let definition: OrchestrationDefinition = {
    id: "o",
    name: "Flow",
    description: "",
    version: 1,
    nodes,
    edges: [],
    selectedNodeIds: [],
    viewport: { x: 0, y: 0, zoom: 1 },
    undoCount: 0,
    redoCount: 0,
    createdAt: "",
    updatedAt: "",
  };
  let changedBy = "";
  // Steps of all authors in the order they were made, with the graph on both sides of each, which
  // undoing needs.
  const history: { before: OrchestrationDefinition; after: OrchestrationDefinition; author: string }[] = [];
  const applied = new Map<string, GraphBatchResult>();
  const batches: GraphTransaction[] = [];
  // Each send takes one from the front, so two entries spoil the next two sends and the third goes
  // through.
  const faults: ("request" | "response" | "denied" | "refused")[] = [];
  const undoCount = (author: string) => history.filter((step) => step.author === author).length;
  const result = (author: string): GraphBatchResult => ({
    version: definition.version,
    undoCount: undoCount(author),
    redoCount: 0,
    updatedAt: "",
  });
  function apply(
    { commandId, expectedVersion, commands, atomicHistory }: GraphTransaction,
    author: string,
  ): GraphBatchResult {
    // Has to come before the version check: a batch repeated after a lost response still expects
    // the old version and would be refused as a conflict, though it was applied.
    const known = applied.get(commandId);
    if (known) return known;
    if (expectedVersion !== definition.version) throw refusal(409, "ORCHESTRATION_VERSION_CONFLICT");
    const isBad = (command: OrchestrationGraphCommand) =>
      (command.type === "ADD_NODE" && command.node.config["bad"]) ||
      (command.type === "UPDATE_NODE" && command.config["bad"]);
    // A truthy "bad" in a node's configuration refuses the whole batch before anything has
    // changed.
    if (commands.some(isBad)) throw refusal(422, "ORCHESTRATION_CONFIGURATION_INVALID");
    const version = definition.version + 1;
    // Starts with every id there was before; those still present are taken out after the change,
    // which leaves the removed ones.
    const removed = new Set(definition.nodes.map(({ id }) => id));
    const removedEdges = new Set(definition.edges.map(({ id }) => id));
    if (commands.some(isHistoryCommand)) {
      // If the author has no step, the index is -1, and splice would take the last step of
      // somebody else. The unsigned shift makes it 4294967295, past the end, so nothing is taken.
      const [step] = history.splice(history.findLastIndex((each) => each.author === author) >>> 0, 1);
      if (step) definition = { ...definition, ...bringOver(step.after, step.before, definition).graph };
    } else {
      // An atomic batch is undone as one step, any other command by command: three updates add one
      // step or three.
      for (const step of atomicHistory ? [commands] : commands.map((command) => [command])) {
        const before = definition;
        definition = withEdits(definition, step);
        history.push({ before, after: definition, author });
      }
    }
    // The version rises by one for each batch, however many commands it has: three commands on
    // version 4 give 5.
    definition = { ...definition, version };
    changedBy = author;
    const { nodes: all, edges, selectedNodeIds, viewport } = definition;
    for (const { id } of all) removed.delete(id);
    for (const { id } of edges) removedEdges.delete(id);
    // Kept without the changes, so a repeated batch is answered with version and counts only.
    applied.set(commandId, result(author));
    return {
      ...result(author),
      changes: {
        nodes: all,
        edges,
        removedNodeIds: [...removed],
        removedEdgeIds: [...removedEdges],
        selectedNodeIds,
        viewport,
      },
    };
  }
  const portsOf = (author: string): GraphSessionPorts => ({
    async send(batch: GraphTransaction) {
      batches.push(batch);
      // Taken before the first await, so sends that overlap get their faults in the order in which
      // they were called.
      const fault = faults.shift();
      await Promise.resolve();
      // A lost request fails before the graph is touched. A lost response, further down, fails
      // with the same error after the change was made, so the sender can't tell them apart.
      if (fault === "request") throw new Error("fetch failed");
      if (fault === "denied") throw refusal(403, "ORCHESTRATION_ACCESS_DENIED");
      if (fault === "refused") throw refusal(422, "ORCHESTRATION_GRAPH_TOO_LARGE");
      const answer = apply(batch, author);
      if (fault === "response") throw new Error("fetch failed");
      return answer;
    },
    // The definition's own undo count stays 0; the author's is put in here. The name is that of
    // whoever made the last change, and empty before the first.
    loadLatest: () =>
      Promise.resolve({ definition: { ...definition, undoCount: undoCount(author) }, changedBy }),
  });
  return {
    batches,
    faults,
    // A getter, since each batch replaces the definition; a plain property would go on showing the
    // first one.
    get definition() {
      return definition;
    },
    /** As a colleague. */
    edit: (...commands: OrchestrationGraphCommand[]) =>
      apply(
        {
          commandId: crypto.randomUUID(),
          expectedVersion: definition.version,
          commands,
          atomicHistory: false,
        },
        "colleague",
      ),
    portsOf,
    ports: portsOf("me"),
  };
}
