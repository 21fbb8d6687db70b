import type { ValueRecord } from "../validation/values.ts";

/**
 * With this an agent asks its client what the workspace's rules say of a step that it is about to take. It
 * brings the `toolCall` as a request for permission does, and comes during prompts that have `checksSteps`.
 */
export const CHECK_STEP_METHOD = "corvane/session/check_step";

/**
 * Each answer of a model has it while the workspace has rules for steps. So a desktop learns of them before the
 * next step, without asking.
 */
export const STEP_RULES_HEADER = "x-corvane-step-rules";

export interface StepVerdict {
  readonly isAllowed: boolean;
  /** A person has agreed to the step. */
  readonly isReviewed?: true;
  /** For the agent, where nobody was asked. */
  readonly reason?: string | undefined;
}

/** What it is checked by. */
export interface CheckedStep {
  /** The tool's name. */
  readonly action: string;
  /** All that the tool will do. */
  readonly target: string;
}

export const readStepVerdict = ({ isAllowed, isReviewed, reason }: ValueRecord): StepVerdict => ({
  isAllowed: isAllowed === true,
  ...(isReviewed === true && { isReviewed }),
  reason: typeof reason === "string" && reason !== "" ? reason : undefined,
});
