/*
 * Decides which edition of the daily brief is on the page and lists its cards. shownBrief does the
 * choosing as a plain function of archive state, view, locale and time. The hooks feed it live
 * values from the archive, while briefContext calls it once with the current state to describe the
 * same cards to the companion.
 */
import {
  todayBriefBlockLine,
  todayBriefCardMatterKey,
} from "@corvane/client-sdk/todayHome/brief/edition/cards.ts";
import { selectTodayHomeBriefBatch } from "@corvane/client-sdk/todayHome/brief/edition/select.ts";
import type { TodayBriefEdition } from "@corvane/client-sdk/todayHome/brief/edition/stored.ts";
import { currentTodayBriefEdition } from "@corvane/client-sdk/todayHome/brief/editionTimes.ts";
import type { TodayBriefAnalysisCard } from "@corvane/client-sdk/todayHome/brief/document.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { useSyncExternalStore } from "react";
import { useNow } from "../../components/text/useNow.ts";
import { useLocale } from "../../i18n/useTranslate.ts";
import type { HomeCardIdentity } from "../cards.ts";
import type { TodayBriefView } from "../context.ts";
import type { TodayBriefArchive, TodayBriefArchiveState, TodayBriefWork } from "./engine/archive.ts";

const MINUTE_MS = 60_000;

export interface ShownBrief {
  readonly edition: TodayBriefEdition | undefined;
  /** The member has opened an earlier one. */
  readonly isEarlier: boolean;
  /** What becomes of the edition whose time has come. */
  readonly work: TodayBriefWork | undefined;
}

/** An edition that is written ahead shows from its time on. */
export function shownBrief(
  { editions = [], schedule, work }: TodayBriefArchiveState,
  { editionId }: TodayBriefView,
  locale: Locale,
  now: number,
): ShownBrief {
  // An id that no edition has falls through to the current choice below.
  const opened = editionId === undefined ? undefined : editions.find(({ id }) => id === editionId);
  if (opened) return { edition: opened, isEarlier: true, work: undefined };
  const current = schedule && currentTodayBriefEdition(schedule, now);
  // Work on another edition than the current one is not reported, and its draft isn't shown.
  const due = work?.edition.id === current?.id ? work : undefined;
  const draft = due && "draft" in due ? due.draft : undefined;
  // Holds back editions whose time is still to come. If the current edition's time is "08:00", one
  // of the same day set for "18:00" fails the text comparison and stays out. Earlier days and
  // welcome editions pass at once.
  const isDue = ({ kind, localDate }: TodayBriefEdition) => {
    if (!schedule || !current || kind === "welcome" || localDate < current.localDate) return true;
    const time = schedule[`${kind}At`];
    // One whose time was switched off since is there all the same.
    if (time === undefined) return true;
    return current.kind !== "welcome" && time <= (schedule[`${current.kind}At`] ?? "");
  };
  // Without a schedule nothing can be judged by time, so the first edition in the list is taken.
  const written = schedule
    ? selectTodayHomeBriefBatch(editions.filter(isDue), locale, schedule, now)
    : editions[0];
  // A draft of the due edition goes before anything already written.
  return { edition: draft ?? written, isEarlier: false, work: due };
}

export interface BriefCardEntry extends HomeCardIdentity {
  readonly card: TodayBriefAnalysisCard;
}

/**
 * An edition without a harness gives no cards. The identity built here is what orderTodayHomeCards
 * compares with hidden cards and topics, so a change to the matter key or facet would bring hidden
 * cards back.
 */
export const briefCardsOf = ({
  id,
  harness,
  harnessFacts,
  input,
}: TodayBriefEdition): readonly BriefCardEntry[] =>
  (harness?.analysis.cards ?? []).map((card) => ({
    card,
    editionId: id,
    matterKey: todayBriefCardMatterKey(
      { title: card.title, sourceIds: card.sourceIds, factKeys: card.factKeys },
      { input, facts: harnessFacts ?? { facts: [] } },
    ),
    facet: "card",
  }));

/**
 * React compares snapshots by identity, so state must return the same object until something
 * changes. Both functions are passed without their archive and can't rely on "this".
 */
export const useBriefArchive = (archive: TodayBriefArchive): TodayBriefArchiveState =>
  useSyncExternalStore(archive.subscribe, archive.state);

export function useShownBrief(archive: TodayBriefArchive, view: TodayBriefView): ShownBrief {
  const state = useBriefArchive(archive);
  const locale = useLocale();
  return shownBrief(state, view, locale, useNow(MINUTE_MS));
}

const nothing = () => undefined;
const never = () => nothing;

/**
 * Hooks can't be called conditionally, so a missing archive is handled in the arguments. The
 * snapshot is the schedule alone, so other changes of state cause no render here.
 */
export const useBriefSchedule = (archive: TodayBriefArchive | undefined) =>
  useSyncExternalStore(archive?.subscribe ?? never, archive ? () => archive.state().schedule : nothing);

/** The cards on the page, as the companion reads them. */
export function briefContext(
  archive: TodayBriefArchive,
  view: TodayBriefView,
  locale: Locale,
): { readonly cards: readonly object[]; readonly selected?: object } {
  const { edition } = shownBrief(archive.state(), view, locale, Date.now());
  const entries = edition ? briefCardsOf(edition) : [];
  const selected = entries.find(({ card }) => card.id === view.cardId)?.card;
  // The title is cut at 160 code units, which can split an emoji in half; toWellFormed replaces
  // the lone half with a valid character.
  return {
    cards: entries.map(({ card: { id, title, summary, sourceIds, nextStep, policy }, ...identity }) => ({
      id,
      title,
      sourceIds,
      summary,
      nextStep,
      text: policy?.sections
        .map(({ label = "", text }) => todayBriefBlockLine({ type: "callout", label, text }).trim())
        .join("\n"),
      ...identity,
    })),
    ...(selected && {
      selected: { kind: "card", id: selected.id, label: selected.title.slice(0, 160).toWellFormed() },
    }),
  };
}
