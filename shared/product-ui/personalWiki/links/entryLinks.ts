/*
 * Finds the entry that a link in a note means. Relative links are resolved strictly, by exact
 * path, while names are matched loosely through a normalised key that ignores case and a Markdown
 * ending. The loose lookups first narrow the entries to the kind they accept and then share one
 * search.
 */
import { joinWikiPath, nameOfWikiPath, parentOfWikiPath } from "@corvane/client-sdk/personalWiki/paths.ts";
import { isWikiEmbeddableFile } from "../entries.ts";
import type { PersonalWikiEntry } from "../types.ts";

type Entries = readonly PersonalWikiEntry[];

/** Without an ending, so that names meet however a note is called. */
const linkKey = (path: string) =>
  path
    .normalize("NFKC")
    .toLowerCase()
    .replace(/\.(?:md|markdown)$/, "");

/**
 * A malformed escape such as `%E0%A4%A` makes the decoder throw; callers get undefined and choose
 * between giving up and using the raw text.
 */
function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

const withoutRest = (target: string) => target.replace(/^<|>$/g, "").replace(/[?#].*$/s, "");

/** The file that a relative Markdown link leads to; it can't climb out of the repository. */
export function resolveRelativeEntryLink(
  entries: Entries,
  target: string,
  sourcePath: string,
): PersonalWikiEntry | undefined {
  // The query and fragment go before decoding, so an escaped `%23` stays part of the file name.
  // `<Plan%20(1).md#part>` becomes `Plan (1).md`.
  const relative = decode(withoutRest(target));
  // A scheme such as `file:` or a leading slash or backslash means the link isn't relative.
  if (relative === undefined || /^(?:[a-z][a-z0-9+.-]*:|[/\\])/i.test(relative)) return undefined;
  const segments: string[] = [];
  for (const segment of joinWikiPath(parentOfWikiPath(sourcePath), relative).split(/[/\\]/)) {
    if (segment === "..") {
      // Nothing left to pop means the path has left the root: from `a/source.md`, `../../top.md`
      // pops `a` and then fails.
      if (segments.pop() === undefined) return undefined;
    } else if (segment !== "" && segment !== ".") segments.push(segment);
  }
  const path = segments.join("/");
  return entries.find((entry) => entry.kind !== "DIRECTORY" && entry.path === path);
}

/** Beside the source first, then from the root, then by name anywhere. */
function findByKey(entries: Entries, target: string, sourcePath: string): PersonalWikiEntry | undefined {
  const key = linkKey(target);
  const beside = linkKey(joinWikiPath(parentOfWikiPath(sourcePath), target));
  // The last lookup ignores the folder, so `x/OTHER` still finds `b/Other.md`. Among equal names
  // the first entry in the list wins.
  const name = nameOfWikiPath(key);
  return (
    entries.find(({ path }) => linkKey(path) === beside) ??
    entries.find(({ path }) => linkKey(path) === key) ??
    entries.find((entry) => linkKey(entry.name) === name)
  );
}

export const findMarkdownLinkTarget = (
  entries: Entries,
  target: string,
  sourcePath: string,
): PersonalWikiEntry | undefined =>
  findByKey(
    entries.filter(({ kind }) => kind === "MARKDOWN"),
    decode(target) ?? target,
    sourcePath,
  );

/**
 * Embedded files keep their ending in the key, so `pic` alone doesn't find `pic.png`, though
 * `PIC.png` does.
 */
export const findEmbeddedFileTarget = (
  entries: Entries,
  target: string,
  sourcePath: string,
): PersonalWikiEntry | undefined =>
  findByKey(entries.filter(isWikiEmbeddableFile), withoutRest(decode(target) ?? target).trim(), sourcePath);
