/*
 * Checks that reporting on the choice of files is exact, can't disturb the choice itself and has
 * no room for a path. Clocks are passed in as lists of readings, so durations are fixed.
 */
import { expect, test } from "vitest";
import {
  beginFileSelectionPhase,
  isFileSelectionDiagnostic,
  type FileSelectionDiagnostic,
} from "./fileSelection.ts";

const operationId = "0b5a7d1c-9d0e-4a11-8b22-0123456789ab";

test("a phase is reported when it begins and once when it ends", () => {
  const reports: FileSelectionDiagnostic[] = [];
  // The phase starts at 100 and ends at 350.5, so 250.5 is rounded to 251. The second `finish`
  // returns before it reads the clock, and 900 is never used.
  const clock = [100, 350.5, 900];
  const now = () => clock.shift() ?? 0;
  const finish = beginFileSelectionPhase(
    (each) => reports.push(each),
    operationId,
    "skill-file",
    "dialog",
    now,
  );
  finish("canceled");
  finish("completed");
  expect(reports.map(({ outcome, durationMs }) => [outcome, durationMs])).toEqual([
    ["started", 0],
    ["canceled", 251],
  ]);
  expect(reports.every(isFileSelectionDiagnostic)).toBe(true);
});

test("choosing files goes on when reporting fails or the clock goes back", () => {
  // The difference is -50, which is raised to 0.
  const clock = [100, 50];
  const durations: number[] = [];
  const report = ({ durationMs }: FileSelectionDiagnostic) => {
    durations.push(durationMs);
    throw new Error("GONE");
  };
  beginFileSelectionPhase(report, operationId, "skill-file", "read", () => clock.shift() ?? 0)("failed");
  expect(durations).toEqual([0, 0]);
});

test("a report never says which file", () => {
  // The duration is seven days, the longest that is accepted; one millisecond more fails below.
  const diagnostic = {
    operationId,
    source: "skill-file",
    phase: "read",
    outcome: "failed",
    durationMs: 604_800_000,
  };
  expect(isFileSelectionDiagnostic(diagnostic)).toBe(true);
  const invalidCases = [
    { path: "/a" },
    { durationMs: 604_800_001 },
    { durationMs: 1.5 },
    { operationId: operationId.toUpperCase() },
  ];
  for (const invalid of invalidCases)
    expect(isFileSelectionDiagnostic({ ...diagnostic, ...invalid })).toBe(false);
});
