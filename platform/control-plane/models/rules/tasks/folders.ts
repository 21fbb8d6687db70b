/*
 * Asks the "list" tool for a folder's entries and turns them into a bulleted reply. One task
 * describes a single folder; the other describes the current folder and also looks into its
 * subfolders. Both get their entries by delegating to the same generator, which yields one tool
 * request and resumes with the parsed listing, and both put folders before files under a heading
 * with the counts. The reading and writing tasks use that generator too, to look for files by
 * name.
 */
import { asName, readListing, type Entry, type Listing } from "../files.ts";
import type { Translate } from "../texts.ts";
import { use, type Steps, type TaskContext } from "./task.ts";

/**
 * Also caps the headings and the search hits that the reading tasks print.
 */
export const MAX_SHOWN = 50;
/**
 * Bounds two things: how many subfolders an overview opens, each at the cost of a tool call, and
 * how many kinds of files it names.
 */
const MAX_FOLDERS = 8;

/**
 * An empty path counts as no path, so callers can pass "" for the current folder, as the search
 * for a similar file name and the check for an existing file do.
 */
export function* listFolder(path?: string): Steps<Listing> {
  return readListing(yield* use("list", path ? { path } : {}));
}

/**
 * Units are decimal: 999 gives "999 B", 1500 gives "1.5 KB" and 2,500,000 gives "2.5 MB". MB is
 * the largest unit.
 */
const sizeOf = (bytes: number): string =>
  bytes < 1000
    ? `${bytes} B`
    : bytes < 1e6
      ? `${(bytes / 1e3).toFixed(1)} KB`
      : `${(bytes / 1e6).toFixed(1)} MB`;

/**
 * A folder is marked by a trailing slash. The size is dropped only when it is undefined, so an
 * empty file still shows "0 B".
 */
const describe = ({ name, isFolder, bytes }: Entry): string =>
  `- ${asName(isFolder ? `${name}/` : name)}${bytes === undefined ? "" : ` · ${sizeOf(bytes)}`}`;

/**
 * With 53 lines the first 50 are kept and a last one says that 3 more follow, so the result can be
 * one line longer than MAX_SHOWN.
 */
function listed(lines: readonly string[], translate: Translate): string {
  const rest = lines.length - MAX_SHOWN;
  return [
    ...lines.slice(0, MAX_SHOWN),
    ...(rest > 0 ? [`- ${translate("more", { count: rest })}`] : []),
  ].join("\n");
}

const split = (entries: readonly Entry[]) => ({
  folders: entries.filter(({ isFolder }) => isFolder),
  files: entries.filter(({ isFolder }) => !isFolder),
});

/**
 * Counts all entries, including those that the list below cuts off. A count of zero is left out,
 * so a folder without subfolders reads "3 files" and needs no "and". Callers answer for an empty
 * folder first, as nothing would be left to name here.
 */
function headingFor(folder: string, entries: readonly Entry[], translate: Translate): string {
  const counts = { folders: split(entries).folders.length, files: split(entries).files.length };
  const parts = (["folders", "files"] as const).flatMap((key) =>
    counts[key] ? [translate(key, { count: counts[key] })] : [],
  );
  return translate("listing", { folder, entries: parts.join(translate("and")) });
}

/** The most frequent first. */
function kindsOf(files: readonly Entry[]): string {
  const counts = new Map<string, number>();
  for (const { name } of files) {
    // The kind is the last ending in lower case: "A.MD" gives ".md" and "x.tar.gz" gives ".gz". A
    // name without an ending, such as "Makefile", is a kind of its own and keeps its case.
    const kind = /\.\w+$/.exec(name)?.[0].toLowerCase() ?? name;
    counts.set(kind, (counts.get(kind) ?? 0) + 1);
  }
  // The sort is stable and a Map keeps insertion order, so kinds with equal counts stay in the
  // order in which they were first met.
  return [...counts]
    .toSorted(([, one], [, other]) => other - one)
    .slice(0, MAX_FOLDERS)
    .map(([kind, count]) => `${kind} × ${count}`)
    .join(", ");
}

export function* list({ values, translate }: TaskContext): Steps {
  const { entries } = yield* listFolder(values["folder"]);
  const folder = values["folder"] ?? translate("here");
  if (!entries.length) return translate("emptyFolder", { folder });
  // The list shows folders first, whatever order the tool gave; within each group that order is
  // kept.
  const { folders, files } = split(entries);
  return `${headingFor(folder, entries, translate)}\n\n${listed([...folders, ...files].map(describe), translate)}`;
}

export function* overview({ translate }: TaskContext): Steps {
  const { entries } = yield* listFolder();
  if (!entries.length) return translate("emptyFolder", { folder: translate("here") });
  const { folders, files } = split(entries);
  const lines: string[] = [];
  // Dot folders are dropped before the cut to eight, so they don't use up places. They still count
  // in the heading, which is made from all entries.
  for (const { name } of folders.filter((folder) => !folder.name.startsWith(".")).slice(0, MAX_FOLDERS)) {
    const inner = yield* listFolder(name);
    // A listing that was cut short gets a plus: 200 entries of a longer folder read "200+".
    const count = `${inner.entries.length}${inner.isCut ? "+" : ""}`;
    lines.push(`- ${asName(`${name}/`)} · ${translate("inside", { count })}`);
  }
  // Without files the third item is the number 0, which the filter removes together with its blank
  // line.
  return [
    headingFor(translate("here"), entries, translate),
    listed([...lines, ...files.map(describe)], translate),
    files.length && translate("kinds", { kinds: kindsOf(files) }),
  ]
    .filter(Boolean)
    .join("\n\n");
}
