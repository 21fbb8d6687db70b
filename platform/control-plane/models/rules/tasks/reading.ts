/*
 * Reads, measures, outlines and searches files on the user's behalf. The tasks share a reader that
 * fetches a file part by part, falls back to a similarly named file if the given one doesn't
 * exist, and reports both the file it really read and whether it reached the end. Replies are
 * therefore worded with that file name, and with "at least" figures if text remains. Failures of
 * tools arrive as ToolFailure and are told apart by their message. The writing tasks build on the
 * same reader and checks.
 */
import {
  asCode,
  asName,
  countWords,
  headingsOf,
  plainName,
  readPassage,
  type FileText,
  type Passage,
} from "../files.ts";
import { closest } from "@corvane/client-sdk/spokenRequests/spelling.ts";
import type { Translate } from "../texts.ts";
import { list, listFolder, MAX_SHOWN } from "./folders.ts";
import { fileIn, ToolFailure, use, type Steps, type TaskContext } from "./task.ts";

const SHOWN_LINES = 80;
const SUMMARY_LINES = 3;
/**
 * A file that needs more than ten calls is returned incomplete, with `isWhole` false.
 */
const MAX_PARTS = 10;

/**
 * The message is the tool's own output, so the patterns passed in depend on its wording. Errors of
 * another class never match, whatever they say.
 */
const hasFailed = (failure: unknown, how: RegExp) =>
  failure instanceof ToolFailure && how.test(failure.message);

/**
 * The writing tasks also decide by this whether to create a file, so the pattern has to stay in
 * step with the tool's message.
 */
export const isMissing = (failure: unknown): boolean => hasFailed(failure, /^There is no /);

/**
 * Finds out by reading. Any tool failure other than a missing path counts as true, since something
 * is there even if it can't be read.
 */
export function* isFile(path: string): Steps<boolean> {
  try {
    yield* use("read", { path });
    return true;
  } catch (failure) {
    // Errors that are not from a tool say nothing about the file and must go on to the caller.
    if (!(failure instanceof ToolFailure)) throw failure;
    return !isMissing(failure);
  }
}

/** The file that is probably meant where no file has the name: it is mistyped, or its ending is left out. */
function* nearestFile(file: string): Steps<string | undefined> {
  // Keeps the separator: "docs/notes.md" splits into "docs/" and "notes.md". Without a folder this
  // is "", which lists the current one.
  const folder = /^.*[\\/]/.exec(file)?.[0] ?? "";
  const name = plainName(file.slice(folder.length));
  const { entries } = yield* listFolder(folder);
  const names = entries.filter(({ isFolder }) => !isFolder).map((entry) => entry.name);
  // Two sure signs come before a guess by spelling: the given words end in a real name, as "my
  // notes.md" does with "notes.md", or they equal a real name without its ending, as "notes" does.
  const isMeant = (each: string) => name.endsWith(each) || each.replace(/\.\w+$/, "") === name;
  const near = names.find((each) => isMeant(plainName(each))) ?? closest(name, names);
  // Puts the folder back, so that the result can be read as a path. If nothing is near, undefined
  // is passed on.
  return near && folder + near;
}

/**
 * `from` is left out for the first part; later parts pass the `next` of the passage before.
 */
function* readPart(path: string, from?: number): Steps<Passage> {
  return readPassage(yield* use("read", { path, ...(from !== undefined && { from }) }));
}

/** Long files come in parts. The text tells which file it is from: there may be none of the given name. */
export function* readText(given: string, maxParts = MAX_PARTS): Steps<FileText> {
  let file = given;
  let passage: Passage;
  try {
    passage = yield* readPart(file);
  } catch (failure) {
    // Only a missing file starts the search for a similar one. If there is none, the first failure
    // is thrown again, so callers still see that the given file is missing.
    const near = isMissing(failure) ? yield* nearestFile(given) : undefined;
    if (near === undefined) throw failure;
    file = near;
    passage = yield* readPart(file);
  }
  const lines = [...passage.lines];
  // Counting starts at 1 because the first part has been read already; with `maxParts` 1 the loop
  // never runs.
  for (let count = 1; count < maxParts && passage.next !== undefined; count += 1) {
    passage = yield* readPart(file, passage.next);
    lines.push(...passage.lines);
  }
  // A `next` that is still set means that the limit on parts was reached before the end of the
  // file.
  return { file, lines, isWhole: passage.next === undefined };
}

export function* read(context: TaskContext): Steps {
  const { translate } = context;
  const named = fileIn(context);
  let text: FileText;
  try {
    text = yield* readText(named, 1);
  } catch (failure) {
    // A folder was named instead of a file: the reply becomes its listing. The values are
    // replaced, so that only the folder reaches that task.
    if (!hasFailed(failure, /is not a file/)) throw failure;
    return yield* list({ ...context, values: { folder: named } });
  }
  const { file, lines, isWhole } = text;
  if (!lines.length) return translate("emptyFile", { file });
  const shown = lines.slice(0, SHOWN_LINES);
  // If 200 lines were read and more follow, the heading says "200+" while 80 are shown.
  const count = `${lines.length}${isWhole ? "" : "+"}`;
  // Both must hold: the file was read to its end, and none of its lines were cut for display.
  const isAll = isWhole && shown.length === lines.length;
  const heading = isAll
    ? translate("content", { file })
    : translate("beginning", { file, lines: count, shown: shown.length });
  // The file's ending goes along as the second argument, "ts" for "main.ts"; it is undefined if
  // there is none.
  return `${heading}\n\n${asCode(shown.join("\n"), /\.(\w+)$/.exec(file)?.[1])}`;
}

function sizeText({ file, lines, isWhole }: FileText, translate: Translate): string {
  // Adds up string lengths, so line breaks don't count and a character outside the basic plane,
  // such as many emoji, counts as two.
  const characters = lines.reduce((sum, line) => sum + line.length, 0);
  const sizes = { lines: lines.length, words: countWords(lines.join("\n")), characters };
  return translate(isWhole ? "size" : "sizeAtLeast", { file, ...sizes });
}

export function* count(context: TaskContext): Steps {
  return sizeText(yield* readText(fileIn(context)), context.translate);
}

export function* summarise(context: TaskContext): Steps {
  const { translate } = context;
  // Reads one part only, so for a long file the sizes cover that part and are worded as such.
  // Counting reads up to ten parts instead.
  const text = yield* readText(fileIn(context), 1);
  const { lines } = text;
  if (!lines.length) return translate("emptyFile", { file: text.file });
  const headings = headingsOf(text);
  // Skips blank lines and lines that start with "#", since headings are shown separately.
  const opening = lines.filter((line) => line.trim() && !line.startsWith("#")).slice(0, SUMMARY_LINES);
  return [
    sizeText(text, translate),
    headings.length && `${translate("headings")}\n\n${asCode(headings.slice(0, MAX_SHOWN).join("\n"))}`,
    opening.length && `${translate("opening")}\n\n${asCode(opening.join("\n"))}`,
    translate("noUnderstanding"),
  ]
    .filter(Boolean)
    .join("\n\n");
}

/** What a search has given: a place a line, and remarks between brackets. */
function found(result: string) {
  const lines = result.split("\n").filter(Boolean);
  // A line that is bracketed from start to end is a remark of the tool, not a hit.
  const places = lines.filter((line) => !/^\(.*\)$/.test(line));
  const rest = places.length > MAX_SHOWN ? ["…"] : [];
  // A remark beside the hits is taken to mean that there may be more: 50 places and one remark
  // give "50+", 50 places alone give "50". Without places the count is "0".
  return {
    count: `${places.length}${places.length && places.length < lines.length ? "+" : ""}`,
    shown: [...places.slice(0, MAX_SHOWN), ...rest],
  };
}

const inNames = (query: string) => use("search", { query, names: /name/i });

export function* find({ values, translate }: TaskContext): Steps {
  const { sought: text = "", file } = values;
  // Names are searched only if no file was given. Otherwise the empty result stands in, which has
  // no places and costs no tool call.
  const names = found(file === undefined ? yield* inNames(text) : "");
  // This second search looks for the text itself, within the given file if there is one. Hits in
  // names and in contents are answered separately, and "not found" is said only if both are empty.
  const places = found(yield* use("search", { query: text, ...(file !== undefined && { path: file }) }));
  const answers = [
    names.shown.length && `${translate("foundNames", { text })}\n\n${names.shown.map(listedName).join("\n")}`,
    places.shown.length &&
      `${translate("found", { count: places.count, text })}\n\n${asCode(places.shown.join("\n"))}`,
  ];
  return answers.filter(Boolean).join("\n\n") || translate("notFound", { text });
}

/**
 * The "…" that marks a cut list is not a name and stays unformatted.
 */
const listedName = (name: string) => `- ${name === "…" ? name : asName(name)}`;

export function* findKind({ values, translate }: TaskContext): Steps {
  // "PDF" is sought as ".pdf"; the dot keeps names that merely contain the letters from matching.
  const text = `.${values["kind"]?.toLowerCase()}`;
  const { shown } = found(yield* inNames(text));
  if (!shown.length) return translate("notFound", { text });
  return `${translate("foundNames", { text })}\n\n${shown.map(listedName).join("\n")}`;
}
