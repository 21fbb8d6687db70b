/*
 * Reduces an arbitrary context to a frozen summary that can't carry free text. Values are looked
 * up by known names and copied only if they pass that name's test; lists and search texts are
 * reduced to a number and a boolean. A new field therefore has to be added to a list here before
 * it shows up.
 */
import { isCount, isOneOf, isRecord } from "../validation/values.ts";

/** All that a diagnostic may report about a request: counts, booleans and these enum values. */

const counters = [
  "attempt",
  "attachmentCount",
  "byteCount",
  "count",
  "durationMs",
  "failedCount",
  "page",
  "pageSize",
  "queueLength",
  "retryCount",
  "total",
];
const flags = ["aborted", "cached", "hasMore", "online", "retryable", "truncated", "visible"];
const texts = ["kind", "outcome", "phase", "source", "transport"];
const textValues = [
  "background",
  "canceled",
  "cloud",
  "completed",
  "failed",
  "local",
  "none",
  "sse",
  "started",
  "user",
  "websocket",
];
/**
 * Names that `invalidField` may have as its value; the content of such a field is never copied.
 */
const fields = [
  "actorId",
  "attachments",
  "createdAt",
  "id",
  "items",
  "locale",
  "name",
  "status",
  "total",
  "type",
  "updatedAt",
  "version",
  "workspaceId",
];
const reasons = [
  "ABORTED",
  "FIELD_INVALID",
  "FIELD_MISSING",
  "LIMIT_EXCEEDED",
  "NETWORK_FAILED",
  "NOT_JSON",
  "SCOPE_CHANGED",
  "TIMEOUT",
  "UNKNOWN_FIELD",
];

export type DiagnosticContextSummary = Readonly<Record<string, string | number | boolean>>;

/** What of a context may be written down; any other value of it stays behind. */
export function diagnosticContextSummary(context: unknown): DiagnosticContextSummary {
  const summary: Record<string, string | number | boolean> = {};
  if (!isRecord(context)) return Object.freeze(summary);
  const copy = <Value extends string | number | boolean>(
    names: readonly string[],
    test: (value: unknown) => value is Value,
  ) => {
    // Goes through the known names, not the context's own keys, so an unknown key is dropped
    // silently.
    for (const name of names) {
      const value = context[name];
      if (test(value)) summary[name] = value;
    }
  };
  copy(counters, isCount);
  copy(flags, (value) => typeof value === "boolean");
  copy(texts, (value) => isOneOf(value, textValues));
  copy(["invalidField"], (value) => isOneOf(value, fields));
  copy(["reason"], (value) => isOneOf(value, reasons));
  const { items, query, search } = context;
  // Must follow the counters, as the list's real length replaces a given count: a count of 9 with
  // two items gives 2.
  if (Array.isArray(items)) summary["count"] = items.length;
  const searches = [query, search].filter((text) => typeof text === "string");
  // An empty query and the search "x" give true, an empty query alone gives false, and without
  // either text the field is absent.
  if (searches.length > 0) summary["queryPresent"] = searches.some((text) => text !== "");
  return Object.freeze(summary);
}
