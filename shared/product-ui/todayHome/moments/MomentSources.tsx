/*
 * Renders the sources behind a moment in three ways: as an evidence list with follow switches, as
 * one clickable title inside the moment's text, and as a row of links to the rest. Evidence and
 * follow state are two separate queries joined by type and sourceId, and a changed follow
 * invalidates the follow state and the posts. The inline title and the row of links apply the same
 * test for which source the text names, so both need the same text and post; otherwise a source
 * could show up twice or in neither place.
 */
import { withoutMarkdown } from "@corvane/client-sdk/text/markdownExcerpt.ts";
import type { TodayMomentSourceEvidence } from "@corvane/client-sdk/todayHome/moments/evidence.ts";
import type { TodayMomentsPost, TodayMomentsSource } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { Formatter, MessageKey, Translate } from "@corvane/localization";
import Brain from "lucide-react/icons/brain";
import CircleCheckBig from "lucide-react/icons/circle-check-big";
import FolderKanban from "lucide-react/icons/folder-kanban";
import Newspaper from "lucide-react/icons/newspaper";
import Stamp from "lucide-react/icons/stamp";
import { Switch } from "../../components/forms/Switch.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { decorativeIcon, type Icon } from "../../components/icon.tsx";
import { SourceQuotes } from "../../components/text/SourceQuotes.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { MOMENT_POSTS_KEY, momentDetailKey } from "../keys.ts";
import type { MomentsSource } from "./port.ts";

/**
 * Keyed by the full union of source types, so a type added to the union fails to compile until it
 * has an icon here.
 */
export const SOURCE_ICONS: Readonly<Record<TodayMomentsSource["type"], Icon>> = {
  WORK_ITEM: CircleCheckBig,
  PROJECT: FolderKanban,
  TODO: Stamp,
  NEWS: Newspaper,
  MEMORY_TOPIC: Brain,
};

/**
 * Yields an array of one or none, so callers can spread or flatMap it and absent facts vanish
 * without a branch. "open" gives ["open"], while " ", 42 and undefined give []. The string itself
 * is returned untrimmed.
 */
const text = (value: unknown) => (typeof value === "string" && value.trim() !== "" ? [value] : []);

/** What the source said when the moment was written, in words. */
function quotesOf(
  { frozenFactsJson = "" }: TodayMomentSourceEvidence,
  t: Translate,
  format: Formatter,
): string[] {
  const facts = parseJson(frozenFactsJson);
  // The facts are untyped JSON, so a parsed value that is not a record yields no quotes, and the
  // fields read below are each checked before use.
  if (!isRecord(facts)) return [];
  const { status, total, done, delivery, minutes, dueDate } = facts;
  // A delivery that is not a record is replaced by an empty one, so the lookups of result and
  // files find nothing instead of throwing.
  const result = isRecord(delivery) ? delivery : {};
  // Entries that are not filled strings are dropped one by one: ["a.pdf", "", 3, "b.pdf"] is later
  // joined as "a.pdf · b.pdf".
  const files = Array.isArray(result["files"]) ? result["files"].flatMap(text) : [];
  // The order here is the order on screen. A numeric total turns the status into progress: a
  // status with total 5 and done 2 reads as 2 of 5, and the status word is left out. Without a
  // status neither form appears, even if total is set. The minutes are treated as text, so a
  // number there is dropped.
  return [
    ...text(status).map((value) =>
      typeof total === "number"
        ? t("todayMoments.evidence.progress", { done: Number(done), total })
        : t("todayMoments.evidence.status", { status: t(`workItems.status.${value}` as MessageKey) }),
    ),
    ...text(dueDate).map((date) => t("todayMoments.evidence.due", { date: format.date(date) })),
    ...text(result["result"]).map(withoutMarkdown),
    ...(files.length > 0 ? [files.join(" · ")] : []),
    ...text(minutes),
  ];
}

/**
 * Also the base of the props of the two components below, which add the text.
 */
interface MomentEvidenceProps {
  readonly post: TodayMomentsPost;
  readonly source: MomentsSource;
}

/** What a moment was written from, and which of it the member follows. */
export function MomentEvidence({ post: { id }, source }: MomentEvidenceProps) {
  const t = useTranslate();
  const format = useFormat();
  const evidence = useQuery({
    key: momentDetailKey(id, "evidence"),
    load: () => source.getEvidence(id),
  });
  // Kept apart from the evidence, which alone drives the AsyncView. While follows are loading or
  // have failed to load, the sources are still listed, just without switches.
  const follows = useQuery({
    key: momentDetailKey(id, "follows"),
    load: async () => (await source.loadSourceFollows(id)).items,
  });
  // The version travels with the change but outside the body, as a separate argument. Invalidating
  // the follows afterwards fetches the new version, which the next toggle has to send.
  const follow = useMutation(
    ({ type, sourceId, following, version }: TodayMomentsSource & { following: boolean; version: number }) =>
      source.updateSourceFollow(id, { type, sourceId, following }, version),
    { invalidates: [MOMENT_POSTS_KEY, momentDetailKey(id, "follows")] },
  );
  return (
    <div className="mt-2 rounded-lg border border-line px-3 py-2.5">
      <AsyncView query={evidence} skeleton={<Skeleton className="my-2 w-2/3" />}>
        {({ sources }) =>
          sources.length === 0 ? (
            <p className="text-sm text-muted">{t("todayMoments.evidence.none")}</p>
          ) : (
            <ul className="grid gap-3">
              {sources.map((each) => {
                const { type, sourceId, title } = each.source;
                // Type and sourceId together identify a source, here as in the React key below. A
                // source without a matching follow entry gets no switch.
                const state = follows.data?.find(
                  (one) => one.source.type === type && one.source.sourceId === sourceId,
                );
                return (
                  <li key={`${type}:${sourceId}`} className="grid gap-1.5">
                    <div className="flex items-center gap-2">
                      <span className="min-w-0 grow truncate text-sm font-medium" title={title}>
                        {title}
                      </span>
                      {state && (
                        <label className="flex shrink-0 items-center gap-2 text-sm text-muted">
                          {t("todayMoments.follow")}
                          <Switch
                            size="compact"
                            checked={follow.pendingInputs[0]?.following ?? state.following}
                            disabled={follow.isPending}
                            onCheckedChange={(following) =>
                              follow.mutate({ ...each.source, following, version: state.version })
                            }
                          />
                        </label>
                      )}
                    </div>
                    <SourceQuotes quotes={quotesOf(each, t, format)} />
                    {each.evidenceState === "recorded" && (
                      <p className="text-sm text-muted">
                        {t("todayMoments.evidence.recorded", { time: format.dateTime(each.recordedAt) })}
                      </p>
                    )}
                  </li>
                );
              })}
            </ul>
          )
        }
      </AsyncView>
    </div>
  );
}

/** The sources that a text names by their whole titles. */
const namedIn = (text: string, sources: readonly TodayMomentsSource[]) =>
  sources.filter(({ title, type }) => type !== "NEWS" && text.includes(title));

/** A moment's text, in which the sources that it names open. */
export function MomentText({
  text,
  post: { sources },
  source,
}: MomentEvidenceProps & { readonly text: string }) {
  // Takes the first match in the order of the sources, not of the text: with sources A and B, a
  // text that mentions B before A still opens A. Further named sources stay plain text here and
  // are offered by MomentSourceLinks. News is never matched.
  const [named] = namedIn(text, sources);
  if (!named) return text;
  // The title is known to occur, so the index is never -1; only its first occurrence becomes a
  // button. In "Ship Atlas today" with the title "Atlas", start is 5, and the text resumes at 5 +
  // 5 = 10 with " today".
  const start = text.indexOf(named.title);
  return (
    <>
      {text.slice(0, start)}
      <button
        type="button"
        className="inline rounded-sm text-left text-accent-ink underline-offset-3 hover:underline"
        onClick={() => source.openSource(named)}
      >
        {named.title}
      </button>
      {text.slice(start + named.title.length)}
    </>
  );
}

/**
 * Shared by the anchor and the button below, so that news and other sources look alike in the row.
 */
const linkClass =
  "flex h-7 max-w-72 items-center gap-1.5 rounded-md bg-fill px-2 text-sm text-muted hover:text-ink";

/** What a moment is about beyond what its text names. */
export function MomentSourceLinks({
  text,
  post: { sources },
  source,
}: MomentEvidenceProps & { readonly text: string }) {
  // Must pick the same source as MomentText does, since that one is already clickable in the text
  // and is left out here.
  const [named] = namedIn(text, sources);
  // Compares by reference, which works because namedIn filters the same array and hands back its
  // own objects. If the text names nothing, named is undefined and all sources remain.
  const others = sources.filter((each) => each !== named);
  if (others.length === 0) return undefined;
  return (
    <div className="mt-2.5 flex flex-wrap items-center gap-1.5">
      {others.map((each) => {
        const { type, sourceId, title, url } = each;
        const content = (
          <>
            {decorativeIcon(SOURCE_ICONS[type])}
            <span className="truncate">{title}</span>
          </>
        );
        const key = `${type}:${sourceId}`;
        // News leads out to its url in a new tab; the other types are opened through the port, as
        // in MomentText.
        return type === "NEWS" ? (
          <a key={key} href={url} target="_blank" rel="noreferrer" title={title} className={linkClass}>
            {content}
          </a>
        ) : (
          <button
            key={key}
            type="button"
            title={title}
            className={linkClass}
            onClick={() => source.openSource(each)}
          >
            {content}
          </button>
        );
      })}
    </div>
  );
}
