import { isTransientReadFailure } from "../../async/retry.ts";
import { present } from "../../validation/values.ts";
import type { TodayReminder, TodayReminderMutation } from "../reminders.ts";
import { readId, readNewReminder, readPage, readReminderChange } from "./inputs.ts";
import { completeReminder } from "./reminderTime.ts";
import { reminderCard } from "./wishCards.ts";
import { CHANGES, defineHomeTool, localeOf, READS, type ToolTurn } from "./turn.ts";

const PAGE_SIZE = 100;
const MAX_PAGES = 10;

/** Those that are over come last. */
async function findReminder(
  { ports }: ToolTurn,
  test: (reminder: TodayReminder) => boolean,
): Promise<TodayReminder | undefined> {
  for (let page = 1; page <= MAX_PAGES; page += 1) {
    const { items, total } = await ports.listReminders(page, PAGE_SIZE);
    const found = items.find(test);
    if (found || page * PAGE_SIZE >= total) return found;
  }
  return undefined;
}

async function requireReminder(turn: ToolTurn, id: string): Promise<TodayReminder> {
  const reminder = await findReminder(turn, (each) => each.id === id);
  if (!reminder) throw new Error("TODAY_REMINDER_NOT_FOUND");
  return reminder;
}

const timeOf = (reminder: TodayReminderMutation) => [
  reminder.recurrence,
  reminder.timeZone,
  reminder.localTime,
  reminder.recurrence === "ONCE" ? reminder.localDate : undefined,
  reminder.recurrence === "WEEKLY" ? reminder.weekDay : undefined,
];

const isSame = (one: TodayReminderMutation, other: TodayReminderMutation) =>
  JSON.stringify([one.title, timeOf(one)]) === JSON.stringify([other.title, timeOf(other)]);

const receipt = (
  outcome: "saved" | "existing" | "deleted",
  reminder: TodayReminder,
  before?: TodayReminder,
) => ({ ok: true, reminderReceipt: present({ outcome, reminder, before }) });

/** A response may have been lost: with the same key, the second attempt gives the reminder of the first. */
async function create({ ports }: ToolTurn, reminder: TodayReminderMutation): Promise<TodayReminder> {
  const key = crypto.randomUUID();
  try {
    return await ports.createReminder(reminder, key);
  } catch (failure) {
    if (!isTransientReadFailure(failure)) throw failure;
    return ports.createReminder(reminder, key);
  }
}

export const reminderTools = {
  corvane_list_reminders: defineHomeTool(READS, readPage, async ({ page = 1 }, { ports }) => ({
    ...(await ports.listReminders(page, 20)),
  })),

  corvane_create_reminder: defineHomeTool(CHANGES, readNewReminder, async (wish, turn) => {
    const reminder = completeReminder(wish, undefined, turn.timeZone, turn.now());
    const existing = await findReminder(
      turn,
      (each) => each.nextFireAt !== undefined && isSame(each, reminder),
    );
    if (existing) return receipt("existing", existing);
    await turn.requireWish([reminder.title], reminderCard({ after: reminder }, localeOf(turn)));
    return receipt("saved", await create(turn, reminder));
  }),

  corvane_update_reminder: defineHomeTool(CHANGES, readReminderChange, async ({ id, ...wish }, turn) => {
    const before = await requireReminder(turn, id);
    const reminder = completeReminder(wish, before, turn.timeZone, turn.now());
    if (isSame(before, reminder)) return receipt("existing", before);
    await turn.requireWish(
      [before.title, reminder.title],
      reminderCard({ before, after: reminder }, localeOf(turn)),
    );
    return receipt("saved", await turn.ports.updateReminder(id, before.version, reminder), before);
  }),

  corvane_delete_reminder: defineHomeTool(CHANGES, readId, async ({ id }, turn) => {
    const reminder = await requireReminder(turn, id);
    await turn.requireWish([reminder.title], reminderCard({ before: reminder }, localeOf(turn)));
    await turn.ports.deleteReminder(id, reminder.version);
    return receipt("deleted", reminder);
  }),
};
