import { PhraseReader } from "@corvane/client-sdk/spokenRequests/phraseReader.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { filePhrases } from "./phrases/filePhrases.ts";
import { phrases } from "./phrases/phrases.ts";

const reader = new PhraseReader({ phrases, combined: filePhrases });

/** What a message asks for, in its order; nothing when no phrases fit all of it. */
export const understand = (message: string, usual: Locale) => reader.read(message, usual);
