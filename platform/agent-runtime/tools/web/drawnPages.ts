/** Pages that are empty, or nearly so, until their scripts draw them. */

const MAX_EMPTY_LENGTH = 200;
const MAX_LOADING_LENGTH = 20;
/** Menus may stand around an empty place for the content. */
const MAX_MENU_LENGTH = 1_000;

const NOTE =
  "(This page is drawn by scripts, which don't run here: without them it is empty or nearly so. Look for its content elsewhere, or tell the user that it could not be read.)";

/** The element that scripts fill, with what follows it. */
const PLACE = /<[a-z]+\b[^<>]*\bid\s*=\s*["']?(?:app|root|__next|__nuxt)\b["']?[^<>]*>(.{0,2000})/is;

function hasEmptyPlace(content: string): boolean {
  const [, following] = PLACE.exec(content) ?? [];
  const [inside] = following?.split(/<script\b/i) ?? [];
  return inside !== undefined && inside.replace(/<[^<>]*>/g, "").trim() === "";
}

function isDrawnByScripts(content: string, text: string): boolean {
  if (!/<script\b/i.test(content)) return false;
  const isArticle = /<(?:article|h\d|li|p|td)\b/i.test(content);
  if (text.length < (isArticle ? MAX_LOADING_LENGTH : MAX_EMPTY_LENGTH)) return true;
  return text.length < MAX_MENU_LENGTH && hasEmptyPlace(content);
}

/** What the page itself shows, without what stands beside it: trackers and templates name much that nobody sees. */
export const shownMarkup = (content: string): string =>
  content.replace(
    /<(script|style|template|nav|aside|footer)(?=[\s>])[^]*?(?:<\/\1(?=[\s>])|$)|<!--[^]*?(?:-->|$)/gi,
    "",
  );

/** With more text of its own, a page mostly says what it is asked for. */
export const MAX_SHORT_LENGTH = 3_000;
const MAX_PLACES = 8;
const EMPTY = /<([a-z][\w-]{0,40})(?=[\s>])([^<>]*)>(?:\s|<([a-z]+)\b[^<>]*>\s*<\/\3>)*<\/\1>/gi;
const LISTING = /^(?:div|section|ul|ol|table|tbody)$/i;
/** Nearly every page has empty places, mostly for what nobody asks for. */
const ASKED_FOR =
  /job|career|vacanc|openings|positions|grnhse|stellen|emploi|pric(?:e|ing)|preis|tarif|(?<![a-z])(?:rates|dates|fees|results$)|event|calendar|schedule|agenda|termine|hours|products|offers|listing|catalog|reviews|courses|tickets|(?:list|table|rows)(?![a-z])/i;
/** Advertisements, what only opens on a click, and what leads elsewhere. */
const BESIDE =
  /(?:^|[_-])ads?(?:[_\d-]|$)|banner|cookie|consent|modal|popup|overlay|^search|cart|wish|menu|nav|related|viewed|recommend|contents/i;

/** Where scripts would put jobs, prices or dates on a page whose other text is its own: there would seem to be none. */
function emptyPlaces(content: string, text: string): string {
  if (text.length > MAX_SHORT_LENGTH || !/<script\b/i.test(content)) return "";
  const names = Array.from(shownMarkup(content).matchAll(EMPTY), ([, tag = "", attributes = ""]) =>
    tag.includes("-") ? tag : LISTING.test(tag) && /\sid\s*=\s*["']?([\w-]+)/i.exec(attributes)?.[1],
  ).filter((name) => name && ASKED_FOR.test(name) && !BESIDE.test(name));
  const places = [...new Set(names)].slice(0, MAX_PLACES).join(", ");
  return (
    places &&
    `(Scripts, which don't run here, may fill these places of the page, which are empty: ${places}.)`
  );
}

/** Some pages hold as data what their scripts would draw. All of it counts: the agent reads it in parts. */
function dataIn(content: string): string {
  const [opening, closing] = [/<script\b([^<>]*)>/gi, /<\/script/gi];
  let data = "";
  for (let tag = opening.exec(content); tag; tag = opening.exec(content)) {
    closing.lastIndex = opening.lastIndex;
    // The end of a very long page is missing.
    const end = closing.exec(content)?.index ?? content.length;
    const script = content.slice(opening.lastIndex, end).trim();
    opening.lastIndex = end;
    if (
      /\btype\s*=\s*["']?application\/(?:ld\+)?json\b/i.test(tag[1] ?? "") ||
      /^window\.__\w+\s*=/.test(script)
    )
      data += `${script}\n`;
  }
  return data.trim();
}

/** The text as it is, or with what else there is to say about such a page. `main` has nothing that stands beside it. */
export function textWithoutScripts(content: string, text = "", main = text): string {
  if (!isDrawnByScripts(content, main.trim()))
    return [emptyPlaces(content, main.trim()), text].filter(Boolean).join("\n\n");
  const data = dataIn(content);
  return [NOTE, text.trim(), data && `Data in the page:\n${data}`].filter(Boolean).join("\n\n");
}
