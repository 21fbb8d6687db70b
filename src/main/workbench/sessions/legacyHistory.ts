import { present } from "@corvane/client-sdk/validation/values.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { list, record, storedText, timestamp } from "./storedValues.ts";
import { classifyWorkbenchError } from "./workbenchFailures.ts";

const MAXIMUM_LINES = 1_000_000;

/** Only says that the runtime exited, which a more specific error makes redundant. */
const GENERIC_EXIT = /^CLI 失败，退出码 \d+\s*$/;

const countLines = (text: unknown) =>
  typeof text !== "string" || text === ""
    ? 0
    : Math.min((text.match(/\r\n|\r|\n/g)?.length ?? 0) + 1, MAXIMUM_LINES);

/**
 * The history of a conversation from before there were schema versions. What its terminal printed
 * only counts as lines: old screen output and its control sequences are no messages.
 */
export function migrateLegacyHistory(value: unknown): readonly StructuredHistoryEntry[] {
  const elements = list(value)
    .map(record)
    .map(({ kind, message, at }) => ({ kind, message, at: timestamp(at) }));
  let lineCount = elements
    .filter(({ kind }) => kind === "output")
    .reduce((lines, { message }) => lines + countLines(message), 0);
  const hasSpecificError = elements.some(
    ({ kind, message }) => kind === "error" && typeof message === "string" && !GENERIC_EXIT.test(message),
  );

  const history: StructuredHistoryEntry[] = [];
  for (const { kind, message: text, at } of elements) {
    const sequence = history.length + 1;
    if (kind === "output" && lineCount > 0) {
      history.push({ sequence, at, kind: "legacy-log", lineCount });
      lineCount = 0;
    }
    if (kind !== "status" && kind !== "error") continue;
    const message = storedText(text);
    if (kind === "status") history.push({ sequence, at, kind, message });
    else if (!hasSpecificError || !GENERIC_EXIT.test(message)) {
      history.push(present({ sequence, at, kind, message, code: classifyWorkbenchError(message) }));
    }
  }
  return history;
}
