/*
 * Turns a recognised intent and the values taken from a request into tool uses and a final reply.
 * An entry of `tasks` either returns its text at once or is a generator that yields one tool use
 * at a time and gets that tool's output back as a string. Helpers are entered with `yield*`, so
 * their tool uses pass through to whoever drives the task. Because a task is run again from the
 * start with the earlier outputs, its steps must follow from the context and those outputs alone,
 * in the same order each time.
 */
import type { Intent } from "./phrases/phrases.ts";
import {
  asCode,
  asName,
  countOf,
  countWords,
  ending,
  headingsOf,
  readListing,
  readPassage,
  type Entry,
  type FileText,
  type Listing,
} from "./files.ts";
import { exampleList, type Say, type TextKey } from "./texts.ts";
import type { ToolKind, ToolValues } from "./toolbox.ts";

/** A tool that a task waits for. */
export interface Use {
  readonly kind: ToolKind;
  readonly values: ToolValues;
}

/**
 * A task asks for one tool after the other, gets what each has given, and returns what is said in the end.
 * It runs anew with every request, with all that the tools have given until then.
 */
export type Steps<Result = string> = Generator<Use, Result, string>;

export interface TaskContext {
  /**
   * Read here under `file`, `folder`, `text`, `old`, `new` and `command`; any of them may be
   * missing, so a reader has to cope with undefined.
   */
  readonly values: Readonly<Partial<Record<string, string>>>;
  readonly say: Say;
  readonly locale: Parameters<typeof exampleList>[0];
  /** Meant where no file is named. */
  readonly recentFile: string | undefined;
  /** How a real model is connected. */
  readonly connecting: string;
}

/** Ends a task before it has done what was asked; the message says why. */
export class NotDone extends Error {}

const MOST_SHOWN = 50;
const SHOWN_LINES = 80;
const SUMMARY_LINES = 3;
/**
 * Bounds the reads for one file. `append` and `replace` refuse a file that still isn't complete
 * after that many.
 */
const MOST_PARTS = 10;
/**
 * Also caps the kinds of file in an overview. For folders it limits tool uses, as each folder
 * shown costs one more listing.
 */
const MOST_FOLDERS = 8;

/**
 * The `yield` evaluates to what the driver passes to `next`, so `yield* use(...)` reads like a
 * call that returns the tool's output.
 */
function* use(kind: ToolKind, values: ToolValues): Steps {
  return yield { kind, values };
}

/**
 * A file named in the request wins over the recent one; with neither, the task ends by asking
 * which is meant.
 */
function fileIn({ values, recentFile, say }: TaskContext): string {
  const file = values["file"] ?? recentFile;
  if (file === undefined) throw new NotDone(say("whichFile"));
  return file;
}

/** Long files come in parts. */
function* readText(context: TaskContext, most = MOST_PARTS): Steps<FileText> {
  const file = fileIn(context);
  const lines: string[] = [];
  let next: number | undefined;
  for (let count = 0; count < most; count += 1) {
    const passage = readPassage(
      yield* use("read", { path: file, ...(next !== undefined && { from: next }) }),
    );
    lines.push(...passage.lines);
    next = passage.next;
    if (next === undefined) break;
  }
  // False when the reads ran out while the tool still had more. Tasks that edit rely on this to
  // avoid working on a partial text.
  return { file, lines, isWhole: next === undefined };
}

function* listFolder(path?: string): Steps<Listing> {
  return readListing(yield* use("list", path === undefined ? {} : { path }));
}

const isIn = ({ entries, isCut }: Listing, name: string): boolean =>
  // Whatever isn't told may be there: then it is better not to touch it.
  isCut || entries.some((entry) => entry.name.toLowerCase() === name.toLowerCase());

/** Looks through the folders on the way, so that nothing is asked for that isn't there. */
function* exists(file: string): Steps<boolean> {
  const names = file.split(/[\\/]/).filter((name) => name !== "" && name !== ".");
  const last = names.pop() ?? "";
  // Elsewhere every look may take the user's permission.
  if (/^(?:[\\/~]|[a-z]:|\.\.)/i.test(file))
    return isIn(yield* listFolder(file.slice(0, -last.length)), last);
  // For `a/b/c.txt` this looks for `a` in the starting folder and for `b` in `a`; the last look,
  // for `c.txt` in `a/b`, comes after the loop.
  for (const [depth, name] of names.entries()) {
    // At depth 0 the joined path is empty, and `|| undefined` makes that a listing without a path.
    const listing = yield* listFolder(names.slice(0, depth).join("/") || undefined);
    if (!isIn(listing, name)) return false;
  }
  return isIn(yield* listFolder(names.join("/") || undefined), last);
}

/**
 * Units are decimal: 999 gives "999 B" and 1500 gives "1.5 KB".
 */
const sizeOf = (bytes: number): string =>
  bytes < 1000
    ? `${bytes} B`
    : bytes < 1e6
      ? `${(bytes / 1e3).toFixed(1)} KB`
      : `${(bytes / 1e6).toFixed(1)} MB`;

const describe = ({ name, isFolder, bytes }: Entry): string =>
  `- ${asName(isFolder ? `${name}/` : name)}${bytes === undefined ? "" : ` · ${sizeOf(bytes)}`}`;

function listed(lines: readonly string[], say: Say): string {
  // With 53 lines, 50 are shown and the closing line tells of 3 more; at 50 or fewer there is no
  // such line.
  const rest = lines.length - MOST_SHOWN;
  return [...lines.slice(0, MOST_SHOWN), ...(rest > 0 ? [`- ${say("more", { count: rest })}`] : [])].join(
    "\n",
  );
}

const split = (entries: readonly Entry[]) => ({
  folders: entries.filter(({ isFolder }) => isFolder),
  files: entries.filter(({ isFolder }) => !isFolder),
});

/**
 * A count of zero is left out, and "and" appears just when there are both folders and files.
 * Callers deal with an empty listing beforehand.
 */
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
    // `A.TS` and `b.ts` both count as `.ts`, while a name without an extension, such as
    // `Makefile`, is a kind of its own.
    const kind = /\.\w+$/.exec(name)?.[0].toLowerCase() ?? name;
    counts.set(kind, (counts.get(kind) ?? 0) + 1);
  }
  return [...counts]
    .toSorted(([, one], [, other]) => other - one)
    .slice(0, MOST_FOLDERS)
    .map(([kind, count]) => `${kind} × ${count}`)
    .join(", ");
}

function* write(context: TaskContext, heading: TextKey): Steps {
  const { values, say } = context;
  const file = fileIn(context);
  const text = values["text"] ?? "";
  // Text gets a closing line break, but empty text stays empty so that the file does too.
  yield* use("write", { path: file, text: text && `${text}\n` });
  return text ? `${say(heading, { file })}\n\n${asCode(text)}` : say("createdEmpty", { file });
}

function* search({ values, say }: TaskContext, inNames: boolean): Steps {
  const { text = "", file } = values;
  const result = yield* use("search", {
    query: text,
    ...(inNames && { names: /name/i }),
    ...(file !== undefined && { path: file }),
  });
  // Lines wholly in round brackets are the tool's remarks, not hits; an output of nothing else
  // counts as not found.
  const lines = result.split("\n").filter((line) => line && !/^\(.*\)$/.test(line));
  if (!lines.length) return say("notFound", { text });
  const shown = [...lines.slice(0, MOST_SHOWN), ...(lines.length > MOST_SHOWN ? ["…"] : [])];
  return `${say("found", { count: lines.length, text })}\n\n${asCode(shown.join("\n"))}`;
}

/**
 * Decides whether `find` looks for names: `notes.md` does, `my notes.md` has a blank and is sought
 * as text.
 */
const isFileName = (text: string) => /^\S+\.[a-z0-9]{1,10}$/i.test(text);

/** What each request leads to. */
export const tasks: Readonly<Record<Intent, (context: TaskContext) => Steps | string>> = {
  greet: ({ say, locale }) => say("greet", { examples: exampleList(locale, 3) }),
  introduce: ({ say }) => say("introduce"),
  help: ({ say, locale }) => say("help", { examples: exampleList(locale) }),
  connect: ({ connecting }) => connecting,
  thank: ({ say }) => say("thank"),
  part: ({ say }) => say("part"),

  *list({ values, say }) {
    const { entries } = yield* listFolder(values["folder"]);
    const folder = values["folder"] ?? say("here");
    if (!entries.length) return say("emptyFolder", { folder });
    const { folders, files } = split(entries);
    // Folders come first, so when the list is capped, files are the first to drop out.
    return `${headingFor(folder, entries, say)}\n\n${listed([...folders, ...files].map(describe), say)}`;
  },
  *overview({ say }) {
    const { entries } = yield* listFolder();
    if (!entries.length) return say("emptyFolder", { folder: say("here") });
    const { folders, files } = split(entries);
    const lines: string[] = [];
    // Dot folders are removed before the cap, so they don't take the place of others.
    for (const { name } of folders.filter((folder) => !folder.name.startsWith(".")).slice(0, MOST_FOLDERS)) {
      const inner = yield* listFolder(name);
      const count = `${inner.entries.length}${inner.isCut ? "+" : ""}`;
      lines.push(`- ${asName(`${name}/`)} · ${say("inside", { count })}`);
    }
    return [
      headingFor(say("here"), entries, say),
      lines.join("\n"),
      files.length && say("kinds", { kinds: kindsOf(files) }),
    ]
      .filter(Boolean)
      .join("\n\n");
  },
  *read(context) {
    const { say } = context;
    const { file, lines, isWhole } = yield* readText(context, 1);
    if (!lines.length) return say("emptyFile", { file });
    const shown = lines.slice(0, SHOWN_LINES);
    const count = `${lines.length}${isWhole ? "" : "+"}`;
    // Both must hold: the tool gave the whole file, and it fits the lines shown. A whole file of
    // 120 lines is headed as a beginning, with 80 shown.
    const isAll = isWhole && shown.length === lines.length;
    const heading = isAll
      ? say("content", { file })
      : say("beginning", { file, lines: count, shown: shown.length });
    return `${heading}\n\n${asCode(shown.join("\n"), /\.(\w+)$/.exec(file)?.[1])}`;
  },
  *summarise(context) {
    const { say } = context;
    const text = yield* readText(context, 1);
    const { lines } = text;
    if (!lines.length) return say("emptyFile", { file: text.file });
    const headings = headingsOf(text);
    // Headings have their own section, so lines starting with "#" are skipped here, whatever the
    // file type.
    const opening = lines.filter((line) => line.trim() && !line.startsWith("#")).slice(0, SUMMARY_LINES);
    return [
      sizeText(text, say),
      headings.length && `${say("headings")}\n\n${asCode(headings.slice(0, MOST_SHOWN).join("\n"))}`,
      opening.length && `${say("opening")}\n\n${asCode(opening.join("\n"))}`,
      say("noUnderstanding"),
    ]
      .filter(Boolean)
      .join("\n\n");
  },
  *count(context) {
    return sizeText(yield* readText(context), context.say);
  },

  find: (context) => search(context, isFileName(context.values["text"] ?? "")),
  findNames: (context) => search(context, true),

  *create(context) {
    const file = fileIn(context);
    // Has to come before the write: `overwrite` sends the same tool use without this look.
    if (yield* exists(file)) throw new NotDone(context.say("exists", { file }));
    return yield* write(context, "created");
  },
  *overwrite(context) {
    return yield* write(context, "overwritten");
  },
  *append(context) {
    const { values, say } = context;
    const { text = "" } = values;
    const { file, lines, isWhole } = yield* readText(context);
    // The anchor must be unique in the entire file, which a partial text can't prove.
    if (!isWhole) throw new NotDone(say("tooLong", { file }));
    const end = ending(lines);
    // Without a line that isn't blank there is nothing to anchor to, so the file is written anew.
    // Otherwise the anchor is replaced by itself plus the text: after "one" and "two", "two"
    // becomes "two", a line break and the text.
    if (end === undefined) yield* use("write", { path: file, text: `${text}\n` });
    else yield* use("edit", { path: file, old: end, new: `${end}\n${text}` });
    return `${say("appended", { file })}\n\n${asCode(text)}`;
  },
  *replace(context) {
    const { values, say } = context;
    const { old = "", new: replacement = "" } = values;
    const { file, lines, isWhole } = yield* readText(context);
    if (!isWhole) throw new NotDone(say("tooLong", { file }));
    // Counted before the edit, from the whole text, since the reply states how many places changed
    // and zero must stop the task.
    const count = countOf(lines.join("\n"), old);
    if (!count) throw new NotDone(say("notInFile", { file, old }));
    yield* use("edit", { path: file, old, new: replacement, all: true });
    return say("replaced", { file, old, new: replacement, count });
  },
  *run({ values: { command = "" }, say }) {
    const output = yield* use("run", { command });
    const name = asName(command);
    if (/^\(No output\.\)$/.test(output)) return say("ranSilently", { command: name });
    return `${say("ran", { command: name })}\n\n${asCode(output.trimEnd())}`;
  },
};

function sizeText({ file, lines, isWhole }: FileText, say: Say): string {
  // Counts UTF-16 units without line breaks: "ab" and "c" on two lines make 3.
  const characters = lines.reduce((sum, line) => sum + line.length, 0);
  const sizes = { lines: lines.length, words: countWords(lines.join("\n")), characters };
  return say(isWhole ? "size" : "sizeAtLeast", { file, ...sizes });
}
