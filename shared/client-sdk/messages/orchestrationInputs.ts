import { isTextList, parseJson } from "../validation/values.ts";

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

/** The files of an entry form's own fields, by orchestration id and field. */
export type EntryFieldFiles<File> = Readonly<Record<string, Readonly<Record<string, readonly File[]>>>>;

const fileReference = (index: number) => `message-file:${index}`;

/**
 * The files that a message carries for the orchestrations that it mentions: its own, then those of their forms' fields,
 * which name theirs. A form that says nothing about it takes the message's own files.
 */
export function messageOrchestrationInputs<File>(
  bodyFiles: readonly File[],
  inputs: OrchestrationEntryInputs,
  fieldFiles: EntryFieldFiles<File>,
): { readonly files: readonly File[]; readonly inputs: OrchestrationEntryInputs } {
  const files = [...bodyFiles];
  const bodyFileReferences = bodyFiles.map((_file, index) => fileReference(index));
  const entries = Object.entries(inputs).map(([id, input]) => {
    const chosen = Object.entries(fieldFiles[id] ?? {}).flatMap(([name, given]) => {
      if (given.length === 0) return [];
      const references = given.map((file) => fileReference(files.push(file) - 1));
      return [[name, JSON.stringify(references)] as const];
    });
    const fields = { ...input.fields, ...Object.fromEntries(chosen) };
    return [id, { ...input, fields, bodyFileReferences: input.bodyFileReferences ?? bodyFileReferences }];
  });
  return { files, inputs: Object.fromEntries(entries) as OrchestrationEntryInputs };
}

/** For a message without files: its orchestrations take those of what it is about. */
export const inputsWithoutOwnFiles = (inputs: OrchestrationEntryInputs): OrchestrationEntryInputs =>
  Object.fromEntries(
    Object.entries(inputs).map(([id, { bodyFileReferences: _own, ...entry }]) => [id, entry]),
  );

/** The files that references name, in their order; undefined for a text that holds none. */
export function referencedMessageFiles<File>(text: unknown, files: readonly File[]): File[] | undefined {
  const references = typeof text === "string" ? parseJson(text) : text;
  // A task can have hundreds.
  if (!isTextList(references) || !references.every((each) => /^message-file:\d{1,4}$/.test(each)))
    return undefined;
  return references.flatMap((reference) => files[Number(reference.split(":")[1])] ?? []);
}

/** Form fields that name files by their ids take those; the form's own files are the others. */
export function entryInputWithFiles(
  entry: OrchestrationEntryInput,
  fileIds: readonly string[],
): OrchestrationEntryInput {
  const taken = new Set<string>();
  const fields = Object.entries(entry.fields).map(([name, text]) => {
    const ids = parseJson(text);
    if (!isTextList(ids) || ids.length === 0 || !ids.every((id) => fileIds.includes(id)))
      return [name, text] as const;
    for (const id of ids) taken.add(id);
    return [name, JSON.stringify(ids.map((id) => fileReference(fileIds.indexOf(id))))] as const;
  });
  if (taken.size === 0) return entry;
  return {
    ...entry,
    fields: Object.fromEntries(fields),
    bodyFileReferences: fileIds.flatMap((id, index) => (taken.has(id) ? [] : fileReference(index))),
  };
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
