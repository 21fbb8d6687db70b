/*
 * Translates each key of the shell dialogs' messages into the given locale and returns a plain
 * object, which can go to the page as JSON.
 */
import { createTranslator, type Locale, type MessageKey } from "@corvane/localization";
import { shellDialogMessages } from "@corvane/localization/messages/shellDialogs.ts";
import type { FileTexts } from "./contract.ts";

/** The page gets its few words and no catalogue. */
export function textsOf(locale: Locale): FileTexts {
  const t = createTranslator(locale);
  const keys = Object.keys(shellDialogMessages) as MessageKey[];
  return Object.fromEntries(keys.map((key) => [key, t(key)])) as FileTexts;
}
