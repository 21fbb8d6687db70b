import { isAutomationWorkspaceConversationRun } from "@corvane/client-sdk/automations/runs.ts";

interface AutomationRun {
  readonly id: string;
  readonly status: string;
  readonly workItem?: { readonly id: string } | null;
  readonly result?: string | undefined;
}

export const localAutomationConversationSessionId = (key: string): string =>
  `automation-${key.replaceAll("-", "")}`;

/** The key under which a finished run has its local conversation, if it has one. */
export function localAutomationConversationRunKey(run: AutomationRun): string | undefined {
  if (run.status !== "COMPLETED") return undefined;
  return run.workItem?.id ?? (isAutomationWorkspaceConversationRun(run) ? run.id : undefined);
}
