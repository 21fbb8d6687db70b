import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { splitDeepMarkup } from "@corvane/office/text/deepMarkup.ts";
import { htmlToText } from "@corvane/office/text/html.ts";
import { charsetOf, readMime, type MimePart } from "@corvane/office/text/mail.ts";
import { Parser } from "htmlparser2";
import type { WebPage } from "./extraction.ts";

const decodeHtml = (bytes: Uint8Array, contentType = ""): string =>
  decodeText(bytes, {
    declared: charsetOf(contentType) ?? charsetOf(Buffer.from(bytes.subarray(0, 4096)).toString("latin1")),
  });

export const readHtml = (bytes: Uint8Array): string => htmlToText(decodeHtml(bytes));

const leavesOf = (part: MimePart): readonly MimePart[] =>
  part.parts.length > 0 ? part.parts.flatMap(leavesOf) : [part];

/** The HTML parts of an MHTML archive. */
export const readWebArchive = (bytes: Uint8Array): string =>
  leavesOf(readMime(Buffer.from(bytes).toString("latin1").trimStart()))
    .map(({ type, headers, content }) =>
      type === "text/html" ? htmlToText(decodeHtml(content(), headers)) : "",
    )
    .join("\n\n");

/** Forms are none: many pages stand in one as a whole, or list in it what there is to choose from. */
const SIDE_CONTENT = new Set(["nav", "header", "footer", "aside"]);
/** Their headers hold titles and dates. */
const MAIN_CONTENT = new Set(["main", "article", "section"]);
const isPlaced = (name: string) => SIDE_CONTENT.has(name) || MAIN_CONTENT.has(name);

/** Without what stands beside the main content, unless all is asked for or those elements don't match up. */
export function readWebPage(bytes: Uint8Array, contentType: string, isWhole: boolean): WebPage {
  const source = decodeHtml(bytes, contentType);
  const isHtml = /html/i.test(contentType);
  const links: string[] = [];
  const sideLinks: string[] = [];
  let title: string | undefined;
  let isInTitle = false;
  const parts = splitDeepMarkup(source, { xmlMode: !isHtml });
  let [main, end, depth, hasOpenEnd] = ["", 0, 0, parts.length > 1];
  /** Of each open element of either kind, whether it stands beside the main content. */
  const open: boolean[] = [];
  for (const part of parts) {
    const parser = new Parser(
      {
        onopentag(name, { href }) {
          if (name === "a" && href) (depth > 0 && !isWhole ? sideLinks : links).push(href);
          isInTitle = name === "title" && title === undefined;
          if (!isPlaced(name)) return;
          const isSide = SIDE_CONTENT.has(name) && !(name === "header" && open.includes(false));
          open.push(isSide);
          if (!isSide) return;
          if (depth === 0 && name !== "nav") main += source.slice(end, parser.startIndex);
          depth += 1;
        },
        ontext(text) {
          if (isInTitle) title = (title ?? "") + text;
        },
        onclosetag(name, isImplied) {
          isInTitle = false;
          if (!isPlaced(name) || !open.pop()) return;
          depth -= 1;
          if (depth === 0 && name !== "nav") end = parser.endIndex + 1;
          hasOpenEnd ||= isImplied;
        },
      },
      { xmlMode: !isHtml },
    );
    parser.end(part);
  }
  const isUncut = isWhole || hasOpenEnd;
  // A menu that leads to a list's other pages stays: without it, the first one would pass for all of them.
  const textOf = () =>
    htmlToText(isUncut ? source : main + source.slice(end), { withoutMenus: !isUncut, hasPictures: true });
  return { title: title?.trim() ?? "", links, sideLinks, text: isHtml ? textOf() : source };
}
