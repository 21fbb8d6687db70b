/*
 * Draws one post of the feed: its text with translation, pictures, reactions, one optional panel,
 * and below them the work, the thread and the comments. Whether the post has been seen drives the
 * rest: it is reported to the parent and lets the pictures, the work and the thread load.
 * Reactions and preferences go to the source and invalidate the posts, so their lasting state
 * comes back through the post itself. This component owns which panel is open and whether a
 * comment is being written, and hands both down.
 */
import type { TodayMomentsReaction } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import type { TodayMomentsPost } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import Bookmark from "lucide-react/icons/bookmark";
import Heart from "lucide-react/icons/heart";
import MessageCircle from "lucide-react/icons/message-circle";
import Quote from "lucide-react/icons/quote";
import SquareCheckBig from "lucide-react/icons/square-check-big";
import { useEffect, useEffectEvent, useState, type KeyboardEvent } from "react";
import { Button, type ButtonProps } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { cn } from "../../components/cn.ts";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { MOMENT_POSTS_KEY, momentDetailKey } from "../keys.ts";
import { MomentAvatar } from "./MomentAvatar.tsx";
import { MomentComments } from "./MomentComments.tsx";
import { MomentPictures } from "./MomentPictures.tsx";
import { MomentEvidence, MomentSourceLinks, MomentText } from "./MomentSources.tsx";
import { MomentTask } from "./MomentTask.tsx";
import { MomentCorrection, MomentThread } from "./MomentThread.tsx";
import { MomentWork } from "./MomentWork.tsx";
import type { MomentsSource } from "./port.ts";
import { useWasSeen } from "./useWasSeen.ts";

/**
 * The time between two reads while a translation is still pending.
 */
const TRANSLATION_POLL_MS = 3000;

interface MomentPostProps {
  readonly post: TodayMomentsPost;
  readonly source: MomentsSource;
  readonly onSeen: (postId: string) => void;
  readonly onOpen: (postId: string) => void;
  readonly newestId?: string | undefined;
}

/**
 * The class name is taken out and merged with the common look, while the other props come last and
 * can replace the tone or size set here.
 */
const Action = ({ className, ...rest }: ButtonProps) => (
  <Button
    tone="ghost"
    size="compact"
    className={cn("px-2 font-normal text-muted hover:text-ink aria-pressed:bg-transparent", className)}
    {...rest}
  />
);

/** The text in the reader's language, and as it was written. */
function Body({ post, source }: Pick<MomentPostProps, "post" | "source">) {
  const t = useTranslate();
  const locale = useLocale();
  const { originalBody, originalLocale, id } = post;
  const [showsOriginal, setShowsOriginal] = useState(false);
  // Starts true only if the post arrives with its translation under way; otherwise nothing is read
  // until the member asks for one.
  const [isAwaited, setAwaited] = useState(post.bodyState === "pending");
  const translation = useQuery({
    key: momentDetailKey(id, "body", locale),
    enabled: isAwaited,
    pollMs: TRANSLATION_POLL_MS,
    // Each read decides whether another follows. While it says "pending" the query stays enabled
    // and polls; a "ready" or any other state switches it off.
    async load() {
      const read = await source.loadBodyLanguage(id);
      setAwaited(read.state === "pending");
      return read;
    },
  });
  const translate = useMutation(() => source.requestBodyLanguage(id), {
    errors: { fallback: "todayMoments.translate.failed" },
    // The answer to the request is put straight into the query, so a translation that is ready at
    // once shows without another read. If it is pending, the polling above takes over.
    onSuccess(read) {
      translation.setData(read);
      setAwaited(read.state === "pending");
    },
  });
  // Once the post itself brings a ready body, that one counts and the query's result is ignored.
  // Until then the query knows more: with a pending post and a ready read, body and state both
  // come from the read.
  const known = post.bodyState === "ready" ? undefined : translation.data;
  const { body, state: bodyState } = known ?? { body: post.body, state: post.bodyState };
  const isPending = bodyState === "pending" || translate.isPending;
  // The two buttons exclude each other. A ready text that differs from the original can be
  // switched to and fro; a text that isn't ready can be requested, but only where it was written
  // in a language other than the reader's.
  return (
    <>
      <p className="mt-1.5 text-md leading-6 wrap-anywhere whitespace-pre-wrap">
        <MomentText text={showsOriginal ? originalBody : body} post={post} source={source} />
      </p>
      {bodyState === "ready" && originalBody !== body && (
        <TextButton className="text-sm font-normal" onClick={() => setShowsOriginal(!showsOriginal)}>
          {t(`todayMoments.translate.${showsOriginal ? "show" : "original"}`)}
        </TextButton>
      )}
      {bodyState !== "ready" && originalLocale !== locale && (
        <TextButton className="text-sm font-normal" disabled={isPending} onClick={() => translate.mutate()}>
          {t(`todayMoments.translate.${isPending ? "pending" : "start"}`)}
        </TextButton>
      )}
    </>
  );
}

/**
 * One state holds the open panel, so at most one of the three is shown at a time.
 */
type Panel = "evidence" | "task" | "correction";

/** A post with everything that hangs below it. */
export function MomentPost({ post, source, onSeen, onOpen, newestId }: MomentPostProps) {
  const t = useTranslate();
  const { id, publisher, publishedAt, sources, commentCount, following, suppressed } = post;
  const [ref, wasSeen] = useWasSeen<HTMLElement>();
  const [panel, setPanel] = useState<Panel>();
  const [isWriting, setWriting] = useState(false);
  // Likes and saves may overlap, so each call sends only the field that was pressed. Sending both
  // would let a quick save carry an outdated like.
  const react = useMutation((reaction: TodayMomentsReaction) => source.updateReaction(id, reaction), {
    invalidates: [MOMENT_POSTS_KEY],
    concurrent: true,
  });
  const prefer = useMutation(
    (preferences: { following?: boolean; suppressed?: boolean }) => source.updatePreferences(id, preferences),
    { invalidates: [MOMENT_POSTS_KEY] },
  );
  // Lays the reactions still under way over the post, later ones on top, so that a press shows at
  // once. With liked false in the post and { liked: true } and { saved: true } pending, both show
  // as true. When nothing is pending the post's own values show again.
  const { liked, saved } = { ...post, ...Object.assign({}, ...react.pendingInputs) } as typeof post;

  // As an effect event this always calls the latest onSeen, yet a new callback from the parent
  // doesn't run the effect and report the post a second time.
  const noteSeen = useEffectEvent(() => onSeen(id));
  useEffect(() => {
    if (wasSeen) noteSeen();
  }, [wasSeen]);

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    // Keys pressed in the buttons and fields inside the post bubble up to here. Without this
    // check, a space typed in the comment field would toggle the evidence and be swallowed.
    if (event.target !== event.currentTarget) return;
    // Space toggles the evidence and Enter opens the first source. Other keys, and Enter on a post
    // without sources, leave untouched for the handlers further up.
    if (event.key === " ") toggle("evidence");
    else if (event.key === "Enter" && sources[0]) source.openSource(sources[0]);
    else return;
    // Reached only for a key that was used; it stops Space from also scrolling the page.
    event.preventDefault();
  }
  // Choosing the open panel closes it, and choosing another replaces it. The menu's correction
  // entry sets its panel directly, so choosing that twice leaves it open.
  const toggle = (next: Panel) => setPanel(panel === next ? undefined : next);
  // The article takes focus from scripts but not from the Tab key. Its data-home-item attribute is
  // what the J and K keys of the home page look for, so without it they would skip the post.
  return (
    <article
      ref={ref}
      tabIndex={-1}
      data-slot="moment"
      data-home-item=""
      aria-label={t("todayMoments.post", { name: publisher.name })}
      onKeyDown={onKeyDown}
      className={cn(
        "flex gap-3 rounded-sm py-5 outline-none focus-visible:outline-2",
        suppressed && "opacity-70",
      )}
    >
      <MomentAvatar avatar={publisher.avatar} name={publisher.name} />
      <div className="min-w-0 grow">
        <header className="flex min-h-7 items-center gap-2">
          <span className="truncate font-semibold">{publisher.name}</span>
          <RelativeTime value={publishedAt} className="grow text-sm text-muted" />
          <ActionMenu name={publisher.name}>
            {sources.length > 0 && (
              <DropdownMenuItem onSelect={() => prefer.mutate({ following: !following })}>
                {t(`todayMoments.menu.${following ? "unfollow" : "follow"}`)}
              </DropdownMenuItem>
            )}
            <DropdownMenuItem onSelect={() => prefer.mutate({ suppressed: !suppressed })}>
              {t(`todayMoments.menu.${suppressed ? "more" : "fewer"}`)}
            </DropdownMenuItem>
            <DropdownMenuItem onSelect={() => setPanel("correction")}>
              {t("todayMoments.menu.correct")}
            </DropdownMenuItem>
          </ActionMenu>
        </header>
        <Body post={post} source={source} />
        <MomentPictures post={post} source={source} wanted={wasSeen} />
        <MomentSourceLinks text={post.body} post={post} source={source} />
        <div className="mt-1.5 -ml-2 flex flex-wrap items-center gap-0.5">
          <Action
            icon={Heart}
            aria-pressed={liked}
            className={cn(liked && "text-danger-ink [&_svg]:fill-current")}
            onClick={() => react.mutate({ liked: !liked })}
          >
            {t("todayMoments.like")}
          </Action>
          <Action
            icon={Bookmark}
            aria-pressed={saved}
            className={cn(saved && "text-accent-ink [&_svg]:fill-current")}
            onClick={() => react.mutate({ saved: !saved })}
          >
            {t("todayMoments.save")}
          </Action>
          <Action icon={MessageCircle} aria-expanded={isWriting} onClick={() => setWriting(!isWriting)}>
            {commentCount > 0 ? commentCount : t("todayMoments.comment")}
          </Action>
          <Action icon={Quote} aria-expanded={panel === "evidence"} onClick={() => toggle("evidence")}>
            {t("todayMoments.evidence")}
          </Action>
          <Action icon={SquareCheckBig} aria-expanded={panel === "task"} onClick={() => toggle("task")}>
            {t("todayMoments.task")}
          </Action>
        </div>
        {panel === "evidence" && <MomentEvidence post={post} source={source} />}
        {panel === "task" && <MomentTask post={post} source={source} onClose={() => setPanel(undefined)} />}
        {panel === "correction" && (
          <MomentCorrection post={post} source={source} onClose={() => setPanel(undefined)} />
        )}
        <MomentWork post={post} source={source} wanted={wasSeen} />
        <MomentThread post={post} source={source} wanted={wasSeen} onOpen={onOpen} newestId={newestId} />
        <MomentComments post={post} source={source} isWriting={isWriting} onWritingChange={setWriting} />
      </div>
    </article>
  );
}
