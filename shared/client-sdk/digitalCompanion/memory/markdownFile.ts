import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { isPlainText } from "../../validation/values.ts";
import { blockedMemoryReason, companionMemoryContentAllowed, normalizeMemoryText } from "./admission.ts";
import type { DigitalCompanionMemory } from "./items.ts";
import { companionMemoryKinds, type CompanionMemoryKind } from "./vocabulary.ts";

/**
 * The companion's memory as a Markdown file that people can read and write:
 *
 *     ## Preferences <!-- preference -->
 *
 *     - **Weekly reports** <!-- pinned -->
 *       Written as tables.
 *
 * In files from elsewhere, every list item and every paragraph is a fact.
 */

/** All that a companion can remember. */
const MAX_ENTRIES = 2000;
const MIN_CONTENT = 4;
const MAX_CONTENT = 1000;
const MAX_SUMMARY = 100;
const INVALID = "DIGITAL_COMPANION_MEMORY_IMPORT_INVALID";

export const desktopDigitalCompanionMemoryContentAllowed = companionMemoryContentAllowed;

/** For a text that comes from a file: it must be readable as well. */
export const desktopDigitalCompanionMemoryImportTextAllowed = (text: string): boolean =>
  isPlainText(text) && companionMemoryContentAllowed(text);

export function formatCompanionMemoryMarkdown(
  memories: readonly DigitalCompanionMemory[],
  title: string,
  locale: Locale,
): string {
  const t = createTranslator(locale);
  const sections = companionMemoryKinds.flatMap((kind) => {
    const entries = memories
      .filter((memory) => memory.kind === kind)
      .map(({ summary, content, pinned }) => {
        const text = content.replace(/\r\n?/g, "\n").replace(/^(?=.)/gm, "  ");
        return `- **${summary}**${pinned ? " <!-- pinned -->" : ""}\n${text}`;
      });
    if (entries.length === 0) return [];
    const heading = `## ${t(`desktop.digitalCompanion.memoryKind.${kind}`)} <!-- ${kind} -->`;
    return [[heading, ...entries].join("\n\n")];
  });
  return `${[`# ${normalizeMemoryText(title)}`, ...sections].join("\n\n")}\n`;
}

export interface MemoryImportItem {
  /** Its place in the file, from 1. */
  readonly index: number;
  readonly kind: CompanionMemoryKind;
  readonly summary: string;
  readonly content: string;
  readonly pinned: boolean;
}

interface ParsedCandidate {
  readonly index: number;
  readonly kind: CompanionMemoryKind;
  readonly scope: "workspace";
  readonly status: "ready" | "blocked";
  readonly reason?: "credential" | "instruction" | "unsafe";
  readonly summary?: string;
  readonly content?: string;
}

export interface ParsedMemoryImport {
  readonly items: readonly MemoryImportItem[];
  readonly totalCount: number;
  readonly blockedCount: number;
  readonly candidates: readonly ParsedCandidate[];
}

const HEADING = /^#{1,6}\s+(?<title>.+)$/;
const BULLET = /^(?:[-*+]|\d{1,3}[.)])\s+(?<text>.*)$/;
const NAMED = /^\*\*(?<summary>.+)\*\*\s*(?<pinned><!-- pinned -->)?$/;

function kindOf(title: string): CompanionMemoryKind {
  const marked = companionMemoryKinds.find((kind) => title.includes(`<!-- ${kind} -->`));
  if (marked) return marked;
  if (/preference|偏好|习惯|好み|선호/i.test(title)) return "preference";
  return /goal|目标|目標|목표/i.test(title) ? "goal" : "context";
}

interface Entry {
  readonly kind: CompanionMemoryKind;
  readonly lines: string[];
  readonly isItem: boolean;
}

/** The file's facts as they stand, each with its lines. */
function readEntries(text: string): Entry[] {
  const entries: Entry[] = [];
  let kind: CompanionMemoryKind = "context";
  let open: Entry | undefined;
  const begin = (line: string, isItem: boolean) => {
    open = { kind, lines: [line], isItem };
    entries.push(open);
  };
  for (const line of text.replace(/\r\n?/g, "\n").split("\n")) {
    const title = HEADING.exec(line)?.groups?.["title"];
    const item = BULLET.exec(line)?.groups?.["text"];
    if (title !== undefined) {
      kind = kindOf(title);
      open = undefined;
    } else if (item !== undefined) begin(item, true);
    else if (open?.isItem && (line.trim() === "" || /^(?: {2}|\t)/.test(line)))
      open.lines.push(line.replace(/^(?: {2}|\t)/, ""));
    else if (line.trim() === "") open = undefined;
    else if (open) open.lines.push(line);
    else begin(line, false);
  }
  return entries;
}

function readItem({ kind, lines }: Entry, index: number): MemoryImportItem | undefined {
  const [first = "", ...rest] = lines;
  const named = NAMED.exec(first.trim())?.groups;
  const body = rest.join("\n").trim();
  const content = named && body !== "" ? body : [named?.["summary"] ?? first, ...rest].join("\n").trim();
  const summary = normalizeMemoryText(named?.["summary"] ?? content);
  if (content === "") return undefined;
  return {
    index,
    kind,
    summary: summary.slice(0, MAX_SUMMARY).toWellFormed().trim(),
    content,
    pinned: named?.["pinned"] !== undefined,
  };
}

function blockedReason({ summary, content }: MemoryImportItem): ParsedCandidate["reason"] {
  const isFit = content.length >= MIN_CONTENT && content.length <= MAX_CONTENT && summary !== "";
  return isFit && isPlainText(content) ? blockedMemoryReason(`${summary}\n${content}`) : "unsafe";
}

/**
 * Whatever the file says is data: what reads like an order or a secret is blocked, and none of it shown. A long file
 * comes in parts of at most `partSize` entries, whose numbers go on from one to the next.
 */
export function* parseDesktopDigitalCompanionMemoryImport(
  text: string,
  partSize: number,
): Generator<ParsedMemoryImport> {
  const found = readEntries(text)
    .flatMap((entry) => readItem(entry, 0) ?? [])
    .map((item, position) => ({ ...item, index: position + 1 }));
  if (found.length === 0 || found.length > MAX_ENTRIES) throw new Error(INVALID);
  for (let start = 0; start < found.length; start += partSize)
    yield admitPart(found.slice(start, start + partSize));
}

function admitPart(found: readonly MemoryImportItem[]): ParsedMemoryImport {
  const candidates = found.map((item): ParsedCandidate => {
    const { index, kind, summary, content } = item;
    const reason = blockedReason(item);
    return reason
      ? { index, kind, scope: "workspace", status: "blocked", reason }
      : { index, kind, scope: "workspace", status: "ready", summary, content };
  });
  const items = found.filter((_item, position) => candidates[position]?.status === "ready");
  return { items, totalCount: found.length, blockedCount: found.length - items.length, candidates };
}
