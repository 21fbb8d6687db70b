/*
 * Turns a path and a range of lines into numbered text for the model, or into a look at a picture.
 * The run function gets the path authorized, then readPart picks a way by the kind of file:
 * pictures go to lookAt, while documents, mails and plain text pass through a LineWindow, which
 * decides where the part ends. A window serves a single read: text goes in through take, then
 * finish is called once. The session is told which version was read, and for plain text and PDF
 * also which lines, so that the parts of several calls can add up to a whole file.
 */
import path from "node:path";
import type { FileHandle } from "node:fs/promises";
import type { Locale } from "@corvane/localization/locales.ts";
import { runOfficeJob } from "@corvane/office/officeJobs.ts";
import { isDocument, readBytes, readDocumentText } from "../documents/documentJobs.ts";
import { PiecewiseDecoder } from "../encoding.ts";
import { openFile } from "./openFile.ts";
import { count, optional, text } from "../input.ts";
import { findLookalike, spelledOut } from "./lookalikes.ts";
import { openedFile, previewOf, authorizePath, type Place } from "./places.ts";
import { findVision, lookAt, PICTURE_TYPES } from "./pictures.ts";
import { noteShown, type ReadPart } from "./readParts.ts";
import { versionOf } from "./replaceFile.ts";
import { MAIL } from "./unsearched.ts";
import { defineTool, describeTool, ToolFailure, type ToolContext, type ToolResult } from "../tool.ts";

const CHUNK_BYTES = 1 << 18;
const MAX_LINES = 2_000;
/**
 * Counts the text of the lines alone; their numbers, tabs and remarks come on top.
 */
const MAX_CHARACTERS = 60_000;
/** What is shown of a line that fits no part: most often a program's. */
const MAX_CUT_LENGTH = 4_000;
/** No line that anybody reads is longer; reading stops there. */
const ENDLESS_LINE = 1 << 24;

const hasAttachments = (mail: string) => /^Content-Disposition: attachment/m.test(mail);
const IN_OUTLOOK =
  '(A script gets what is attached: xlsx.CFB.find(xlsx.CFB.read(files[path], { type: "array" }), "/__attach_version1.0_#00000000/__substg1.0_37010102").content, then #00000001 and so on.)';

const WITHOUT_LOOK = "Pictures, charts, scans and the layout are not in this text";

/** Consumes text chunk by chunk and keeps the requested lines. */
class LineWindow {
  readonly #from: number;
  readonly #maxLines: number;
  readonly #lines: string[] = [];
  #number = 1;
  #size = 0;
  /** The line that is being read: its beginning and its whole length. */
  #begun = "";
  #length = 0;
  /** The next line needs a part of its own. */
  #isFull = false;

  constructor(from: number, maxLines: number) {
    this.#from = from;
    this.#maxLines = maxLines;
  }

  /** False when nothing more is wanted. */
  take(text: string): boolean {
    for (let start = 0; start < text.length;) {
      // Checked before a further line is begun, not after one has ended: text that stops right
      // after the last wanted line still returns true, so the file can count as read to its end.
      // With two lines wanted, "a\nb\n" gives true, but "a\nb\nc" gives false.
      if (this.#isFull || this.#lines.length >= this.#maxLines || this.#size >= MAX_CHARACTERS) return false;
      const end = text.indexOf("\n", start);
      this.#grow(text.slice(start, end < 0 ? text.length : end));
      if (end < 0) break;
      this.#end();
      start = end + 1;
    }
    return this.#length < ENDLESS_LINE;
  }

  /**
   * The length goes on counting after the kept beginning has reached MAX_CHARACTERS. So a line of
   * 10 million characters takes up only 60,000 here, and its full length can still be told.
   */
  #grow(chunk: string): void {
    this.#length += chunk.length;
    if (this.#begun.length < MAX_CHARACTERS)
      this.#begun += chunk.slice(0, MAX_CHARACTERS - this.#begun.length);
  }

  #end(): void {
    const [begun, length] = [this.#begun, this.#length];
    this.#begun = "";
    this.#length = 0;
    // Lines before the first wanted one are only counted, so that the numbers stay those of the
    // file.
    if (this.#number >= this.#from) {
      const isCut = length > MAX_CHARACTERS;
      // The cut may split a surrogate pair, and toWellFormed replaces the half that is left.
      const shown = isCut ? begun.slice(0, MAX_CUT_LENGTH).toWellFormed() : begun.replace(/\r$/, "");
      // With 50,000 characters kept, a line of 20,000 would make 70,000, so it waits for the next
      // part. The first line of a part is exempt, or a reader would be sent back to the same line
      // for ever. Returning before the number goes up makes this line the one to read on from.
      this.#isFull = this.#size > 0 && this.#size + shown.length > MAX_CHARACTERS;
      if (this.#isFull) return;
      this.#lines.push(`${this.#number}\t${shown}${isCut ? `… (${length} characters)` : ""}`);
      this.#size += shown.length;
    }
    this.#number += 1;
  }

  finish(isAtEnd: boolean): { readonly text: string; readonly part: ReadPart } {
    // The order matters: #end resets the length, so the endless line must be noticed first. #end
    // also takes in a last line without a line break, which may turn out not to fit, so only
    // afterwards is it clear whether the part is whole.
    const isEndless = this.#length >= ENDLESS_LINE;
    if (this.#length) this.#end();
    const isWhole = isAtEnd && !this.#isFull;
    // Whoever has read all that can be shown needn't read on.
    const to = isWhole || isEndless ? Infinity : this.#number;
    return { text: this.#describe(isWhole, isEndless), part: { from: this.#from, to } };
  }

  #describe(isWhole: boolean, isEndless: boolean): string {
    const count = this.#number - 1;
    if (!count) return "(The file is empty.)";
    const text = this.#lines.join("\n");
    if (isEndless) return `${text}\n(Line ${count} is too long to read on: search in the file.)`;
    if (!isWhole) return `${text}\n(More follows: read on from line ${this.#number}.)`;
    return text || `(The file has only ${count} lines.)`;
  }
}

const RECORDING = /\.(?:3gp|aac|aiff?|amr|avi|flac|m4[av]|mkv|mov|mp[34]|mpe?g|ogg|opus|wav|webm|wma|wmv)$/i;

const wayToRead = (name: string): string =>
  RECORDING.test(name)
    ? "If it came with a message in a conversation, transcribe_audio writes down what is said in it. Otherwise tell the user to attach it to one."
    : "run_script gets its bytes, and a command may be able to read it.";

async function readLines(
  file: FileHandle,
  name: string,
  window: LineWindow,
  locale: Locale,
  signal: AbortSignal,
): Promise<ReturnType<LineWindow["finish"]>> {
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  const decoder = new PiecewiseDecoder(locale);
  // Explicit positions make this start at the first byte, even if the handle has been read before,
  // as with a mail whose conversion failed.
  for (let position = 0; ;) {
    signal.throwIfAborted();
    const { bytesRead } = await file.read(buffer, 0, CHUNK_BYTES, position);
    position += bytesRead;
    const text = decoder.decode(buffer.subarray(0, bytesRead));
    if (text === undefined)
      throw new ToolFailure("TOOL_FILE_NOT_TEXT", `${name} is no text file. ${wayToRead(name)}`);
    const wantsMore = window.take(text);
    // The empty read at the end goes through the decoder and the window as well. Only if the
    // window would still take more by then does finish learn that the end was reached.
    if (!wantsMore || !bytesRead) return window.finish(wantsMore);
  }
}

export const readFileHeader = describeTool({
  name: "read_file",
  kind: "read",
  isReadOnly: true,
  description:
    "Reads a text file. Each line comes after its number and a tab, which are no part of the file. Long files come in parts: read on from the line that is named at the end. Pictures are shown. Of PDF, Word, Excel and PowerPoint files and encoded mails you get the text.",
  fields: {
    path: text("The file, from the working folder."),
    from: optional(count("The first line.")),
    lines: optional(count(`How many, at most ${MAX_LINES}.`)),
  },
  title: ({ path: name }, translate) => translate("read", { name }),
});

async function readPart(
  place: Place,
  from: number,
  lines: number,
  context: ToolContext,
): Promise<ToolResult> {
  const file = await openFile(place.path, place.name);
  try {
    const reported = { resources: openedFile(place), output: previewOf(place) };
    const { session, locale } = context.turn;
    // Taken before the content is read: if somebody writes into the file meanwhile, what was read
    // is noted under the old version and doesn't pass for the new one.
    const version = versionOf(await file.stat());
    const type = PICTURE_TYPES.get(path.extname(place.path).toLowerCase());
    // This entry stays for pictures, documents and converted mails. Plain text removes it below,
    // once its lines are noted as shown.
    session.seenFiles.set(place.path, version);
    if (type) return { ...(await lookAt(file, place.name, type, context)), ...reported };
    const window = new LineWindow(from, lines);
    if (isDocument(place.path)) {
      const isWhole = window.take(await readDocumentText(file, place, context));
      const { text, part } = window.finish(isWhole);
      // A PDF may be printed again, but text must never replace an office file.
      if (/\.pdf$/i.test(place.path)) noteShown(session, place.path, version, part);
      session.record("documents.known", { documents: { [place.path]: version } });
      const isViewable = !session.settings.cloud && findVision(context) !== undefined;
      if (isViewable) return { text: `${text}\n(${WITHOUT_LOOK}: view_pages shows them.)`, ...reported };
      // Where more follows, that is the last word.
      return { text: part.to === Infinity ? `${text}\n(${WITHOUT_LOOK}.)` : text, ...reported };
    }
    // A mail that can't be converted is read as plain text instead. Failing to read its bytes is
    // not caught here, since that happens before the job is started.
    const mail = MAIL.test(place.path)
      ? await runOfficeJob("mailText", [await readBytes(file, place)], context.signal).catch(() => undefined)
      : undefined;
    // The catch above swallows an abort, too, which must not lead on to reading the file as text.
    context.signal.throwIfAborted();
    if (mail !== undefined) {
      const { text } = window.finish(window.take(mail));
      const isOutlook = /\.msg$/i.test(place.path) && hasAttachments(mail);
      return { text: isOutlook ? `${text}\n${IN_OUTLOOK}` : text, ...reported };
    }
    const { text, part } = await readLines(file, place.name, window, locale, context.signal);
    session.seenFiles.delete(place.path);
    noteShown(session, place.path, version, part);
    return { text, ...reported };
  } finally {
    await file.close();
  }
}

export const readFile = defineTool({
  ...readFileHeader,
  async run({ path: given, from = 1, lines = MAX_LINES }, context) {
    // A name that only looks like that of a real file is exchanged for the real one before access
    // is authorized, so that the permission is for the file that gets opened.
    const lookalike = await findLookalike(context.turn.session.cwd, given);
    const place = await authorizePath(context, lookalike ?? given, "read", "read");
    const { name } = place;
    // The workspace's rules know only the name that the model has written.
    if (lookalike !== undefined)
      await context.permits.check(context.translate("read", { name }), () => ({ path: name }));
    const result = await readPart(place, from, Math.min(lines, MAX_LINES), context);
    if (lookalike === undefined) return result;
    // The remark goes into the text alone; what is shown stays as it was, or becomes the text
    // without the remark.
    const { text, shown = text } = result;
    const remark = `(This is ${spelledOut(name)}, which looks the same. Other tools take only that name.)`;
    return { ...result, text: `${text}\n${remark}`, shown };
  },
});
