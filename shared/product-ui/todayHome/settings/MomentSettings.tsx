/*
 * Holds the settings for moments: whether they are written, which kinds, how many a day, and which
 * sources the member follows. The policy is one versioned record handled by `useSetting`, and the
 * kinds and the limit are shown only while moments are enabled. The followed sources are a
 * separate paged list with its own mutation, rendered outside the policy's `AsyncView`, so they do
 * not depend on the policy having loaded. Keys of both start with `MOMENTS_KEY`.
 */
import type { TodayMomentsPolicy } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import type { TodayMomentSourceFollow } from "@corvane/client-sdk/todayHome/moments/follows.ts";
import { TODAY_MOMENT_KINDS } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useCursorQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { MOMENTS_KEY } from "../keys.ts";
import { SOURCE_ICONS } from "../moments/MomentSources.tsx";
import type { MomentsSource } from "../moments/port.ts";
import { DailyLimitRow } from "./DailyLimitRow.tsx";
import { useSetting } from "./useSetting.ts";

/**
 * Used both for the request and to work out whether another page exists, so the two cannot drift
 * apart.
 */
const PAGE_SIZE = 20;
/**
 * Presets only; `DailyLimitRow` adds a stored limit that is not among them.
 */
const LIMITS = [3, 5, 8, 12, 20, 50];

/**
 * The list of followed sources, each with a button to unfollow it. It renders nothing while
 * loading or when there is none to show, so no empty heading appears.
 */
function FollowedSources({ source }: { readonly source: MomentsSource }) {
  const t = useTranslate();
  const follows = useCursorQuery({
    key: [...MOMENTS_KEY, "followed", source.key],
    invalidateOn: [source.onChanged],
    // Pages count from 1. With a total of 45 and 20 to a page, page 1 (20 < 45) leads to 2, page 2
    // (40 < 45) to 3, and page 3 (60) ends the list. A total of exactly 40 ends at page 2, because
    // the comparison is strict.
    async load(page: number = 1) {
      const { items, total } = await source.loadFollowingSources({ page, pageSize: PAGE_SIZE });
      return { items, nextCursor: page * PAGE_SIZE < total ? page + 1 : undefined };
    },
  });
  // Sends the version of the follow entry along with the request, so the entry has to be passed as
  // it was loaded. Invalidating `MOMENTS_KEY` concerns more than this list, since the policy's key
  // begins with it too. One mutation serves all rows, which is why every unfollow button is
  // disabled while a request is pending.
  const unfollow = useMutation(
    ({ source: { type, sourceId }, version }: TodayMomentSourceFollow) =>
      source.updateFollowingSource({ type, sourceId, following: false }, version),
    { invalidates: [MOMENTS_KEY] },
  );
  // Entries may carry `following: false`; those are left out.
  const followed = follows.data?.filter(({ following }) => following);
  if (!followed?.length) return undefined;
  return (
    <SettingsRow
      stacked
      label={t("todayHome.settings.followed")}
      description={t("todayHome.settings.followedHint")}
    >
      <ul>
        {followed.map((each) => (
          <li key={`${each.source.type}:${each.source.sourceId}`} className="flex min-h-9 items-center gap-2">
            {decorativeIcon(SOURCE_ICONS[each.source.type], "text-muted")}
            <span className="min-w-0 grow truncate" title={each.source.title}>
              {each.source.title}
            </span>
            <TextButton
              className="shrink-0 text-sm"
              disabled={unfollow.isPending}
              onClick={() => unfollow.mutate(each)}
            >
              {t("todayMoments.menu.unfollow")}
            </TextButton>
          </li>
        ))}
      </ul>
      <LoadMore query={follows} />
    </SettingsRow>
  );
}

/** Which moments the companion writes, and how many. */
export function MomentSettings({ source }: { readonly source: MomentsSource }) {
  const t = useTranslate();
  // The source key is part of the query key, so policies of different sources are kept apart.
  const { query, change } = useSetting<TodayMomentsPolicy>({
    key: [...MOMENTS_KEY, "policy", source.key],
    load: source.loadPolicy,
    // `useSetting` hands over the whole record, whereas `updatePolicy` takes the version as a
    // separate argument; it is split off here.
    save: ({ version, ...policy }) => source.updatePolicy(policy, version),
    onChanged: source.onChanged,
  });
  // Ticking a kind rebuilds `kinds` by filtering `TODAY_MOMENT_KINDS`: the ticked kind follows the
  // checkbox, the others keep their state. The result therefore has the constant's order and no
  // duplicates, whatever the order of the clicks. The `kinds` it starts from already include
  // changes still being saved, so two quick clicks add up rather than undo each other.
  return (
    <SettingsSection title={t("todayMoments.tab")}>
      <AsyncView query={query}>
        {({ enabled, kinds, dailyLimit }) => (
          <>
            <SettingsRow
              label={t("todayHome.settings.moments")}
              description={t("todayHome.settings.momentsHint")}
            >
              <Switch checked={enabled} onCheckedChange={(next) => change({ enabled: next })} />
            </SettingsRow>
            {enabled && (
              <>
                <SettingsRow stacked label={t("todayHome.settings.kinds")}>
                  <div
                    role="group"
                    aria-label={t("todayHome.settings.kinds")}
                    className="flex flex-wrap gap-x-5 gap-y-1.5"
                  >
                    {TODAY_MOMENT_KINDS.map((kind) => (
                      <Checkbox
                        key={kind}
                        checked={kinds.includes(kind)}
                        onCheckedChange={(checked) =>
                          change({
                            kinds: TODAY_MOMENT_KINDS.filter((each) =>
                              each === kind ? checked : kinds.includes(each),
                            ),
                          })
                        }
                      >
                        {t(`todayMoments.kind.${kind}`)}
                      </Checkbox>
                    ))}
                  </div>
                </SettingsRow>
                <DailyLimitRow
                  label={t("todayHome.settings.dailyMoments")}
                  value={dailyLimit}
                  limits={LIMITS}
                  onChange={(next) => change({ dailyLimit: next })}
                />
              </>
            )}
          </>
        )}
      </AsyncView>
      <FollowedSources source={source} />
    </SettingsSection>
  );
}
