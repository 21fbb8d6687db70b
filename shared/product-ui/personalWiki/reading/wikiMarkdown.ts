import { wikiLinks } from "@corvane/client-sdk/personalWiki/links.ts";
import { markdownInlineLinkEnds } from "../../components/text/inlineLinks.ts";
import type { MarkdownBlock } from "../../components/text/markdownBlocks.ts";

/** Also within lists and quotes, and to the end where it is never closed. */
const FENCED = String.raw`^[ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+)*(?<fence>\x60{3,}(?![^\n]*\x60)|~{3,})[^\n]*\n(?:(?![ \t>]*\k<fence>)[^\n]*\n)*[^\n]*`;
/** Code within a wiki link belongs to its label. */
const CODE = new RegExp(
  String.raw`\[\[[^[\]\n]+\]\]|(${FENCED}|(?<!\x60)(?<ticks>\x60+)(?!\x60)[^\n]*?(?<!\x60)\k<ticks>(?!\x60))`,
  "gm",
);
const COLOURED =
  /<(span|font)\b[^>\n]*?\bcolor\s*[:=]\s*["']?\s*(#[0-9a-f]{3,8}|[a-z]+)[^>\n]*>([^<\n]*)<\/\1>/gi;
const TONES = new Map<string, string>([
  ["red", "danger"],
  ["#ffc000", "warning"],
  ["#3366ff", "primary"],
]);

export const STYLE_SCHEME = "wiki-style://";
export const LINK_SCHEME = "wiki-link:";

const escapeLabel = (text: string) => text.replace(/[\\[\]]/g, String.raw`\$&`);

/** Leaves code as it is. */
function outsideCode(text: string, change: (part: string) => string): string {
  let [result, done] = ["", 0];
  for (const { 1: code, index } of text.matchAll(CODE)) {
    if (code === undefined) continue;
    result += change(text.slice(done, index)) + code;
    done = index + code.length;
  }
  return result + change(text.slice(done));
}

/** Coloured text becomes links whose destination names a tone, as the renderer takes no HTML. */
export const applyWikiStyleColours = (text: string): string =>
  outsideCode(text, (part) =>
    part.replace(
      COLOURED,
      (_whole, _tag, colour: string, words: string) =>
        `[${escapeLabel(words)}](${STYLE_SCHEME}${TONES.get(colour.toLowerCase()) ?? "success"})`,
    ),
  );

function wikiLinksIn(text: string): string {
  if (!text.includes("[[")) return text;
  const ends = markdownInlineLinkEnds(text);
  let [result, done] = ["", 0];
  for (const { start, end, target, label, text: shown } of wikiLinks(text)) {
    // `[[1]](a.md)` is an ordinary link whose label has brackets.
    if (ends[end - 1]) continue;
    const mark = text[start - 1] === "!" ? "!" : "";
    const width = mark && /^\s*\d/.test(label ?? "") ? ` "${Number.parseInt(label ?? "", 10)}"` : "";
    const name = escapeLabel(mark ? target : shown);
    result += `${text.slice(done, start)}[${name}](${LINK_SCHEME}${encodeURIComponent(target)}${width})`;
    done = end;
  }
  return result + text.slice(done);
}

/** What notes have beyond Markdown, written as ordinary links and images. */
export const readableWikiMarkdown = (text: string): string =>
  outsideCode(applyWikiStyleColours(text), wikiLinksIn);

const DEFINITION = /^ {0,3}\[([^\]\n]+)\]:[ \t]*\S.*$/gm;
const LABEL = /\[([^[\]\n]+)\]/g;
const REFERENCE = /\[([^[\]\n]+)\](?!:)/g;
const labelKey = (label: string) => label.trim().replaceAll(/\s+/g, " ").toLowerCase();

/**
 * Named links and footnotes reach across a note. Here each block gets what it needs of them, so that it can be
 * parsed by itself: the definitions of its links, and its footnotes' numbers.
 */
export function withDefinitions(blocks: readonly MarkdownBlock[]): readonly MarkdownBlock[] {
  const links = new Map<string, string>();
  const notes = new Map<string, number>();
  const texts = blocks.filter(({ kind }) => kind !== "code");
  for (const { source } of texts) {
    for (const [definition, label = ""] of source.matchAll(DEFINITION))
      if (label.startsWith("^")) notes.set(labelKey(label), 0);
      else if (!links.has(labelKey(label))) links.set(labelKey(label), definition);
  }
  if (links.size + notes.size === 0) return blocks;
  const linked = new Set(
    texts.flatMap(({ source }) =>
      Array.from(source.matchAll(REFERENCE), ([, label = ""]) => labelKey(label)),
    ),
  );
  // They count in the order in which the text refers to them.
  let count = 0;
  for (const { source } of texts)
    for (const { 1: label = "", index, 0: written } of source.matchAll(LABEL))
      if (notes.get(labelKey(label)) === 0 && source[index + written.length] !== ":")
        notes.set(labelKey(label), (count += 1));

  const numbered = (text: string) =>
    text.replace(
      /^ {0,3}\[(\^[^\]\n]+)\]:|\[(\^[^\]\n]+)\]/gm,
      (written, defined?: string, named?: string) => {
        const number = notes.get(labelKey(defined ?? named ?? ""));
        if (!number) return written;
        return defined === undefined ? `[${number}](${STYLE_SCHEME}note)` : `\n${number}\\.`;
      },
    );
  return blocks.map((block) => {
    const { kind, source } = block;
    if (kind === "code") return block;
    const used = new Set(
      Array.from(source.matchAll(REFERENCE), ([, label = ""]) => links.get(labelKey(label)) ?? ""),
    );
    const isNote = /^ {0,3}\[\^/.test(source);
    const text = outsideCode(isNote ? source.replaceAll(/^(?: {4}|\t)/gm, "") : source, numbered);
    // One whose links stand in other blocks would seem to be used nowhere.
    const own = text.replace(DEFINITION, (definition, label: string) =>
      linked.has(labelKey(label)) && links.get(labelKey(label)) === definition ? "" : definition,
    );
    const definitions = [...used].filter((definition) => definition !== "" && !own.includes(definition));
    return { ...block, source: [own, ...definitions].join(definitions.length > 0 ? "\n\n" : "") };
  });
}

/** The target as the note has it; undefined for what leads out of the wiki. */
export function wikiTarget(href: string): string | undefined {
  if (href.startsWith(LINK_SCHEME)) return decodeURIComponent(href.slice(LINK_SCHEME.length));
  return href === "" || href.startsWith("#") || /^(?:[a-z][a-z0-9+.-]*:|\/\/)/i.test(href) ? undefined : href;
}
