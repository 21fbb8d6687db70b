/*
 * Turns an agent's calls into reads and changes of the member's reminders. A change starts from
 * the stored list, which yields the reminder it applies to or an equal one that makes it needless.
 * Wishes are completed to whole reminders, the member is asked for one click, and only then does a
 * write go to the port. What comes in next is shown on the same card but not written here; the
 * agent has to call again for each.
 */
import { isTransientReadFailure } from "../../async/retry.ts";
import { present } from "../../validation/values.ts";
import type { TodayReminder, TodayReminderMutation } from "../reminders.ts";
import {
  readNewReminder,
  readPage,
  readReminderChange,
  readReminderDeletion,
  type ReminderWish,
} from "./inputs.ts";
import { ordersReminder } from "./orders.ts";
import type { Consent } from "./ports.ts";
import { completeReminder, reminderKey } from "./reminderTime.ts";
import { reminderCard, type ReminderChange } from "./wishCards.ts";
import { CHANGES, defineHomeTool, localeOf, READS, type ToolCall, type ToolTurn } from "./turn.ts";

const PAGE_SIZE = 100;
/**
 * With pages of 100, at most 1000 reminders are read; a reminder beyond them counts as not found.
 */
const MAX_PAGES = 10;

/** Those that are over come last. */
async function readReminders({ ports }: ToolTurn): Promise<TodayReminder[]> {
  const found: TodayReminder[] = [];
  for (let page = 1; page <= MAX_PAGES; page += 1) {
    const { items, total } = await ports.listReminders(page, PAGE_SIZE);
    found.push(...items);
    // With a total of 250 the third page ends the loop, since 300 >= 250. A total of 0 ends it
    // after the first page.
    if (page * PAGE_SIZE >= total) break;
  }
  return found;
}

/**
 * Callers use it before they ask for a click, so an unknown id fails without a card.
 */
function requireReminder(reminders: readonly TodayReminder[], id: string): TodayReminder {
  const reminder = reminders.find((each) => each.id === id);
  if (!reminder) throw new Error("TODAY_REMINDER_NOT_FOUND");
  return reminder;
}

const isSame = (one: TodayReminderMutation, other: TodayReminderMutation) =>
  reminderKey(one) === reminderKey(other);

/**
 * A creation has no before and a deletion no after; JSON writes the gaps as null, so the three
 * kinds of change never share a key.
 */
const changeKey = ({ before, after }: ReminderChange) =>
  JSON.stringify([before?.id, before && reminderKey(before), after && reminderKey(after)]);

/** One card for the change that is made now and those that the agent makes next. */
async function askForChanges(
  call: ToolCall,
  [first, ...next]: readonly [ReminderChange, ...ReminderChange[]],
  isOrderedIn?: Consent["isOrderedIn"],
): Promise<void> {
  // Equal changes fall together into one entry. A Map keeps the place of the first, so the change
  // that is made now stays at the top of the card.
  const changes = new Map([first, ...next].map((change) => [changeKey(change), change]));
  const card = reminderCard([...changes.values()], localeOf(call));
  await call.requireClick(card, { isOrderedIn, changes: [...changes.keys()] });
}

const receipt = (
  outcome: "saved" | "existing" | "deleted",
  reminder: TodayReminder,
  before?: TodayReminder,
) => ({ ok: true, reminderReceipt: present({ outcome, reminder, before }) });

/** A response may have been lost: with the same key, the second attempt gives the reminder of the first. */
async function create({ ports }: ToolTurn, reminder: TodayReminderMutation): Promise<TodayReminder> {
  // Made once, outside the try: a new key for the second attempt could leave two reminders.
  const key = crypto.randomUUID();
  try {
    return await ports.createReminder(reminder, key);
  } catch (failure) {
    // Only a transient failure gets the second attempt, and a failure of that one goes to the
    // caller.
    if (!isTransientReadFailure(failure)) throw failure;
    return ports.createReminder(reminder, key);
  }
}

export const reminderTools = {
  corvane_list_reminders: defineHomeTool(READS, readPage, async ({ page = 1 }, { ports }) => ({
    ...(await ports.listReminders(page, 20)),
  })),

  corvane_create_reminder: defineHomeTool(CHANGES, readNewReminder, async ({ next = [], ...wish }, call) => {
    const { timeZone } = call;
    // Read once, so that this wish and the next ones count "in ten minutes" from the same moment.
    const now = call.now();
    const complete = (each: ReminderWish) => completeReminder(each, undefined, timeZone, now);
    const reminder = complete(wish);
    const reminders = await readReminders(call);
    // A reminder without nextFireAt doesn't count as existing, so one that is over can be created
    // again.
    const findSame = (wanted: TodayReminderMutation) =>
      reminders.find((each) => each.nextFireAt !== undefined && isSame(each, wanted));
    const existing = findSame(reminder);
    if (existing) return receipt("existing", existing);
    const others = next.map(complete).filter((each) => !findSame(each));
    const locale = localeOf(call);
    await askForChanges(
      call,
      [{ after: reminder }, ...others.map((after) => ({ after }))],
      (message, writtenAt) => ordersReminder(message, reminder, { locale, timeZone, writtenAt, now }),
    );
    return receipt("saved", await create(call, reminder));
  }),

  corvane_update_reminder: defineHomeTool(
    CHANGES,
    readReminderChange,
    async ({ next = [], ...wish }, call) => {
      const reminders = await readReminders(call);
      // What the wish leaves out comes from the stored reminder: a WEEKLY one on day 1 at 09:00
      // with the wish "10:00" stays WEEKLY on day 1.
      const changeOf = ({ id, ...wanted }: Omit<typeof wish, "next">) => {
        const before = requireReminder(reminders, id);
        return { before, after: completeReminder(wanted, before, call.timeZone, call.now()) };
      };
      const change = changeOf(wish);
      const { before, after } = change;
      if (isSame(before, after)) return receipt("existing", before);
      const others = next.map(changeOf).filter((each) => !isSame(each.before, each.after));
      await askForChanges(call, [change, ...others]);
      // The version is the one read before the click, so the write refers to the reminder that the
      // card showed.
      return receipt("saved", await call.ports.updateReminder(before.id, before.version, after), before);
    },
  ),

  corvane_delete_reminder: defineHomeTool(CHANGES, readReminderDeletion, async ({ id, next = [] }, call) => {
    const reminders = await readReminders(call);
    const before = requireReminder(reminders, id);
    // One unknown id among the next ones fails the whole call, before anything is asked or
    // deleted.
    const others = next.map((each) => ({ before: requireReminder(reminders, each.id) }));
    await askForChanges(call, [{ before }, ...others]);
    await call.ports.deleteReminder(id, before.version);
    return receipt("deleted", before);
  }),
};
