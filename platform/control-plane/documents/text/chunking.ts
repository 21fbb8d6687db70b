import type { KnowledgePassage } from "@corvane/client-sdk/agents/knowledge.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { listIn, tablesIn } from "./tables.ts";

/** Below the limit of an edited chunk, so that there is room to add to it. */
const TARGET_LENGTH = 1000;
const MAX_HEADING_LENGTH = 200;
const MAX_HEAD_LENGTH = TARGET_LENGTH / 2;

/** From the best place to cut to the worst. */
const BREAKS = [/\n\n/g, /\n/g, /[。！？；]|[.!?;]\s/g, /[，、]|\s/g];

function cutPosition(window: string): number {
  for (const pattern of BREAKS) {
    const last = [...window.matchAll(pattern)].at(-1);
    if (last && last.index > window.length / 3) return last.index + last[0].length;
  }
  return /[\ud800-\udbff]$/.test(window) ? window.length - 1 : window.length;
}

/** A table that is cut gets its head again, without which nobody could tell what its numbers are. */
function* pieces(text: string, tables = tablesIn(text)): Generator<string> {
  for (let start = 0, next = 0; start < text.length;) {
    while ((tables[next]?.end ?? Infinity) <= start) next += 1;
    const table = tables[next];
    const isInBody = table !== undefined && start >= table.body;
    const isAtRow = isInBody && text[start - 1] === "\n";
    const head = isAtRow ? (table.head ?? text.slice(table.start, table.body)) : "";
    const shownHead = head.length <= MAX_HEAD_LENGTH ? head : "";
    // The rest of a row that was too long stands by itself.
    const rowEnd = isInBody && !isAtRow ? text.indexOf("\n", start) + 1 || text.length : text.length;
    const end = Math.min(rowEnd, start + TARGET_LENGTH - shownHead.length);
    const window = text.slice(start, end);
    let length = end === rowEnd ? window.length : cutPosition(window);
    const cut = start + length;
    let last = next;
    while ((tables[last + 1]?.start ?? Infinity) < cut) last += 1;
    const { start: tableStart, body } = tables[last] ?? { start: Infinity, body: 0 };
    // Nor does a head stand without its rows.
    if (start < tableStart && tableStart < cut && cut <= body && cut < text.length)
      length = tableStart - start;
    yield shownHead + trimText(window.slice(0, length));
    start += length;
  }
}

/** Splits Markdown at its headings, and long sections at paragraphs or sentences. */
export function splitIntoChunks(markdown: string, mediaType?: string): KnowledgePassage[] {
  if (mediaType === "text/csv") {
    const list = trimText(markdown.replace(/\r\n?/g, "\n"));
    return Array.from(pieces(list, listIn(list)), (content) => ({ headingPath: [], content })).filter(
      ({ content }) => content !== "",
    );
  }
  const chunks: KnowledgePassage[] = [];
  let headings: { readonly level: number; readonly title: string }[] = [];
  let lines: string[] = [];
  let isFenced = false;
  const flush = (nextLevel = 0) => {
    const headingPath = headings.map(({ title }) => title);
    const text = trimText(lines.join("\n").replace(/\n{3,}/g, "\n\n"));
    const last = headings.at(-1);
    // Contracts have clauses that are headings, and agendas nothing else.
    const isAlone = text === "" && last !== undefined && nextLevel <= last.level;
    for (const content of pieces(isAlone ? last.title : text)) {
      if (content !== "") chunks.push({ headingPath, content });
    }
    lines = [];
  };
  for (const line of markdown.split(/\r\n?|\n/)) {
    if (/^(?:```|~~~)/.test(line)) isFenced = !isFenced;
    const heading = isFenced || line.length > MAX_HEADING_LENGTH ? null : /^(#{1,6})\s+(\S.*)$/.exec(line);
    if (!heading) {
      lines.push(line.trimEnd());
      continue;
    }
    const [, { length: level } = "", title = ""] = heading;
    flush(level);
    headings = [...headings.filter((above) => above.level < level), { level, title: title.trim() }];
  }
  flush();
  return chunks;
}
