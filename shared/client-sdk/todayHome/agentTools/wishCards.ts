/*
 * Builds the cards that ask a member about a change to reminders, to one setting or to the cards
 * of the home page. Each builder takes plain values and a locale, makes its own translator and
 * returns a question, the entries to show and the wording of the act, without keeping any state.
 * Where an old and a new text both exist, they go through `changes`, which shows them as a line
 * diff.
 */
import { createFormatter, createTranslator, type Locale, type Translate } from "@corvane/localization";
import type { ActionCard, ActionEntry } from "../../toolCalls/actionCard.ts";
import { diffLines } from "../../toolCalls/fileChanges.ts";
import type { TodayReminder, TodayReminderMutation } from "../reminders.ts";
import { todayReminderScheduleSummary } from "../reminderText.ts";
import type { TodayBriefPreferences, TodayBriefSchedule, TodayInformationPreference } from "../settings.ts";
import type { TodayHomeCard } from "./ports.ts";

/** What the member sees before an agent changes something of their home page that they haven't typed. */

const changes = (before: string, after: string): ActionEntry => ({
  kind: "changes",
  lines: diffLines(before, after),
});

/** Without `before` it is new, without `after` it goes. */
export interface ReminderChange {
  readonly before?: TodayReminder;
  readonly after?: TodayReminderMutation;
}

/** Changes of one kind. */
export function reminderCard(changed: readonly ReminderChange[], locale: Locale): ActionCard {
  const t = createTranslator(locale);
  const textOf = (reminder: TodayReminderMutation) =>
    `${reminder.title}\n${todayReminderScheduleSummary(reminder, locale, t)} (${reminder.timeZone})`;
  const entries = changed.map(({ before, after }): ActionEntry => {
    // Missing sides drop out before destructuring, so a lone `after` lands in `old` just as a lone
    // `before` does. With both, `other` is set and the entry is a diff; with one, `other` stays
    // undefined and the entry is plain text.
    const [old = "", other] = [before, after].flatMap((reminder) => (reminder ? [textOf(reminder)] : []));
    return other === undefined ? { kind: "text", text: old } : changes(old, other);
  });
  const count = changed.length;
  // A mixed list, say one new reminder and one deleted, passes neither this test nor the next and
  // is asked about as a change.
  if (changed.every(({ before }) => !before))
    return { question: t("homeAction.reminder.create", { count }), entries, act: t("homeAction.remind") };
  return changed.every(({ after }) => !after)
    ? { question: t("homeAction.reminder.delete", { count }), entries, act: t("toolPermission.act.delete") }
    : { question: t("homeAction.reminder.change", { count }), entries, act: t("homeAction.change") };
}

export interface SettingValues {
  readonly brief: TodayBriefPreferences;
  readonly schedule: TodayBriefSchedule;
  readonly news: TodayInformationPreference;
  readonly moments: TodayInformationPreference;
}

const TOPICS = [
  "focusTopics",
  "avoidTopics",
  "morningFocusTopics",
  "morningAvoidTopics",
  "eveningFocusTopics",
  "eveningAvoidTopics",
] as const;

function settingText(value: SettingValues[keyof SettingValues], t: Translate, locale: Locale): string {
  const { list } = createFormatter(locale);
  // Must come before the test for `preferencePrompt`, since a brief's preferences can hold both
  // keys and would otherwise lose their topics.
  if ("focusTopics" in value) {
    const topics = TOPICS.flatMap((key) =>
      value[key]?.length ? `${t(`todayHome.settings.${key}`)}: ${list(value[key])}` : [],
    );
    return [...topics, value.preferencePrompt ?? ""].join("\n");
  }
  if ("preferencePrompt" in value) return value.preferencePrompt;
  // What is left is the schedule. An edition without a time gets a line too, so that switching one
  // off shows in the diff.
  return (["morning", "evening"] as const)
    .map(
      (edition) =>
        `${t(`todayHome.settings.${edition}`)}: ${value[`${edition}At`] ?? t("todayHome.settings.noEdition")}`,
    )
    .join("\n");
}

export function settingCard(
  setting: keyof SettingValues,
  before: SettingValues[keyof SettingValues],
  after: SettingValues[keyof SettingValues],
  locale: Locale,
): ActionCard {
  const t = createTranslator(locale);
  return {
    question: t(`homeAction.setting.${setting}`),
    entries: [changes(settingText(before, t, locale), settingText(after, t, locale))],
    act: t("homeAction.change"),
  };
}

export function cardChangeCard(
  changed: Readonly<Record<"hide" | "showAgain" | "prioritize" | "unprioritize", readonly TodayHomeCard[]>>,
  locale: Locale,
): ActionCard {
  const t = createTranslator(locale);
  // Entries follow the key order of the caller's object, and a kind of change with no cards adds
  // none.
  const fields = (Object.keys(changed) as (keyof typeof changed)[]).flatMap((change) =>
    changed[change].map(({ title, id }): ActionEntry => ({
      kind: "field",
      label: t(`homeAction.cards.${change}`),
      value: title ?? id,
    })),
  );
  return { question: t("homeAction.setting.cards"), entries: fields, act: t("homeAction.change") };
}
