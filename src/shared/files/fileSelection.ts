import { hasExactKeys, isCount, isOneOf, isRecord, textOf } from "@corvane/client-sdk/validation/values.ts";

/** From pages to the host, for the diagnostics log. */
export const DESKTOP_FILE_SELECTION_DIAGNOSTIC_CHANNEL = "diagnostics:file-selection";

const sources = ["companion-memory", "skill-file", "skill-folder"] as const;
/** "dialog" lasts as long as the user browses, so it says nothing of how fast a dialog appears. */
const phases = ["local-session", "dialog", "authorization", "read", "preview"] as const;
const outcomes = ["started", "completed", "canceled", "failed"] as const;

const isOperationId = textOf(/^[0-9a-f-]{36}$/);
const MAXIMUM_DURATION_MS = 7 * 24 * 60 * 60 * 1000;

/** How long a phase of choosing files took; never which files. */
export interface FileSelectionDiagnostic {
  readonly operationId: string;
  readonly source: (typeof sources)[number];
  readonly phase: (typeof phases)[number];
  readonly outcome: (typeof outcomes)[number];
  readonly durationMs: number;
}

export function isFileSelectionDiagnostic(value: unknown): value is FileSelectionDiagnostic {
  return (
    isRecord(value) &&
    hasExactKeys(value, ["operationId", "source", "phase", "outcome", "durationMs"]) &&
    isOperationId(value["operationId"]) &&
    isOneOf(value["source"], sources) &&
    isOneOf(value["phase"], phases) &&
    isOneOf(value["outcome"], outcomes) &&
    isCount(value["durationMs"]) &&
    value["durationMs"] <= MAXIMUM_DURATION_MS
  );
}

/** Reports that a phase has begun and gives back what reports its end, once. */
export function beginFileSelectionPhase(
  report: ((diagnostic: FileSelectionDiagnostic) => void) | undefined,
  operationId: string,
  source: FileSelectionDiagnostic["source"],
  phase: FileSelectionDiagnostic["phase"],
  now: () => number = () => performance.now(),
): (outcome: Exclude<FileSelectionDiagnostic["outcome"], "started">) => void {
  const start = now();
  let finished = false;
  const reportOutcome = (outcome: FileSelectionDiagnostic["outcome"], durationMs: number) => {
    try {
      report?.({ operationId, source, phase, outcome, durationMs });
    } catch {
      // Choosing files goes on whatever becomes of its diagnostics.
    }
  };
  reportOutcome("started", 0);
  return (outcome) => {
    if (finished) return;
    finished = true;
    reportOutcome(outcome, Math.max(0, Math.round(now() - start)));
  };
}
