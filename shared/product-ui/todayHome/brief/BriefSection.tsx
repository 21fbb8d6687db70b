/*
 * Renders the brief on the home page: the progress of one being written, the welcome before the
 * first, and the cards of the edition on show. The archive is the shared state; hooks read its
 * editions, schedule and work, and the buttons and effects here call back into it to stop, resume,
 * note a visit or mark an edition as shown. Cards are ordered by the member's preferences before
 * the first becomes the lead. Members without a model get the collected rows, above an edition if
 * there is one.
 */
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import type { TodayBriefEditionId } from "@corvane/client-sdk/todayHome/brief/editionTimes.ts";
import { nextTodayBriefEditions } from "@corvane/client-sdk/todayHome/brief/editionTimes.ts";
import { useEffect, useMemo } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { cn } from "../../components/cn.ts";
import { ProgressLine } from "../../components/feedback/ProgressLine.tsx";
import { SkeletonRows } from "../../components/feedback/Skeleton.tsx";
import { useNow } from "../../components/text/useNow.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { orderTodayHomeCards } from "../cards.ts";
import { useTodayHome } from "../context.ts";
import { BRIEF_KEY } from "../keys.ts";
import { useIsFirstDay } from "../today/FirstSteps.tsx";
import type { TodayBriefSlot } from "../types.ts";
import { BriefCard } from "./BriefCard.tsx";
import { CollectedRows } from "./CollectedRows.tsx";
import type { TodayBriefArchive, TodayBriefWork } from "./engine/archive.ts";
import { plainCardParts } from "./parts/partsOfCard.ts";
import { briefCardsOf, useBriefArchive, useShownBrief } from "./useBrief.ts";

const MINUTE_MS = 60_000;
const NO_PREFERENCES = { hidden: [], priorityTopics: [] };

/**
 * One status line for every state of the work: while composing it offers to stop, and otherwise to
 * go on, except for work that is done elsewhere, which gets no button.
 */
function Progress({ work, archive }: { readonly work: TodayBriefWork; readonly archive: TodayBriefArchive }) {
  const t = useTranslate();
  const edition = t(`todayBrief.${work.edition.kind}`);
  const isComposing = work.status === "composing";
  // Only some states carry a draft. With no card finished yet the line names the stage; from the
  // first card on it gives the count instead.
  const count = "draft" in work ? (work.draft?.narrative.cards.length ?? 0) : 0;
  const reason = "reason" in work && work.reason ? refusalText(work.reason, t) : undefined;
  // One that waits goes on by itself, but whoever has just mended the cause need not.
  const canResume = !isComposing && work.status !== "elsewhere";
  return (
    <div data-slot="brief-progress" role="status" className="mb-3 grid gap-1.5">
      <div className="flex min-h-7 items-center gap-3 text-sm text-muted">
        <span className="min-w-0 grow">
          {isComposing
            ? count > 0
              ? t("todayBrief.composingCards", { edition, count })
              : t(`todayBrief.stage.${work.stage}`, { edition })
            : t(`todayBrief.status.${work.status}`, { edition })}
          {reason && ` ${reason}`}
        </span>
        {isComposing && (
          <Button size="compact" onClick={archive.stop}>
            {t("todayBrief.stop")}
          </Button>
        )}
        {canResume && (
          <Button size="compact" onClick={archive.resume}>
            {t(work.status === "stopped" ? "todayBrief.continue" : "common.retry")}
          </Button>
        )}
      </div>
      {isComposing && <ProgressLine />}
    </div>
  );
}

/** Stands there until the first edition. */
function Welcome({
  archive,
  work,
}: {
  readonly archive: TodayBriefArchive;
  readonly work: TodayBriefWork | undefined;
}) {
  const t = useTranslate();
  const format = useFormat();
  const { openSection, isOffered, hasModel } = useTodayHome();
  const { schedule } = useBriefArchive(archive);
  const now = useNow(MINUTE_MS);
  // Without a schedule, or with no edition to come, next stays undefined and the heading says that
  // briefs are off.
  const [next] = schedule ? nextTodayBriefEditions(schedule, now) : [];
  // A brief already being written takes the heading from the next scheduled one, so no later time
  // is promised while the first is on its way.
  const inProgress = work?.status === "composing" ? work.edition : undefined;
  const parts = ["progress", "decisions", "next"] as const;
  return (
    <section data-slot="brief-welcome" aria-labelledby="today-welcome">
      <p className="text-sm text-accent-ink">{t("todayBrief.welcome")}</p>
      <h2 id="today-welcome" className="text-xl font-semibold">
        {inProgress
          ? t("todayBrief.firstInProgress", { edition: t(`todayBrief.${inProgress.kind}`) })
          : next
            ? t("todayBrief.first", {
                edition: t(`todayBrief.${next.kind}`),
                time: format.dayTime(next.at, now),
              })
            : t("todayBrief.off")}
      </h2>
      <p className="mt-1">
        {t(hasModel === false ? "todayBrief.welcomeNoModel" : "todayBrief.welcomeText")}{" "}
        {isOffered("settings") && (
          <TextButton onClick={() => openSection("settings")}>{t("todayBrief.times")}</TextButton>
        )}
      </p>
      <dl className="mt-4 grid gap-4 @min-[480px]/paper:grid-cols-3">
        {parts.map((part) => (
          <div
            key={part}
            className="border-line not-first:@min-[480px]/paper:border-l not-first:@min-[480px]/paper:pl-4"
          >
            <dt className="font-semibold">{t(`todayBrief.part.${part}`)}</dt>
            <dd className="text-sm text-muted">{t(`todayBrief.part.${part}Hint`)}</dd>
          </div>
        ))}
      </dl>
    </section>
  );
}

function Heading({
  edition,
  isEarlier,
}: {
  readonly edition: TodayBriefEditionId;
  readonly isEarlier: boolean;
}) {
  const t = useTranslate();
  const format = useFormat();
  const { openBrief } = useTodayHome();
  // Noon in UTC, formatted in UTC, keeps the calendar day: 2026-05-04 reads as May 4 for everyone,
  // where midnight shown in a zone west of UTC would read as May 3.
  const day = format.date(`${edition.localDate}T12:00:00Z`, {
    month: "long",
    day: "numeric",
    timeZone: "UTC",
  });
  const name = t(`todayBrief.${edition.kind}`);
  return (
    <div className="mb-1 flex min-h-7 items-center gap-3 text-sm">
      <h2 className={isEarlier ? "text-base font-semibold" : "text-muted"}>
        {t("todayBrief.ofDay", { edition: name, day })}
      </h2>
      {isEarlier && <TextButton onClick={() => openBrief({})}>{t("todayBrief.latest")}</TextButton>}
    </div>
  );
}

/**
 * The sources whose absence is told, in the order in which they are listed; other names in the
 * edition are passed over.
 */
const UNREAD = ["externalTodos", "conversations", "news"] as const;

/** Otherwise their silence would read as if nothing had happened. */
function UnreadSources({ names = [] }: { readonly names?: readonly string[] | undefined }) {
  const t = useTranslate();
  const format = useFormat();
  const unread = UNREAD.filter((name) => names.includes(name));
  // Editions that name no unavailable source, or none of these three, show no line.
  if (unread.length === 0) return null;
  const sources = format.list(unread.map((name) => t(`todayBrief.unread.${name}`)));
  return <p className="mb-3 text-sm text-muted">{t("todayBrief.unread", { sources })}</p>;
}

/** The stories of the day: the first one large, the others in two columns. */
export function BriefSection({ source }: { readonly source: TodayBriefSlot }) {
  const t = useTranslate();
  const { archive } = source;
  const { briefView, hasModel } = useTodayHome();
  const { editions, schedule, isOutOfReach = false } = useBriefArchive(archive);
  const { edition, isEarlier, work } = useShownBrief(archive, briefView);
  const isVisible = useDocumentTabVisible();
  // Compared by identity with the archive's own list, so an edition on show that isn't in that
  // list doesn't count as written and is never marked as shown.
  const isWritten = editions?.includes(edition as never) === true;
  useEffect(() => {
    if (!isVisible) return undefined;
    // The controller itself is passed as the listener's options, since addEventListener reads its
    // signal property; aborting it on cleanup removes the listener.
    const leaving = new AbortController();
    // A window that already has the focus fires no focus event, so the visit is noted directly
    // here and by the listener from then on.
    if (document.hasFocus()) archive.noteVisit();
    addEventListener("focus", archive.noteVisit, leaving);
    return () => leaving.abort();
  }, [archive, isVisible]);
  useEffect(() => {
    // An edition counts as seen only if it is written and the tab is both visible and focused when
    // the effect runs.
    if (edition && isWritten && isVisible && document.hasFocus()) archive.markShown(edition);
  }, [archive, edition, isWritten, isVisible]);
  // Loaded only once there is an edition to order. Until the answer comes the cards stand in their
  // order without preferences, rather than wait for it.
  const preferences = useQuery({
    key: [...BRIEF_KEY, "cards"],
    enabled: isVisible && edition !== undefined,
    invalidateOn: [source.onSettingsChanged],
    load: source.loadCardPreferences,
  }).data;
  // Both are empty without an edition. With an edition but no lead, the preferences have left no
  // card, and a line says so.
  const [lead, ...others] = edition
    ? orderTodayHomeCards(briefCardsOf(edition), preferences ?? NO_PREFERENCES)
    : [];
  const parts = useMemo(() => plainCardParts(edition), [edition]);
  const isFirstDay = useIsFirstDay() === true;
  // Only a definite false counts: while it isn't known whether there is a model, nothing claims
  // that one is missing. An earlier edition is shown without the collected rows.
  const isWithoutModel = hasModel === false && !isEarlier;
  // Until both have loaded, an empty page may only mean that nothing has arrived yet, so a
  // skeleton or the out-of-reach line stands in for the welcome.
  const isKnown = editions !== undefined && schedule !== undefined;
  // Later on, a first brief that can't come would be an empty promise.
  const hasWelcome = !edition && isKnown && (!isWithoutModel || isFirstDay);
  return (
    <div data-slot="brief">
      {work && <Progress work={work} archive={archive} />}
      {hasWelcome && <Welcome archive={archive} work={work} />}
      {isWithoutModel && (
        <div className={cn(edition && "mb-6 border-b border-line pb-6", hasWelcome && "mt-8")}>
          <CollectedRows source={source} isIntroduced={hasWelcome} />
        </div>
      )}
      {edition && <Heading edition={edition} isEarlier={isEarlier} />}
      {edition && <UnreadSources names={edition.input.unavailableSources} />}
      {edition && lead && (
        <>
          <BriefCard
            key={lead.card.id}
            edition={edition}
            entry={lead}
            parts={parts.get(lead.card.id)}
            isLead
          />
          {others.length > 0 && (
            <div className="mt-4 grid gap-x-8 @min-[560px]/paper:grid-cols-2">
              {others.map((entry) => (
                <div key={entry.card.id} className="min-w-0 border-t border-line py-3">
                  <BriefCard
                    edition={edition}
                    entry={entry}
                    parts={parts.get(entry.card.id)}
                    isLead={false}
                  />
                </div>
              ))}
            </div>
          )}
        </>
      )}
      {edition && !lead && <p className="text-muted">{t("todayBrief.allHidden")}</p>}
      {!edition &&
        !isKnown &&
        !isWithoutModel &&
        (isOutOfReach ? (
          <p role="status" className="text-muted">
            {t("todayBrief.outOfReach")}
          </p>
        ) : (
          <SkeletonRows count={3} />
        ))}
    </div>
  );
}
