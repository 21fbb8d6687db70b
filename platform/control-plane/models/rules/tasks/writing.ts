/*
 * Creates, overwrites, extends and edits files, and runs commands. Before a tool is called, file
 * tasks refuse what would leave something unintended on disk: plain text in a binary format, or
 * words that seem to describe the content instead of being it. Changes to existing text need the
 * whole file under the very name that was given, so a near match that would do for reading is
 * refused here. Refusals are thrown as NotDone, whose message is meant for the user.
 */
import { asCode, asName, countOf, ending, plainName, type FileText, type Listing } from "../files.ts";
import { grammar } from "@corvane/client-sdk/spokenRequests/grammar.ts";
import type { TextKey } from "../texts.ts";
import { listFolder } from "./folders.ts";
import { isFile, isMissing, readText } from "./reading.ts";
import { fileIn, NotDone, use, type Steps, type TaskContext } from "./task.ts";

/** These formats cannot be opened if they contain plain text. */
const NO_TEXT =
  /\.(?:docx?|xlsx?|pptx?|pdf|od[pst]|rtf|pages|numbers|key|png|jpe?g|gif|webp|mp[34]|mov|wav|zip|rar|7z)$/i;
/** Where people write things down. What goes into a program isn't said in passing. */
const NOTES = /(?:^|[\\/])[^.]*$|\.(?:txt|md|markdown|csv|log)$/i;
/**
 * A dot followed by a letter and up to nine more letters or digits: "notes.md" matches, "3.5"
 * doesn't.
 */
const NAMES_FILE = /\.[a-z][a-z0-9]{0,9}\b/i;

/** Whoever says "a poem" wants no file that says "a poem". */
function refuseVague({ loose, translate }: TaskContext, isVague: (words: string) => boolean): void {
  // `loose` holds the words that the user hasn't set apart, for example with quotation marks. The
  // first vague one is quoted back, so that the user can see what to mark.
  const words = loose.find(isVague);
  if (words !== undefined) throw new NotDone(translate("wordForWord", { words }));
}

/**
 * Returns a test bound to the conversation's language. Words that name a file count as a
 * description too, since they probably point to it rather than being text to write.
 */
const describes = ({ locale }: TaskContext) => {
  const { description } = grammar[locale];
  return (words: string) => description.test(words) || NAMES_FILE.test(words);
};

function refuseUnfit(context: TaskContext, file: string): void {
  if (NO_TEXT.test(file)) throw new NotDone(context.translate("onlyText", { file }));
  const isDescription = describes(context);
  // For a note, only words that look like a description are refused. For other files, such as
  // "main.ts", any words that weren't set apart are refused.
  refuseVague(context, (words) => !NOTES.test(file) || isDescription(words));
}

const isIn = ({ entries }: Listing, name: string): boolean =>
  entries.some((entry) => plainName(entry.name) === plainName(name));

/** Lists the parent folders first, so that no missing path is requested. */
function* exists(file: string): Steps<boolean> {
  // A path that starts outside the current folder has its whole folder part taken as the root:
  // "/home/docs/a.md" gives "/home/docs/", and only "a.md" is checked. "docs/plan/a.md" has no
  // root, so all three names are checked in turn.
  const [root = ""] = /^(?:[\\/~]|[a-z]:|\.\.).*[\\/]/i.exec(file) ?? [];
  const names = file
    .slice(root.length)
    .split(/[\\/]/)
    .filter((name) => name !== "" && name !== ".");
  for (const [depth, name] of names.entries()) {
    // At depth 0 this lists the root or the current folder, at depth 1 "docs", at depth 2
    // "docs/plan".
    const listing = yield* listFolder(root + names.slice(0, depth).join("/"));
    // The first name that isn't listed settles the matter, so folders below it are never
    // requested. Only if that listing was cut short can the name still exist, and then the file
    // itself is tried.
    if (isIn(listing, name)) continue;
    // The listing of a very large folder is truncated.
    return listing.isCut && (yield* isFile(file));
  }
  return true;
}

/**
 * Replaces the whole file without any check; callers must have refused unfit requests and dealt
 * with an existing file before.
 */
function* write(file: string, { values, translate }: TaskContext, heading: TextKey): Steps {
  const text = values["text"] ?? "";
  // Text gets a closing line break, but an empty text stays empty, so that the file is really
  // empty as the reply says.
  yield* use("write", { path: file, text: text && `${text}\n` });
  return text ? `${translate(heading, { file })}\n\n${asCode(text)}` : translate("createdEmpty", { file });
}

export function* create(context: TaskContext): Steps {
  const { values, translate } = context;
  const { file } = values;
  // Text without a file name goes to the end of the file last spoken of. Without text or without
  // such a file, the user is asked for a name.
  if (file === undefined) {
    // "Write … into it": that file is there already.
    if (values["text"] !== undefined && context.recentFile !== undefined) return yield* append(context);
    throw new NotDone(translate("newName"));
  }
  refuseUnfit(context, file);
  // Comes before the write, which would replace the content of an existing file.
  if (yield* exists(file)) throw new NotDone(translate("exists", { file }));
  return yield* write(file, context, "created");
}

export function* overwrite(context: TaskContext): Steps {
  const file = fileIn(context);
  refuseUnfit(context, file);
  // Stricter than creating: any words not set apart are refused, even for notes, because the old
  // content would be lost.
  refuseVague(context, () => true);
  // Tools may only replace what was read before.
  yield* isFile(file);
  return yield* write(file, context, "overwritten");
}

/** The text of a file that is to be changed: only the one that was named, and all of it. */
function* readToChange(file: string, { translate }: TaskContext): Steps<FileText> {
  // Reads with the usual limit of ten parts. The reader may have turned to a similar file, hence
  // the comparison of names below.
  const text = yield* readText(file);
  if (plainName(text.file) !== plainName(file))
    throw new NotDone(translate("nearly", { file, near: text.file }));
  // The callers search the lines for text or take their end as an anchor, which would be wrong for
  // an incomplete file.
  if (!text.isWhole) throw new NotDone(translate("tooLong", { file }));
  return text;
}

export function* append(context: TaskContext): Steps {
  const { values, translate } = context;
  const { text = "" } = values;
  const named = fileIn(context);
  refuseUnfit(context, named);
  let found: FileText;
  try {
    found = yield* readToChange(named, context);
  } catch (failure) {
    // Appending to a file that doesn't exist creates it. The refusals for a near name or a long
    // file are not tool failures, so they are thrown on and nothing is written.
    if (!isMissing(failure)) throw failure;
    return yield* write(named, context, "created");
  }
  const { file, lines } = found;
  // The end of the file serves as an anchor: the edit replaces it with itself, a line break and
  // the new text, which leaves the rest untouched. If there is no such end, the file is written
  // with the new text alone.
  const end = ending(lines);
  if (end === undefined) yield* use("write", { path: file, text: `${text}\n` });
  else yield* use("edit", { path: file, old: end, new: `${end}\n${text}` });
  return `${translate("appended", { file })}\n\n${asCode(text)}`;
}

/**
 * Only Latin letters and digits count as parts of a word. Chinese and Japanese put no spaces
 * between words, so neighbouring characters there say nothing about where a word ends.
 */
const LETTERS_BEFORE = /[\p{Script=Latin}\d]+$/u;
const LETTERS_AFTER = /^[\p{Script=Latin}\d]+/u;

/** Whoever changes "cat" doesn't mean "category". */
function longerWord(text: string, part: string): string | undefined {
  // Each occurrence of `part` lies between two neighbouring pieces. Because the loop skips the
  // first piece, `index` points to the piece before the occurrence and `piece` is the one after
  // it.
  const pieces = text.split(part);
  for (const [index, piece] of pieces.slice(1).entries()) {
    // A side is checked only if `part` itself has a Latin letter or digit on that side. For "cat"
    // in "a category" the piece before ends in a space and the one after starts with "egory", so
    // "category" is returned.
    const before = LETTERS_AFTER.test(part) ? (LETTERS_BEFORE.exec(pieces[index] ?? "")?.[0] ?? "") : "";
    const after = LETTERS_BEFORE.test(part) ? (LETTERS_AFTER.exec(piece)?.[0] ?? "") : "";
    if (before || after) return before + part + after;
  }
  return undefined;
}

export function* replace(context: TaskContext): Steps {
  const { values, translate } = context;
  const { old = "", new: replacement = "" } = values;
  // Only words that look like a description are refused here; other loose words are taken
  // literally.
  refuseVague(context, describes(context));
  const { file, lines } = yield* readToChange(fileIn(context), context);
  const text = lines.join("\n");
  const count = countOf(text, old);
  if (!count) throw new NotDone(translate("notInFile", { file, old }));
  // The edit below changes every occurrence at once, so a single one inside a longer word stops
  // the whole replacement.
  const word = longerWord(text, old);
  if (word !== undefined) throw new NotDone(translate("inWord", { file, old, word }));
  yield* use("edit", { path: file, old, new: replacement, all: true });
  return translate("replaced", { file, old, new: replacement, count });
}

export function* run({ values: { command = "" }, translate }: TaskContext): Steps {
  const output = yield* use("run", { command });
  const name = asName(command);
  // The tool reports a silent command with this exact text; the anchors keep output that merely
  // contains it from being hidden.
  if (/^\(No output\.\)$/.test(output)) return translate("ranSilently", { command: name });
  return `${translate("ran", { command: name })}\n\n${asCode(output.trimEnd())}`;
}
