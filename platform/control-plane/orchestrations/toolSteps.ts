import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { isFilledText } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane } from "../module.ts";
import { loadGraph } from "./store.ts";

/** The steps "MCP tools", which give agents the tools of a server. */

type Steps = readonly Pick<OrchestrationNode, "id" | "componentKey" | "config">[];

export const toolServerOf = ({ componentKey, config }: Steps[number]): string | undefined =>
  componentKey === "native.mcp-tools" && isFilledText(config["server"])
    ? config["server"].toLowerCase()
    : undefined;

export const toolServersIn = (steps: Steps): string[] => steps.flatMap((step) => toolServerOf(step) ?? []);

const choiceOf = ({ config: { server, tools } }: Steps[number]) => JSON.stringify([server, tools]);

/**
 * The servers of the steps that an edit has added, or whose server or tools it has chosen. Choosing the same ones again
 * counts: that is how an owner agrees to a step that somebody else has copied.
 */
export function chosenToolServers(
  before: Steps,
  after: Steps,
  commands: readonly OrchestrationGraphCommand[],
): string[] {
  const steps = after.filter((step) => toolServerOf(step) !== undefined);
  if (steps.length === 0) return [];
  const known = new Map(before.map((step) => [step.id, step]));
  const updated = new Set(commands.flatMap((each) => (each.type === "UPDATE_NODE" ? [each.nodeId] : [])));
  return toolServersIn(
    steps.filter((step) => {
      const former = known.get(step.id);
      return !former || updated.has(step.id) || choiceOf(former) !== choiceOf(step);
    }),
  );
}

/** Of an orchestration as it is edited, or of a published version. */
export const toolServersOf = (plane: ControlPlane, graphId: string): string[] =>
  toolServersIn(loadGraph(plane, graphId).nodes);
