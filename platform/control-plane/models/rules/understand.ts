import { reminderIn } from "@corvane/client-sdk/spokenRequests/homeRequests.ts";
import { PhraseReader, type ParsedIntent } from "@corvane/client-sdk/spokenRequests/phraseReader.ts";
import { namesDay, namesTime, readWhen } from "@corvane/client-sdk/spokenRequests/when.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { filePhrases } from "./phrases/filePhrases.ts";
import { phrases, type Intent } from "./phrases/phrases.ts";

const reader = new PhraseReader({ phrases, combined: filePhrases });

/** The time that an order lacked. A day that was named before still counts, and must be understood to do so. */
function missingTime(answer: string, { when = "" }: ParsedIntent["values"], title: string): string {
  const said = answer.trim().replace(/[.。!！]+$/, "");
  const { time, inMinutes, ...day } = readWhen(said);
  if (inMinutes !== undefined || (time !== undefined && Object.keys(day).length > 0)) return said;
  if (when !== "") return `${when} ${said}`;
  return namesDay(title) || namesTime(title) ? "" : said;
}

/** "Tomorrow at nine", once "remind me to call Ann" has been asked about. */
function completedReminder(answer: string, before: string, usual: Locale): ParsedIntent<Intent>[] {
  if (!namesTime(answer)) return [];
  const [order, ...others] = reader.read(before, usual);
  if (order?.intent !== "remind" || others.length > 0) return [];
  const { title, time, inMinutes } = reminderIn(order);
  if (title === undefined || time !== undefined || inMinutes !== undefined) return [];
  return [{ ...order, values: { ...order.values, when: missingTime(answer, order.values, title) } }];
}

/** What a message asks for, in its order; nothing when no phrases fit all of it. */
export function understand(message: string, usual: Locale, before = ""): readonly ParsedIntent<Intent>[] {
  const intents = reader.read(message, usual);
  return intents.length > 0 ? intents : completedReminder(message, before, usual);
}
