import * as z from "zod/mini";
import { isNamedTimeZone } from "../identity/timeZones.ts";
import { parse, type Schema } from "../validation/parse.ts";
import {
  boundedString,
  compact,
  count,
  emptyAsAbsent,
  integer,
  line,
  list,
  multiline,
} from "../validation/schemas.ts";

/** What a member sets for the home page. Each record has a version, which a write must name. */

const MAX_TOPICS = 50;
const MAX_PROMPT = 8000;
export const MAX_HIDDEN_CARDS = 500;

/** A time of day, such as "08:30". */
export const localTime = z.lazy(() => z.string().check(z.regex(/^(?:[01]\d|2[0-3]):[0-5]\d$/)));

/** A named zone: the control plane acts on it, and cannot know the zone of a device. */
export const namedTimeZone = z.lazy(() => z.string().check(z.refine(isNamedTimeZone)));

const briefTimes = () => ({ morningAt: emptyAsAbsent(localTime), eveningAt: emptyAsAbsent(localTime) });

export const cardPreferencesInput = z.lazy(() =>
  z.object({
    hidden: list(
      z.object({
        editionId: boundedString(80, 1),
        matterKey: boundedString(500, 1),
        facet: boundedString(80),
      }),
      MAX_HIDDEN_CARDS,
    ),
    priorityTopics: list(
      z.looseObject({ id: boundedString(200, 1), originMatterKey: boundedString(500) }),
      MAX_TOPICS,
    ),
  }),
);

export const companionPolicyInput = z.lazy(() =>
  compact(
    z.object({
      timeZone: namedTimeZone,
      ...briefTimes(),
      quietStart: localTime,
      quietEnd: localTime,
      dailyLimit: integer(0, 100),
      urgentException: z.boolean(),
      categories: list(line(40), 20),
    }),
  ),
);

export const briefScheduleInput = z.lazy(() => compact(z.object(briefTimes())));

const topics = () => list(line(100), MAX_TOPICS);

/** The lists of the two editions come together or not at all. */
const EDITION_TOPICS = [
  "morningFocusTopics",
  "morningAvoidTopics",
  "eveningFocusTopics",
  "eveningAvoidTopics",
] as const;

export const briefPreferencesInput = z.lazy(() =>
  compact(
    z
      .object({
        preferencePrompt: emptyAsAbsent(multiline(MAX_PROMPT)),
        focusTopics: topics(),
        avoidTopics: topics(),
        morningFocusTopics: z.optional(topics()),
        morningAvoidTopics: z.optional(topics()),
        eveningFocusTopics: z.optional(topics()),
        eveningAvoidTopics: z.optional(topics()),
      })
      .check(z.refine((preferences) => new Set(EDITION_TOPICS.map((name) => !preferences[name])).size === 1)),
  ),
);

export const INFORMATION_KINDS = ["news", "moments"] as const;
export type InformationKind = (typeof INFORMATION_KINDS)[number];

export const informationPreferenceInput = z.lazy(() => z.object({ preferencePrompt: multiline(MAX_PROMPT) }));

const versionField = z.lazy(() => z.object({ version: count }));

/** Reads a record that the control plane returned, or that a page sends back changed. */
const versioned =
  <Fields extends object>(fields: Schema<Fields>, code: string) =>
  (value: unknown): Fields & { version: number } => ({
    ...parse(fields, value, code),
    ...parse(versionField, value, code),
  });

export const parseTodayHomeCardPreferences = versioned(
  cardPreferencesInput,
  "TODAY_HOME_CARD_PREFERENCES_INVALID",
);
export const parseTodayCompanionPolicy = versioned(companionPolicyInput, "TODAY_COMPANION_POLICY_INVALID");
export const parseTodayBriefPreferences = versioned(briefPreferencesInput, "TODAY_BRIEF_PREFERENCES_INVALID");
export const parseTodayInformationPreference = versioned(
  informationPreferenceInput,
  "TODAY_INFORMATION_PREFERENCE_INVALID",
);
export const parseTodayBriefSchedule = versioned(
  // The zone belongs to the companion policy: it is read with the schedule and not written with it.
  z.lazy(() => compact(z.object({ ...briefTimes(), timeZone: emptyAsAbsent(namedTimeZone) }))),
  "TODAY_BRIEF_SCHEDULE_INVALID",
);

export type TodayHomeCardPreferences = ReturnType<typeof parseTodayHomeCardPreferences>;
export type TodayCompanionPolicy = ReturnType<typeof parseTodayCompanionPolicy>;
export type TodayBriefSchedule = ReturnType<typeof parseTodayBriefSchedule>;
export type TodayBriefPreferences = ReturnType<typeof parseTodayBriefPreferences>;
export type TodayInformationPreference = ReturnType<typeof parseTodayInformationPreference>;
