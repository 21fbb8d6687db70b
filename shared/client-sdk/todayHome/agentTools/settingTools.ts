/*
 * Reads the home settings and changes them one record at a time. Each update tool hands change a
 * way to read, write, edit and ask; change reads the record, computes the wanted one, asks for a
 * click and writes. An edit is a function of the record rather than a finished value, because
 * after a conflict it is applied again to a fresh reading. Receipts carry the record before and
 * after.
 */
import { isTransientReadFailure } from "../../async/retry.ts";
import { failureCode } from "../../errors/failures.ts";
import { present } from "../../validation/values.ts";
import type { TodayBriefPreferences, TodayHomeCardPreferences } from "../settings.ts";
import {
  readBriefChange,
  readCardChange,
  readInformationChange,
  readNothing,
  readScheduleChange,
  type BriefChange,
} from "./inputs.ts";
import { ordersSchedule } from "./orders.ts";
import type { TodayHomeCard } from "./ports.ts";
import { CHANGES, defineHomeTool, localeOf, READS, type ToolCall, type ToolTurn } from "./turn.ts";
import { cardChangeCard, settingCard, type SettingValues } from "./wishCards.ts";

/**
 * The version tells states of a record apart for writing; it is no part of what the member set.
 */
interface Versioned {
  readonly version: number;
}

/**
 * Overwriting version in place keeps the key order, which matters because the texts are compared:
 * equal values in another order count as different. A key that is undefined equals a missing one,
 * since JSON leaves it out.
 */
const isSame = (one: Versioned, other: Versioned) =>
  JSON.stringify({ ...one, version: 0 }) === JSON.stringify({ ...other, version: 0 });

/**
 * Another desktop may have changed the record meanwhile, or only the response was lost, so it is read again
 * once.
 */
async function change<Value extends Versioned>(
  setting: string,
  read: () => Promise<Value>,
  write: (value: Value) => Promise<Value>,
  edit: (value: Value) => Value,
  ask: (before: Value, wanted: Value) => Promise<void>,
) {
  const receipt = (before: Value, after: Value) => ({ ok: true, settingReceipt: { setting, before, after } });
  const before = await read();
  const wanted = edit(before);
  // Nothing to change means no card and no write.
  if (isSame(before, wanted)) return { ok: true, unchanged: true, current: before };
  // It stands outside the try, so a failure here ends the call and can't lead to the second write
  // below.
  await ask(before, wanted);
  try {
    return receipt(before, await write(wanted));
  } catch (failure) {
    // After these two failures the stored record is unknown: it may be somebody else's or already
    // the wanted one. Any other failure goes straight to the caller.
    if (failureCode(failure) !== "VERSION_CONFLICT" && !isTransientReadFailure(failure)) throw failure;
    const current = await read();
    // If the record already equals the wanted one, no second write is needed. Otherwise the edit
    // is applied to the current record, which keeps what another desktop changed. The member isn't
    // asked again, and the receipt still shows the before of the card. A second failure goes to
    // the caller.
    return receipt(before, isSame(current, wanted) ? current : await write(edit(current)));
  }
}

/**
 * One card that is missing or can't be read refuses the whole list, so no change is made in part.
 * An empty list passes and gives an empty one.
 */
async function requireCards({ input, ports }: ToolTurn, ids: readonly string[]): Promise<TodayHomeCard[]> {
  const cards = ids.map((id) => input.context.cards.find((card) => card.id === id));
  const readable = await Promise.all(cards.map(async (card) => card && (await ports.canReadCard(card))));
  if (!readable.every(Boolean)) throw new Error("TODAY_HOME_CARD_NOT_FOUND");
  // The cast holds because an id without a card gave undefined above and has already thrown.
  return cards as TodayHomeCard[];
}

/**
 * Missing fields get fixed defaults, so that places can be compared field by field; a card without
 * a matterKey stands for its own id.
 */
const placeOf = ({ id, editionId = "", matterKey = id, facet = "" }: TodayHomeCard) => ({
  editionId,
  matterKey,
  facet,
});

const isSamePlace = (one: ReturnType<typeof placeOf>, other: ReturnType<typeof placeOf>) =>
  one.editionId === other.editionId && one.matterKey === other.matterKey && one.facet === other.facet;

/**
 * Takes the cards first and the record later, so that change can run it on a second reading.
 */
const changeCards =
  (hide: TodayHomeCard[], showAgain: TodayHomeCard[], prioritize: TodayHomeCard[], rest: TodayHomeCard[]) =>
  (before: TodayHomeCardPreferences): TodayHomeCardPreferences => {
    const { hidden, priorityTopics } = before;
    const [hiding, showing] = [hide, showAgain].map((cards) => cards.map(placeOf));
    // Priority goes by matterKey alone, while hiding needs all three fields of a place. Two cards
    // of one matter therefore make one topic.
    const keysOf = (cards: TodayHomeCard[]) => new Set(cards.map((card) => placeOf(card).matterKey));
    // Prioritized matters go to the front in the order given and keep their topic's id if they had
    // one. With topics P and Q, prioritizing R and unprioritizing Q gives R, P. A matter in both
    // lists stays prioritized, and what lies beyond 50 falls off the end.
    const [first, ordinary] = [keysOf(prioritize), keysOf(rest)];
    // Old entries go for both lists, and the hidden ones are then added at the end. With A and B
    // hidden, hiding A and showing B again leaves just A, without a duplicate and as the newest.
    const isKept = (place: ReturnType<typeof placeOf>) =>
      ![...(hiding ?? []), ...(showing ?? [])].some((other) => isSamePlace(place, other));
    return {
      ...before,
      // The oldest make room for the newest.
      hidden: [...hidden.filter(isKept), ...(hiding ?? [])].slice(-500),
      priorityTopics: [
        ...[...first].map(
          (originMatterKey) =>
            priorityTopics.find((topic) => topic.originMatterKey === originMatterKey) ?? {
              id: crypto.randomUUID(),
              originMatterKey,
            },
        ),
        ...priorityTopics.filter(
          ({ originMatterKey }) => !first.has(originMatterKey) && !ordinary.has(originMatterKey),
        ),
      ].slice(0, 50),
    };
  };

/**
 * The order within a pair counts: changeBrief takes the first as the focus and the second as the
 * avoidance.
 */
const EDITION_FIELDS = {
  morning: ["morningFocusTopics", "morningAvoidTopics"],
  evening: ["eveningFocusTopics", "eveningAvoidTopics"],
} as const;

const changeBrief =
  ({ follow = [], avoid = [], forget = [], edition, wishes }: BriefChange) =>
  (before: TodayBriefPreferences): TodayBriefPreferences => {
    const without = (topics: readonly string[], ...dropped: readonly string[][]) =>
      topics.filter((topic) => !dropped.flat().includes(topic));
    // Topics move between the lists: with focus a, b and avoidance c, following c and forgetting a
    // gives focus b, c and an empty avoidance. A topic that is followed again moves to the end
    // instead of appearing twice.
    const focused = (topics: readonly string[] = []) => [
      ...without(topics, follow, avoid, forget),
      ...follow,
    ];
    const avoided = (topics: readonly string[] = []) => [...without(topics, follow, avoid, forget), ...avoid];
    const { focusTopics, avoidTopics } = before;
    // The lists of the editions are written as soon as one edition is named or the record already
    // has them. A general change then has to reach them too, or they would keep the old topics.
    const hasEditions = edition !== undefined || before.morningFocusTopics !== undefined;
    const general = { focusTopics: focused(focusTopics), avoidTopics: avoided(avoidTopics) };
    const editions = (["morning", "evening"] as const).flatMap((each) => {
      const [focus, avoidance] = EDITION_FIELDS[each];
      // An edition without its own lists starts from the general ones. With general focus a,
      // following b in the morning gives morning a, b and evening a, while the general list stays
      // as it is.
      const [topics, others] = [before[focus] ?? focusTopics, before[avoidance] ?? avoidTopics];
      const isMeant = edition === undefined || edition === each;
      return [
        [focus, isMeant ? focused(topics) : topics],
        [avoidance, isMeant ? avoided(others) : others],
      ];
    });
    // Wishes that are left out keep the stored prompt; empty ones set it to undefined.
    return present({
      ...before,
      ...(edition === undefined && general),
      ...(hasEditions && Object.fromEntries(editions)),
      ...(wishes !== undefined && { preferencePrompt: wishes || undefined }),
    });
  };

const askForSetting =
  <Setting extends keyof SettingValues>(call: ToolCall, setting: Setting) =>
  (before: SettingValues[Setting], wanted: SettingValues[Setting]) =>
    call.requireClick(settingCard(setting, before, wanted, localeOf(call)));

export const settingTools = {
  corvane_read_home_settings: defineHomeTool(READS, readNothing, async (_, { ports, timeZone }) => {
    // The reads run side by side, and one that fails makes the whole tool fail.
    const [cards, brief, schedule, news, moments] = await Promise.all([
      ports.readPreferences(),
      ports.readBriefPreferences(),
      ports.readBriefSchedule(),
      ports.readInformationPreference("news"),
      ports.readInformationPreference("moments"),
    ]);
    // A timeZone in the stored schedule wins over that of the call, because it is spread later.
    return { cards, brief, schedule: { timeZone, ...schedule }, news, moments };
  }),

  corvane_update_card_preferences: defineHomeTool(CHANGES, readCardChange, async (input, turn) => {
    // The order must match the names taken from the result below.
    const lists = [input.hide, input.showAgain, input.prioritize, input.unprioritize];
    const [hide = [], showAgain = [], prioritize = [], rest = []] = await Promise.all(
      lists.map((ids) => requireCards(turn, ids ?? [])),
    );
    // The functions are called without their port, here and in the tools below, so they can't rely
    // on this.
    const { readPreferences, writePreferences } = turn.ports;
    const changed = { hide, showAgain, prioritize, unprioritize: rest };
    return change(
      "cards",
      readPreferences,
      writePreferences,
      changeCards(hide, showAgain, prioritize, rest),
      () => turn.requireClick(cardChangeCard(changed, localeOf(turn))),
    );
  }),

  corvane_update_brief_preferences: defineHomeTool(CHANGES, readBriefChange, async (input, turn) => {
    const { readBriefPreferences, writeBriefPreferences } = turn.ports;
    const ask = askForSetting(turn, "brief");
    return change("brief", readBriefPreferences, writeBriefPreferences, changeBrief(input), ask);
  }),

  corvane_update_information_preference: defineHomeTool(
    CHANGES,
    readInformationChange,
    async (input, turn) => {
      const { kind, wishes: preferencePrompt } = input;
      const { readInformationPreference, writeInformationPreference } = turn.ports;
      return change(
        kind,
        () => readInformationPreference(kind),
        (value) => writeInformationPreference(kind, value),
        (before) => ({ ...before, preferencePrompt }),
        askForSetting(turn, kind),
      );
    },
  ),

  corvane_update_brief_schedule: defineHomeTool(CHANGES, readScheduleChange, async (input, turn) => {
    const { readBriefSchedule, writeBriefSchedule } = turn.ports;
    // "off" removes a time and a missing one keeps it: with 08:00 and 18:00 stored, morningAt
    // "off" leaves only the evening.
    const timeOf = (wanted: string | undefined, current: string | undefined) =>
      wanted === "off" ? undefined : (wanted ?? current);
    return change(
      "schedule",
      readBriefSchedule,
      writeBriefSchedule,
      (before) =>
        present({
          ...before,
          morningAt: timeOf(input.morningAt, before.morningAt),
          eveningAt: timeOf(input.eveningAt, before.eveningAt),
        }),
      (before, after) =>
        turn.requireClick(settingCard("schedule", before, after, localeOf(turn)), {
          isOrderedIn: (message) => ordersSchedule(message, { before, after }, localeOf(turn)),
        }),
    );
  }),
};
