import type { QuickCreateOrchestrationEntryInput } from "@corvane/client-sdk/quickCreate/records.ts";
import { askEntryAnswer } from "@corvane/product-ui/orchestrations/runs/entry/entryInputs.ts";

export interface OrchestrationEntry {
  readonly input: QuickCreateOrchestrationEntryInput;
  /** By the form's field. They become the item's. */
  readonly files: Readonly<Record<string, readonly File[]>>;
}

/** What an orchestration wants to know beside the task's text. Undefined when the user gives up. */
export async function askOrchestrationEntry(
  orchestrationId: string,
  text: string,
): Promise<OrchestrationEntry | undefined> {
  const answer = await askEntryAnswer([orchestrationId], text);
  const given = answer?.inputs[orchestrationId];
  if (!given) return undefined;
  const { snapshotId, input, fields } = given;
  return {
    input: { orchestrationId, snapshotId, input, fields },
    files: answer.fieldFiles[orchestrationId] ?? {},
  };
}

export const filesOfEntry = ({ files }: OrchestrationEntry): File[] => Object.values(files).flat();

/** Once the files are the item's. */
export const entryWithFileIds = (
  { input, files }: OrchestrationEntry,
  idOf: (file: File) => string | undefined,
): QuickCreateOrchestrationEntryInput => ({
  ...input,
  fields: {
    ...input.fields,
    ...Object.fromEntries(
      Object.entries(files).map(([name, given]) => [
        name,
        JSON.stringify(given.flatMap((file) => idOf(file) ?? [])),
      ]),
    ),
  },
});
