/*
 * Keeps results of stages on an execution, each with a signature that a later read must match.
 */
import type { TodayBriefExecution } from "@corvane/client-sdk/todayHome/brief/execution.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";

/** What a stage has saved, if it was made from the same material. */
export function savedValue(
  execution: Pick<TodayBriefExecution, "state"> | undefined,
  stage: string,
  signature: string,
): unknown {
  const { checkpoints = {} } = execution?.state ?? {};
  const checkpoint = ownValue(checkpoints, stage);
  // A saved null comes back as null, so callers can tell it from undefined.
  return checkpoint?.signature === signature ? checkpoint.value : undefined;
}

/**
 * Without an execution this does nothing.
 */
export const save = async (
  execution: Pick<TodayBriefExecution, "update"> | undefined,
  stage: string,
  signature: string,
  value: unknown,
): Promise<void> => {
  await execution?.update({ action: "checkpoint", stage, signature, value });
};
