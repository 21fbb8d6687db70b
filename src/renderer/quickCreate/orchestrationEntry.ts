import type { QuickCreateOrchestrationEntryInput } from "@corvane/client-sdk/quickCreate/records.ts";
import { askEntryInputs } from "../orchestrations/runs/entryInputs.ts";

/** What an orchestration wants to know beside the task's text. Undefined when the user gives up. */
export async function askOrchestrationEntry(
  orchestrationId: string,
  text: string,
): Promise<QuickCreateOrchestrationEntryInput | undefined> {
  const entry = (await askEntryInputs([orchestrationId], text))?.[orchestrationId];
  return entry && { orchestrationId, snapshotId: entry.snapshotId, input: entry.input, fields: entry.fields };
}
