import type { Locale } from "@corvane/localization/locales.ts";
import { briefTimeIn, reminderIn } from "../../spokenRequests/homeRequests.ts";
import { homePhrases } from "../../spokenRequests/homePhrases.ts";
import { PhraseReader } from "../../spokenRequests/phraseReader.ts";
import { readWhen } from "../../spokenRequests/when.ts";
import type { TodayReminderMutation } from "../reminders.ts";
import type { TodayBriefSchedule } from "../settings.ts";
import type { ReminderWish } from "./inputs.ts";
import { completeReminder, reminderKey } from "./reminderTime.ts";

/**
 * What a member's message orders as a whole, read by phrases and without a model. An agent that comes to the same
 * needs no click; whatever either of them misreads takes one.
 */

const { remind, briefTime } = homePhrases;
const reader = new PhraseReader({ phrases: { briefTime, remind } });

/** Longer than any title with its time. */
const MAX_LENGTH = 400;

/** "The evening brief at six?" asks for the time, and "Can you …?" for the deed. */
const QUESTION = /[?？][\s"'”’」]*$|(?:[吗么呢]|か|까|나요)[\s。.!！]*$/;
const ASKS_FOR_DEED =
  /\b(?:can|could|would|will) you\b|please|能|可以|好吗|行吗|麻烦|くれ|もらえ|いただけ|ください|줄래|줄 수|주실|주시겠/i;

function orderIn(message: string, locale: Locale) {
  const text = message.trim();
  if (text.length > MAX_LENGTH || (QUESTION.test(text) && !ASKS_FOR_DEED.test(text))) return undefined;
  const [order, ...others] = reader.read(text, locale);
  return others.length === 0 ? order : undefined;
}

const MINUTE_MS = 60_000;

const THANKS =
  /[\s,，、。.!！]*(?:\b(?:please|pls|plz|thanks(?: a lot)?|thank you|thx)|谢谢[你您啦了]?|多谢|拜托了?|辛苦了)[\s.。!！?？~～]*$/i;

/** Signs are words too: "over 5 %" is not "under 5 €". */
const WORDS =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|(?:(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])[\p{L}\p{M}\p{N}])+|[\p{S}%@#&*/+-]/gu;
const wordsOf = (text: string) => (text.normalize("NFKC").toLowerCase().match(WORDS) ?? []).join(" ");

const isWordForWord = (title: string, said: string) =>
  [said, said.replace(THANKS, "")].some((text) => wordsOf(text) === wordsOf(title));

interface Circumstances {
  readonly locale: Locale;
  readonly timeZone: string;
  readonly writtenAt: number;
  readonly now: number;
}

/** Whether a message orders just this reminder. */
export function ordersReminder(
  message: string,
  reminder: TodayReminderMutation,
  { locale, timeZone, writtenAt, now }: Circumstances,
): boolean {
  const order = orderIn(message, locale);
  if (order?.intent !== "remind") return false;
  const { title, ...when } = reminderIn(order);
  if (title === undefined || !isWordForWord(reminder.title, title)) return false;
  if (when.time === undefined && when.inMinutes === undefined) return false;
  const wish: ReminderWish = { ...when, title: reminder.title };
  // The agent may have taken until after midnight, when "tomorrow" is another day. Whether it counts "in an hour" from
  // then or from now, that was ordered. It knows the time to the minute.
  const since = when.inMinutes === undefined ? [writtenAt] : [now, writtenAt, writtenAt - MINUTE_MS];
  const key = reminderKey(reminder);
  return since.some((from) => reminderKey(completeReminder(wish, undefined, timeZone, from)) === key);
}

/** Whether a message orders just this change of when the briefs come. */
export function ordersSchedule(
  message: string,
  { before, after }: Readonly<Record<"before" | "after", TodayBriefSchedule>>,
  locale: Locale,
): boolean {
  const order = orderIn(message, locale);
  const { when = "" } = order?.values ?? {};
  const { time, recurrence = "DAILY", ...day } = readWhen(when);
  const wish = order?.intent === "briefTime" ? briefTimeIn(order.values) : undefined;
  // Briefs come every day.
  if (!wish || time === undefined || recurrence !== "DAILY" || Object.keys(day).length > 0) return false;
  const ordered = { ...before, [`${wish.edition}At`]: wish.time };
  return ordered.morningAt === after.morningAt && ordered.eveningAt === after.eveningAt;
}
