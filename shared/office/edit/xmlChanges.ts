/*
 * Turns edits of a part's running text into changes of its XML and leaves the rest as it was. A
 * replaced text is compared word by word, and each difference is stored with the pieces of the
 * flow that it touches, while changes of whole elements are collected beside that. Nothing takes
 * effect until apply, which sorts both kinds by position and joins them with the untouched XML in
 * one pass. Positions thus refer to the XML given to the constructor, and a flow must have been
 * read from that same XML.
 */
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { diffArrays } from "diff";
import { foldText, NOTE_MARK } from "./foldText.ts";
import { paragraphIndexAt, type Paragraph, type Piece, type TextFlow } from "./textFlow.ts";

/**
 * The last alternative takes any one sign, so the tokens joined give the text again and their
 * lengths add up to positions in it. "12.5 kg" becomes "12.5", a space and "kg".
 */
const WORDS = /\[\^[\w-]{1,40}\]|\p{N}+(?:[.,]\p{N}+)*|[\p{L}\p{M}]+|\s+|[^]/gu;

interface Difference {
  /** In the old text. */
  readonly from: number;
  readonly to: number;
  readonly text: string;
}

/** Word by word, so that each new word looks as the old one did in its place. A note stays where the new text has its mark. */
function differencesOf(old: string, text: string, start = 0): Difference[] {
  // A mark that is in both texts splits them there, and each side is compared by itself, so no
  // difference covers that mark. The start passed on keeps positions relative to the whole old
  // text.
  const [mark] = text.match(NOTE_MARK) ?? [];
  const from = mark ? old.indexOf(mark) : -1;
  if (mark && from >= 0) {
    const to = text.indexOf(mark);
    const end = from + mark.length;
    return [
      ...differencesOf(old.slice(0, from), text.slice(0, to), start),
      ...differencesOf(old.slice(end), text.slice(to + mark.length), start + end),
    ];
  }
  const found: Difference[] = [];
  let at = start;
  let last: { from: number; to: number; text: string } | undefined;
  // Removed and added words next to each other make one difference: "Tea is hot" to "Tea was hot"
  // gives from 4, to 6 and "was". Added words don't move the position, which counts in the old
  // text.
  for (const { added, removed, value } of diffArrays(old.match(WORDS) ?? [], text.match(WORDS) ?? [])) {
    const words = value.join("");
    if (!added && !removed) {
      at += words.length;
      last = undefined;
      continue;
    }
    if (!last) found.push((last = { from: at, to: at, text: "" }));
    // The marks of notes are no words that can be typed.
    if (added) last.text += words.replace(NOTE_MARK, "");
    else last.to = at += words.length;
  }
  return found;
}

const prefixOf = (tag: string) => /^<(\w+:)?/.exec(tag)?.[1] ?? "";

/** Words between the tags of a run's text. Only slides and cells hold tabs and line ends as such. */
function wordsXml(text: string, prefix: string, look: string): string {
  const xml = escapeHtml(toPlainText(text));
  if (prefix === "w:")
    return xml.replace(
      /[\t\n]/g,
      (sign) => `</w:t><w:${sign === "\t" ? "tab" : "br"}/><w:t xml:space="preserve">`,
    );
  return prefix === "a:" ? xml.replaceAll("\n", `</a:t></a:r><a:br>${look}</a:br><a:r>${look}<a:t>`) : xml;
}

const textTag = (prefix: string) => (prefix === "a:" ? "<a:t>" : `<${prefix}t xml:space="preserve">`);
const textElement = (text: string, prefix: string, look: string) =>
  `${textTag(prefix)}${wordsXml(text, prefix, look)}</${prefix}t>`;
const run = (text: string, prefix: string, look: string) =>
  `<${prefix}r>${look}${textElement(text, prefix, look)}</${prefix}r>`;

/** Collects what changes in one part, which is left as it is otherwise. */
export class XmlChanges {
  readonly #xml: string;
  readonly #elements: { readonly start: number; readonly end: number; readonly xml: string }[] = [];
  readonly #words = new Map<Piece, Difference[]>();

  constructor(xml: string) {
    this.#xml = xml;
  }

  replaceElement(start: number, end: number, xml: string): void {
    this.#elements.push({ start, end, xml });
  }

  /** `old` is how somebody has written what stands in the flow there. */
  replaceText(flow: TextFlow, from: number, to: number, old: string, text: string): void {
    const stored = flow.text.slice(from, to);
    const [there, given] = [foldText(stored), foldText(old)];
    // If both are the same once folded, the new text is compared with what was given, so that a
    // quotation mark written otherwise isn't taken for a change and the stored one stays.
    const isAlike = there.text === given.text;
    for (const difference of differencesOf(isAlike ? old : stored, text)) {
      if (!isAlike) {
        this.#replace(flow, from + difference.from, from + difference.to, difference.text);
        continue;
      }
      const first = given.starts.findIndex((start) => start >= difference.from);
      const next = given.starts.findIndex((start) => start >= difference.to);
      const [firstAt, nextAt] = [first, next].map((at) => (at < 0 ? given.text.length : at)) as [
        number,
        number,
      ];
      // Positions go from the given text through the folded to the stored one. A mere insertion
      // covers no folded sign, so it goes right behind the sign before it, or to the front.
      const start = nextAt > firstAt ? there.starts[firstAt] : firstAt > 0 ? there.ends[firstAt - 1] : 0;
      const end = nextAt > firstAt ? there.ends[nextAt - 1] : start;
      this.#replace(flow, from + (start ?? 0), from + (end ?? 0), difference.text);
    }
  }

  #replace(flow: TextFlow, from: number, to: number, text: string): void {
    const first = paragraphIndexAt(flow, from);
    for (let at = first, paragraph; (paragraph = flow.paragraphs[at]) && paragraph.from < to; at += 1)
      for (const piece of paragraph.pieces) {
        const [start, end] = [Math.max(from, piece.at), Math.min(to, piece.at + piece.text.length)];
        if (start >= end) continue;
        if (piece.tag) this.#change(piece, { from: start - piece.at, to: end - piece.at, text: "" });
        else this.replaceElement(piece.start, piece.end, "");
      }
    // The removal may span several paragraphs, but the new words go in once, into the first of
    // them.
    const paragraph = flow.paragraphs[first];
    if (text && paragraph) this.#insert(paragraph, from, to > from, text);
  }

  #insert(paragraph: Paragraph, at: number, isReplacing: boolean, text: string): void {
    const { pieces, start, end, room, look } = paragraph;
    const endOf = (piece: Piece) => piece.at + piece.text.length;
    const within = pieces.find((piece) => piece.tag && piece.at <= at && at < endOf(piece));
    const before = pieces.findLast((piece) => piece.text !== "" && endOf(piece) === at);
    // Where two pieces meet, words that replace others go into the piece they replace, and mere
    // insertions into the one before. With "Hello " at 0 and "world" at 6, a replacement at 6 goes
    // into "world", an insertion into "Hello ".
    const target = isReplacing && within ? within : before?.tag ? before : within;
    if (target) return this.#change(target, { from: at - target.at, to: at - target.at, text });
    const next = before ? undefined : pieces.find((piece) => piece.tag && piece.at >= at);
    if (next) return this.#change(next, { from: 0, to: 0, text });
    const prefix = prefixOf(this.#xml.slice(start, start + 20));
    if (before) {
      const added = prefix === "a:" ? run(text, prefix, before.look) : textElement(text, prefix, before.look);
      return this.replaceElement(before.end, before.end, added);
    }
    const added = run(text, prefix, look);
    if (room < end) return this.replaceElement(room, room, added);
    const open = this.#xml.slice(start, end).replace(/\s*\/>$/, ">");
    return this.replaceElement(start, end, `${open}${added}</${prefix}p>`);
  }

  #change(piece: Piece, difference: Difference): void {
    this.#words.set(piece, [...(this.#words.get(piece) ?? []), difference]);
  }

  /** Word fills such a field from elsewhere whenever it opens the file, and would undo the change. */
  #overruledBindings() {
    const places = Array.from(this.#words.keys(), ({ start }) => start);
    return Array.from(this.#xml.matchAll(/<w:dataBinding\s[^<>]*\/>/g)).flatMap(
      ({ 0: { length }, index }) => {
        const end = this.#xml.indexOf("</w:sdt>", index);
        return places.some((place) => place > index && place < end)
          ? [{ start: index, end: index + length, xml: "" }]
          : [];
      },
    );
  }

  apply(): string {
    const changed = [...this.#elements, ...this.#overruledBindings()];
    for (const [{ tag = "", start, end, text, look }, differences] of this.#words) {
      const prefix = prefixOf(tag);
      let [words, at] = ["", 0];
      // The order at one place matters: replacing "red" by "blue" stores a removal from 0 to 3 and
      // an insertion at 0. With the insertion first, the result is "blue". The other way round,
      // the position would fall back to 0 and "red" would be written again.
      for (const each of differences.toSorted((one, other) => one.from - other.from || one.to - other.to)) {
        words += escapeHtml(text.slice(at, each.from)) + wordsXml(each.text, prefix, look);
        at = each.to;
      }
      words += escapeHtml(text.slice(at));
      changed.push({ start: start - tag.length, end, xml: textTag(prefix) + words });
    }
    let [xml, at] = ["", 0];
    // An insertion sorts before an element replaced at the same start, so it isn't skipped below.
    for (const each of changed.toSorted((one, other) => one.start - other.start || one.end - other.end)) {
      // What has gone with the paragraph or row around it.
      if (each.start < at) continue;
      xml += this.#xml.slice(at, each.start) + each.xml;
      at = each.end;
    }
    return xml + this.#xml.slice(at);
  }
}
