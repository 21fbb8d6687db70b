import { decodeHTML } from "entities";
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import { MAX_SHORT_LENGTH, shownMarkup } from "./drawnPages.ts";

const MAX_NAMED = 8;
const MAX_NAME_LENGTH = 80;
/** In points. Smaller ones have no room for words. */
const MIN_SIZE = 200;
const ORNAMENT =
  /logo|icon|avatar|sprite|pixel|spacer|badge|flag|emoji|arrow|button|banner|social|captcha|loading(?!=)|\.(?:svg|gif)\b/i;
const PICTURE = /\.(?:jpe?g|png|webp|avif|bmp|tiff?)\b/i;
const ATTRIBUTE = /\s([a-z-]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']+))/gi;

function nameOf(tag: string): string {
  const attributes: Readonly<Record<string, string | undefined>> = Object.fromEntries(
    Array.from(tag.matchAll(ATTRIBUTE), ([, name = "", ...values]) => [
      name.toLowerCase(),
      decodeHTML(values.find((value) => value !== undefined) ?? ""),
    ]),
  );
  const { alt = "", src = "", "data-src": source = src, width, height } = attributes;
  const isSmall = [width, height].some(
    (size = "") => !size.includes("%") && Number.parseInt(size, 10) < MIN_SIZE,
  );
  if (isSmall || source.startsWith("data:") || ORNAMENT.test(tag)) return "";
  // Else it mostly counts visitors.
  if (!alt.trim() && !PICTURE.test(source)) return "";
  const file = source.split(/[?#]/, 1)[0]?.split("/").at(-1) ?? "";
  return previewText((alt.trim() || file).replace(/\s+/g, " "), MAX_NAME_LENGTH);
}

/** Menus, prices and notices are often put up as pictures: the text beside them would pass for all that is there. */
export function pictureNote(content: string, text: string): string {
  if (text.length > MAX_SHORT_LENGTH) return "";
  const names = new Set(Array.from(shownMarkup(content).matchAll(/<img\b[^<>]*/gi), ([tag]) => nameOf(tag)));
  names.delete("");
  const named = [...names].slice(0, MAX_NAMED).join("; ");
  return named && `(The page also shows pictures, which aren't read here: ${named}.)`;
}
