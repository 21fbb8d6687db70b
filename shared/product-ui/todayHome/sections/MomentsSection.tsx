/*
 * Shows the feed of moments, or one opened moment in its place, and reports as read what has come
 * into view. The feed is mounted for one source and mounted anew when that source's key changes.
 * The paged list and the single post have query keys with the same beginning, which is also the
 * key a refresh invalidates. Both views hand the posts they have seen to one reading hook, so ids
 * noted in one aren't lost on going to the other.
 */
import { TODAY_MOMENT_VIEWS, type TodayMomentView } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import ImageIcon from "lucide-react/icons/image";
import RefreshCw from "lucide-react/icons/refresh-cw";
import { useEffect, useMemo, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useCursorQuery, useQuery } from "../../data/useQuery.ts";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { useTodayHome } from "../context.ts";
import { MOMENT_POSTS_KEY } from "../keys.ts";
import { createMomentFeed } from "../moments/feedPages.ts";
import { MomentPost } from "../moments/MomentPost.tsx";
import type { MomentsSource } from "../moments/port.ts";
import { Publisher } from "../moments/Publisher.tsx";

const ERRORS = { fallback: "todayMoments.loadFailed" } as const;

const PostSkeleton = () => (
  <div className="grid gap-7 py-5">
    {[0, 1, 2].map((index) => (
      <div key={index} className="flex gap-3">
        <Skeleton className="size-9 rounded-full" />
        <div className="grid grow gap-2.5">
          <Skeleton className="w-1/3" />
          <Skeleton className="w-11/12" />
          <Skeleton className="w-2/3" />
        </div>
      </div>
    ))}
  </div>
);

/** What has come into view is read, once there is something unread. */
function useReading({ unreadCount = 0, markRead }: MomentsSource): (postId: string) => void {
  const { companionSource } = useTodayHome();
  // Made once per mounted feed and changed in place, so noting a post causes no render.
  const [seen] = useState(() => new Set<string>());
  const readSeen = useStableCallback(() => {
    // With a count of 0 the ids stay in the set and wait. With a count of 3 and two posts seen,
    // both are sent and the set is emptied.
    if (unreadCount === 0 || seen.size === 0) return;
    const postIds = [...seen];
    // Copied and emptied before the calls go out, so that another run right after this one finds
    // nothing and sends no id twice.
    seen.clear();
    // They stay unread until the next visit if this fails.
    for (const postId of postIds) markRead(postId).catch(() => undefined);
    // The companion gets the ids as one list, while the source is called once for each. A failure
    // of either is swallowed and doesn't hold up the other.
    companionSource?.readMomentMessages(postIds).catch(() => undefined);
  });
  // Runs again when the count changes, which sends the ids that were seen while nothing was
  // unread.
  useEffect(() => readSeen(), [readSeen, unreadCount]);
  // Three posts reported in a row queue three microtasks: the first sends all three ids, and the
  // other two stop at the empty set.
  return useStableCallback((postId: string) => {
    seen.add(postId);
    // All that come into view together are read together.
    queueMicrotask(readSeen);
  });
}

/** One moment by itself, as a notification or a follow-up asks for it. */
function RequestedPost({
  postId,
  source,
  onSeen,
  onOpen,
  onClose,
}: {
  readonly postId: string;
  readonly source: MomentsSource;
  readonly onSeen: (postId: string) => void;
  readonly onOpen: (postId: string) => void;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const post = useQuery({
    key: [...MOMENT_POSTS_KEY, postId],
    invalidateOn: [source.onChanged],
    load: () => source.loadPost(postId),
  });
  return (
    <div className="py-2">
      <Button tone="ghost" size="compact" icon={ArrowLeft} className="-ml-2 text-muted" onClick={onClose}>
        {t("todayMoments.allPosts")}
      </Button>
      <AsyncView query={post} errors={ERRORS} skeleton={<PostSkeleton />}>
        {(shown) => <MomentPost post={shown} source={source} onSeen={onSeen} onOpen={onOpen} />}
      </AsyncView>
    </div>
  );
}

function Feed({ source }: { readonly source: MomentsSource }) {
  const t = useTranslate();
  const visible = useDocumentTabVisible();
  const { requestedMoment } = useTodayHome();
  const [view, setView] = useState<TodayMomentView>("all");
  // An id here puts that post in place of the feed, and undefined shows the feed. A request that
  // is already there on mounting is opened at once.
  const [opened, setOpened] = useState(requestedMoment?.postId);
  const [lastNonce, setLastNonce] = useState(requestedMoment?.nonce);
  // State is set during the render, so React starts over before it paints the old view. The nonce
  // is compared and not the post id: the same post asked for with nonce 1 and then 2 opens again
  // even if it was closed in between. Storing the nonce is what ends the repetition.
  if (requestedMoment && requestedMoment.nonce !== lastNonce) {
    setLastNonce(requestedMoment.nonce);
    setOpened(requestedMoment.postId);
  }
  // Called above the early return for an opened post, since hooks must run in the same order in
  // every render and both views need the same set.
  const onSeen = useReading(source);
  // The reader has the view closed over, so another view gets a reader of its own, while renders
  // with the same loadPage and view keep the present one.
  const readPage = useMemo(
    () => createMomentFeed((page, pageSize) => source.loadPage({ page, pageSize, view })),
    // The source is another one with every unread moment.
    // oxlint-disable-next-line react/exhaustive-deps
    [source.loadPage, view],
  );
  const posts = useCursorQuery({
    key: [...MOMENT_POSTS_KEY, "feed", source.key, view],
    enabled: visible,
    keepPrevious: true,
    invalidateOn: [source.onChanged],
    // The first call brings no cursor and so reads page 1.
    load: (page: number = 1) => readPage(page),
  });
  const refresh = useMutation(source.refresh, {
    invalidates: [MOMENT_POSTS_KEY],
    errors: ERRORS,
    // Something is said when nothing was published; otherwise the invalidated feed shows what
    // came.
    onSuccess: ({ published }) =>
      published === 0 ? productToast.info(t("todayMoments.refresh.none")) : undefined,
  });
  // Runs the same mutation as the icon button above the feed, so both are busy together.
  const look = (
    <Button busy={refresh.isPending} onClick={() => refresh.mutate()}>
      {t("todayMoments.refresh")}
    </Button>
  );
  // Keyed by id, so that going from one opened post to another starts with fresh state. A post
  // opened from here replaces the one shown, and closing leads back to the feed.
  if (opened !== undefined)
    return (
      <RequestedPost
        key={opened}
        postId={opened}
        source={source}
        onSeen={onSeen}
        onOpen={setOpened}
        onClose={() => setOpened(undefined)}
      />
    );
  // When "all" is empty a refresh is offered; when another view is empty the button leads back to
  // "all", where there may still be posts.
  return (
    <>
      <Publisher source={source} />
      <div className="flex items-center gap-2 pt-3">
        <SegmentedControl
          aria-label={t("todayMoments.views")}
          value={view}
          onValueChange={setView}
          choices={TODAY_MOMENT_VIEWS.map((value) => ({ value, label: t(`todayMoments.view.${value}`) }))}
        />
        <IconButton
          icon={RefreshCw}
          label={t("todayMoments.refresh")}
          className="ml-auto"
          busy={refresh.isPending}
          onClick={() => refresh.mutate()}
        />
      </div>
      <AsyncView
        query={posts}
        errors={ERRORS}
        skeleton={<PostSkeleton />}
        empty={
          <EmptyState
            icon={ImageIcon}
            title={t(`todayMoments.empty.${view}`)}
            description={view === "all" && t("todayMoments.empty.hint")}
            action={
              view === "all" ? (
                look
              ) : (
                <Button onClick={() => setView("all")}>{t("todayMoments.allPosts")}</Button>
              )
            }
          />
        }
      >
        {(items) => (
          <div className="divide-y divide-line">
            {items.map((post) => (
              <MomentPost
                key={post.id}
                post={post}
                source={source}
                onSeen={onSeen}
                onOpen={setOpened}
                newestId={items[0]?.id}
              />
            ))}
          </div>
        )}
      </AsyncView>
      <LoadMore query={posts} />
    </>
  );
}

/** What is new in the member's work, told by the companion. */
export function MomentsSection() {
  const { momentsSource } = useTodayHome();
  // Another key resets the chosen view, the opened post and the ids seen so far.
  return (
    momentsSource && (
      <div className="w-full max-w-160 pb-10">
        <Feed key={momentsSource.key} source={momentsSource} />
      </div>
    )
  );
}
