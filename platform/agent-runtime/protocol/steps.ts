import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/**
 * Asks the client what the workspace's rules say of a step that is about to be taken, with its `toolCall` as
 * in a request for permission. Sent during prompts that have `checksSteps`.
 */
export const CHECK_STEP_METHOD = "corvane/session/check_step";

export type StepVerdict = {
  readonly isAllowed: boolean;
  /** A person has agreed to the step. */
  readonly isReviewed?: true;
  /** For the agent, where nobody was asked. */
  readonly reason?: string | undefined;
};

export const readStepVerdict = ({ isAllowed, isReviewed, reason }: ValueRecord): StepVerdict => ({
  isAllowed: isAllowed === true,
  ...(isReviewed === true && { isReviewed }),
  reason: typeof reason === "string" && reason !== "" ? reason : undefined,
});
