import { decodeHTML } from "entities";

/** Just enough of XML to get at its text. */

/** The elements of this name, which must not nest. */
export const elementsOf = (xml: string, name: string): { readonly tag: string; readonly content: string }[] =>
  [...xml.matchAll(new RegExp(`<${name}((?:\\s[^<>]*?)?)(?:/>|>(.*?)</${name}>)`, "gs"))].map(
    ([, tag = "", content = ""]) => ({
      tag,
      content,
    }),
  );

export const attributeOf = (tag: string, name: string): string =>
  decodeHTML(new RegExp(`\\s${name}=(["'])(.*?)\\1`).exec(tag)?.[2] ?? "");
