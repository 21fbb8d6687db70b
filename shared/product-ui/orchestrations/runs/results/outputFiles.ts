/*
 * Works out which files belong to a step, either from the log of its execution or from its text
 * and the files named beside it. For a log, filesOfExecution sorts the calls that succeeded into
 * changes, generated outputs and deliveries, and mergeStepOutputFiles joins them into one list,
 * comparing paths by keyOf. filesOfStep takes neither of those steps and joins its two sources by
 * id.
 */
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import { readToolResult, toToolCall } from "@corvane/client-sdk/executions/toolCalls.ts";
import { linkedFiles } from "@corvane/client-sdk/text/fileLinks.ts";
import {
  isFilledText,
  isTextList,
  isUuid,
  recordsIn,
  valueAt,
} from "@corvane/client-sdk/validation/values.ts";

export interface FileChange {
  readonly id: string;
  readonly path: string;
  readonly change: "created" | "modified" | "deleted" | "generated";
}

/** A file that a step's outputs name. */
export interface StepOutput {
  readonly id: string;
  readonly name: string;
  /** Where it was made, which may be in a folder for passing work only. */
  readonly sourcePath: string;
}

/**
 * Brings spellings of one path together: .\out\a.txt, ./out/a.txt and /out/a.txt all give
 * out/a.txt. A leading ../ stays, and so does the case of letters.
 */
const keyOf = (path: string) => path.replaceAll("\\", "/").replace(/^(?:\.?\/)+/, "");
const baseName = (path: string) => keyOf(path).split("/").at(-1) ?? "";
/** Hidden folders hold what programs leave behind. */
const countsOnlyAsOutput = (key: string) => /(?:^|\/)\.[^/]+\//.test(key);

/** The files of a step beside those that it has delivered, each once. */
export function mergeStepOutputFiles(
  changes: readonly FileChange[],
  generated: readonly StepOutput[],
  delivered: readonly StepOutput[],
): readonly FileChange[] {
  // Source and name are both barred, so sent.pdf delivered as Report.pdf is listed under neither.
  const done = new Set(delivered.flatMap(({ name, sourcePath }) => [keyOf(sourcePath), keyOf(name)]));
  const remaining = generated.filter(
    ({ name, sourcePath }) => !done.has(keyOf(sourcePath)) && !done.has(keyOf(name)),
  );
  // Leads from where an output was made to the name it is shown by, so a change at .cache/plan.png
  // is filed under plan.png.
  const outputKeys = new Map(remaining.map(({ name, sourcePath }) => [keyOf(sourcePath), keyOf(name)]));
  const named = new Set(outputKeys.values());
  const entries = new Map<string, FileChange>();
  for (const change of changes) {
    const own = keyOf(change.path);
    const mapped = outputKeys.get(own);
    const key = mapped ?? own;
    if (done.has(own) || (countsOnlyAsOutput(own) && !named.has(key))) continue;
    // A later change to an ordinary path replaces the earlier one in its old place, as a Map keeps
    // the order of first insertion. For an output's source the first change stays.
    if (mapped === undefined || !entries.has(key)) entries.set(key, change);
  }
  for (const { id, name, sourcePath } of remaining) {
    const existing = entries.get(keyOf(name));
    // With equal base names the entry takes the output's name but keeps the id and kind of the
    // change; with different ones the change stands as recorded.
    if (existing && baseName(sourcePath) !== baseName(name)) continue;
    entries.set(keyOf(name), {
      id: existing?.id ?? `delivered:${id}`,
      path: name,
      change: existing?.change ?? "generated",
    });
  }
  return [...entries.values()];
}

const CHANGES = new Map<string, FileChange["change"]>([
  ["write_file", "created"],
  ["write_document", "created"],
  ["edit_file", "modified"],
  ["copy_file", "created"],
  ["delete_file", "deleted"],
  ["export_pdf", "generated"],
  ["generate_image", "generated"],
  ["generate_video", "generated"],
]);

/** What the log of an agent's work says of files. Calls that have failed changed nothing. */
export function filesOfExecution(messages: readonly ExecutionMessage[]) {
  const changes: FileChange[] = [];
  const generated: StepOutput[] = [];
  const delivered: StepOutput[] = [];
  for (const [index, message] of messages.entries()) {
    if (message.kind !== "TOOL_CALL") continue;
    const { id, name: tool, input } = toToolCall(message);
    const [path, several] = [valueAt(input, "path"), valueAt(input, "paths")];
    // Only messages after the call are searched; a call that has no result yet is skipped like a
    // failed one.
    const result = messages.find(
      (later, at) => at > index && later.kind === "TOOL_RESULT" && later.tool === message.tool,
    );
    if (!result || readToolResult(result).failed) continue;
    // One call can delete several files, so each path is added to the call's id to keep the ids
    // apart.
    if (tool === "delete_file" && isTextList(several))
      changes.push(
        ...several.map((each) => ({ id: `${id} ${each}`, path: each, change: "deleted" as const })),
      );
    if (!isFilledText(path)) continue;
    const given = valueAt(input, "fileName");
    const output = { id, name: isFilledText(given) ? given : path, sourcePath: path };
    const change = CHANGES.get(tool ?? "");
    if (tool === "attachment_upload") delivered.push(output);
    else if (change === "generated") generated.push(output);
    else if (change) changes.push({ id, path, change });
  }
  return mergeStepOutputFiles(changes, generated, delivered);
}

/** Those that the step names beside its text also tell their size. */
export function filesOfStep(files: unknown, text: string) {
  const linked = linkedFiles(text).map(({ id, name: fileName }) => ({ id, fileName }));
  const named = recordsIn(files).flatMap(({ id, name, size }) =>
    isUuid(id) ? [{ id, fileName: isFilledText(name) ? name : id, length: Number(size) || 0 }] : [],
  );
  // Named files come last, so for a shared id their record with its length wins, in the place that
  // the linked one held.
  return [...new Map([...linked, ...named].map((file) => [file.id, file])).values()];
}
