import type { AutomationRecord } from "@corvane/client-sdk/automations/records.ts";
import type { AutomationRun } from "@corvane/client-sdk/automations/runs.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { AutomationScope } from "../scope.ts";

export const report = (
  { api }: AutomationScope,
  { id }: AutomationRun,
  outcome: Parameters<AutomationScope["api"]["reportAutomationConversationV1"]>[1],
): Promise<boolean> =>
  api.reportAutomationConversationV1(id, outcome).then(
    () => true,
    (failure: unknown) => {
      console.warn("AUTOMATION_CONVERSATION_NOT_REPORTED", failure);
      return false;
    },
  );

/** Otherwise its history would say tomorrow that it was missed. A report that gets lost is repeated. */
export async function reportOpened(scope: AutomationScope, run: AutomationRun): Promise<void> {
  if (run.conversationOpenedAt === undefined) await report(scope, run, {});
}

/** So that its history says why, and it pauses at its limit instead of failing every time. */
export async function reportFailure(
  scope: AutomationScope,
  run: AutomationRun,
  failure: unknown,
  directory: string | undefined,
  { executor }: AutomationRecord,
): Promise<void> {
  const code = failureCode(failure) ?? "AUTOMATION_START_FAILED";
  const subject = code.startsWith("DIRECTORY_") ? directory : executor.name;
  await report(scope, run, { failure: { code, ...(subject && { subject: subject.slice(0, 400) }) } });
}
