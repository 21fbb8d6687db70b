/*
 * Chooses one batch for a locale and a schedule. currentTodayBriefEdition names the edition that
 * is due now, two filters drop batches in another language and outdated ones, and a sort by rank
 * puts the best first. The result is undefined when nothing passes the filters.
 */
import type { Locale } from "@corvane/localization/locales.ts";
import { BRIEF_EDITIONS } from "../../briefBatches.ts";
import type { TodayBriefSchedule } from "../../settings.ts";
import { currentTodayBriefEdition } from "../editionTimes.ts";
import {
  countTodayBriefDisplayParts,
  isHeadlineOnlyNewsNarrative,
  TODAY_BRIEF_CONTENT_REVISION,
} from "./cards.ts";
import type { TodayBriefEdition } from "./stored.ts";

type Batch = Pick<TodayBriefEdition, "id" | "kind" | "generatedAt"> &
  Partial<TodayBriefEdition> & {
    readonly narrativeUnavailable?: boolean;
    readonly narrativePartialAccepted?: boolean;
  };

const isUsable = ({ narrative, narrativeUnavailable, narrativePartialAccepted, input }: Batch) =>
  narrative?.schemaVersion === 2 &&
  narrativeUnavailable !== true &&
  narrativePartialAccepted !== true &&
  countTodayBriefDisplayParts(narrative) >= 1 &&
  !isHeadlineOnlyNewsNarrative({ narrative, news: input?.news });

/** The edition that the page opens with. The welcome gives way to the first real one. */
export function selectTodayHomeBriefBatch<const Edition extends Batch>(
  batches: readonly Edition[],
  locale: Locale,
  schedule: Pick<TodayBriefSchedule, "morningAt" | "eveningAt" | "timeZone">,
  now = Date.now(),
): Edition | undefined {
  const current = currentTodayBriefEdition(schedule, now);
  // A current welcome doesn't count here. Otherwise, before the first time of the day, it would
  // rank above a usable evening edition from yesterday.
  const isCurrent = ({ id }: Batch) => id === current.id && current.kind !== "welcome";
  // Asked of editions other than the current one, which passes the filter at whatever revision.
  const isKept = (batch: Edition) =>
    batch.contentRevision === TODAY_BRIEF_CONTENT_REVISION &&
    batch.presentationRevision === 2 &&
    isUsable(batch);
  // The smallest rank wins, compared from the left: a usable edition from yesterday, [0, 1, ...],
  // beats an unusable current one, [1, 0, ...]. The negated time puts the newest first.
  const rank = (batch: Edition) => [
    Number(!isUsable(batch)),
    Number(!isCurrent(batch)),
    Number(batch.kind === "welcome"),
    -Date.parse(batch.generatedAt),
    BRIEF_EDITIONS.indexOf(batch.kind),
  ];
  return batches
    .filter((batch) => (batch.narrativeLocale ?? "zh-CN") === locale)
    .filter((batch) => batch.id === current.id || isKept(batch))
    .map((batch) => ({ batch, rank: rank(batch) }))
    .sort((one, other) => {
      // The first place that differs decides. Equal ranks give -1 here and keep the order of the
      // input.
      const index = one.rank.findIndex((value, place) => value !== other.rank[place]);
      return index < 0 ? 0 : (one.rank[index] ?? 0) - (other.rank[index] ?? 0);
    })[0]?.batch;
}
