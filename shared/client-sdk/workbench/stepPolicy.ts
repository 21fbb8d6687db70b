import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { integer } from "../validation/schemas.ts";

/** The kinds of work for which a workspace limits an agent's steps. */
export const AGENT_RUNTIME_STEP_SCENARIOS = ["workbenchPrimary"] as const;

/** A step is one model response with its tool calls; the limit applies to each user message. */
const policySchema = z.lazy(() => z.object({ maxSteps: z.object({ workbenchPrimary: integer(1, 10_000) }) }));

export type WorkbenchAgentRuntimeStepPolicy = z.infer<typeof policySchema>;

export const DEFAULT_AGENT_RUNTIME_STEP_POLICY: WorkbenchAgentRuntimeStepPolicy = {
  maxSteps: { workbenchPrimary: 300 },
};

export const parseWorkbenchAgentRuntimeStepPolicy = (value: unknown): WorkbenchAgentRuntimeStepPolicy =>
  parse(policySchema, value, "WORKBENCH_AGENT_STEP_POLICY_INVALID");
