/*
 * Runs a proposal's commands over a graph to show the outcome before anything is accepted, and
 * lists the nodes that they touch.
 */
import { applyGraphCommand } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";

export interface ProposalPreview {
  /** With what the proposal removes still in its place. */
  readonly definition: OrchestrationDefinition;
  readonly addedIds: readonly string[];
  readonly changedIds: readonly string[];
  readonly removedIds: readonly string[];
}

/** What the graph would be, for the user to judge. */
export function previewProposal(
  definition: OrchestrationDefinition,
  commands: readonly OrchestrationGraphCommand[],
): ProposalPreview {
  // Deletions are held back so that what goes can still be drawn and marked. ADD_NODE a with
  // DELETE_NODES b leaves both in the graph, with a in addedIds and b in removedIds.
  const kept = commands.filter(({ type }) => type !== "DELETE_NODES" && type !== "DELETE_EDGES");
  return {
    definition: kept.reduce((graph, command) => applyGraphCommand(graph, command as never), definition),
    addedIds: commands.flatMap((command) => (command.type === "ADD_NODE" ? [command.node.id] : [])),
    changedIds: commands.flatMap((command) => (command.type === "UPDATE_NODE" ? [command.nodeId] : [])),
    removedIds: commands.flatMap((command) => (command.type === "DELETE_NODES" ? command.nodeIds : [])),
  };
}
