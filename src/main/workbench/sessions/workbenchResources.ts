import { normalizeOutput, redactKnownForms } from "@corvane/client-sdk/redaction.ts";
import type { ValueRecord } from "@corvane/client-sdk/values.ts";
import type {
  WorkbenchOutputFreshness,
  WorkbenchOutputSnapshot,
  WorkbenchResourceChange,
  WorkbenchResourceDelta,
} from "../../../shared/workbench/outputs.ts";
import { resourceId, resourceLists, resourceReaders } from "./resourceFields.ts";
import { safeHttpUrl } from "./safeHttpUrl.ts";
import { invalidSession, list, oneOf, optional, present, record, unique } from "./storedValues.ts";

// oxlint-disable-next-line no-control-regex
const UNPRINTABLE = /[\u0000\u000b\u000c\u000e-\u001f\u007f]/;

const printable = (value: unknown): string =>
  typeof value === "string" && !UNPRINTABLE.test(value) ? value : invalidSession();

function url(value: unknown): string {
  const text = printable(value);
  return text.length <= 2048 && redactKnownForms(text, "") === text ? safeHttpUrl(text) : invalidSession();
}

const read = resourceReaders({
  line: (value) => normalizeOutput(printable(value).replace(/\s+/g, " ").trim()) || invalidSession(),
  lines: (value) => normalizeOutput(printable(value).replace(/\r\n?/g, "\n").trim()) || invalidSession(),
  url,
});

function changes<Resource extends { readonly id: string }>(
  value: unknown,
  parse: (members: ValueRecord) => Resource,
): readonly WorkbenchResourceChange<Resource>[] | undefined {
  return optional(value, (given) =>
    unique(
      list(given)
        .map(record)
        .map((entry) => {
          const op = oneOf(entry["op"], ["remove", "upsert"]);
          return op === "remove" ? { op, id: resourceId(entry["id"]) } : { op, ...parse(entry) };
        }),
    ),
  );
}

/**
 * Reads what the agent runtime reports beside a tool call. A report with any fault is dropped whole,
 * and the tool call that carried it goes on without.
 */
export function parseWorkbenchResourceDelta(value: unknown): WorkbenchResourceDelta | undefined {
  try {
    const members = record(value);
    if (members["version"] !== 1) return undefined;
    const delta = present({
      version: 1 as const,
      files: changes(members["files"], read.files),
      subagents: changes(members["subagents"], read.subagents),
      processes: changes(members["processes"], read.processes),
      browsers: changes(members["browsers"], read.browsers),
      sources: changes(members["sources"], read.sources),
    });
    return resourceLists.some((name) => delta[name]?.length) ? delta : undefined;
  } catch {
    return undefined;
  }
}
