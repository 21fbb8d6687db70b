import path from "node:path";
import { hasUrlScheme } from "../../../shared/personalWiki/links.ts";
import {
  isMarkdownPath,
  nameOfWikiPath,
  parentOfWikiPath,
  stemOfWikiName,
} from "@corvane/client-sdk/personalWiki/paths.ts";

const MAX_REMEMBERED = 10_000;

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
  /** The texts that may name the file: the whole, without a heading, and without a query. */
  readonly texts: readonly string[];
  /** As for `changedNameOf`; empty when any change could matter. */
  readonly name: string;
}

export function linkTarget(raw: string): LinkTarget {
  const written = raw.trim().replace(/^<(.*)>$/s, "$1");
  const shorter = [/#.*$/s, /[?#].*$/s].map((rest) => written.replace(rest, ""));
  const texts = [...new Set([written, ...shorter].map(decode))].filter(
    (text) => text !== "" && !hasUrlScheme(text),
  );
  const names = new Set(texts.map((text) => changedNameOf(keyOf(text))));
  const [name = ""] = names;
  return { texts, name: names.size === 1 && !/^\.{0,2}$/.test(name) ? name : "" };
}

/** What may be left out of a note's name. */
const ENDINGS = ["", ".md", ".markdown"];

const withoutSlash = (text: string) => (text.startsWith("/") ? text.slice(1) : text);

interface Candidate {
  readonly path: string;
  readonly pathKey: string;
}

/** The exact case first, then the shortest path, then the alphabet. */
function likeliest(files: readonly Candidate[], written: string): string | undefined {
  const wanted = written.normalize();
  const isOther = ({ path: found }: Candidate) => Number(!found.normalize().endsWith(wanted));
  const [first] = files.toSorted(
    (one, other) =>
      isOther(one) - isOther(other) ||
      one.path.length - other.path.length ||
      (one.pathKey < other.pathKey ? -1 : Number(one.pathKey > other.pathKey)) ||
      (one.path < other.path ? -1 : 1),
  );
  return first?.path;
}

/** The files of a wiki by their keys, at most `limit` of them. */
export type FindFiles = (
  column: "pathKey" | "nameKey" | "stem",
  key: string,
  limit?: number,
) => readonly Candidate[];

/**
 * Which file a link means: one beside its note, else one from the top folder, else one anywhere whose path ends
 * as the link is written. Last comes the only file of that name, or the only one written without its ending.
 */
export class LinkResolver {
  readonly #find: FindFiles;
  /** Of names that many links and many files share, each is looked for once. */
  readonly #anywhere = new Map<string, string | undefined>();

  constructor(find: FindFiles) {
    this.#find = find;
  }

  /** After a file's name came or went. */
  forget(): void {
    this.#anywhere.clear();
  }

  resolve(raw: string, source: string): string | undefined {
    const { texts } = linkTarget(raw);
    for (const text of texts) {
      const beside = path.posix.join(parentOfWikiPath(source), text);
      const fromTop = withoutSlash(text);
      const near = this.#at(beside) ?? (fromTop === beside ? undefined : this.#at(fromTop));
      const found = near ?? this.#endingWith(fromTop);
      if (found !== undefined) return found;
    }
    for (const text of texts) {
      const found = this.#only(nameOfWikiPath(text));
      if (found !== undefined) return found;
    }
    return undefined;
  }

  #at(place: string): string | undefined {
    for (const ending of ENDINGS) {
      const found = likeliest(this.#find("pathKey", keyOf(place + ending)), place + ending);
      if (found !== undefined) return found;
    }
    return undefined;
  }

  #endingWith(text: string): string | undefined {
    if (this.#anywhere.has(text)) return this.#anywhere.get(text);
    const name = nameOfWikiPath(text);
    let found: string | undefined;
    for (const ending of name === "" ? [] : ENDINGS) {
      const end = `/${text}${ending}`;
      const files = this.#find("nameKey", keyOf(name + ending));
      found ??= likeliest(
        files.filter(({ pathKey }) => pathKey.endsWith(keyOf(end))),
        end,
      );
    }
    if (this.#anywhere.size >= MAX_REMEMBERED) this.forget();
    this.#anywhere.set(text, found);
    return found;
  }

  #only(name: string): string | undefined {
    if (name === "") return undefined;
    const named = ENDINGS.flatMap((ending) => this.#find("nameKey", keyOf(name + ending), 2));
    const files = named.length > 0 ? named : this.#find("stem", keyOf(name), 2);
    return files.length === 1 ? files[0]?.path : undefined;
  }
}

const withoutNoteEnding = (file: string) => (isMarkdownPath(file) ? file.replace(/\.[^.]+$/, "") : file);

/** What a link to a file can be written with, the shortest first. */
export function* linkTexts(file: string, source: string): Generator<string> {
  const whole = withoutNoteEnding(file);
  const relative = path.posix.relative(parentOfWikiPath(source), whole);
  // The last tells a note from a file that is called like it, but has no ending.
  const texts = [nameOfWikiPath(whole), whole, hasUrlScheme(relative) ? `./${relative}` : relative, file];
  yield* texts;
  for (const text of texts) yield text.replaceAll("%", "%25");
}
