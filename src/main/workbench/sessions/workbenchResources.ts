/*
 * Reads the resource reports of the agent runtime and folds them into the snapshot of a
 * conversation's outputs. While a report is read, a bad value throws, and
 * `parseWorkbenchResourceDelta` turns that into `undefined`, so the reducer receives only complete
 * deltas. Reducing never mutates its input: a list or snapshot that doesn't change is returned as
 * the same object, and the next step relies on that identity to see whether a new revision is due.
 */
import { isDeepStrictEqual } from "node:util";
import { containsKnownSecret, normalizeOutput } from "@corvane/client-sdk/text/redaction.ts";
import { present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type {
  WorkbenchOutputFreshness,
  WorkbenchOutputSnapshot,
  WorkbenchResourceChange,
  WorkbenchResourceDelta,
} from "@corvane/client-sdk/workbench/outputs.ts";
import { resourceId, resourceLists, resourceReaders } from "./resourceFields.ts";
import { safeHttpUrl } from "./safeHttpUrl.ts";
import { invalidSession, list, oneOf, optional, record, unique } from "./storedValues.ts";

// oxlint-disable-next-line no-control-regex
const UNPRINTABLE = /[\u0000\u000b\u000c\u000e-\u001f\u007f]/;

/**
 * Tab, line feed and carriage return pass here, because the readers of text below turn them into
 * spaces or line breaks themselves.
 */
const printable = (value: unknown): string =>
  typeof value === "string" && !UNPRINTABLE.test(value) ? value : invalidSession();

function url(value: unknown): string {
  const text = printable(value);
  return containsKnownSecret(text) ? invalidSession() : safeHttpUrl(text);
}

const read = resourceReaders({
  // White space is joined before `normalizeOutput`, so a secret on the line after its keyword is
  // seen beside it: "use\nbearer  k9Qx2mZ7" is read as "use bearer k9Qx2mZ7". Text that ends up
  // empty is refused.
  line: (value) => normalizeOutput(printable(value).replace(/\s+/g, " ").trim()) || invalidSession(),
  lines: (value) => normalizeOutput(printable(value).replace(/\r\n?/g, "\n").trim()) || invalidSession(),
  url,
});

function changes<Resource extends { readonly id: string }>(
  value: unknown,
  parse: (members: ValueRecord) => Resource,
): readonly WorkbenchResourceChange<Resource>[] | undefined {
  // A missing list stays `undefined`, but null is refused. An id may occur once per list, whatever
  // the operation, so the order of changes can't matter.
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
 * Reads what the agent runtime reports beside a tool call. A report with any invalid field is dropped whole,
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
    // A report whose lists are all empty or absent counts as none.
    return resourceLists.some((name) => delta[name]?.length) ? delta : undefined;
  } catch {
    return undefined;
  }
}

interface Output {
  readonly id: string;
  readonly updatedAt: number;
  readonly historySequence?: number;
}

/**
 * `compare` is a getter that returns a bound function, so it works without its collator.
 */
const { compare } = new Intl.Collator();

/** Whether the resource says no more than the entry that stands for it. */
function isSameResource(entry: Output, resource: object): boolean {
  // Reports carry neither of these fields; left in, they would make every comparison fail.
  const { updatedAt: _time, historySequence: _link, ...known } = entry;
  return isDeepStrictEqual(known, resource);
}

/** The list after these changes, newest first; the very same one when they change nothing. */
function applyChanges<Entry extends Output>(
  current: readonly Entry[] = [],
  given: readonly WorkbenchResourceChange<{ readonly id: string }>[] = [],
  updatedAt: number,
): readonly Entry[] {
  const entries = new Map(current.map((entry) => [entry.id, entry]));
  let isChanged = false;
  for (const { op, ...resource } of given) {
    const before = entries.get(resource.id);
    if (op === "remove") {
      // The deletion must stand first: after `isChanged ||` it would be skipped once something had
      // changed.
      isChanged = entries.delete(resource.id) || isChanged;
    } else if (!before || !isSameResource(before, resource)) {
      // The entry is replaced, not merged: fields that the new report leaves out are gone, and so
      // is `historySequence`.
      entries.set(resource.id, { ...resource, updatedAt } as Entry);
      isChanged = true;
    }
  }
  if (!isChanged) return current;
  // Entries changed by one report share its time, so the id gives them a stable order.
  return [...entries.values()].sort(
    (one, other) => other.updatedAt - one.updatedAt || compare(one.id, other.id),
  );
}

/** No entry is younger than its snapshot, or it could not be read again: so time never runs backwards. */
const timeOf = (current: WorkbenchOutputSnapshot | undefined, time: number) =>
  Math.max(time, current?.capturedAt ?? 0);

/** The outputs after a report of the agent runtime; the very same ones when it changes nothing. */
export function reduceWorkbenchOutputSnapshot(
  current: WorkbenchOutputSnapshot | undefined,
  delta: WorkbenchResourceDelta,
  time: number,
  freshness: WorkbenchOutputFreshness,
): WorkbenchOutputSnapshot | undefined {
  // This time also becomes the `updatedAt` of changed entries. With a snapshot from 100 and a
  // clock at 50, both are 100.
  const capturedAt = timeOf(current, time);
  const lists = {
    files: applyChanges(current?.files, delta.files, capturedAt),
    subagents: applyChanges(current?.subagents, delta.subagents, capturedAt),
    processes: applyChanges(current?.processes, delta.processes, capturedAt),
    browsers: applyChanges(current?.browsers, delta.browsers, capturedAt),
    sources: applyChanges(current?.sources, delta.sources, capturedAt),
  };
  // Comparing by identity works because `applyChanges` returns the list it was given when nothing
  // changed. Without a snapshot there is nothing to compare with, so a list must have entries; a
  // removal alone creates no snapshot.
  const isChanged = resourceLists.some((name) =>
    current ? lists[name] !== current[name] : lists[name].length > 0,
  );
  if (!isChanged && (!current || current.freshness === freshness)) return current;
  return { revision: (current?.revision ?? 0) + 1, capturedAt, freshness, ...lists };
}

/**
 * Marks the outputs anew without a report. The entries and their times stay, but the revision
 * rises, unless the freshness is already the given one.
 */
export function withWorkbenchOutputFreshness(
  current: WorkbenchOutputSnapshot | undefined,
  freshness: WorkbenchOutputFreshness,
  time: number,
): WorkbenchOutputSnapshot | undefined {
  if (!current || current.freshness === freshness) return current;
  return { ...current, revision: current.revision + 1, capturedAt: timeOf(current, time), freshness };
}
