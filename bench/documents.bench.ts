/** The spreadsheet preview against a library that only reads the file, and what previews cost the event loop. */
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout as delay } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { sampleDocument, workbookOf, zipOf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import ExcelJS from "exceljs";
import { encode } from "../platform/desktop-shell/transport/codec.ts";
import { createOfficeDocumentPreviewer } from "../src/host/documents/officeDocumentPreview.ts";
import { median, report } from "./report.ts";

// The flag only takes effect for contexts created after it is set. The running global object has
// no gc, so the function is fetched from a new context.
setFlagsFromString("--expose-gc");
const collectGarbage = runInNewContext("gc") as () => void;

const fileOf = (name: string, bytes: Uint8Array) => ({
  name,
  bytes,
  mediaType: workbenchAttachmentMediaType(name),
});
/** A new one each time, so that nothing comes from the cache. */
const withoutOffice = () => createOfficeDocumentPreviewer(async () => undefined);

async function largeWorkbook() {
  const workbook = new ExcelJS.Workbook();
  // 17 of the 50 columns (0, 3, up to 48) hold text that includes the row and column and so
  // differs in each cell. The other 33 hold numbers.
  const row = (index: number) =>
    Array.from({ length: 50 }, (_, column) => (column % 3 ? index * column : `项目 ${index}-${column}`));
  const sheet = workbook.addWorksheet("Data");
  sheet.addRows(Array.from({ length: 2000 }, (_, index) => row(index)));
  for (const column of sheet.columns) column.numFmt = "#,##0.00";
  return workbook.xlsx.writeBuffer();
}

/** Without results, as programs write them that don't calculate. */
async function manyFormulas() {
  const workbook = new ExcelJS.Workbook();
  // Row numbers in formulas start at 1, hence at + 1 below. The five values fill A to E and the
  // formulas F to J: J1 is SUM(A1:E1)*4, which would come to 10.5 * 4 = 42. 5,000 rows of five
  // make the 25,000 formulas.
  const formulas = (row: number) =>
    Array.from({ length: 5 }, (_, column) => ({ formula: `SUM(A${row}:E${row})*${column}` }));
  const rows = Array.from({ length: 5000 }, (_, at) => [at, 1.5, 2, 3, 4, ...formulas(at + 1)]);
  workbook.addWorksheet("Data").addRows(rows);
  return workbook.xlsx.writeBuffer();
}

/**
 * Runs the five rounds one after another without a warm-up. The median keeps a slow first round
 * from deciding the result.
 */
async function medianTime(run: () => Promise<unknown>): Promise<number> {
  const times = [];
  for (let round = 0; round < 5; round += 1) {
    const start = performance.now();
    await run();
    times.push(performance.now() - start);
  }
  return median(times);
}

/**
 * Kept besides the file made from it, because exceljs loads the same bytes in the comparison at
 * the end.
 */
const content = await largeWorkbook();
const workbook = fileOf("large.xlsx", new Uint8Array(content));
/**
 * 240 characters in each paragraph, 4.8 million in all.
 */
const manyParagraphs = `<w:body>${`<w:p><w:t>${"季度报告".repeat(60)}</w:t></w:p>`.repeat(20_000)}</w:body>`;
const cases = [
  ["a sheet of 2,000 × 50 cells", withoutOffice(), workbook],
  [
    "32 sheets that claim every cell",
    withoutOffice(),
    fileOf("a.xlsx", await workbookOf(Array(32).fill('<dimension ref="A1:XFD1048576"/>'))),
  ],
  [
    "a document of 20,000 paragraphs",
    withoutOffice(),
    fileOf("a.docx", await zipOf({ "word/document.xml": manyParagraphs })),
  ],
  [
    "a document, with the office suite if there is one",
    createOfficeDocumentPreviewer(),
    fileOf("a.docx", await sampleDocument()),
  ],
] as const;
for (const [what, preview, file] of cases) {
  // The garbage of building the files is not the preview's.
  collectGarbage();
  // Samples with a timer every millisecond. While synchronous code holds the loop the timer fires
  // late, and that lateness is what gets recorded.
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  // Lets the sampling timer get going before the preview starts.
  await delay(10);
  const result = await preview("workspace", file);
  // As the shell does for the page.
  encode(result);
  const { kind } = result;
  // The sampler needs another turn of the loop to notice a block that ended just now, such as the
  // encoding. Disabled at once, it would miss it.
  await delay(10);
  delays.disable();
  // The histogram counts in nanoseconds, so 1e6 gives milliseconds. A result of kind DOWNLOAD
  // shows no preview and is reported as Infinity, so that giving up quickly doesn't count as being
  // fast.
  report(
    `longest block of the event loop for ${what} (${kind})`,
    kind === "DOWNLOAD" ? Infinity : delays.max / 1e6,
    "ms",
    50,
  );
}

// The figure to compare with is measured in the same run, not fixed, so it moves with the speed of
// the machine.
report(
  "preview of 2,000 × 50 cells, against exceljs reading them",
  await medianTime(() => withoutOffice()("workspace", workbook)),
  "ms",
  await medianTime(() => new ExcelJS.Workbook().xlsx.load(content)),
);
const formulas = fileOf("formulas.xlsx", new Uint8Array(await manyFormulas()));
report(
  "preview of 25,000 formulas without results",
  await medianTime(() => withoutOffice()("workspace", formulas)),
  "ms",
  1000,
);
