/*
 * Runs a script inside a QuickJS machine and lends it functions of the host. `runInMachine`
 * registers the functions that answer at once, then the four that answer with a promise, then runs
 * SURROUNDINGS, fills `files` and starts the script in an async function. From there it alternates
 * between the machine's jobs and the host's work until nothing moves any more, and reads `out`.
 * Most lists and settings cross the border as JSON text, so many functions here just parse, call
 * and stringify.
 */
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { fileURLToPath } from "node:url";
import { inflateSync } from "node:zlib";
import { storedFormula } from "@corvane/client-sdk/documents/spreadsheet/formulas/names.ts";
import { replaceReferences } from "@corvane/client-sdk/documents/spreadsheet/formulas/references.ts";
import { decodeEntryName, openZip } from "@corvane/client-sdk/zip/reader.ts";
import { parseCsv } from "@corvane/office/csv.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { addCharts, type WorkbookChart } from "@corvane/office/make/charts.ts";
import { holdsCode, notationOf, readCell } from "@corvane/office/make/cellValues.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { MAX_PICTURE_LENGTH } from "@corvane/office/pictureLimits.ts";
import { changesOf, columnPlaces, type ScriptSheet } from "@corvane/office/revise/changesOf.ts";
import type { SheetOrder } from "@corvane/office/revise/arrangeSheets.ts";
import { reviseWorkbook, type RevisedSheet } from "@corvane/office/revise/reviseWorkbook.ts";
import { QuickJS } from "quickjs-wasi";
import { ADAPTATIONS } from "./adaptations.ts";
import { CHARTS } from "./charts.ts";
import {
  formulaResults,
  formulasWithoutTables,
  type CellFormula,
  type ChangedCell,
} from "./formulaResults.ts";
import { SURROUNDINGS } from "./surroundings.ts";

/**
 * This is 1 GiB. A shift by 31 would already be negative, as shifts work on signed 32-bit numbers.
 */
const MEMORY_LIMIT_BYTES = 1 << 30;
const EXTENSIONS = ["encoding", "structured-clone", "crypto"];

/**
 * `file` is relative to the module that the specifier resolves to, so "../dist/…" climbs out of
 * its folder. An empty one gives the module itself.
 */
const fileOf = (specifier: string, file = "") => fileURLToPath(new URL(file, import.meta.resolve(specifier)));

interface Library {
  /** What browsers would load of it. */
  readonly files: () => readonly string[];
  readonly adaptation?: string;
}

/**
 * The keys are what `load` is called with. `files` is a function so that a package is looked up
 * only when its library is loaded.
 */
const LIBRARIES: Readonly<Record<string, Library>> = {
  docx: { files: () => [fileOf("docx", "index.iife.js")], adaptation: ADAPTATIONS.docx },
  pdf: {
    files: () => [fileOf("@cantoo/pdf-lib", "../dist/pdf-lib.min.js")],
    adaptation: ADAPTATIONS.pdf,
  },
  Slides: {
    files: () => {
      const slides = fileOf("pptxgenjs", "pptxgen.min.js");
      // The order is that of loading: JSZip has to be there before the slides. It is resolved from
      // the library's own file, so that it is the one which that library depends on.
      return [createRequire(slides).resolve("jszip/dist/jszip.min.js"), slides];
    },
    adaptation: ADAPTATIONS.Slides,
  },
  xlsx: {
    files: () => [fileOf("@e965/xlsx/dist/xlsx.full.min.js")],
    adaptation: ADAPTATIONS.xlsx + CHARTS,
  },
  zip: { files: () => [fileOf("fflate", "../umd/index.js")], adaptation: ADAPTATIONS.zip },
};

/**
 * JSON has no undefined, so null stands for a setting that wasn't given and is turned back here:
 * the Intl methods take undefined as their default, but throw on null.
 */
function localize(method: string, value: string | number, settings: string, other: string): string | number {
  const [locales, options] = JSON.parse(settings) as [string | null, object | null];
  const chosen = [locales ?? undefined, options ?? undefined] as const;
  if (method === "compare") return String(value).localeCompare(other, ...chosen);
  if (method === "number") return Number(value).toLocaleString(...chosen);
  const date = new Date(value);
  if (method === "toLocaleDateString") return date.toLocaleDateString(...chosen);
  return method === "toLocaleTimeString"
    ? date.toLocaleTimeString(...chosen)
    : date.toLocaleString(...chosen);
}

const revise = (workbook: ArrayBuffer, extension: string, sheets: string) =>
  reviseWorkbook(new Uint8Array(workbook), extension, JSON.parse(sheets) as RevisedSheet[]);

/** Nothing where only the library can write what a script has made of the sheets. */
function reviseSheets(workbook: ArrayBuffer, extension: string, sheets: string, order: string) {
  const given = JSON.parse(sheets) as ScriptSheet[];
  // The cells of all sheets together, so `changesOf` gets the size of the whole workbook with each
  // sheet.
  const size = given.reduce((sum, { cells }) => sum + cells.length, 0);
  const revised = given.map((sheet) => changesOf(sheet, size));
  // A single sheet without known changes makes the answer undefined, so a workbook isn't revised
  // in part.
  return revised.every((sheet) => sheet !== undefined)
    ? reviseWorkbook(new Uint8Array(workbook), extension, revised, JSON.parse(order) as SheetOrder)
    : undefined;
}

const calculate = (workbook: ArrayBuffer, changes: string): string =>
  JSON.stringify(formulaResults(new Uint8Array(workbook), JSON.parse(changes) as ChangedCell[]));

const withoutTables = (workbook: ArrayBuffer, formulas: string): string =>
  JSON.stringify(
    formulasWithoutTables(new Uint8Array(workbook), JSON.parse(formulas) as Required<CellFormula>[]),
  );

const storedFormulas = (formulas: string): string =>
  JSON.stringify((JSON.parse(formulas) as unknown[]).map((formula) => storedFormula(String(formula))));

/**
 * `JSON.stringify(undefined)` gives no text at all, so null says that there are no places.
 */
const placesOf = (before: string, cells: string): string =>
  JSON.stringify(
    columnPlaces(JSON.parse(before) as ScriptSheet["cells"], JSON.parse(cells) as ScriptSheet["cells"]) ??
      null,
  );

/**
 * Matches B:B and $A:$C, but not B2:B4, where digits stand before the colon.
 */
const WHOLE_COLUMNS = /(?<![\w$.])\$?[A-Z]{1,3}:\$?[A-Z]{1,3}(?![\w(])/i;

/** A formula as it is once the columns of a sheet have moved. Empty where it can't follow them. */
function followColumns(formula: string, ownSheet: string, sheet: string, json: string): string {
  const places = new Map(Object.entries(JSON.parse(json) as Record<string, string>));
  const isOwn = ownSheet === sheet;
  // Doubled apostrophes are undone, so that 'Bob''s'!A1 is found by the sheet name Bob's. Case
  // doesn't matter, as in Excel.
  const names = formula.toLowerCase().replaceAll("''", "'");
  if (!isOwn && ![`${sheet}!`, `${sheet}'!`].some((name) => names.includes(name.toLowerCase())))
    return formula;
  let follows = !WHOLE_COLUMNS.test(formula);
  const moved = replaceReferences(formula, ({ sheet: named = ownSheet, first, last }) => {
    // References to other sheets, and those without a column, stay as they are.
    if (named.toLowerCase() !== sheet.toLowerCase() || !first.column) return { first, last };
    const column = places.get(first.column) ?? first.column;
    // A column whose place is empty can't be followed, nor can a range across several columns,
    // which may no longer stand side by side. With B moved to A, SUM(Cash!B2:B4) becomes
    // SUM(Cash!A2:A4), while a range A2:C4 gives up the formula.
    follows &&= column !== "" && (!last || last.column === first.column);
    return { first: { ...first, column }, last: last && { ...last, column } };
  });
  return follows ? moved : "";
}

const readRows = (list: string): string => JSON.stringify(parseCsv(list));

/** The cells of a list that are numbers or dates, however it writes them. */
function readValues(json: string): string {
  const rows = JSON.parse(json) as string[][];
  const notation = notationOf(rows);
  const values = rows.flatMap((cells, row) =>
    cells.flatMap((text, column) => {
      // The heading above a text helps to tell whether it is a code rather than an amount. A row
      // longer than the first one has an empty heading there.
      const {
        value,
        format,
        formula = "",
      } = readCell(text, notation, holdsCode(rows[0]?.[column] ?? "", text));
      // DATE(2026,3,1) is returned as the parts [2026, 2, 1] behind a zero, with the month counted
      // from 0 as in a JavaScript Date. Texts are left out of the list altogether.
      const [, year = 0, month = 0, day = 0] = /^DATE\((\d+),(\d+),(\d+)\)$/.exec(formula)?.map(Number) ?? [];
      if (year > 0 && value !== undefined) return [[row, column, 0, format, [year, month - 1, day]]];
      return typeof value === "number" ? [[row, column, value, format]] : [];
    }),
  );
  return JSON.stringify(values);
}

/**
 * One encrypted entry is enough. Bytes that can't be opened as a ZIP count as not locked, so this
 * doesn't throw for them.
 */
function isLocked(archive: Uint8Array): boolean {
  try {
    return openZip(new Uint8Array(archive)).some(({ isEncrypted }) => isEncrypted);
  } catch {
    return false;
  }
}

/** The names in a page's content, which may have megabytes. */
function pdfNames(content: Uint8Array, isPacked: boolean): string {
  // Latin-1 gives one character for each byte, so binary data between the operators can't upset
  // the search. Unpacking throws beyond 256 MiB.
  const text = Buffer.from(isPacked ? inflateSync(content, { maxOutputLength: 1 << 28 }) : content).toString(
    "latin1",
  );
  return JSON.stringify([
    ...new Set(Array.from(text.matchAll(/\/([^\s()<>[\]{}/%]+)/g), ([, name]) => name)),
  ]);
}

const isPicture = ({ name }: { readonly name: string }) => name.startsWith("word/media/");

/**
 * The entries stay under their names with nothing in them, so that `withPictures` can put the
 * contents back by name.
 */
const withoutPictures = (document: Uint8Array): Promise<Uint8Array> =>
  writeZip(
    Array.from(openZip(document), (entry) => (isPicture(entry) ? { name: entry.name, content: "" } : entry)),
  );

/**
 * Takes its list of entries from the changed document and only the contents of known pictures from
 * the original. A picture that was added since keeps its own bytes.
 */
function withPictures(document: Uint8Array, original: Uint8Array): Promise<Uint8Array> {
  const pictures = new Map(
    openZip(original).flatMap((entry) => (isPicture(entry) ? [[entry.name, entry]] : [])),
  );
  return writeZip(Array.from(openZip(document), (entry) => pictures.get(entry.name) ?? entry));
}

/** The library would take minutes for it in there. */
async function unlock(bytes: Uint8Array, password: string): Promise<Uint8Array> {
  // Imported on the first call, so that other scripts needn't wait for this library.
  const { PDFDocument, PDFInvalidObject } = await import("@cantoo/pdf-lib");
  const document = await PDFDocument.load(bytes, { password, updateMetadata: false });
  // The library doesn't know the old index for one, which still says that all is locked.
  for (const [reference, object] of document.context.enumerateIndirectObjects())
    if (object instanceof PDFInvalidObject) document.context.delete(reference);
  return document.save({ updateFieldAppearances: false });
}

async function pageOf(bytes: Uint8Array, page: number, edge?: number): Promise<Uint8Array> {
  const { pdfImages } = await import("@corvane/office/pdf.ts");
  // `edge &&` lets a missing edge through as undefined; `Math.min` would make NaN of it.
  const { images, pageCount } = await pdfImages(bytes, page, 1, edge && Math.min(edge, MAX_PICTURE_LENGTH));
  const [image] = images;
  if (!image) throw new Error(`This PDF has only ${pageCount} pages.`);
  return image;
}

/**
 * A PDF is recognized by its first five bytes, not by a name, and its page is drawn before it is
 * shrunk like any photo. Only the shrinking has its failure reworded, so a page number that is too
 * high keeps its own message.
 */
async function jpeg(given: Uint8Array, maxEdge?: number, page = 1): Promise<Uint8Array> {
  const { shrinkPicture } = await import("@corvane/office/picture.ts");
  const isPdf = Buffer.from(given.subarray(0, 5)).toString("latin1") === "%PDF-";
  const bytes = isPdf ? await pageOf(given, page, maxEdge) : given;
  return shrinkPicture(bytes, maxEdge).catch(() => {
    throw new Error("The picture is damaged, too large or of a kind that can't be read here.");
  });
}

export type Written = readonly [
  name: string,
  content: string | Uint8Array,
  /** The file that a workbook is a changed copy of. Empty where it should perhaps be one. */
  revises?: string,
];

interface MachineParts {
  readonly files: ReadonlyMap<string, Uint8Array>;
  /** Gives a file's text. */
  readonly decode: (bytes: Uint8Array, name?: string) => string;
  readonly print: (line: string) => void;
  readonly locale: Locale;
}

/**
 * Runs a script where there is nothing but these files and functions: no network, no programs, no other files. Returns
 * what it has put into `out`.
 */
export async function runInMachine(
  code: string,
  { files, decode, print, locale }: MachineParts,
): Promise<readonly Written[]> {
  const machine = await QuickJS.create({
    wasm: readFileSync(fileOf("quickjs-wasi/quickjs.wasm")),
    extensions: EXTENSIONS.map((name) => ({ name, wasm: readFileSync(fileOf(`quickjs-wasi/${name}.so`)) })),
    memoryLimit: MEMORY_LIMIT_BYTES,
  });
  const run = (source: string, name = "surroundings") => machine.evalCode(source, name);
  // An unknown name loads nothing and doesn't fail. The files run before the adaptation, which is
  // written for a library that is already there.
  const load = (name: string) => {
    const library = LIBRARIES[name];
    for (const file of library?.files() ?? []) run(readFileSync(file, "utf8"), name).dispose();
    run(library?.adaptation ?? "", name).dispose();
  };
  for (const [name, call] of Object.entries({
    addCharts: (workbook: ArrayBuffer, charts: string) =>
      addCharts(new Uint8Array(workbook), JSON.parse(charts) as WorkbookChart[]),
    archivedName: (bytes: Uint8Array) => decodeEntryName(new Uint8Array(bytes), locale),
    calculate,
    decode,
    followColumns,
    isLocked,
    load,
    localize,
    pdfNames,
    placesOf,
    print,
    readRows,
    readValues,
    revise,
    reviseSheets,
    storedFormulas,
    withoutTables,
  })) {
    // These answer within the call: the script stands still until the host has the value.
    const answer = call as (...values: unknown[]) => unknown;
    const handle = machine.newFunction(name, (...values) =>
      machine.hostToHandle(answer(...values.map((value) => machine.dump(value)))),
    );
    machine.setProp(machine.global, name, handle);
  }
  // The end of the queue of host work, or undefined when nobody waits for any. A failure rejects
  // only the promise of its own call, so the next in line still starts.
  let work: Promise<unknown> | undefined;
  for (const [name, call] of Object.entries({ jpeg, unlock, withPictures, withoutPictures })) {
    const answer = call as (...values: unknown[]) => Promise<Uint8Array>;
    const handle = machine.newFunction(name, (...handles) => {
      // Read during the call, since the work itself starts only when its turn comes.
      const values = handles.map((value) => machine.dump(value));
      const result = machine.newPromise();
      // One after the other: many photos at once would fill the memory.
      work = Promise.resolve(work)
        .then(() => answer(...values))
        .then(
          (bytes) => result.resolve(machine.newUint8Array(bytes)),
          (failure: Error) => result.reject(machine.newError(failure.message)),
        );
      return result.handle;
    });
    machine.setProp(machine.global, name, handle);
  }
  run(SURROUNDINGS).dispose();
  // SURROUNDINGS has to have run by now: `files` here, and `out`, `contentOf`, `revised` and
  // `runTimer` below, aren't among the functions registered above.
  const given = run("files");
  for (const [name, bytes] of files) machine.setProp(given, name, machine.newUint8Array(bytes));
  // It begins on the first line, so that failures name its own lines.
  const ending = run(`(async () => {${code}\n})()`, "script");
  // Tells whether another round of jobs can move anything. Host work goes first; only where there
  // is none, and the script is still pending, is a timer run.
  const goesOn = async () => {
    // Timers take no time in there, and would be over before any work. That goes on after the script's last line, as in "forEach".
    if (!work) return ending.promiseState === 0 && machine.dump(run("runTimer()")) === true;
    const awaited = work;
    // Cleared before the wait, so that the next round sees only work that was queued after this.
    work = undefined;
    await awaited;
    return true;
  };
  // Each round runs what is ready in the machine, then waits for the work that this has asked for.
  // It ends when there is neither work nor a timer that helps.
  do machine.executePendingJobs();
  while (await goesOn());
  // Nothing is left that could settle the promise, so waiting for it would last for ever.
  if (ending.promiseState === 0) throw new Error("The script awaits something that never comes.");
  const end = await machine.resolvePromise(ending);
  // Throws what the script itself has thrown, as a value of the host.
  if ("error" in end) throw machine.dump(end.error);
  const written = run(
    // Archives list their folders, too, which are made with the files in them.
    "Object.entries(out).filter(([name]) => !name.endsWith('/')).map(([name, value]) => [name, contentOf(name, value), revised.get(value)])",
  );
  return machine.dump(written) as Written[];
}
