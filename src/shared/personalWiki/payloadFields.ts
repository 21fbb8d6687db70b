/*
 * Reads an entry's `kind` from a payload, with the same three values as `PersonalWikiEntryKind`.
 */
import { choiceReader } from "../ipc/payload.ts";

export const readPersonalWikiEntryKind = choiceReader("kind", ["DIRECTORY", "MARKDOWN", "FILE"]);
