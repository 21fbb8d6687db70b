/**
 * Searches a folder in a thread of its own: no folder is too big for the sessions beside it, and no
 * pattern can hold them up, because whoever started the thread may end it at any moment.
 */
import { closeSync, openSync, readdirSync, readSync, statSync, type Dirent } from "node:fs";
import path from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import type { Locale } from "@corvane/localization/locales.ts";
import { encodingOf } from "./encoding.ts";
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
}

/** Others' files, which nobody looks for. */
const SKIPPED = new Set([".git", ".hg", ".svn", "node_modules", "__pycache__", ".venv"]);
const MOST_BYTES = 16 << 20;
const MOST_PER_FILE = 20;
const LONGEST_LINE = 300;

const order = workerData as SearchOrder;
const plain = order.query.toLowerCase();
const pattern = order.isPattern ? new RegExp(order.query, "i") : undefined;
const buffer = Buffer.allocUnsafe(MOST_BYTES);

const matches = (text: string): boolean =>
  pattern ? pattern.test(text) : text.toLowerCase().includes(plain);

const tell = (line: string): void => parentPort?.postMessage(line);

function isWanted(name: string): boolean {
  const { files } = order;
  return !files || path.matchesGlob(files.includes("/") ? name : path.basename(name), files);
}

function readStart(file: string): Buffer {
  const descriptor = openSync(file, "r");
  try {
    return buffer.subarray(0, readSync(descriptor, buffer, 0, MOST_BYTES, 0));
  } finally {
    closeSync(descriptor);
  }
}

function searchIn(file: string, name: string): void {
  const bytes = readStart(file);
  const encoding = encodingOf(bytes.subarray(0, 1 << 16), order.locale);
  if (!encoding) return;
  const text = new TextDecoder(encoding).decode(bytes);
  // Most files have nothing to show, and are not worth being cut into lines.
  if (!pattern && !text.toLowerCase().includes(plain)) return;
  let found = 0;
  for (const [index, line] of text.split("\n").entries()) {
    if (!matches(line)) continue;
    tell(`${visibleName(name)}:${index + 1}: ${line.trim().slice(0, LONGEST_LINE)}`);
    if (++found >= MOST_PER_FILE) return;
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

function visit(file: string): void {
  const name = path.relative(order.root, file).split(path.sep).join("/");
  if (order.inNames) {
    if (matches(path.basename(file)) && isWanted(name)) tell(visibleName(name));
    return;
  }
  try {
    if (isWanted(name)) searchIn(file, name);
  } catch {
    // It went away or may not be read.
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
    if (entry.isDirectory() && !SKIPPED.has(entry.name)) inner.push(file);
    if (entry.isFile() || (entry.isDirectory() && order.inNames)) visit(file);
  }
  folders.push(...inner.toReversed());
}
