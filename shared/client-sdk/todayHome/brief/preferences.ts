/*
 * Works out which wishes hold for one edition of the brief. The free-text prompt may be split by
 * edition, as JSON or under two labels, and the topic lists may have versions for morning and
 * evening; todayBriefPreferencesForEdition resolves both and returns them in one shape.
 */
import { hasExactKeys, isRecord, isString, parseJson } from "../../validation/values.ts";
import type { TodayBriefEditionKind } from "../briefBatches.ts";
import type { TodayBriefPreferences } from "../settings.ts";

const LABELLED = /^\s*【晨报偏好】([^]*?)【晚报偏好】([^]*)$/;

/** A member's wishes may be written for each edition apart; what isn't applies to all. */
export function todayBriefEditionPreferencePrompt(
  prompt: string | undefined,
  kind: TodayBriefEditionKind,
): string {
  if (!prompt) return "";
  const parts = parseJson(prompt);
  if (isRecord(parts) && hasExactKeys(parts, ["schemaVersion", "morning", "evening"])) {
    const { schemaVersion, morning, evening } = parts;
    // A split JSON prompt has no part for the welcome edition, which gets an empty text, while a
    // labelled prompt reaches it whole.
    if (schemaVersion === 1 && isString(morning) && isString(evening))
      return kind === "welcome" ? "" : { morning, evening }[kind];
  }
  // "【晨报偏好】A【晚报偏好】B" gives "A" for the morning and "B" for the evening.
  const [, morning, evening] = LABELLED.exec(prompt) ?? [];
  if (morning === undefined || evening === undefined || kind === "welcome") return prompt;
  return { morning, evening }[kind].trim();
}

export interface TodayBriefEditionPreferences {
  readonly preferencePrompt?: string;
  readonly focusTopics: readonly string[];
  readonly avoidTopics: readonly string[];
}

/** The preferences as they apply to one edition: its own lists of topics, where it has some. */
export function todayBriefPreferencesForEdition(
  preferences: Partial<TodayBriefPreferences> | undefined,
  kind: TodayBriefEditionKind,
): TodayBriefEditionPreferences {
  const { focusTopics = [], avoidTopics = [], preferencePrompt } = preferences ?? {};
  const prompt = todayBriefEditionPreferencePrompt(preferencePrompt, kind);
  const [focus, avoid] =
    kind === "morning"
      ? [preferences?.morningFocusTopics, preferences?.morningAvoidTopics]
      : kind === "evening"
        ? [preferences?.eveningFocusTopics, preferences?.eveningAvoidTopics]
        : [];
  // An edition's own list replaces the general one even when it is empty; only a missing list
  // falls back.
  return {
    ...(prompt && { preferencePrompt: prompt }),
    focusTopics: focus ?? focusTopics,
    avoidTopics: avoid ?? avoidTopics,
  };
}
