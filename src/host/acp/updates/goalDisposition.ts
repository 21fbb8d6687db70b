import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { goalDispositions, type GoalDisposition } from "../../../main/agentRuntime/agentSession.ts";
import { refuse } from "../readers.ts";

/** What became of a turn's goal, which only goals have. */
export function parseGoalDisposition(value: unknown): GoalDisposition | undefined {
  const isKnown = value === undefined || isOneOf(value, goalDispositions);
  return isKnown ? value : refuse("WORKBENCH_ACP_PROMPT_INVALID");
}
