import type { KnowledgePassage } from "@corvane/client-sdk/agents/knowledge.ts";

/** Below the limit of an edited chunk, so that there is room to add to it. */
const TARGET_LENGTH = 1000;
const MAX_HEADING_LENGTH = 200;

/** From the best place to cut to the worst. */
const BREAKS = [/\n\n/g, /\n/g, /[。！？；]|[.!?;]\s/g, /[，、]|\s/g];

function cutPosition(window: string): number {
  for (const pattern of BREAKS) {
    const last = [...window.matchAll(pattern)].at(-1);
    if (last && last.index > window.length / 3) return last.index + last[0].length;
  }
  return /[\ud800-\udbff]$/.test(window) ? window.length - 1 : window.length;
}

function* pieces(text: string): Generator<string> {
  for (let start = 0; start < text.length;) {
    const window = text.slice(start, start + TARGET_LENGTH);
    const length = start + TARGET_LENGTH >= text.length ? window.length : cutPosition(window);
    yield window.slice(0, length).trim();
    start += length;
  }
}

/** Splits Markdown at its headings, and long sections at paragraphs or sentences. */
export function splitIntoChunks(markdown: string): KnowledgePassage[] {
  const chunks: KnowledgePassage[] = [];
  let headings: { readonly level: number; readonly title: string }[] = [];
  let lines: string[] = [];
  let isFenced = false;
  const flush = () => {
    const headingPath = headings.map(({ title }) => title);
    for (const content of pieces(
      lines
        .join("\n")
        .replace(/\n{3,}/g, "\n\n")
        .trim(),
    )) {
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
    flush();
    const [, { length: level } = "", title = ""] = heading;
    headings = [...headings.filter((above) => above.level < level), { level, title: title.trim() }];
  }
  flush();
  return chunks;
}
