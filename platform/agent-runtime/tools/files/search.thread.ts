/**
 * Searches a folder in a worker thread, so that neither a large folder nor a slow pattern can block other
 * sessions: the caller can terminate the thread at any time.
 */
import { closeSync, openSync, readdirSync, readFileSync, readSync, statSync, type Dirent } from "node:fs";
import path from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import type { Locale } from "@corvane/localization/locales.ts";
import { PiecewiseDecoder } from "../encoding.ts";
import { isPrivate } from "./privateFiles.ts";
import { DOCUMENT } from "./unsearched.ts";
import { visibleName } from "./visibleName.ts";

export interface SearchOrder {
  readonly root: string;
  /** Where to begin, and how found places are named from there. */
  readonly start: string;
  readonly query: string;
  readonly isPattern: boolean;
  readonly inNames: boolean;
  readonly files: string | undefined;
  readonly locale: Locale;
  readonly isCased: boolean;
  /** As a command would, in everything that is in the folder. */
  readonly isExact: boolean;
  /** The home folder, unless the search begins in what is private there. */
  readonly home: string | undefined;
}

/** A line to show, or how far the documents are. */
export type SearchMessage =
  | string
  /** All that are to be searched, by name. */
  | { readonly documents: readonly string[] }
  | { readonly searched: string }
  /** An exact search has come to what it may not search. */
  | { readonly isIncomplete: true };

/** Third-party files, which are not searched. */
const SKIPPED = new Set([".git", ".hg", ".svn", "node_modules", "__pycache__", ".venv"]);
/** Of every conversation in this folder, whoever had it. */
const isAttachments = (file: string) => /[\\/]\.corvane-agentic[\\/]attachments$/i.test(file);
/** The others take an office suite. */
const READABLE = [".pdf", ".docx", ".xlsx", ".pptx"];
const MAX_DOCUMENT_BYTES = 50 << 20;
const CHUNK_BYTES = 16 << 20;
const MAX_PER_FILE = 20;
const MAX_LINE_LENGTH = 300;
const BEFORE_MATCH = 100;

/** macOS keeps many names with their accents and Hangul taken apart, and hardly anybody writes them so. */
const composed = (name: string): string => name.normalize();

const order = workerData as SearchOrder;
/** Windows has both kinds of slash; elsewhere a backslash is part of a name. */
const slashed = (glob: string): string => (process.platform === "win32" ? glob.replaceAll("\\", "/") : glob);
const wanted = order.files && slashed(order.files);
const query = order.inNames ? composed(order.isPattern ? order.query : slashed(order.query)) : order.query;
const cased = (text: string): string => (order.isCased ? text : text.toLowerCase());
const plain = cased(query);
/** Many ask for names with wildcards, also where they announce a regular expression. */
const isWildcard = order.inNames && (order.isPattern ? /^\*\.\w+$/ : /[*?]/).test(query);
const pattern = order.isPattern && !isWildcard ? new RegExp(query, order.isCased ? "" : "i") : undefined;
const buffer = Buffer.allocUnsafe(CHUNK_BYTES);

/** The index of the query in a string, or -1. */
const find = (text: string): number => (pattern ? text.search(pattern) : cased(text).indexOf(plain));

const emit = (message: SearchMessage): void => parentPort?.postMessage(message);

const fits = (name: string, glob: string): boolean =>
  path.matchesGlob(
    composed(glob.includes("/") ? name : path.basename(name)).toLowerCase(),
    composed(glob).toLowerCase(),
  );

const isWanted = (name: string): boolean => !wanted || fits(name, wanted);

/** Yields chunks of whole lines, splitting overlong lines. Yields nothing for a binary file. */
function* textsOf(file: string): Generator<string> {
  const descriptor = openSync(file, "r");
  try {
    const decoder = new PiecewiseDecoder(order.locale);
    let begun = "";
    for (;;) {
      const bytes = buffer.subarray(0, readSync(descriptor, buffer, 0, CHUNK_BYTES, null));
      const decoded = decoder.decode(bytes);
      if (decoded === undefined) return;
      const text = (begun + decoded).replaceAll("\r\n", "\n");
      const end = bytes.length ? text.lastIndexOf("\n") + 1 || text.length : text.length;
      yield text.slice(0, end);
      if (!bytes.length) return;
      begun = text.slice(end);
    }
  } finally {
    closeSync(descriptor);
  }
}

/** What is around the match, where the line is long. Who edits the line needs its indentation. */
function excerpt(line: string, match: number): string {
  const start = line.length > MAX_LINE_LENGTH ? Math.max(match - BEFORE_MATCH, 0) : 0;
  return line.slice(start, start + MAX_LINE_LENGTH).trimEnd();
}

function searchIn(texts: Iterable<string>, name: string): void {
  let before = 0;
  let found = 0;
  for (const text of texts) {
    const lines = text.split("\n");
    // Most chunks have no match, and need not be split into lines.
    const isPromising = pattern || find(text) >= 0;
    for (const [index, line] of isPromising ? lines.entries() : []) {
      const match = find(line);
      if (match < 0) continue;
      emit(`${visibleName(name)}:${before + index + 1}:${excerpt(line, match)}`);
      if (++found >= MAX_PER_FILE && !order.isExact) return;
    }
    before += lines.length - 1;
  }
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).toSorted((one, other) =>
      one.name < other.name ? -1 : 1,
    );
  } catch {
    return [];
  }
}

const documents = new Map<string, string>();

function visit(file: string): void {
  const name = path.relative(order.root, file).split(path.sep).join("/");
  if (order.inNames) {
    const isFound = find(composed(path.basename(file))) >= 0 || (isWildcard && fits(name, query));
    if (isFound && isWanted(name)) emit(visibleName(name));
    return;
  }
  if (!isWanted(name)) return;
  if (DOCUMENT.test(name)) {
    // Office programs keep such a file beside each document that is open.
    if (!path.basename(file).startsWith("~$")) documents.set(visibleName(name), file);
    return;
  }
  try {
    searchIn(textsOf(file), name);
  } catch {
    // It went away or may not be read.
  }
}

/** Whoever waits learns which documents could not be searched. */
async function searchDocuments(): Promise<void> {
  emit({ documents: [...documents.keys()] });
  const { documentText } = await import("@corvane/office/text/documentText.ts");
  for (const [name, file] of documents) {
    const extension = path.extname(file).toLowerCase();
    if (!READABLE.includes(extension)) continue;
    try {
      if (statSync(file).size > MAX_DOCUMENT_BYTES) continue;
      const text = await documentText(readFileSync(file), extension);
      searchIn([text], name);
      // A scan has nothing but the numbers of its pages.
      if (extension !== ".pdf" || /^(?!## Page \d+$|\(No text on this page\.\)$).+/m.test(text))
        emit({ searched: name });
    } catch {
      // It is damaged or encrypted.
    }
  }
}

const folders = [order.start];
if (statSync(order.start).isFile()) {
  folders.pop();
  visit(order.start);
}
for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
  const inner: string[] = [];
  for (const entry of entriesOf(folder)) {
    const file = path.join(folder, entry.name);
    if (order.home !== undefined && isPrivate(order.home, file)) {
      if (order.isExact) emit({ isIncomplete: true });
      continue;
    }
    if (isAttachments(file)) {
      if (order.isExact) emit("(What users have attached to their messages isn't searched.)");
    } else if (entry.isDirectory() && (order.isExact || !SKIPPED.has(entry.name))) inner.push(file);
    if (entry.isFile() || (order.inNames && (entry.isDirectory() || order.isExact))) visit(file);
  }
  folders.push(...inner.toReversed());
}
if (documents.size > 0) await searchDocuments();
