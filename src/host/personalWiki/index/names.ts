import path from "node:path";
import { hasUrlScheme } from "../../../shared/personalWiki/links.ts";
import { nameOfWikiPath, parentOfWikiPath, stemOfWikiName } from "@corvane/client-sdk/personalWiki/paths.ts";

/** Texts that users take for the same name have the same key. */
export const keyOf = (text: string): string => text.normalize("NFKC").toLocaleLowerCase("en-US");

export const stemKeyOf = (name: string): string => keyOf(stemOfWikiName(name));

/** What stands before the first mark that could end a name; whatever a link can mean shares it with the link. */
const beginning = (name: string) => name.slice(0, 1) + name.slice(1).replace(/[.#?].*$/s, "");

export const changedNameOf = (pathKey: string): string => beginning(nameOfWikiPath(pathKey));

function decode(text: string): string {
  try {
    return decodeURIComponent(text).replaceAll("\\", "/").trim();
  } catch {
    return text.trim();
  }
}

export interface LinkTarget {
  /** The texts that may name the file: the whole, and without a query or heading. */
  readonly texts: readonly string[];
  /** Without a query or heading; empty when there is no file to look for. */
  readonly cut: string;
  /** As for `changedNameOf`; empty when any change could matter. */
  readonly name: string;
}

export function linkTarget(raw: string): LinkTarget {
  const written = raw.trim().replace(/^<(.*)>$/s, "$1");
  const cut = decode(written.replace(/[?#].*$/s, ""));
  const texts = [...new Set([decode(written), cut])].filter((text) => text !== "" && !hasUrlScheme(text));
  const names = new Set(texts.map((text) => changedNameOf(keyOf(text))));
  const [name = ""] = names;
  return {
    texts,
    cut: hasUrlScheme(cut) ? "" : cut,
    name: names.size === 1 && !/^\.{0,2}$/.test(name) ? name : "",
  };
}

/** The paths that a text can mean in a document, the likeliest first. */
export function* linkedPaths(text: string, source: string): Generator<string> {
  const places = new Set([
    path.posix.join(parentOfWikiPath(source), text),
    text.startsWith("/") ? text.slice(1) : text,
  ]);
  for (const place of places) for (const ending of ["", ".md", ".markdown"]) yield keyOf(place + ending);
}
