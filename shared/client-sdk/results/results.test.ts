import { expect, test } from "vitest";
import { parse } from "../validation/parse.ts";
import { isDuplicateOfOutputs } from "./duplicates.ts";
import { omissionSchema } from "./omissions.ts";
import {
  buildResultPresentation,
  fieldsBesideList,
  MAX_RESULT_RECORDS,
  resolveResultPath,
} from "./presentation.ts";
import { parseEmbeddedReviewVerdict } from "./reviewVerdict.ts";

test.each([
  ["$.items.0.title", "A"],
  ["items.__proto__", undefined],
  ["items.length", undefined],
  ["toString", undefined],
])("resolves %s", (path, value) => {
  expect(resolveResultPath({ items: [{ title: "A" }] }, path)).toBe(value);
});

test("presents an enveloped list, capped, even when the mapping misses", () => {
  const value = JSON.stringify({
    data: {
      result: Array.from({ length: 50 }, (_, index) => ({
        title: "T",
        text: `body ${index}`,
        url: "javascript:x",
      })),
    },
  });
  const { records, ...rest } = buildResultPresentation(value, { dataPath: "nothing", layout: "grid" });
  expect(rest).toEqual({
    layout: "cards",
    summary: "",
    count: 50,
    missingMapping: true,
    previewLimited: true,
  });
  expect([records.length, records[0]?.link]).toEqual([MAX_RESULT_RECORDS, undefined]);
  expect(
    ["body 3", "other"].map((text) => isDuplicateOfOutputs(text, [{ value, truncated: false }], "en-US")),
  ).toEqual([true, false]);
});

test("finds exactly one consistent verdict in prose", () => {
  const verdict = (issues: string[]) =>
    JSON.stringify({ overallDecision: "PASS", reviews: [{ role: "legal", decision: "PASS", issues }] });
  expect(parseEmbeddedReviewVerdict(`Before ${verdict([])} after`)).toMatchObject({
    prefix: "Before ",
    suffix: " after",
  });
  for (const text of [verdict(["x"]), verdict([]).repeat(2), `[link](x) ${verdict([])}`])
    expect(parseEmbeddedReviewVerdict(text)).toBeUndefined();
});

test("what an answer says beside its list is told, too", () => {
  const said = { message: "One shown", total: 312, unreadable: ["7.pdf"] };
  const answer = { items: [{ invoice: "A-1" }], columns: ["invoice"], files: [], ...said };
  const value = JSON.stringify({ data: answer });
  const beside = (hints?: object) =>
    fieldsBesideList(value, hints, buildResultPresentation(value, hints, "en-US"), "en-US");
  expect(beside()).toEqual([
    { label: "total", value: "312" },
    { label: "unreadable", value: '["7.pdf"]' },
  ]);
  expect(beside({ dataPath: "data.items" })).toEqual([]);
});

test("an order's number stays as it is", () => {
  const { records } = buildResultPresentation(
    [{ order: 4500123, year: 2026, price: 1234.5, share: 0.1 + 0.2 }],
    undefined,
    "en-US",
  );
  expect(records[0]?.fields.map(({ value }) => value)).toEqual(["4500123", "2026", "1,234.5", "0.3"]);
});

test("what a newer control plane says of a result that lacks something is read, too", () => {
  expect(parse(omissionSchema, { reason: "TOO_BIG", count: 2 }, "")).toEqual({ reason: "UNKNOWN", count: 2 });
});
