/*
 * Renders a session's history as a scrolling log, split into segments at the user's messages.
 * Entries come from the history store's snapshot, and each segment gets the files, linked content
 * and live state that belong to it. The scroller follows the end or goes to a focused entry, and
 * reports whether it is following. A message just sent is drawn as pending until the history holds
 * it, and meanwhile no segment counts as live. The outer component provides the contexts and
 * remounts the view for another session, so scroll state isn't carried over.
 */
import { isDeliveredCopy } from "@corvane/client-sdk/workbench/outputFiles.ts";
import { splitAtUserMessages } from "@corvane/client-sdk/transcript/entryPasses.ts";
import { hideWrappedUserMessageEchoes } from "@corvane/client-sdk/transcript/userEchoes.ts";
import { attachPromptLinkedItems } from "@corvane/client-sdk/transcript/promptLinks.ts";
import { namesAddress } from "@corvane/client-sdk/text/namedAddresses.ts";
import { typedText, type StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import {
  isWorkbenchFollowupMessage,
  isWorkbenchSteeringMessageId,
} from "@corvane/client-sdk/workbench/messageIds.ts";
import ArrowDown from "lucide-react/icons/arrow-down";
import {
  createContext,
  Fragment,
  use,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { LoadingState } from "../components/feedback/AsyncView.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { KnownAddressContext } from "../components/text/WebLink.tsx";
import { useStableCallback } from "../data/useStableCallback.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { ResourceScope } from "../preview/resourceScope.tsx";
import type { TranscriptHistory } from "./history/transcriptHistory.ts";
import { UserMessage } from "./messages.tsx";
import { WorkingNotice } from "./notices.tsx";
import { ProducedFilesContext } from "./SaveReplyButton.tsx";
import { TranscriptScroller } from "./scrolling/transcriptScroller.ts";
import { Segment } from "./Segment.tsx";
import { useSaidAnswers } from "./useSaidAnswers.ts";
import type { PendingSubmission, TranscriptProps } from "./types.ts";

/** Steering and follow-ups join the turn that is running. */
const beginsTurn = (entry: StructuredHistoryEntry | undefined) =>
  entry?.kind === "user-message" &&
  !isWorkbenchSteeringMessageId(entry.messageId) &&
  !isWorkbenchFollowupMessage(entry);

function isStored({ prompt, at }: PendingSubmission, entries: readonly StructuredHistoryEntry[]): boolean {
  const last = entries.findLast((entry) => entry.kind === "user-message");
  // For a submission made at 1000, a last user message at 1005 counts whatever its text, while one
  // at 990 counts only if its text equals the prompt.
  return last !== undefined && (last.at >= at || last.text === prompt);
}

function useScrolling(history: TranscriptHistory, { focus, pendingSubmission }: TranscriptProps) {
  const [isFollowing, setFollowing] = useState(true);
  // The initializer runs only on mount, so the scroller keeps the history it was given then. The
  // key by session id in `Transcript` is what gives another session a scroller of its own.
  const [scroller] = useState(() => new TranscriptScroller(history, setFollowing));
  const [revealed, setRevealed] = useState<TranscriptProps["focus"]>();
  const sentAt = pendingSubmission?.at;
  /** What has been scrolled to: a hidden page comes back where it was left. */
  const reached = useRef<{ focus?: TranscriptProps["focus"]; sentAt?: number | undefined }>({});
  useEffect(() => {
    let active = true;
    // Scrolling waits until `reveal` has finished, by way of the state set here. The flag drops
    // the result if the focus has changed meanwhile, so a slow earlier request can't override a
    // later one.
    if (focus?.sequence !== undefined && reached.current.focus !== focus)
      void history.reveal(focus.sequence).then(() => active && setRevealed(focus));
    return () => void (active = false);
  }, [history, focus]);
  useLayoutEffect(() => {
    // Compared by identity: the same focus object scrolls once, while a new object with the same
    // sequence scrolls again.
    if (revealed?.sequence === undefined || reached.current.focus === revealed) return;
    reached.current.focus = revealed;
    scroller.focus(revealed.sequence);
  }, [scroller, revealed]);
  // The time of the submission identifies it, so each one moves to the end once and later renders
  // leave the member's position alone. When the submission is cleared, nothing moves.
  useLayoutEffect(() => {
    if (sentAt === undefined || reached.current.sentAt === sentAt) return;
    reached.current.sentAt = sentAt;
    scroller.follow();
    void history.reveal();
  }, [history, scroller, sentAt]);
  return { scroller, isFollowing };
}

/** Earlier entries load as it comes into view. Out of sight it would cost processor time all day. */
function EarlierSpinner() {
  const place = useRef<HTMLDivElement>(null);
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    // Without an `IntersectionObserver` the spinner just never shows.
    if (!place.current || typeof IntersectionObserver === "undefined") return undefined;
    const observer = new IntersectionObserver((entries) =>
      setSeen(entries.some(({ isIntersecting }) => isIntersecting)),
    );
    observer.observe(place.current);
    return () => observer.disconnect();
  }, []);
  // The wrapper keeps its size while the spinner is absent, so that the observer has something to
  // watch and the entries below don't shift.
  return (
    <div ref={place} className="mx-auto my-2 size-4 text-muted">
      {isSeen && <Spinner />}
    </div>
  );
}

interface SegmentPlace {
  readonly sessionId: string;
  /** The sequences of a message and of the last entry that followed it. */
  readonly from: number;
  /**
   * Inclusive, and equal to `from` when nothing followed the message.
   */
  readonly to: number;
}

/** Shown after a message and its answer, for what they have changed. Keep it stable. */
export const AfterSegmentContext = createContext<((place: SegmentPlace) => ReactNode) | undefined>(undefined);

function TranscriptView(props: TranscriptProps) {
  const { history, running, pendingSubmission, outputs, focus, renderUserText, promptLinkedItems, actions } =
    props;
  const t = useTranslate();
  // React compares snapshots by identity, so `getSnapshot` must return the same object until
  // something has changed; a fresh one on each call would render without end.
  const { entries, loaded, hasMoreBefore, hasMoreAfter, failure } = useSyncExternalStore(
    history.subscribe,
    history.getSnapshot,
  );
  const { scroller, isFollowing } = useScrolling(history, props);
  const root = useRef<HTMLDivElement>(null);
  useSaidAnswers(root, running, history);
  const renderAfter = use(AfterSegmentContext);
  const segments = useMemo(() => splitAtUserMessages(hideWrappedUserMessageEchoes(entries)), [entries]);
  const [firstSequence, lastSequence] = [entries[0]?.sequence, entries.at(-1)?.sequence];
  // Runs before the browser paints whenever entries were added or removed at either end. Text that
  // grows within the last entry changes neither number and doesn't trigger it.
  useLayoutEffect(() => scroller.settle(), [scroller, firstSequence, lastSequence]);

  const pending = pendingSubmission && !isStored(pendingSubmission, entries) ? pendingSubmission : undefined;
  // While later entries aren't loaded, the last segment here isn't the one being worked on, so
  // nothing is shown as live.
  const isLive = running && !hasMoreAfter;
  // Steering and follow-ups open segments of their own but no turn. With a question, a steering
  // message and a follow-up in segments 0, 1 and 2, this gives 0 and all three are live. If no
  // segment begins a turn, -1 becomes 0.
  const turnStart = Math.max(
    0,
    segments.findLastIndex(([first]) => beginsTurn(first)),
  );
  // The result is read by segment index below, and at `segments.length` for what comes after the
  // last segment.
  const linked = attachPromptLinkedItems(
    segments.flatMap(([first]) => first ?? []),
    promptLinkedItems ?? [],
    pending,
  );
  const files = useMemo(
    () =>
      outputs?.files.filter(
        ({ historySequence, path }) => historySequence !== undefined && !isDeliveredCopy(path),
      ) ?? [],
    [outputs],
  );
  const jumpToEnd = () => {
    scroller.follow();
    void history.reveal();
  };

  return (
    <div ref={root} data-slot="transcript" className="relative flex min-h-0 min-w-0 grow flex-col">
      <div
        ref={scroller.attach}
        role="log"
        aria-live="off"
        aria-label={t("desktop.workbench.transcript.label")}
        tabIndex={0}
        className="relative min-h-0 grow overflow-y-auto px-4 -outline-offset-2 [overflow-anchor:none] [scrollbar-gutter:stable_both-edges]"
      >
        <div className="mx-auto flex min-h-full max-w-200 flex-col py-4 *:shrink-0">
          {hasMoreBefore && !failure && <EarlierSpinner />}
          {!loaded && !failure && !pending && <LoadingState />}
          {loaded && entries.length === 0 && !pending && props.empty}
          {segments.map((segment, index) => {
            const [from = 0, to = 0] = [segment[0]?.sequence, segment.at(-1)?.sequence];
            // Both ends count: a segment from 12 to 18 holds 18 but not 19. A missing sequence
            // becomes -1, which falls below sequences that start at zero or above.
            const holds = (sequence = -1) => sequence >= from && sequence <= to;
            // Retrying and configuring models are offered only at the true end of the
            // conversation, not above a pending message or later entries that aren't loaded.
            const isLast = index === segments.length - 1 && !pending && !hasMoreAfter;
            const { sessionId } = history;
            return (
              <Fragment key={from}>
                <Segment
                  entries={segment}
                  live={isLive && !pending && index >= turnStart}
                  files={files.filter(({ historySequence }) => holds(historySequence))}
                  linked={linked.get(index)?.[0]?.content}
                  focusedSequence={holds(focus?.sequence) ? focus?.sequence : undefined}
                  renderUserText={renderUserText}
                  onRetry={isLast ? props.onRetry : undefined}
                  onConfigureModels={isLast ? props.onConfigureModels : undefined}
                />
                {sessionId !== undefined && renderAfter?.({ sessionId, from, to })}
              </Fragment>
            );
          })}
          {pending && (
            <UserMessage
              message={{ text: pending.prompt, at: pending.at, attachments: pending.attachments }}
              renderText={renderUserText}
            />
          )}
          {linked.get(segments.length)?.[0]?.content}
          <div className="min-h-7">
            {pending ? (
              <WorkingNotice segment={[]} since={pending.at} />
            ) : (
              isLive &&
              segments[turnStart]?.[0] && (
                <WorkingNotice
                  segment={segments.at(-1) ?? []}
                  since={attemptStart(segments.slice(turnStart).flat())}
                />
              )
            )}
          </div>
          {props.children}
        </div>
      </div>
      {failure && (
        <Alert
          tone="warning"
          className="absolute inset-x-4 top-2 mx-auto max-w-200"
          action={
            <Button size="compact" onClick={() => void history.refresh()}>
              {t("common.retry")}
            </Button>
          }
        >
          {actions.errorMessage?.(failure.error) ?? t("common.error.unknown")}
        </Alert>
      )}
      {(!isFollowing || hasMoreAfter) && (
        <IconButton
          tone="secondary"
          icon={ArrowDown}
          label={t("desktop.workbench.transcript.jumpToEnd")}
          className="absolute inset-x-0 bottom-3 mx-auto rounded-full animate-fade"
          onClick={jumpToEnd}
        />
      )}
    </div>
  );
}

/** The scrolling conversation. It fills a flex column. */
export function Transcript(props: TranscriptProps) {
  const { history, outputs } = props;
  // An address is known if the user typed it or a source of the outputs names it. The snapshot is
  // read at the time of the call, so new entries count without changing the callback.
  const isKnown = useCallback(
    (address: string) =>
      history
        .getSnapshot()
        .entries.some((entry) => entry.kind === "user-message" && namesAddress(typedText(entry), address)) ||
      (outputs?.sources.some(({ reference }) => namesAddress(reference, address)) ?? false),
    [history, outputs],
  );
  const readProduced = useStableCallback(() => outputs?.files ?? []);
  return (
    <ResourceScope {...props}>
      <KnownAddressContext value={isKnown}>
        <ProducedFilesContext value={readProduced}>
          <TranscriptView key={history.sessionId} {...props} />
        </ProducedFilesContext>
      </KnownAddressContext>
    </ResourceScope>
  );
}

/** A retry adds no message, and the time since the failure was not spent working. */
function attemptStart(turn: readonly StructuredHistoryEntry[]): number {
  // With a message at 100, an error at 200, a status at 205 and a reply at 210, the result is 210.
  // Without an error the index is -1, so the search covers the whole turn and finds the message at
  // 100.
  const failure = turn.findLastIndex(({ kind }) => kind === "error");
  const first = turn.slice(failure + 1).find(({ kind }) => kind !== "status");
  // Right after a failure there may be nothing but status entries, or nothing at all; then the
  // time of the last entry serves. An empty turn gives 0.
  return (first ?? turn.at(-1))?.at ?? 0;
}
