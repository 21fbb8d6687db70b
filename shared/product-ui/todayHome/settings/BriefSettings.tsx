/*
 * Renders the settings of the brief: the times of its two editions, its topic lists with a
 * free-text wish, and the separate wishes for news and moments. Each record has its own
 * `useSetting` call, which loads it, lays pending changes over it and writes them one after the
 * other. The controls pass just the fields that they change, and `useSetting` adds the rest of the
 * record, its version included. Whether the topics are common or per edition is read off the
 * record itself.
 */
import type {
  InformationKind,
  TodayBriefPreferences,
  TodayBriefSchedule,
} from "@corvane/client-sdk/todayHome/settings.ts";
import type { ComponentProps } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { SavedTextarea } from "../../components/forms/savedOnLeaving.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SCHEDULE_KEY } from "../keys.ts";
import type { TodayCompanionSource } from "../types.ts";
import { EditionTimeSelect } from "./EditionTimeSelect.tsx";
import type { TodayPreferencesSource } from "./port.ts";
import { WordsInput } from "../../components/forms/WordsInput.tsx";
import { useSetting } from "./useSetting.ts";

/**
 * Upper bound in characters for the text of a wish, shared by the brief, news and moments fields.
 */
const MAX_PROMPT = 8000;

/** A wish in the member's own words. */
function Wish(props: Pick<ComponentProps<typeof SavedTextarea>, "value" | "onSave">) {
  // The props are limited to the value and its save handler, so spreading them last cannot
  // override the length limit or the placeholder set here.
  const t = useTranslate();
  return (
    <SavedTextarea
      autoGrow
      rows={2}
      maxLength={MAX_PROMPT}
      placeholder={t("todayHome.settings.wishPlaceholder")}
      {...props}
    />
  );
}

/** When the morning and the evening edition appear. */
export function EditionTimes({ source }: { readonly source: TodayCompanionSource }) {
  const t = useTranslate();
  // Choosing no edition passes `undefined` for that time. The key is still present in the change,
  // so the merge in `useSetting` replaces the old time instead of keeping it.
  const { query, change } = useSetting<TodayBriefSchedule>({
    key: SCHEDULE_KEY,
    load: source.loadPolicy,
    save: source.savePolicy,
    onChanged: source.onChanged,
  });
  return (
    <SettingsSection
      title={t("todayHome.settings.editions")}
      description={t("todayHome.settings.editionsHint")}
    >
      <AsyncView query={query}>
        {({ morningAt, eveningAt }) => (
          <>
            <SettingsRow label={t("todayHome.settings.morning")}>
              <EditionTimeSelect
                edition="morning"
                value={morningAt}
                onValueChange={(next) => change({ morningAt: next })}
              />
            </SettingsRow>
            <SettingsRow label={t("todayHome.settings.evening")}>
              <EditionTimeSelect
                edition="evening"
                value={eveningAt}
                onValueChange={(next) => change({ eveningAt: next })}
              />
            </SettingsRow>
          </>
        )}
      </AsyncView>
    </SettingsSection>
  );
}

/**
 * Names of the list fields in the order in which they are shown. Each name serves three times: to
 * read the list from the record, to save it, and as the end of its label's translation key, so a
 * new entry needs a matching field and translation.
 */
const TOPIC_LISTS = {
  both: ["focusTopics", "avoidTopics"],
  separate: ["morningFocusTopics", "morningAvoidTopics", "eveningFocusTopics", "eveningAvoidTopics"],
} as const;

/** Either edition gets the lists that both have had, or both lists become one again. */
const separated = (
  { focusTopics, avoidTopics }: TodayBriefPreferences,
  isSeparate: boolean,
): Partial<TodayBriefPreferences> =>
  isSeparate
    ? {
        morningFocusTopics: focusTopics,
        morningAvoidTopics: avoidTopics,
        eveningFocusTopics: focusTopics,
        eveningAvoidTopics: avoidTopics,
      }
    : {
        morningFocusTopics: undefined,
        morningAvoidTopics: undefined,
        eveningFocusTopics: undefined,
        eveningAvoidTopics: undefined,
      };

/** What the brief follows and what it leaves out. */
export function BriefTopics({ source }: { readonly source: TodayPreferencesSource }) {
  const t = useTranslate();
  // The lists and the wish go through `save`, which resolves to whether the write succeeded; the
  // switch uses `change`, which reports nothing back. Both feed the same queue, so a topic edit
  // and a flip of the switch shortly after are written in that order.
  const { query, change, save } = useSetting<TodayBriefPreferences>({
    key: ["today", "settings", "brief"],
    load: source.loadBrief,
    save: source.saveBrief,
    onChanged: source.onChanged,
  });
  return (
    <SettingsSection title={t("todayHome.settings.topics")}>
      <AsyncView query={query}>
        {(preferences) => {
          // There is no flag for separate lists: a defined `morningFocusTopics` stands for it,
          // even when the list is empty. With focus ["music"] and avoid ["sport"], switching on
          // copies ["music"] to both focus lists and ["sport"] to both avoid lists, so four lists
          // appear. Switching off sets all four to `undefined`, and the common lists, untouched
          // meanwhile, show again; what was edited per edition is not merged back into them.
          const isSeparate = preferences.morningFocusTopics !== undefined;
          return (
            <>
              {TOPIC_LISTS[isSeparate ? "separate" : "both"].map((name) => (
                <SettingsRow key={name} stacked label={t(`todayHome.settings.${name}`)}>
                  <WordsInput
                    words={preferences[name] ?? []}
                    placeholder={t("todayHome.settings.addTopic")}
                    onChange={(topics) => save({ [name]: topics })}
                  />
                </SettingsRow>
              ))}
              <SettingsRow label={t("todayHome.settings.separate")}>
                <Switch
                  checked={isSeparate}
                  onCheckedChange={(next) => change(separated(preferences, next))}
                />
              </SettingsRow>
              <SettingsRow stacked label={t("todayHome.settings.briefWish")}>
                <Wish
                  value={preferences.preferencePrompt ?? ""}
                  onSave={(preferencePrompt) => save({ preferencePrompt })}
                />
              </SettingsRow>
            </>
          );
        }}
      </AsyncView>
    </SettingsSection>
  );
}

/**
 * One wish field for one kind of information. Each instance holds its own setting, so news and
 * moments load, save and fail independently of each other.
 */
function InformationWish({
  kind,
  source,
}: {
  readonly kind: InformationKind;
  readonly source: TodayPreferencesSource;
}) {
  const t = useTranslate();
  // The kind is part of the key, which keeps the two records apart in the query data.
  const { query, save } = useSetting({
    key: ["today", "settings", kind],
    // Wrapped because `useSetting` calls `load` without arguments and `save` with the record
    // alone, while the source needs the kind first.
    load: () => source.loadInformation(kind),
    save: (value) => source.saveInformation(kind, value),
    onChanged: source.onChanged,
  });
  return (
    <AsyncView query={query}>
      {({ preferencePrompt }) => (
        <SettingsRow
          stacked
          label={t(`todayHome.settings.wish.${kind}`)}
          description={t(`todayHome.settings.wish.${kind}Hint`)}
        >
          <Wish value={preferencePrompt} onSave={(next) => save({ preferencePrompt: next })} />
        </SettingsRow>
      )}
    </AsyncView>
  );
}

/** Wishes in the member's own words, which the companion keeps to. */
export function InformationWishes({ source }: { readonly source: TodayPreferencesSource }) {
  const t = useTranslate();
  return (
    <SettingsSection title={t("todayHome.settings.wishes")}>
      <InformationWish kind="news" source={source} />
      <InformationWish kind="moments" source={source} />
    </SettingsSection>
  );
}
