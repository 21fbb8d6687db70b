/*
 * Checks the path of a runtime report from untrusted object to output snapshot: what parsing
 * keeps, rewrites or drops, then how deltas change a snapshot's revision, times and order. The
 * reducer tests get their deltas through the real parser, and the last test reads a reduced
 * snapshot back with `parseOutputSnapshot`, so the writing and the reading side must agree.
 */
import { expect, test } from "vitest";
import type { WorkbenchResourceDelta } from "@corvane/client-sdk/workbench/outputs.ts";
import { parseOutputSnapshot } from "./outputSnapshot.ts";
import {
  parseWorkbenchResourceDelta,
  reduceWorkbenchOutputSnapshot,
  withWorkbenchOutputFreshness,
} from "./workbenchResources.ts";

/**
 * These samples are already in the form that parsing gives, so a row built from them unchanged
 * expects itself back.
 */
const file = { op: "upsert", id: "f1", path: "out/a.md", change: "created" };
const source = { op: "upsert", id: "s1", label: "Site", sourceType: "url", state: "opened" };
const activity = { id: "a1", kind: "read", title: "Read", status: "running" };
const subagent = { op: "upsert", id: "g1", name: "Scout", status: "running", activities: [activity] };

test.each<[given: object, read?: object]>([
  [{ files: [{ ...file, path: ".\\out\\a.md", more: 1 }] }, { files: [{ ...file, path: "./out/a.md" }] }],
  [{ files: [{ op: "remove", id: "f1" }], sources: [] }],
  [
    { subagents: [{ ...subagent, name: " use\nbearer  k9Qx2mZ7 ", summary: "a\r\nb " }] },
    { subagents: [{ ...subagent, name: "use Bearer [已脱敏]", summary: "a\nb" }] },
  ],
  [
    { sources: [{ ...source, reference: "HTTPS://Example.com/guide?token=" }] },
    { sources: [{ ...source, reference: "https://example.com/guide?token=" }] },
  ],
  [{ sources: [{ ...source, reference: "file:///a.md" }] }],
  ...["risk-assessment-template", "en/task_management_guide", "asia-pacific-market-2026"].map(
    (page): [object] => [{ sources: [{ ...source, reference: `https://example.com/${page}` }] }],
  ),
])("the report %j is read", (given, read = given) => {
  // Strict equality also tells a missing key from an undefined one, so lists that weren't reported
  // must not appear in the result.
  expect(parseWorkbenchResourceDelta({ version: 1, ...given })).toStrictEqual({ version: 1, ...read });
});

// One bad entry is enough to lose the good ones beside it. An upsert and a removal of the same id
// count as duplicates. The last address has only about 310 characters, but each 字 becomes nine
// when percent-encoded, so the result is over the limit of 2048.
test.each([
  { version: "1", files: [file] },
  { files: [], browsers: [] },
  { files: [file, { op: "remove", id: "f1" }] },
  { files: [file], subagents: [{ ...subagent, name: " \n" }] },
  { subagents: [{ ...subagent, activities: [activity, activity] }] },
  ...["", "/a", "c:a", "a\\..\\b"].map((path) => ({ files: [{ ...file, path }] })),
  ...[
    "a.html",
    "ftp://a/b",
    "https://user@a/",
    "https://a/?Token=x",
    "https://a/sk%2Dabcdefghijkl",
    "https://a/key_sk-abcdefghijkl",
    "https://a/AKIA0123456789ABCDEF",
    `https://a/${"字".repeat(300)}`,
  ].map((reference) => ({ sources: [{ ...source, reference }] })),
])("the report %j is dropped whole", (given) => {
  expect(parseWorkbenchResourceDelta({ version: 1, ...given })).toBeUndefined();
});

/**
 * The cast hides `undefined`: a sample that parsing drops would fail later, inside the reducer.
 */
const delta = (lists: object) =>
  parseWorkbenchResourceDelta({ version: 1, ...lists }) as WorkbenchResourceDelta;

test("outputs change only when a report says something new", () => {
  const removal = delta({ files: [{ op: "remove", id: "f1" }] });
  expect(reduceWorkbenchOutputSnapshot(undefined, removal, 5, "live")).toBeUndefined();

  const first = reduceWorkbenchOutputSnapshot(
    undefined,
    delta({ files: [file], subagents: [subagent] }),
    5,
    "live",
  )!;
  expect(first).toMatchObject({ revision: 1, capturedAt: 5, files: [{ id: "f1", updatedAt: 5 }] });
  // A history link isn't part of a report, so it must not make an unchanged resource look new.
  const linked = { ...first, files: first.files.map((entry) => ({ ...entry, historySequence: 3 })) };
  const same = delta({ files: [file], subagents: [subagent] });
  expect(reduceWorkbenchOutputSnapshot(linked, same, 6, "live")).toBe(linked);
  // A new freshness alone makes a new revision, while the entries keep their own `updatedAt` of 5
  // and their link.
  expect(reduceWorkbenchOutputSnapshot(linked, same, 6, "reported")).toEqual({
    ...linked,
    revision: 2,
    capturedAt: 6,
    freshness: "reported",
  });
  expect(reduceWorkbenchOutputSnapshot(linked, removal, 6, "live")).toMatchObject({ revision: 2, files: [] });
  expect(withWorkbenchOutputFreshness(linked, "live", 6)).toBe(linked);
});

test("the newest come first, and stay readable when the clock steps back", () => {
  // These get the same time, so the id decides. Collation gives a, b, C, where plain code unit
  // order would put C first.
  const ids = ["b", "C", "a"];
  const files = delta({ files: ids.map((id) => ({ ...file, id })) });
  const first = reduceWorkbenchOutputSnapshot(undefined, files, 100, "live");
  const later = delta({
    files: [
      { ...file, id: "C", change: "modified" },
      { ...file, id: "d" },
    ],
  });
  // The clock says 50 and then 40, but both snapshots stay at 100, the time of the first.
  const second = reduceWorkbenchOutputSnapshot(first, later, 50, "live");
  const third = withWorkbenchOutputFreshness(second, "completed", 40)!;
  expect(first?.files.map(({ id }) => id)).toEqual(["a", "b", "C"]);
  expect(parseOutputSnapshot(structuredClone(third))).toStrictEqual(third);
  // Entries changed at 100 can't belong to a snapshot taken at 99.
  expect(() => parseOutputSnapshot({ ...third, capturedAt: 99 })).toThrow("WORKBENCH_SESSION_STORE_INVALID");
  expect(() => parseOutputSnapshot({ ...third, files: [...third.files, third.files[0]] })).toThrow();
});
