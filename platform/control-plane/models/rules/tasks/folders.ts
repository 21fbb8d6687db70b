import { asName, readListing, type Entry, type Listing } from "../files.ts";
import type { Say } from "../texts.ts";
import { use, type Steps, type TaskContext } from "./task.ts";

export const MAX_SHOWN = 50;
const MAX_FOLDERS = 8;

export function* listFolder(path?: string): Steps<Listing> {
  return readListing(yield* use("list", path ? { path } : {}));
}

const sizeOf = (bytes: number): string =>
  bytes < 1000
    ? `${bytes} B`
    : bytes < 1e6
      ? `${(bytes / 1e3).toFixed(1)} KB`
      : `${(bytes / 1e6).toFixed(1)} MB`;

const describe = ({ name, isFolder, bytes }: Entry): string =>
  `- ${asName(isFolder ? `${name}/` : name)}${bytes === undefined ? "" : ` · ${sizeOf(bytes)}`}`;

function listed(lines: readonly string[], say: Say): string {
  const rest = lines.length - MAX_SHOWN;
  return [...lines.slice(0, MAX_SHOWN), ...(rest > 0 ? [`- ${say("more", { count: rest })}`] : [])].join(
    "\n",
  );
}

const split = (entries: readonly Entry[]) => ({
  folders: entries.filter(({ isFolder }) => isFolder),
  files: entries.filter(({ isFolder }) => !isFolder),
});

function headingFor(folder: string, entries: readonly Entry[], say: Say): string {
  const counts = { folders: split(entries).folders.length, files: split(entries).files.length };
  const parts = (["folders", "files"] as const).flatMap((key) =>
    counts[key] ? [say(key, { count: counts[key] })] : [],
  );
  return say("listing", { folder, entries: parts.join(say("and")) });
}

/** The most frequent first. */
function kindsOf(files: readonly Entry[]): string {
  const counts = new Map<string, number>();
  for (const { name } of files) {
    const kind = /\.\w+$/.exec(name)?.[0].toLowerCase() ?? name;
    counts.set(kind, (counts.get(kind) ?? 0) + 1);
  }
  return [...counts]
    .toSorted(([, one], [, other]) => other - one)
    .slice(0, MAX_FOLDERS)
    .map(([kind, count]) => `${kind} × ${count}`)
    .join(", ");
}

export function* list({ values, say }: TaskContext): Steps {
  const { entries } = yield* listFolder(values["folder"]);
  const folder = values["folder"] ?? say("here");
  if (!entries.length) return say("emptyFolder", { folder });
  const { folders, files } = split(entries);
  return `${headingFor(folder, entries, say)}\n\n${listed([...folders, ...files].map(describe), say)}`;
}

export function* overview({ say }: TaskContext): Steps {
  const { entries } = yield* listFolder();
  if (!entries.length) return say("emptyFolder", { folder: say("here") });
  const { folders, files } = split(entries);
  const lines: string[] = [];
  for (const { name } of folders.filter((folder) => !folder.name.startsWith(".")).slice(0, MAX_FOLDERS)) {
    const inner = yield* listFolder(name);
    const count = `${inner.entries.length}${inner.isCut ? "+" : ""}`;
    lines.push(`- ${asName(`${name}/`)} · ${say("inside", { count })}`);
  }
  return [
    headingFor(say("here"), entries, say),
    listed([...lines, ...files.map(describe)], say),
    files.length && say("kinds", { kinds: kindsOf(files) }),
  ]
    .filter(Boolean)
    .join("\n\n");
}
