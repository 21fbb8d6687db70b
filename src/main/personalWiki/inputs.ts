/*
 * Checks and normalizes the ids, times, texts, names and paths that requests carry. A failed check
 * throws an error whose message is a fixed code. Callers must go on with the returned value, which
 * can differ from what came in through trimming, unified line ends or an added extension.
 */
import { isBareFileName, relativeFilePath } from "@corvane/client-sdk/files/paths.ts";
import { hasControlCharacter, isOneOf, isUuid } from "@corvane/client-sdk/validation/values.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isMarkdownPath } from "@corvane/client-sdk/personalWiki/paths.ts";
import type { PersonalWikiEntryKind } from "../../shared/personalWiki/wikiIndex.ts";
import type { NewWikiNote } from "./ports.ts";

/** The rules for what pages and agents name; each answers the text to use. */

const ENTRY_INVALID = "DESKTOP_PERSONAL_WIKI_ENTRY_INVALID";
const TEXT_INVALID = "DESKTOP_PERSONAL_WIKI_TEXT_INVALID";

function require(isValid: boolean, code: string): void {
  if (!isValid) throw new Error(code);
}

export const requireUuid = (id: string): void => require(isUuid(id), "DESKTOP_PERSONAL_WIKI_ID_INVALID");

/**
 * Anything that `Date.parse` can read passes. The text is returned untouched, so digits finer than
 * a millisecond aren't lost.
 */
export function requireDateTime(time: string): string {
  require(Number.isFinite(Date.parse(time)), "DESKTOP_PERSONAL_WIKI_VERSION_INVALID");
  return time;
}

export function requestText(text: string, maximum: number): string {
  // Trimmed before it is measured, so blanks at the ends don't count towards the maximum, and a
  // text of nothing but blanks fails.
  const trimmed = trimText(text);
  require(trimmed !== "" && trimmed.length <= maximum, TEXT_INVALID);
  return trimmed;
}

/**
 * A whole run of breaks and tabs becomes one space, so a Windows line end doesn't leave two.
 */
export const singleLine = (text: string): string => text.replaceAll(/[\r\n\t]+/g, " ").trim();

export function localReplyTitle(text: string): string {
  const title = singleLine(text);
  require(title !== "" && title.length <= 180 && !title.includes("\0"), TEXT_INVALID);
  return title;
}

/**
 * An empty body is allowed. A Windows line end is matched as a pair and gives one line feed, not
 * two; a lone carriage return also becomes one.
 */
export function localMarkdown(body: string): string {
  require(!body.includes("\0"), "DESKTOP_PERSONAL_WIKI_CONTENT_INVALID");
  return body.replaceAll(/\r\n?/g, "\n");
}

/** Names an existing file, blanks and all: without them it could be another. */
export function localRelativePath(text: string): string {
  const path = relativeFilePath(text, process.platform);
  if (path === undefined || path.length > 2048 || hasControlCharacter(path))
    throw new Error("DESKTOP_PERSONAL_WIKI_PATH_INVALID");
  return path;
}

/** "" is the repository itself. */
export const localParentPath = (text: string): string => (text === "" ? "" : localRelativePath(text));

/**
 * Builds a new object from three fields, so whatever else the input carries, such as the
 * attachments of a reply, doesn't reach the port with the note.
 */
export const checkedNote = ({ title, bodyMarkdown, parentPath }: NewWikiNote): NewWikiNote => ({
  title: localReplyTitle(title),
  bodyMarkdown: localMarkdown(bodyMarkdown),
  parentPath: localParentPath(parentPath),
});

/**
 * Narrows the type along with the check: when just DIRECTORY and MARKDOWN are allowed, the result
 * fits what `createEntry` takes.
 */
export function localEntryKind<const Kind extends PersonalWikiEntryKind>(
  kind: PersonalWikiEntryKind,
  allowed: readonly Kind[],
): Kind {
  if (!isOneOf(kind, allowed)) throw new Error(ENTRY_INVALID);
  return kind;
}

/**
 * Unlike a path to an existing file, a new name loses the blanks at its ends. It must be a bare
 * name, not a path.
 */
function requireName(text: string, maximum: number, code: string): string {
  const name = text.trim();
  require(name !== "" && name.length <= maximum && isBareFileName(name), code);
  return name;
}

/** A note keeps an extension by which it is known as one. */
export function localEntryName(text: string, kind: PersonalWikiEntryKind): string {
  const name = requireName(text, 255, ENTRY_INVALID);
  return kind === "MARKDOWN" && !isMarkdownPath(name) ? `${name}.md` : name;
}

export const localRepositoryName = (text: string): string =>
  requireName(text, 120, "DESKTOP_PERSONAL_WIKI_REPOSITORY_NAME_INVALID");
