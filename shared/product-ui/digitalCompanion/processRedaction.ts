/*
 * Three layers build on one another: text goes through redactSecrets and three patterns, values
 * are walked recursively down to that text pass, and a history entry picks which of its fields go
 * through either. The caller supplies the replacement mark. Inputs are not modified: redacted
 * entries are copies, and entries left alone come back as the same object.
 */
import { isSecretMember, redactSecrets, shownRedaction } from "@corvane/client-sdk/text/redaction.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";

/**
 * The companion's chat shows nothing that looks like a credential while it works, whatever an older
 * conversation or another version of the host has kept. What the user and the companion say to each other stays.
 */

const MAX_DEPTH = 8;
/**
 * Holds for list items and record members alike. What follows the first hundred is dropped without
 * a mark.
 */
const MAX_ITEMS = 100;

const MARKS = /\[(?:已脱敏|REDACTED)\]/gi;
/** Of web pages' own keys. Elsewhere they are no secrets, but nobody needs them here. */
const PUBLISHABLE_KEY = /(?<!\w)pk[-_](?=[\w-]*\d)[\w-]{12,}/g;
/** An address looks the same whether or not there was a value. */
const EMPTY_PARAMETER =
  /[?&](?:(?:access|refresh)[-_]?token|api[-_]?key|token|password|secret|authorization)=(?=$|[&#\s])/gi;

/**
 * The replacements are functions so that a "$" in `redacted` stays literal. The last step appends
 * instead of replacing: with "*", "?token=&y=2" becomes "?token=*&y=2".
 */
export const redactCompanionProcessText = (text: string, redacted: string): string =>
  redactSecrets(text, shownRedaction)
    .replace(MARKS, () => redacted)
    .replace(PUBLISHABLE_KEY, () => redacted)
    .replace(EMPTY_PARAMETER, (parameter) => parameter + redacted);

/**
 * A member that isSecretMember picks out loses its whole value without a walk into it: {"Api-Key":
 * {id: 1}} becomes {"Api-Key": "*"}. Member names are kept.
 */
export function redactCompanionProcessValue(value: unknown, redacted: string, depth = 0): unknown {
  // Tested before the type, so even a number at depth 9 becomes the mark. It also ends the walk
  // through a value that contains itself.
  if (depth > MAX_DEPTH) return redacted;
  if (typeof value === "string") return redactCompanionProcessText(value, redacted);
  if (value === null || typeof value === "boolean" || typeof value === "number") return value;
  if (Array.isArray(value))
    return value.slice(0, MAX_ITEMS).map((item) => redactCompanionProcessValue(item, redacted, depth + 1));
  if (!isRecord(value)) return String(value as bigint | undefined);
  return Object.fromEntries(
    Object.entries(value)
      .slice(0, MAX_ITEMS)
      .map(([key, item]) => [
        key,
        isSecretMember(key, item, shownRedaction.hiding)
          ? redacted
          : redactCompanionProcessValue(item, redacted, depth + 1),
      ]),
  );
}

export function redactCompanionProcessEntry<Entry extends StructuredHistoryEntry>(
  entry: Entry,
  redacted: string,
): Entry;
export function redactCompanionProcessEntry(
  entry: StructuredHistoryEntry,
  redacted: string,
): StructuredHistoryEntry {
  const text = (value: string) => redactCompanionProcessText(value, redacted);
  const valueOf = (value: unknown) => redactCompanionProcessValue(value, redacted);
  switch (entry.kind) {
    case "thought":
      return { ...entry, text: text(entry.text) };
    case "agent-message":
      // A message without a phase counts as a final answer and stays.
      return (entry.messagePhase ?? "final_answer") === "final_answer"
        ? entry
        : { ...entry, text: text(entry.text) };
    case "plan":
      return { ...entry, entries: entry.entries.map((item) => ({ ...item, content: text(item.content) })) };
    case "tool": {
      const { title, input, output, content } = entry.toolCall;
      // Absent members are left out of the spread; otherwise an undefined input would come back as
      // the string "undefined".
      const toolCall = {
        ...entry.toolCall,
        title: text(title),
        ...(input !== undefined && { input: valueOf(input) }),
        ...(output !== undefined && { output: valueOf(output) }),
        ...(content && { content: content.map(text) }),
      };
      return { ...entry, toolCall };
    }
    case "runtime": {
      const payload = valueOf(entry.event.payload) as typeof entry.event.payload;
      return { ...entry, event: { ...entry.event, payload } };
    }
    case "status":
    case "error":
      return { ...entry, message: text(entry.message) };
    case "user-message":
    case "user-stopped":
    case "activity":
    case "compaction":
    case "legacy-log":
      return entry;
  }
}
