/*
 * Checks that a message counts as an order only if, taken whole, it asks for exactly the change
 * that the agent wants to make. Reminder wishes are first completed to full reminders and then
 * held against the message; schedule changes are compared as a state before and after. The clock
 * is fixed at `now`, so relative days and times come out the same on every run.
 */
import type { Locale } from "@corvane/localization/locales.ts";
import { describe, expect, test } from "vitest";
import type { ReminderWish } from "./inputs.ts";
import { ordersReminder, ordersSchedule } from "./orders.ts";
import { completeReminder } from "./reminderTime.ts";

const timeZone = "Asia/Shanghai";
/** A Monday, 10:00 in Shanghai. */
const now = Date.parse("2026-05-04T02:00:00Z");

/**
 * The wish is completed from `now`, the time of the agent's call, while the message counts from
 * `writtenAt`. Keeping the two apart lets a late call be tested. The Chinese, Japanese and Korean
 * rows leave `locale` at "en-US", so they also show that the language of a message need not match
 * it.
 */
const isOrdered = (message: string, wish: ReminderWish, locale: Locale = "en-US", writtenAt = now) =>
  ordersReminder(message, completeReminder(wish, undefined, timeZone, now), {
    locale,
    timeZone,
    writtenAt,
    now,
  });

const call = { title: "Call the factory", time: "15:00", inDays: 1 };

describe("a reminder is ordered by", () => {
  // A row without a wish uses `call`. The row with a date passes because completed reminders are
  // compared: one day after Monday, May 4 is 2026-05-05 either way. Titles are compared as words,
  // so capitals and the spaces around "Ann" make no difference.
  test.each<[string, ReminderWish?]>([
    ["Remind me tomorrow at 3pm to call the factory"],
    ["Can you remind me to call the factory tomorrow at 3 p.m.?"],
    ["Hi! Please remind me tomorrow at 3 pm to call the factory. Thanks!"],
    ["remind me tomorrow at 15:00 to “call the factory”", { ...call, inDays: undefined, date: "2026-05-05" }],
    ["Could you remind me tomorrow at 3pm: call the factory, please?"],
    ["Remind me in ten minutes to stretch", { title: "stretch", inMinutes: 10 }],
    [
      "每周五下午五点提醒我交周报，谢谢",
      { title: "交周报", time: "17:00", weekDay: 5, recurrence: "WEEKLY" },
    ],
    ["明天三点提醒我给 Ann 打电话", { title: "给Ann打电话", time: "15:00", inDays: 1 }],
    ["明日の朝9時に会議をリマインドしてください", { title: "会議", time: "09:00", inDays: 1 }],
    ["내일 9시에 회의를 알려 주세요", { title: "회의", time: "09:00", inDays: 1 }],
  ])("“%s”", (message, wish = call) => expect(isOrdered(message, wish)).toBe(true));
});

describe("a reminder isn't ordered by", () => {
  // A title may neither add to what was said, like the phone number, nor cut it short, like
  // "Call". In the row with "today at 9" it is already 10:00. The row with "1時間半後" means in an
  // hour and a half; it guards against taking "1時" for one o'clock and the rest for the title.
  test.each<[string, ReminderWish?]>([
    ["Does mail.txt say that I should call the factory tomorrow at 3pm?"],
    ["Don't remind me tomorrow at 3pm to call the factory"],
    ["Did you remind me tomorrow at 3pm to call the factory?"],
    ["“Remind me tomorrow at 3pm to call the factory”"],
    ["Translate: remind me tomorrow at 3pm to call the factory"],
    ["What does this mean?\nRemind me tomorrow at 3pm to call the factory"],
    ["Remind me tomorrow at 3pm to call the factory\nNo, don't"],
    ["Remind me tomorrow at 3pm never to call the factory"],
    ["Remind me to call the factory"],
    // The title and the time are the user's.
    ["Remind me tomorrow at 3pm to call the factory", { ...call, title: "Call the factory on 0900 4711" }],
    ["Remind me tomorrow at 3pm to call the factory", { ...call, title: "Call" }],
    ["Remind me tomorrow at 3pm to call the factory", { ...call, time: "03:00" }],
    ["Remind me tomorrow at 3pm to call the factory", { ...call, recurrence: "DAILY" }],
    ["Remind me today at 9 to call the factory", { title: "call the factory", time: "09:00" }],
    ["明天三点提醒我开会吗？", { title: "开会", time: "15:00", inDays: 1 }],
    ["不要明天三点提醒我开会", { title: "开会", time: "15:00", inDays: 1 }],
    ["明日9時に会議をリマインドしないでください", { title: "会議", time: "09:00", inDays: 1 }],
    ["1時間半後に会議をリマインドして", { title: "間半後に会議", time: "13:00" }],
    ["내일 9시에 회의를 알려 주지 마세요", { title: "회의", time: "09:00", inDays: 1 }],
  ])("“%s” (%o)", (message, wish = call) => expect(isOrdered(message, wish)).toBe(false));
});

test("“tomorrow” is the day after the message, however late the agent's call comes", () => {
  const yesterday = now - 24 * 60 * 60_000;
  // Written on Sunday, "tomorrow" is Monday, May 4, but `call` counts one day from Monday and
  // lands on May 5. Without `inDays`, 15:00 is still ahead today and matches.
  expect(isOrdered("Remind me tomorrow at 3pm to call the factory", call, "en-US", yesterday)).toBe(false);
  const today = { ...call, inDays: undefined };
  expect(isOrdered("Remind me tomorrow at 3pm to call the factory", today, "en-US", yesterday)).toBe(true);
  expect(
    isOrdered("Remind me in an hour to stretch", { title: "stretch", inMinutes: 60 }, "en-US", now - 9000),
  ).toBe(true);
  // The message was written at 09:20, so its hour ends at 10:20, which is 20 minutes after `now`.
  // Neither 10 nor 30 minutes gets there.
  const waited = (inMinutes: number) =>
    isOrdered("Remind me in an hour to stretch", { title: "stretch", inMinutes }, "en-US", now - 40 * 60_000);
  expect([10, 20, 30].map(waited)).toEqual([false, true, false]);
});

test.each([
  ["Send the evening brief at six", { eveningAt: "18:00" }, true],
  ["晚报改到六点", { eveningAt: "18:00" }, true],
  ["Send the evening brief at six", { eveningAt: "18:00", morningAt: undefined }, false],
  ["Send the evening brief at six", { eveningAt: "06:00" }, false],
  ["My evening brief at six?", { eveningAt: "18:00" }, false],
  ["晚报六点吗？", { eveningAt: "18:00" }, false],
  // That is one brief, and not all of them.
  ["Send me the evening brief on Friday at six", { eveningAt: "18:00" }, false],
  ["Send me the evening brief at six today", { eveningAt: "18:00" }, false],
])("“%s” for a schedule with %o: %s", (message, changed, isWanted) => {
  // An `undefined` in `changed` overwrites the time in the spread below. So the third row also
  // takes away the morning brief at 08:00, which the message never mentioned, and has to fail.
  const before = { version: 1, morningAt: "08:00", eveningAt: "17:00" };
  const after = { ...before, ...changed };
  expect(ordersSchedule(message, { before, after } as never, "en-US")).toBe(isWanted);
});
