/*
 * Exercises the result store through its public methods: grouping and paging of replacements,
 * reuse of details for an equal copy, expiry, and the refusal of bad queries. The last cases feed
 * altered details to their reader. The helpers at the top build a matching pair of copy and
 * details, tied by one hash.
 */
import { expect, test, vi } from "vitest";
import { testSummary } from "../testing/summary.ts";
import { readPrivateResultDetails, type PrivateResultDetails } from "./privateDetails.ts";
import { DesensitizationResults } from "./resultRecords.ts";

const SHA = "a".repeat(64);
const output = (fields = {}) => ({
  fileName: "copy＊.txt",
  mediaType: "text/plain",
  bytes: new Uint8Array([1]),
  desensitization: testSummary({ sha256: SHA, matchedCount: 15, ...fields }),
});
/**
 * With 15 entries, `index % 12` gives 12 different originals: "found 0" to "found 2" occur twice,
 * the others once. Only the first entry is marked for review.
 */
const details = (count: number): PrivateResultDetails => ({
  version: 1,
  sha256: SHA,
  complete: true,
  entries: Array.from({ length: count }, (_, index) => ({
    original: `found ${index % 12}`,
    replacement: "***",
    review: index === 0,
    location: { part: "document", index: 1, segment: index + 1 },
  })),
});

test("equal replacements are one row, with their places behind it", async () => {
  const results = new DesensitizationResults();
  results.register("scope", "job", 1, ["a.txt"]);
  const warnings = ["document-coverage-unverified", "chart-reference-preserved"];
  await results.save("scope", "job", "1", output({ warnings }), details(15));
  const ask = (section: "files" | "replacements" | "checks" | "locations", more = {}) =>
    results.query("scope", "job", { section, fileId: "1", ...more });

  // Page 99 is past the end. Twelve rows at ten a page make two pages, so the second is served
  // with its two rows.
  const last = ask("replacements", { page: 99 });
  expect([last.total, last.page, last.replacements.length]).toEqual([12, 2, 2]);
  const [first] = ask("replacements").replacements;
  expect(first).toMatchObject({ original: "found 0", count: 2 });
  // "found 0" stands at indexes 0 and 12, hence segments 1 and 13.
  expect(ask("locations", { replacementId: first!.id }).locations.map(({ segment }) => segment)).toEqual([
    1, 13,
  ]);
  // Both warnings lead to the same reason at the same place and so to one check. The other one
  // comes from the entry marked for review.
  expect(ask("checks").checks.map(({ reason }) => reason)).toEqual(["recognition", "coverage"]);
  expect(ask("files").files).toMatchObject([
    { state: "ready", outputName: "copy*.txt", detailsComplete: true, notices: ["coverage"], checkCount: 2 },
  ]);

  // The same copy made again, without running the engine.
  results.register("scope", "later", 1, ["a.txt"]);
  // No details are passed, so they are taken from the first job by the equal hash.
  await results.save("scope", "later", "1", output());
  expect(results.query("scope", "later", { section: "replacements", fileId: "1" }).total).toBe(12);

  expect(() => ask("files", { pageSize: 25 })).toThrow("DESENSITIZATION_INPUT_INVALID");
  expect(() => ask("locations")).toThrow("DESENSITIZATION_INPUT_INVALID");
  expect(() => results.query("other", "job", { section: "checks", fileId: "1" })).toThrow("SCOPE_DENIED");
});

test("records go half an hour after their job has ended", () => {
  // Only `Date` is faked; the store's own interval doesn't fire here, and each `available` call
  // does the pruning.
  vi.useFakeTimers({ toFake: ["Date"] });
  try {
    let isActive = true;
    const results = new DesensitizationResults(() => isActive);
    results.register("scope", "job", 1, ["a.txt"]);
    vi.advanceTimersByTime(40 * 60_000);
    // This call also renews the records of the active job, so the half hour counts from here.
    expect(results.available("scope")).toEqual(new Set(["job"]));
    isActive = false;
    // 31 minutes without renewal is just over the limit.
    vi.advanceTimersByTime(31 * 60_000);
    expect(results.available("scope")).toEqual(new Set());
  } finally {
    vi.useRealTimers();
  }
});

// In turn: another hash, an unknown version, an empty original, and a box that ends at 0.6 + 0.5 =
// 1.1 of the width.
test.each([
  { sha256: "b".repeat(64) },
  { version: 2 },
  { entries: [{ original: "", replacement: "", review: false, location: { part: "document", index: 1 } }] },
  {
    entries: [
      {
        original: "x",
        replacement: "",
        review: false,
        location: { part: "page", index: 1, bounds: { x: 0.6, y: 0, width: 0.5, height: 0.1 } },
      },
    ],
  },
])("details that don't belong to the copy are refused: %o", (changed) => {
  expect(() => readPrivateResultDetails({ ...details(1), ...changed }, SHA)).toThrow("OUTPUT_INVALID");
});
