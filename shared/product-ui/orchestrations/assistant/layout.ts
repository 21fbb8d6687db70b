/*
 * Finds places for the nodes of a proposed graph by running tidyGraph on default sizes, since
 * nothing has been measured on screen.
 */
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { defaultNodeSize } from "../editor/canvas/geometry.ts";
import { flowDirection } from "../editor/edits.ts";
import { tidyGraph } from "../layout/tidyGraph.ts";

const TIMEOUT_MS = 10_000;

/** The moves that tidy a proposed graph, which hasn't been drawn yet; none when it can't be done. */
export async function layoutProposal(
  definition: OrchestrationDefinition,
): Promise<readonly OrchestrationGraphCommand[]> {
  const direction = flowDirection(definition);
  const measurements = Object.fromEntries(
    definition.nodes.map((node) => [node.id, { ...defaultNodeSize(node), direction }]),
  );
  try {
    const commands = await tidyGraph(
      definition,
      { direction, measurements },
      AbortSignal.timeout(TIMEOUT_MS),
    );
    // The proposal may gain new places only, so other commands are left out.
    return commands.filter(({ type }) => type === "MOVE_NODES");
  } catch {
    // The time limit ends here too; the proposal then stands without moves.
    return [];
  }
}
