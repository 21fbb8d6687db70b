/*
 * Offers the model a tool that runs its JavaScript over named files in a separate thread job and
 * then stores what the script has put out. runOnFiles reads the inputs through a callback, gets
 * permission, prepares document texts and starts the job; it touches no output path. The run
 * method supplies that callback and keeps the place, bytes and version of each input in `given`.
 * It then authorizes every output before it writes the first, comparing versions so that a file
 * that has changed in the meantime is noticed. Printed text and a remark per written file come
 * back as the report.
 */
import { stat } from "node:fs/promises";
import path from "node:path";
import * as z from "zod/mini";
import { NAMED_CONTENTS } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { withFormatOf } from "@corvane/node/storedText.ts";
import { runThreadJob } from "@corvane/node/threadJob.ts";
import type { Turn } from "../../sessions/turn.ts";
import { documentTextOf, isDocument, readBytes, refuseDocument } from "../documents/documentJobs.ts";
import { copiedDocument } from "../documents/editedDocument.ts";
import { noteWritten, replaceableDocument } from "../documents/writeDocument.ts";
import { showContents, shownFile, type Shown } from "../files/namedFile.ts";
import { openFile } from "../files/openFile.ts";
import { authorizePath, changedFile, isRunThere, openedFile, type Place } from "../files/places.ts";
import { authorizeReplacement, replaceFile, versionOf, type Replaceable } from "../files/replaceFile.ts";
import { newText, readStoredText, storeText } from "../files/storedText.ts";
import { list, optional, text } from "../input.ts";
import { MAX_OUTPUT_LENGTH, shortenResult } from "../shortenResult.ts";
import { defineTool, describeTool, ToolFailure, toToolFailure, type ToolContext } from "../tool.ts";
import type { ScriptOrder, ScriptOutcome } from "./script.thread.ts";

/** The thread lies beside this file, in the sources as in the build. */
const THREAD = new URL(`./script.thread${path.extname(new URL(import.meta.url).pathname)}`, import.meta.url);

const MAX_MINUTES = 3;
/**
 * A shift by 20 multiplies by 1,048,576, so this is 209,715,200 bytes for all inputs of one run
 * together.
 */
const MAX_BYTES = 200 << 20;

export const runScriptHeader = describeTool({
  name: "run_script",
  kind: "other",
  isReadOnly: false,
  readsFirst: true,
  description:
    "Runs JavaScript, unasked: for exact sums, long tables, many files at once, slides, PDFs to join or split, and files that no other tool makes. `files[path]` has a file's bytes, `text(path)` its text, also of PDFs and Word; text or bytes put into `out[path]` become a file; you read what `console.log` writes. There are `xlsx` (SheetJS, with xlsx-js-style's `s`, and charts: `sheet['!charts'] = [{ type: 'column', categories: 'A2:A13', values: 'B2:C13' }]`), `docx` (its `patchDocument` fills in letters), `pdf` (pdf-lib), `Slides` (PptxGenJS; `await slides.write()` gives bytes), `zip` (fflate), and `await jpeg(bytes, 1600, page)` for any picture or PDF page, upright and at most that long.",
  fields: {
    code: text("`await` works."),
    files: optional(list(z.string(), "The files that it reads.")),
  },
  title: ({ files = [] }, translate) =>
    files.length > 0 ? translate("process", { name: files.join(", ") }) : translate("calculate"),
});

interface ScriptInput {
  readonly code: string;
  readonly files?: readonly string[] | undefined;
}

/** Scripts have `xlsx` for these, and a long one would keep them waiting. */
const IS_WORKBOOK = /\.(?:et|ods|xls\w?)$/i;
/** Of what is only called so, such as a web page, a script gets the text as it is. */
const IS_BINARY = /^(?:%PDF|PK|\xD0\xCF)/;
const READ_AT_ONCE = 4;

/** What the documents among these files say, as whoever reads one by one is told it. */
async function readDocuments(files: ReadonlyMap<string, Buffer>, { turn, signal }: ToolContext) {
  const texts = new Map<string, string | Error>();
  // One iterator is shared by all the readers below. Each takes the next entry from it, so no file
  // is read twice, and a slow document holds up only one of the four.
  const waiting = files.entries();
  const readOn = async () => {
    for (const [name, bytes] of waiting) {
      if (!isDocument(name) || IS_WORKBOOK.test(name) || !IS_BINARY.test(bytes.toString("latin1", 0, 4)))
        continue;
      const place = { path: name, name, isOutside: false };
      const { documentWorkspaceId } = turn.session.settings;
      // A failure is stored as this file's value instead of being thrown, so one unreadable
      // document doesn't end the run.
      texts.set(name, await documentTextOf(bytes, place, signal, documentWorkspaceId).catch(toToolFailure));
    }
  };
  await Promise.all(Array.from({ length: READ_AT_ONCE }, readOn));
  // The catch above also swallows what a cancelled read throws, so the signal has to be asked
  // again here.
  signal.throwIfAborted();
  return texts;
}

/** Runs the script. What it has made is yet to be written; where each change is asked about, `readResults` shows it. */
export async function runOnFiles(
  { code, files: names = [] }: ScriptInput,
  context: ToolContext,
  read: (name: string) => Promise<Buffer>,
) {
  const { turn, signal, permits, translate } = context;
  const files = new Map<string, Buffer>();
  let size = 0;
  for (const name of names) {
    const bytes = await read(name);
    files.set(name, bytes);
    size += bytes.length;
    // Checked after each read, so the files after the one that passes the limit are not loaded. A
    // name given twice counts twice, though the map keeps it once.
    if (size > MAX_BYTES)
      throw new ToolFailure("TOOL_FILE_TOO_LARGE", `These files have more than ${MAX_BYTES} bytes together.`);
  }
  const shown = async (all: ReadonlyMap<string, string | Uint8Array>) => {
    const texts = new Map<string, Shown>();
    for (const [name, content] of all) {
      const place = { path: name, name, isOutside: false };
      texts.set(name, isString(content) ? content : await shownFile(Buffer.from(content), place, context));
    }
    return texts;
  };
  // The contents are shown before the permission check that follows, and the script starts only
  // after both.
  if (files.size > 0) await showContents(context, () => shown(files));
  await permits.check();

  // Extracting text is slow, so it is done only if the code has `text` as a whole word:
  // `text(path)` counts, `context` doesn't. A mention in a string or comment also counts, which
  // costs time but changes no result.
  const documents = /\btext\b/.test(code) ? await readDocuments(files, context) : new Map<string, string>();
  const order: ScriptOrder = { code, files, locale: turn.locale, documents };
  const { written, failure, printed } = await runThreadJob<ScriptOutcome>(
    THREAD,
    order,
    signal,
    MAX_MINUTES * 60_000,
  ).catch(() => {
    // A cancelled turn also ends up in this catch. It must leave as a cancellation before anything
    // else is blamed on time or memory.
    signal.throwIfAborted();
    throw new ToolFailure(
      "TOOL_FAILED",
      `The script took more than ${MAX_MINUTES} minutes, or too much memory. Nothing is written.`,
    );
  });
  const text = await shortenResult(turn.session, printed, MAX_OUTPUT_LENGTH);
  // Whatever the script had put out before it failed is dropped here, because `written` is not
  // returned. What it printed goes along with the message, to help in finding the error.
  if (failure !== undefined)
    throw new ToolFailure("TOOL_FAILED", `${failure}\nNothing is written.${text && `\n${text}`}`);
  // A plain string is no valid content for a document format, so such names are refused before
  // anything is asked or written.
  for (const [name, content] of written)
    if (isString(content)) refuseDocument(name, ["Put its bytes into out"]);
  const readResults = async () => ({
    [NAMED_CONTENTS]: Object.fromEntries(
      await shown(new Map(written.map(([name, content]) => [name, content]))),
    ),
  });
  // Several files are put into one question that names them all. For a single one, the caller's
  // own authorization of that path has to do.
  if (written.length > 1) {
    const title = translate("write", { name: written.map(([name]) => name).join(", ") });
    await permits.requireChanges(title, readResults);
  }
  return { printed: text, written, readResults };
}

const AS_NEW =
  " It has no looks, charts and tables of the workbook that was read. Those of an .xlsx file stay if you change only cells, columns and sheets of what xlsx.readFile gave, and write that.";

/** Where the model may expect more of a workbook than its libraries keep. */
export const remarkOn = (revises: string | undefined): string => (revises === "" ? AS_NEW : "");

/** What the model reads, with what became of each file. */
export const scriptReport = (printed: string, remarks: readonly string[]): string =>
  [printed, ...remarks].filter(Boolean).join("\n") || "(It has printed and written nothing.)";

interface GivenFile {
  /** As the script calls it. */
  readonly name: string;
  readonly place: Place;
  readonly bytes: Buffer;
  readonly version: string;
}

/** The libraries keep little of what they don't know in such a file. */
export const isOffice = (file: string): boolean => isDocument(file) && !/\.(?:pdf|rtf)$/i.test(file);

/** In the encoding and with the line ends that the file has, if the script has had it. */
async function encode(
  content: string,
  { name }: Place,
  old: Buffer | undefined,
  { turn }: ToolContext,
): Promise<Buffer> {
  // A missing or empty old file has no format to keep, and one that can't be read as text counts
  // the same. In these cases the content is stored as a new text.
  const stored = old?.length
    ? await readStoredText(old, name, turn.locale).catch(() => undefined)
    : undefined;
  return stored
    ? storeText(withFormatOf(stored.content, content), stored.encoding, name)
    : Buffer.from(newText(name, content));
}

/** Only what the script has had is replaced, or what came from here. */
async function replaceableResult(turn: Turn, place: Place, had: string | undefined, isRevised: boolean) {
  const { knownFiles, conversation } = turn.session;
  const made = conversation.made.get(place.path);
  const found = await stat(place.path).catch(() => undefined);
  // Without a file on disk this is false for every version, even for an undefined one.
  const isThere = (version: string | undefined) => found !== undefined && version === versionOf(found);
  // A changed copy has all that the file has.
  if (isOffice(place.path) && !(isRevised && (!found || isThere(had) || isThere(made))))
    return replaceableDocument(turn, place, (_old, version) => version === made, [had, made]);
  // Gives the first known version that equals the one on disk: what the script had, what the
  // session knows, or what was made here. If the file is missing or has changed since, none
  // matches and the result is undefined.
  return [had, knownFiles.get(place.path), made].find(isThere);
}

async function writeResult(
  content: string | Uint8Array,
  replaced: Replaceable,
  old: GivenFile | undefined,
  /** A letter that is made from it is no template. */
  template: Place | undefined,
  context: ToolContext,
) {
  const { turn } = context;
  const { place } = replaced;
  const bytes = isString(content) ? await encode(content, place, old?.bytes, context) : Buffer.from(content);
  const document = template && (await copiedDocument(async () => bytes, template, place, context.signal));
  // Must come before the two notes below: if it throws, the file is not recorded as made here.
  const replacement = await replaceFile(turn, replaced, document ?? bytes);
  if (isOffice(place.path)) noteWritten(turn, place);
  turn.session.record("files.made", { files: { [place.path]: turn.writtenVersions.get(place.path) } });
  return replacement;
}

export const runScript = defineTool({
  ...runScriptHeader,
  async run(input, context) {
    const given: GivenFile[] = [];
    const { printed, written, readResults } = await runOnFiles(input, context, async (name) => {
      const place = await authorizePath(context, name, "read", "read");
      await using file = await openFile(place.path, place.name);
      // Taken from the open handle before the bytes are read, so the version is never newer than
      // what the script gets.
      const version = versionOf(await file.stat());
      const bytes = await readBytes(file, place);
      given.push({ name, place, bytes, version });
      return bytes;
    });
    // Compares resolved paths, not names, so an output is matched to its input even if the script
    // spells the two differently.
    const givenAt = ({ path: file }: Place) => given.find((each) => each.place.path === file);
    // Filled completely before the first write, so a refusal for the third file leaves the first
    // two untouched as well.
    const results: Replaceable[] = [];
    for (const [name, , revises] of written) {
      if (await isRunThere(context, name))
        throw new ToolFailure(
          "TOOL_PATH_PROTECTED",
          `Programs run what is in ${name}: use write_file there.`,
        );
      const known = (place: Place) => {
        const old = givenAt(place);
        // True if the output revises an input and its target was either not read or is that same
        // input. With a.xlsx and b.xlsx both read, a revised a.xlsx stored as b.xlsx gives false,
        // since b.xlsx would lose its own content.
        const isRevised = Boolean(revises) && (!old || old.name === revises);
        return replaceableResult(context.turn, place, old?.version, isRevised);
      };
      results.push(await authorizeReplacement(context, name, known, readResults));
    }

    // Matches endings such as .dotx, .potm or .xltx, but not the older .dot. If several templates
    // were read, the first one given is used for all results.
    const template = given.find(({ place }) => /\.(?:dot|pot|xlt)[mx]$/i.test(place.path))?.place;
    const remarks: string[] = [];
    const files: object[] = [];
    for (const [index, replaced] of results.entries()) {
      const { place } = replaced;
      // `results` was filled in the order of `written`, so the same index belongs to the same
      // file.
      const [, content = "", revises] = written[index] ?? [];
      const result = writeResult(content, replaced, givenAt(place), template, context);
      // Files are written one after another and earlier ones stay. If the second of three fails,
      // the error names the first as written, and the third is not tried.
      const { change, remark } = await result.catch((failure: unknown) => {
        const { code, message } = toToolFailure(failure);
        throw new ToolFailure(code, scriptReport(message, remarks));
      });
      remarks.push(`${place.name} is written.${remark}${remarkOn(revises)}`);
      files.push(...(changedFile(place, change)?.files ?? []));
    }
    const sources = given.flatMap(({ place }) => openedFile(place)?.sources ?? []);
    return {
      text: scriptReport(printed, remarks),
      shown: printed,
      output: { previewPaths: results.map(({ place }) => place.name) },
      resources: files.length + sources.length > 0 ? { files, sources } : undefined,
    };
  },
});
