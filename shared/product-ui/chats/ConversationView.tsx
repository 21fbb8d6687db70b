import { namesAddress } from "@corvane/client-sdk/text/namedAddresses.ts";
import { shortcutKey } from "@corvane/localization/keyboard.ts";
import ArrowDown from "lucide-react/icons/arrow-down";
import {
  memo,
  useCallback,
  useDeferredValue,
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  type SyntheticEvent,
} from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { useSaidEntries } from "../components/feedback/useSaidEntries.ts";
import { ErrorState, LoadingState } from "../components/feedback/AsyncView.tsx";
import { Skeleton, skeletonLineWidth } from "../components/feedback/Skeleton.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { KnownAddressContext } from "../components/text/WebLink.tsx";
import { errorMessage } from "../data/errorMessage.ts";
import { useStableCallback } from "../data/useStableCallback.ts";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { lastVisibleSequence } from "../transcript/scrolling/anchors.ts";
import { TranscriptScroller } from "../transcript/scrolling/transcriptScroller.ts";
import { unreadLabel } from "./ChatRow.tsx";
import type { Outbox, OutgoingMessage } from "./composer/outbox.ts";
import { chatErrors } from "./errors.ts";
import { spokenText } from "./messages/content.ts";
import type { MessageCommands } from "./messages/MessageActions.tsx";
import { MessageRow } from "./messages/MessageRow.tsx";
import { OutgoingRow } from "./messages/OutgoingRow.tsx";
import { dayKey, dayLabel } from "./messages/timeLabel.ts";
import type { ChatTimeline, TimelineSnapshot } from "./timeline/chatTimeline.ts";
import { useChatScope, type ChatMessage } from "./types.ts";

const SAME_SENDER_MS = 5 * 60_000;
/** Of the height: where the first unread message stands when a chat opens. */
const UNREAD_SHARE_ABOVE = 0.25;
const SCROLL_REST_MS = 120;
const ROW = "[data-workbench-message-sequence]";

export interface ConversationHandle {
  /** Gives the newest message the focus. */
  enter(): void;
  reveal(sequence: number): void;
}

export interface ConversationViewProps {
  readonly ref?: Ref<ConversationHandle>;
  readonly label: string;
  /** Give each conversation its own `key`. */
  readonly timeline: ChatTimeline;
  readonly outbox: Pick<Outbox, "getSnapshot" | "subscribe" | "retry" | "discard">;
  readonly conversationId: string;
  readonly viewer: Pick<ChatMessage, "senderId" | "senderName" | "senderAvatarObjectId">;
  readonly commands: MessageCommands;
  /** Knows the ids of the selected messages; undefined unless messages are being selected. */
  readonly selection?: Pick<ReadonlySet<string>, "has"> | undefined;
  readonly onToggle?: ((message: ChatMessage) => void) | undefined;
  /** The reader has seen everything up to here. */
  readonly onSeen: (sequence: number) => void;
  /** Where Escape leads: back to the composer. */
  readonly onLeave: () => void;
  readonly empty: ReactNode;
  /** Beside "12 new", such as the button that sums them up. */
  readonly unreadAction?: ReactNode;
  /** Below a message: the work that it started. Keep it stable. */
  readonly renderBelow?: ((message: ChatMessage) => ReactNode) | undefined;
  /** At the end, such as an answer that is being written. */
  readonly children?: ReactNode;
}

const continuesSender = (previous: ChatMessage | undefined, message: ChatMessage) =>
  previous !== undefined &&
  previous.senderType !== "SYSTEM" &&
  previous.senderId === message.senderId &&
  Date.parse(message.createdAt) - Date.parse(previous.createdAt) < SAME_SENDER_MS;

const Divider = ({ accent, children }: { readonly accent?: boolean; readonly children: ReactNode }) => (
  <div
    data-accent={accent}
    className="flex items-center gap-4 px-6 py-2 text-sm text-muted before:h-px before:grow before:bg-line after:h-px after:grow after:bg-line data-accent:text-accent-ink data-accent:before:bg-accent-ink/50 data-accent:after:bg-accent-ink/50"
  >
    {children}
  </div>
);

const placeholder = (
  <div className="grid gap-6 px-6 py-4">
    {Array.from({ length: 7 }, (_, index) => (
      <div key={index} className="flex gap-2.5">
        <Skeleton className="size-8 rounded-full" />
        <div className="grid grow gap-2 pt-1">
          <Skeleton className="w-24" />
          <Skeleton className={skeletonLineWidth(index)} />
        </div>
      </div>
    ))}
  </div>
);

interface RowsProps extends Pick<
  ConversationViewProps,
  "timeline" | "commands" | "selection" | "unreadAction" | "renderBelow"
> {
  readonly snapshot: TimelineSnapshot;
  readonly activeId: string | undefined;
  readonly onToggle: (message: ChatMessage) => void;
  readonly onOpenQuoted: (messageId: string) => void;
}

interface ArticleProps {
  readonly message: ChatMessage;
  readonly children: (bodyId: string) => ReactNode;
}

/** A message that the arrow keys reach. It is named by who speaks, and what. */
function Article({ message, children }: ArticleProps) {
  const { id, sequence, senderName, senderType, recalledAt } = message;
  const [senderId, bodyId] = [useId(), useId()];
  const isSaid = senderType !== "SYSTEM" && !recalledAt;
  return (
    <div
      data-workbench-message-sequence={sequence}
      data-message-id={id}
      tabIndex={-1}
      aria-labelledby={isSaid ? `${senderId} ${bodyId}` : bodyId}
      role="article"
      className="-outline-offset-2 [contain:layout_style]"
    >
      {isSaid && <span hidden id={senderId} aria-label={`${senderName}:`} />}
      {children(bodyId)}
    </div>
  );
}

const Rows = memo(function Rows(props: RowsProps) {
  const { snapshot, timeline, activeId, selection, unreadAction, ...rowProps } = props;
  const { messages, unread } = snapshot;
  const [t, locale] = [useTranslate(), useLocale()];
  const { viewerId } = useChatScope();
  const firstUnread =
    unread &&
    messages.find(
      ({ sequence, senderId, senderType }) =>
        sequence >= unread.firstSequence && senderId !== viewerId && senderType !== "SYSTEM",
    );
  return messages.map((message, index) => {
    const previous = messages[index - 1];
    const isNewDay = !previous || dayKey(previous.createdAt) !== dayKey(message.createdAt);
    const isFirstUnread = message === firstUnread;
    const { id, replyTo } = message;
    return (
      <Article key={message.clientMessageId ?? id} message={message}>
        {(bodyId) => (
          <>
            {isNewDay && <Divider>{dayLabel(message.createdAt, locale, t)}</Divider>}
            {isFirstUnread && (
              <Divider accent>
                <span className="flex items-center gap-3 font-medium">
                  {unreadLabel(unread?.count ?? 0, t)}
                  {unreadAction}
                </span>
              </Divider>
            )}
            <MessageRow
              {...rowProps}
              message={message}
              bodyId={bodyId}
              continues={
                !isNewDay && !isFirstUnread && replyTo === undefined && continuesSender(previous, message)
              }
              active={id === activeId}
              selected={selection?.has(id)}
              quoted={replyTo === undefined ? undefined : (timeline.findSeen(replyTo) ?? message.quoted)}
            />
          </>
        )}
      </Article>
    );
  });
});

const isOutgoing = (message: OutgoingMessage, id: string, messages: readonly ChatMessage[]) =>
  message.conversationId === id &&
  !messages.some(({ clientMessageId }) => clientMessageId === message.clientMessageId);

/** A conversation that scrolls: on the messages page and in the drawer alike. It fills a flex column. */
export function ConversationView(props: ConversationViewProps) {
  const { label, timeline, outbox, conversationId, viewer, commands, selection, onSeen, onLeave } = props;
  const t = useTranslate();
  const current = useSyncExternalStore(timeline.subscribe, timeline.getSnapshot);
  // A hundred messages at once are drawn in slices, so that typing and scrolling go on.
  const snapshot = useDeferredValue(current);
  // Only once they are drawn: whoever hears a message goes to it at once.
  const isAtEnd = snapshot.loaded && !snapshot.hasMoreAfter;
  useSaidEntries(isAtEnd ? snapshot.messages : undefined, (message) => ({
    id: message.id,
    text: message.senderId === viewer.senderId ? undefined : () => spokenText(message, t),
  }));
  // With the messages, so that the waiting copy goes when the stored one comes.
  const waiting = useDeferredValue(useSyncExternalStore(outbox.subscribe, outbox.getSnapshot));
  const outgoing = useMemo(
    () => waiting.filter((message) => isOutgoing(message, conversationId, snapshot.messages)),
    [waiting, conversationId, snapshot.messages],
  );
  const [isFollowing, setFollowing] = useState(true);
  const [scroller] = useState(() => new TranscriptScroller(timeline, setFollowing));
  const container = useRef<HTMLDivElement>(null);
  const [activeId, setActiveId] = useState<string>();
  const [seen, setSeen] = useState(0);
  const isPlaced = useRef(false);

  const reportSeen = useStableCallback(() => {
    const element = container.current;
    if (!element?.clientHeight || !snapshot.loaded || !isPlaced.current) return;
    // What a reader looks at while another window has the focus stays unread.
    const sequence = document.hasFocus() ? lastVisibleSequence(element) : undefined;
    if (sequence === undefined || sequence <= seen) return;
    setSeen(sequence);
    onSeen(sequence);
  });

  /** The message that was asked for, until it is drawn. */
  const wanted = useRef<number>(undefined);
  const showWanted = () => {
    const sequence = wanted.current;
    if (sequence === undefined || !snapshot.messages.some((message) => message.sequence === sequence)) return;
    wanted.current = undefined;
    scroller.focus(sequence);
  };
  const onCommit = useStableCallback(() => {
    if (!snapshot.loaded) return;
    if (!isPlaced.current) {
      isPlaced.current = true;
      const { unread, hasMoreAfter, messages } = snapshot;
      const first = unread?.firstSequence ?? (hasMoreAfter ? messages.at(-1)?.sequence : undefined);
      if (first !== undefined) scroller.focus(first, UNREAD_SHARE_ABOVE);
    }
    showWanted();
    scroller.settle();
    reportSeen();
  });
  // Here rather than in the rows, whose effects run before the callback knows the new messages.
  useLayoutEffect(onCommit, [onCommit, snapshot.messages, snapshot.loaded]);

  useEffect(() => {
    const events = ["focus", "visibilitychange"] as const;
    for (const event of events) addEventListener(event, reportSeen);
    return () => events.forEach((event) => removeEventListener(event, reportSeen));
  }, [reportSeen]);

  const lastOutgoing = outgoing.at(-1)?.clientMessageId;
  const known = useRef(lastOutgoing);
  const followOutgoing = useStableCallback((current: string | undefined) => {
    const isNew = current !== undefined && current !== known.current;
    // The stored message is lower or higher than the waiting one, which must not pass for scrolling away.
    if (isNew || (current !== known.current && isFollowing)) scroller.follow();
    if (isNew) void timeline.reveal();
    known.current = current;
  });
  useLayoutEffect(() => followOutgoing(lastOutgoing), [followOutgoing, lastOutgoing]);
  useEffect(() => {
    if (isFollowing) timeline.trim();
  }, [isFollowing, timeline, snapshot.messages]);

  const showDrawn = useStableCallback(showWanted);
  const reveal = useStableCallback((sequence: number) => {
    void timeline.reveal(sequence).then(() => {
      const { messages } = timeline.getSnapshot();
      // One that has been deleted is represented by the message before it.
      const shown = messages.findLast((message) => message.sequence <= sequence) ?? messages[0];
      wanted.current = shown?.sequence;
      showDrawn();
    });
  });
  const openQuoted = useStableCallback((messageId: string) => {
    void timeline.locate(messageId).then((sequence) => sequence !== undefined && reveal(sequence));
  });
  /** What members have written here is no agent's doing. */
  const isKnown = useCallback(
    (address: string) =>
      timeline
        .getSnapshot()
        .messages.some(
          ({ senderType, content }) => senderType === "MEMBER" && namesAddress(content, address),
        ),
    [timeline],
  );
  const toggle = useStableCallback((message: ChatMessage) => props.onToggle?.(message));
  const attach = useCallback(
    (element: HTMLDivElement | null) => {
      container.current = element;
      return scroller.attach(element);
    },
    [scroller],
  );
  const rows = () => [...(container.current?.querySelectorAll<HTMLElement>(ROW) ?? [])];
  useImperativeHandle(props.ref, () => ({ enter: () => rows().at(-1)?.focus(), reveal }));

  // What passes below the pointer while scrolling needs no controls.
  const scrolledAt = useRef(-Infinity);
  const pointed = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(pointed.current), []);
  /** A message keeps its controls while a menu or a list hangs on one of them. */
  const change = (id: string | undefined) => {
    const open = container.current?.querySelector(`${ROW} [aria-haspopup][aria-expanded=true]`);
    if (!open) setActiveId(id);
  };
  const activate = ({ target, type }: SyntheticEvent) => {
    const id = (target as Element).closest<HTMLElement>(ROW)?.dataset["messageId"];
    clearTimeout(pointed.current);
    if (id === undefined) return;
    const rest = type === "pointerover" ? scrolledAt.current + SCROLL_REST_MS - performance.now() : 0;
    if (rest > 0) pointed.current = setTimeout(() => change(id), rest);
    else change(id);
  };

  function onKeyDown(event: KeyboardEvent) {
    const row = event.target as HTMLElement;
    if (!row.matches(ROW) || event.ctrlKey || event.metaKey || event.altKey) return;
    const message = snapshot.messages.find(({ id }) => id === row.dataset["messageId"]);
    const all = rows();
    const index = all.indexOf(row);
    const key = shortcutKey(event);
    if (event.key === "ArrowUp") all[index - 1]?.focus();
    else if (event.key === "ArrowDown" && all[index + 1]) all[index + 1]?.focus();
    else if (event.key === "ArrowDown" || event.key === "Escape") onLeave();
    else if (!message || message.recalledAt || message.senderType === "SYSTEM") return;
    else if (key === "r") commands.reply?.(message);
    else if (key === "c") commands.copy?.(message);
    else if (key === "f") commands.forward?.([message]);
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  const { messages, loaded, failure, hasMoreBefore, hasMoreAfter, latestSequence } = snapshot;
  const below = loaded && (!isFollowing || hasMoreAfter) ? Math.max(0, latestSequence - seen) : 0;
  const message = failure && errorMessage(failure.error, chatErrors, t);
  if (message && !loaded) return <ErrorState message={message} onRetry={() => void timeline.open()} />;
  const last = messages.at(-1);
  return (
    <div
      data-slot="conversation"
      data-notification-chat={conversationId}
      className="relative flex min-h-0 min-w-0 grow flex-col"
    >
      <div
        ref={attach}
        role="log"
        aria-live="off"
        aria-label={label}
        tabIndex={0}
        className="min-h-0 grow basis-0 overflow-y-auto -outline-offset-2 [contain:size_layout] [overflow-anchor:none] [scrollbar-gutter:stable]"
        onScroll={() => {
          scrolledAt.current = performance.now();
          reportSeen();
        }}
        onPointerOver={activate}
        onPointerLeave={() => {
          clearTimeout(pointed.current);
          change(undefined);
        }}
        onFocus={activate}
        onKeyDown={onKeyDown}
      >
        <div className="mx-auto flex min-h-full max-w-212 flex-col pt-3 pb-2 *:shrink-0">
          {hasMoreBefore && !failure && <Spinner className="mx-auto my-2 text-muted" />}
          {!loaded && <LoadingState>{placeholder}</LoadingState>}
          {loaded && messages.length === 0 && outgoing.length === 0 && props.empty}
          {/* A short conversation stands above the composer. */}
          <div className="grow" />
          {/* In a block of their own, so that new ones don't lay out all of them again. */}
          <div>
            <KnownAddressContext value={isKnown}>
              <Rows
                snapshot={snapshot}
                timeline={timeline}
                commands={commands}
                selection={selection}
                unreadAction={props.unreadAction}
                renderBelow={props.renderBelow}
                activeId={activeId}
                onToggle={toggle}
                onOpenQuoted={openQuoted}
              />
            </KnownAddressContext>
          </div>
          {!hasMoreAfter &&
            outgoing.map((each, index) => (
              <OutgoingRow
                key={each.clientMessageId}
                message={each}
                viewer={viewer}
                outbox={outbox}
                continues={
                  index > 0 ||
                  (last?.senderId === viewer.senderId &&
                    Date.parse(each.createdAt) - Date.parse(last.createdAt) < SAME_SENDER_MS)
                }
              />
            ))}
          {!hasMoreAfter && props.children}
        </div>
      </div>
      {message && (
        <Alert
          tone="warning"
          className="mx-6 mt-2"
          action={
            <Button size="compact" onClick={() => void timeline.refresh(true)}>
              {t("common.retry")}
            </Button>
          }
        >
          {message}
        </Alert>
      )}
      {loaded && (!isFollowing || hasMoreAfter) && (
        <Button
          size="compact"
          icon={ArrowDown}
          className="absolute inset-x-0 bottom-3 z-10 mx-auto w-fit rounded-full animate-fade"
          aria-label={t("desktop.workbench.transcript.jumpToEnd")}
          onClick={() => {
            scroller.follow();
            void timeline.reveal();
          }}
        >
          {below > 0 && t("groupChat.unread.below", { count: below })}
        </Button>
      )}
    </div>
  );
}
