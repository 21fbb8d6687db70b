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

/** Some pages hold as data what their scripts would draw. All of it counts: the agent reads it in parts. */
function dataIn(content: string): string {
  const [opening, closing] = [/<script\b([^<>]*)>/gi, /<\/script/gi];
  let data = "";
  for (let tag = opening.exec(content); tag; tag = opening.exec(content)) {
    closing.lastIndex = opening.lastIndex;
    const end = closing.exec(content)?.index;
    if (end === undefined) break;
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
  if (!isDrawnByScripts(content, main.trim())) return text;
  const data = dataIn(content);
  return [NOTE, text.trim(), data && `Data in the page:\n${data}`].filter(Boolean).join("\n\n");
}
