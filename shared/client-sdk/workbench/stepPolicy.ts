import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { integer } from "../validation/schemas.ts";

/** The kinds of work for which a workspace limits an agent's steps. */
export const AGENT_RUNTIME_STEP_SCENARIOS = ["workbenchPrimary"] as const;

const DEFAULT_GOAL_TOKEN_BUDGET = 10_000_000;

const policySchema = z.lazy(() =>
  z.object({
    /** A step is one model response with its tool calls; the limit applies to each user message. */
    maxSteps: z.object({ workbenchPrimary: integer(1, 10_000) }),
    /** The input and output tokens after which a goal stops until the user has it go on. */
    goalTokenBudget: z.prefault(integer(1), DEFAULT_GOAL_TOKEN_BUDGET),
  }),
);

export type WorkbenchAgentRuntimeStepPolicy = z.infer<typeof policySchema>;

export const DEFAULT_AGENT_RUNTIME_STEP_POLICY: WorkbenchAgentRuntimeStepPolicy = {
  maxSteps: { workbenchPrimary: 300 },
  goalTokenBudget: DEFAULT_GOAL_TOKEN_BUDGET,
};

export const parseWorkbenchAgentRuntimeStepPolicy = (value: unknown): WorkbenchAgentRuntimeStepPolicy =>
  parse(policySchema, value, "WORKBENCH_AGENT_STEP_POLICY_INVALID");
