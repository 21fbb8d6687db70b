import { isTextList } from "../validation/values.ts";

/** What a message gives to an orchestration that it mentions. */
export interface OrchestrationEntryInput {
  readonly snapshotId: string;
  readonly input: string;
  readonly fields: Readonly<Record<string, string>>;
  /** "message-file:" and the index of one of the message's files. */
  readonly bodyFileReferences?: readonly string[] | undefined;
}

/** By orchestration id. */
export type OrchestrationEntryInputs = Readonly<Record<string, OrchestrationEntryInput>>;

export function parseEntryBodyFileReferences(value: unknown): string[] {
  if (isTextList(value) && value.length <= 20 && value.every((each) => /^message-file:\d{1,2}$/.test(each)))
    return value;
  throw new Error("DESKTOP_WORK_ORCHESTRATION_INPUT_INVALID");
}

const sortedEntries = <Value>(record: Readonly<Record<string, Value>>) =>
  Object.entries(record).toSorted(([one], [other]) => (one < other ? -1 : 1));

/** As an intent digest covers them. */
export const entryInputsIntentText = (inputs: OrchestrationEntryInputs): string =>
  sortedEntries(inputs)
    .map(([id, { snapshotId, input, fields, bodyFileReferences }]) => {
      const pairs = sortedEntries(fields).map(([name, value]) => `${name}=${value}`);
      const files = bodyFileReferences ? `:bodyFileReferences=${JSON.stringify(bodyFileReferences)}` : "";
      return `${id}:${snapshotId}:${input}:{${pairs.join(", ")}}${files}`;
    })
    .join("|");
