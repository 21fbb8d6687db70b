/*
 * Writes a text file as a whole, whether it exists yet or not. A run has the replacement
 * authorized against the version that the session knows, then looks at the old text again and
 * brings the new one into its format and encoding. If no known old text is found, newText prepares
 * the content instead. Only then does replaceFile get it, and the version that results is recorded
 * for later calls. The session's knownFiles and its conversation's documents are the memory that
 * knownVersion draws on.
 */
import { readFile, stat } from "node:fs/promises";
import { withFormatOf } from "@corvane/node/storedText.ts";
import type { Session } from "../../sessions/session.ts";
import type { Turn } from "../../sessions/turn.ts";
import { isDocument, refuseDocument } from "../documents/documentJobs.ts";
import { text } from "../input.ts";
import { changedFile, previewOf, type Place } from "./places.ts";
import { authorizeReplacement, replaceFile, versionOf } from "./replaceFile.ts";
import { newText, readStoredText, storeText, type StoredText } from "./storedText.ts";
import { defineTool, describeTool } from "../tool.ts";

export const writeFileHeader = describeTool({
  name: "write_file",
  kind: "edit",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    "Writes a whole text file, with the folders that it needs. What was in it is lost, so you must have read it to its end before. To change a part, use edit_file. A web page for people to read is one file, with its styles, scripts, data and pictures in it: it is opened and sent by itself. A new .csv file with other letters than ASCII begins with a byte order mark, which Excel needs: read it with the encoding utf-8-sig.",
  fields: {
    path: text(),
    content: text(),
  },
  title: ({ path: name }, translate) => translate("write", { name }),
});

/**
 * 32 << 20 is 33,554,432 bytes; a file of exactly that size is still read.
 */
const MAX_COMPARED_BYTES = 32 << 20;
/**
 * 1 << 20 is 1,048,576 UTF-16 units. A longer old text is left out of what the user sees, but
 * still decides the encoding.
 */
const MAX_SHOWN_CHARACTERS = 1 << 20;

/** What the agent has written here itself, it also knows after a restart: else each day's report would fail at first. */
const knownVersion = ({ knownFiles, conversation }: Session, file: string): string | undefined =>
  knownFiles.get(file) ?? (isDocument(file) ? undefined : conversation.documents.get(file));

/** What the file holds now, if that is the version that the model knows: no other is replaced. */
async function knownText({ session, locale }: Turn, { path, name }: Place): Promise<StoredText | undefined> {
  const found = await stat(path).catch(() => undefined);
  // A missing file, a failed stat and an empty file all end here: there is no old text to compare
  // or to take an encoding from.
  if (!found?.size || found.size > MAX_COMPARED_BYTES) return undefined;
  if (knownVersion(session, path) !== versionOf(found)) return undefined;
  // Throws if the encoding isn't known. The preview in run swallows that, but the later call lets
  // it out, so nothing is written.
  return readStoredText(await readFile(path), name, locale);
}

/** Lets the user see what changes. */
const replacedText = ({ content: old }: Partial<StoredText> = {}): object =>
  old !== undefined && old.length <= MAX_SHOWN_CHARACTERS ? { old } : {};

export const writeFile = defineTool({
  ...writeFileHeader,
  async run({ path: given, content }, context) {
    const { turn } = context;
    // Stands before the authorization, so that nobody is asked about a path that is refused
    // anyway.
    refuseDocument(given);
    const { session } = turn;
    const file = await authorizeReplacement(
      context,
      given,
      (found) => knownVersion(session, found.path),
      async (found) => replacedText(await knownText(turn, found).catch(() => undefined)),
    );
    const { place } = file;
    // Read anew, not kept from the preview: the file may have changed while the authorization was
    // awaited.
    const old = await knownText(turn, place);
    // Must come before replaceFile: storeText throws if the old encoding lacks a character, and
    // the file is then still untouched.
    const stored = old && (await storeText(withFormatOf(old.content, content), old.encoding, place.name));
    // Else it would have to be read once a passage of the new text is changed.
    if (file.version !== undefined) session.knownFiles.set(place.path, file.version);
    // An empty Buffer is not nullish, so a file that is emptied on purpose keeps to the stored
    // bytes, too.
    const { change, remark } = await replaceFile(turn, file, stored ?? newText(place.name, content));
    // Looked up only after replaceFile has returned, since the version from before the write would
    // no longer match the file.
    session.record("documents.known", { documents: { [place.path]: turn.writtenVersions.get(place.path) } });
    return {
      text: `${place.name} is written.${remark}`,
      shown: "",
      shownInput: old && { path: given, content, ...replacedText(old) },
      output: previewOf(place),
      resources: changedFile(place, change),
    };
  },
});
