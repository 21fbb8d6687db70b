import { present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  workbenchOutputFreshnesses,
  type WorkbenchOutputSnapshot,
} from "@corvane/client-sdk/workbench/outputs.ts";
import { resourceReaders } from "./resourceFields.ts";
import { safeHttpUrl } from "./safeHttpUrl.ts";
import {
  boundedInteger,
  boundedNumber,
  list,
  oneOf,
  optional,
  positiveInteger,
  record,
  storedMultilineText,
  storedText,
  timestamp,
  unique,
} from "./storedValues.ts";

const read = resourceReaders({
  line: storedText,
  lines: storedMultilineText,
  url: safeHttpUrl,
});

/** Reads the outputs of a stored conversation. */
export function parseOutputSnapshot(value: unknown): WorkbenchOutputSnapshot {
  const members = record(value);
  const capturedAt = timestamp(members["capturedAt"]);
  const entries = <Entry extends { readonly id: string }>(
    given: unknown,
    parse: (members: ValueRecord) => Entry,
  ) =>
    unique(
      list(given)
        .map(record)
        .map((entry) => ({ ...parse(entry), updatedAt: boundedNumber(entry["updatedAt"], 0, capturedAt) })),
    );
  return {
    revision: boundedInteger(members["revision"], 0),
    capturedAt,
    freshness: oneOf(members["freshness"], workbenchOutputFreshnesses),
    files: entries(members["files"], (file) =>
      present({
        ...read.files(file),
        historySequence: optional(file["historySequence"], positiveInteger),
      }),
    ),
    subagents: entries(members["subagents"], read.subagents),
    processes: entries(members["processes"], read.processes),
    browsers: entries(members["browsers"], read.browsers),
    sources: entries(members["sources"], read.sources),
  };
}
