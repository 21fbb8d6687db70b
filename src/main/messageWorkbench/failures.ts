import { failureText } from "@corvane/client-sdk/errors/failures.ts";

/** A run has ended without an answer. */
export const EXECUTION_FAILED = "WORKBENCH_EXECUTION_FAILED";

/** Of what a digital employee may not say. */
export const REPLY_REJECTED = "WORKBENCH_REPLY_REJECTED";

export const codeOf = (failure: unknown): string =>
  failure instanceof Error ? failureText(failure) : EXECUTION_FAILED;
