import { expect, test } from "vitest";
import { readJsonRenderBlockHeading } from "./blocks.ts";
import { parseTimelineDate } from "./timeline.ts";
import { parseVisualizationPayload } from "./visualization.ts";

test.each([
  ["2024", "2024-12-31"],
  ["2024-02", "2024-02-29"],
  ["2023-02-29", ""],
  ["2024-13", ""],
  ["0000", ""],
  ["2024-1", ""],
])("%s ends on %j", (date, last) => {
  expect(parseTimelineDate(date)?.last).toBe(last ? Date.parse(last) : undefined);
});

test.each([
  ['{"version":1,"type":"json-render","title":"Sa\\"les","fall', undefined, { title: 'Sa"les' }],
  ['{"other":', undefined, undefined],
  ['{"other":', "cvn-ui", {}],
  [
    '{"version":1,"type":"json-render","id":"ui_1","title":"","fallbackText":"","spec":null}',
    "JSON",
    undefined,
  ],
])("labels the block %s", (code, language, heading) =>
  expect(readJsonRenderBlockHeading(code, language)).toEqual(heading),
);

test.each([
  [{}, true],
  [{ encoding: { x: "a", y: ["b", "c"] } }, false],
  [{ source: { recordCount: 1, excludedRecords: 1 } }, false],
  [{ rows: [["x", "not a number"]] }, false],
  [{ padding: "字".repeat(22_000) }, false],
])("checks a chart (case %#)", (change, isAccepted) => {
  const chart = {
    type: "bar",
    title: "T",
    columns: [{ id: "a" }, { id: "b" }],
    rows: [["x", 1]],
    source: { recordCount: 2, excludedRecords: 1 },
    encoding: { x: "a", y: "b" },
  };
  expect(parseVisualizationPayload({ ...chart, ...change }) !== undefined).toBe(isAccepted);
});
