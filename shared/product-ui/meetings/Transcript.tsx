/*
 * Renders a transcript as a scrolling list of speaker blocks, with the notes put between them by
 * time and the unfinished sentence last. Transcript works out the order and the active sentence,
 * and the memoized Block skips rendering while the props that it compares stay the same. One ref
 * sits on the active sentence and is shared with the hooks for following and for the keyboard.
 * Given onPlay, sentences and notes act as buttons that play from their time; otherwise they are
 * plain text.
 */
import type { MeetingNote, MeetingTranscript } from "@corvane/client-sdk/meetings/records.ts";
import ArrowDown from "lucide-react/icons/arrow-down";
import CircleHelp from "lucide-react/icons/circle-question-mark";
import StickyNote from "lucide-react/icons/sticky-note";
import { Fragment, memo, useMemo, useRef, type ReactNode, type RefObject } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { Avatar } from "../components/identity/Avatar.tsx";
import { clockTime } from "../components/media/clockTime.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { TranscriptBlock } from "./rules/transcriptBlocks.ts";
import { toneClasses } from "./speakers.ts";
import { useFollowing } from "./useFollowing.ts";
import { SENTENCE, useSentenceKeys } from "./useSentenceKeys.ts";

export interface TranscriptActions {
  /** Absent while there is no recording to play yet. */
  readonly onPlay?: ((atMs: number) => void) | undefined;
  /**
   * When absent, the related questions aren't shown at all.
   */
  readonly onAsk?: ((question: string) => void) | undefined;
  /**
   * When absent, or when a block has no speakerId, the speaker's name is plain text and not a
   * button.
   */
  readonly onNameSpeaker?: ((speakerId: string, label: string) => void) | undefined;
}

interface BlockProps extends TranscriptActions {
  readonly block: TranscriptBlock;
  /**
   * Set only for the block that holds the active sentence. When playback moves from one block to
   * the next, this prop changes for those two and the others can skip rendering.
   */
  readonly activeId: string | undefined;
  /**
   * Attached to the active sentence alone, and only where sentences can be played; elsewhere it
   * stays empty.
   */
  readonly activeRef: RefObject<HTMLElement | null>;
  /** Whether the focus is in this block, whose other controls Tab then reaches. */
  readonly isEntered: boolean;
}

/** A longer transcript is grouped anew, mostly into the same blocks. */
const isSameBlock = (one: TranscriptBlock, other: TranscriptBlock): boolean =>
  one.id === other.id &&
  one.label === other.label &&
  one.tone === other.tone &&
  one.segments.length === other.segments.length &&
  one.segments.every(({ text }, index) => text === other.segments[index]?.text);

/**
 * The comparison at the end lists the props by hand, so a new prop has to be added there or its
 * changes won't show. Callbacks are compared by identity: a parent that passes new functions on
 * each render makes every block render again. The activeRef is left out because Transcript hands
 * down the same ref object throughout.
 */
const Block = memo(
  function Block({ block, activeId, activeRef, isEntered, onPlay, onAsk, onNameSpeaker }: BlockProps) {
    const t = useTranslate();
    const { label, tone, speakerId, segments } = block;
    // Gathered from all sentences of the block, so the questions stand together below its text and
    // don't interrupt it.
    const questions = segments.flatMap(({ relatedQuestions }) => relatedQuestions);
    // Where nothing can be played, the keys lead through these.
    const aside = onPlay ? { tabIndex: isEntered ? 0 : -1 } : SENTENCE;
    return (
      <li
        data-block={block.id}
        className="flex gap-2.5 py-2 [contain-intrinsic-block-size:auto_5rem] [content-visibility:auto]"
      >
        <Avatar name={label} size="small" className={toneClasses[tone].avatar} />
        <div className="min-w-0 grow">
          <p className="flex items-baseline gap-2">
            {speakerId !== undefined && onNameSpeaker ? (
              <button
                type="button"
                {...aside}
                title={t("meetingClient.speaker.rename")}
                className="truncate rounded-sm font-medium underline-offset-3 hover:underline"
                onClick={() => onNameSpeaker(speakerId, label)}
              >
                {label}
              </button>
            ) : (
              <span className="truncate font-medium">{label}</span>
            )}
            <span className="text-sm text-muted tabular-nums">{clockTime(segments[0]?.startMs ?? 0)}</span>
          </p>
          <p className="leading-6 break-words">
            {segments.map(({ id, startMs, text }) => (
              <Fragment key={id}>
                {onPlay ? (
                  // A button would not break into lines like the text that it stands in.
                  <span
                    role="button"
                    {...SENTENCE}
                    ref={id === activeId ? activeRef : undefined}
                    aria-current={id === activeId || undefined}
                    className={cn(
                      "cursor-pointer rounded-sm hover:bg-fill",
                      id === activeId && "bg-accent-soft text-accent-ink hover:bg-accent-soft",
                    )}
                    // A selection is for copying.
                    onClick={() => getSelection()?.isCollapsed !== false && onPlay(startMs)}
                    onKeyDown={(event) => {
                      // A span with the button role gets no keyboard behaviour from the browser,
                      // so Enter and Space are handled here. Other keys pass on to the handlers of
                      // the scrolling region.
                      if (event.key !== "Enter" && event.key !== " ") return;
                      // Space would otherwise scroll the transcript as well.
                      event.preventDefault();
                      // No look at the selection here, unlike the click: a key press doesn't end a
                      // drag over the text.
                      onPlay(startMs);
                    }}
                  >
                    {text}
                  </span>
                ) : (
                  text
                )}{" "}
              </Fragment>
            ))}
          </p>
          {onAsk &&
            questions.map((question) => (
              <Button
                key={question}
                {...aside}
                size="compact"
                icon={CircleHelp}
                className="mt-1 mr-1.5 max-w-full rounded-full text-muted shadow-none"
                onClick={() => onAsk(question)}
              >
                <span className="truncate">{question}</span>
              </Button>
            ))}
        </div>
      </li>
    );
  },
  (one, other) =>
    one.activeId === other.activeId &&
    one.isEntered === other.isEntered &&
    one.onPlay === other.onPlay &&
    one.onAsk === other.onAsk &&
    one.onNameSpeaker === other.onNameSpeaker &&
    isSameBlock(one.block, other.block),
);

function Note({ note, onPlay }: { readonly note: MeetingNote } & Pick<TranscriptActions, "onPlay">) {
  // Built once for both forms below, so a note looks the same whether it can be played or not.
  const content = (
    <>
      <StickyNote aria-hidden="true" className="mt-1 size-3.5 shrink-0 text-muted" />
      <span className="min-w-0 grow break-words whitespace-pre-wrap">{note.text}</span>
      <span className="shrink-0 text-sm text-muted tabular-nums">{clockTime(note.atMs)}</span>
    </>
  );
  const look = "my-1 flex w-full gap-3 rounded-md bg-fill px-2 py-1.5 text-left";
  return (
    <li>
      {onPlay ? (
        <button
          type="button"
          {...SENTENCE}
          className={cn(look, "hover:bg-fill-strong")}
          onClick={() => onPlay(note.atMs)}
        >
          {content}
        </button>
      ) : (
        <div className={look}>{content}</div>
      )}
    </li>
  );
}

interface TranscriptProps extends TranscriptActions {
  /**
   * Expected in order of their start times, since the notes are sorted into the gaps between one
   * block's start and the next.
   */
  readonly blocks: readonly TranscriptBlock[];
  readonly notes: readonly MeetingNote[];
  /**
   * The sentence still being recognized. While it is there, the message in "empty" is held back,
   * even below the text.
   */
  readonly partial?: MeetingTranscript["partial"];
  /** Of the sentence that is being played. */
  readonly activeId?: string | undefined;
  /** The end is what matters, since the text is growing. */
  readonly isLive?: boolean;
  /** Whether the text ends before the recording, for a reason. */
  readonly isBrokenOff: boolean;
  /** In place of a text that isn't there. */
  readonly empty: ReactNode;
  readonly className?: string;
}

/** What was said, by speaker, with the notes where they were written. It follows the sound. */
export function Transcript({
  blocks,
  notes,
  partial,
  activeId,
  isLive = false,
  isBrokenOff,
  empty,
  className,
  ...actions
}: TranscriptProps) {
  const t = useTranslate();
  const activeElement = useRef<HTMLElement>(null);
  // Undefined as long as there are no sentences.
  const end = blocks.at(-1)?.segments.at(-1)?.id;
  // A string that changes whenever something is added at the end. With the last sentence "s9", 12
  // characters of partial text, two notes and no break it reads "s9:12:2:false"; one more
  // character makes it "s9:13:2:false".
  const livePosition = `${end}:${partial?.text.length ?? 0}:${notes.length}:${isBrokenOff}`;
  // During a live recording the view follows the growing end, otherwise the sentence being played.
  // The resume function is what the button at the bottom calls once following has stopped.
  const { scroller, handlers, isFollowing, resume } = useFollowing(
    activeElement,
    isLive ? livePosition : activeId,
    isLive,
  );
  // The blockId names the block that has the focus. Only that block gets isEntered, which puts its
  // name and question buttons into the Tab order when playback is possible.
  const { blockId, handlers: keys } = useSentenceKeys(activeElement, isLive);
  // Sorts a copy, because sort works in place and the array belongs to the caller.
  const ordered = useMemo(() => [...notes].sort((one, other) => one.atMs - other.atMs), [notes]);
  // The start counts and the end doesn't, so a note on a boundary appears once. With blocks
  // starting at 2000 and 5000, a note at 1500 goes before the first block, one at 3000 after the
  // first, and one at 5000 after the second.
  const notesBetween = (fromMs: number, toMs: number) =>
    ordered
      .filter(({ atMs }) => atMs >= fromMs && atMs < toMs)
      .map((note) => <Note key={note.id} note={note} onPlay={actions.onPlay} />);
  // Past the last block this is Infinity, so later notes all follow that block. Without any
  // blocks, startOf(0) is Infinity too, and the first call of notesBetween places every note.
  const startOf = (index: number) => blocks[index]?.segments[0]?.startMs ?? Infinity;

  // The "empty" node has two places. It replaces the list when there are no blocks, notes or
  // partial text, and it stands below when the text breaks off or when there are only notes. The
  // button back to the current place needs something to return to: a live recording or an active
  // sentence.
  return (
    <div className={cn("relative flex min-h-0 grow flex-col", className)}>
      <div
        ref={scroller}
        role="region"
        aria-label={t("meetingClient.transcript.title")}
        className="min-h-0 grow overflow-y-auto px-5 py-3 focus-visible:-outline-offset-2"
        {...handlers}
        {...keys}
        onKeyDown={(event) => {
          // Both spreads above bring an onKeyDown, and in JSX the last one wins. This prop
          // therefore comes after them and calls both; placed before them, it would be replaced
          // and the following hook would miss the keys.
          handlers.onKeyDown(event);
          keys.onKeyDown(event);
        }}
      >
        {blocks.length === 0 && !partial && ordered.length === 0 ? (
          empty
        ) : (
          <ol className="mx-auto max-w-200">
            {notesBetween(-1, startOf(0))}
            {blocks.map((block, index) => (
              <Fragment key={block.id}>
                <Block
                  block={block}
                  activeId={block.segments.some(({ id }) => id === activeId) ? activeId : undefined}
                  activeRef={activeElement}
                  isEntered={block.id === blockId}
                  {...actions}
                />
                {notesBetween(startOf(index), startOf(index + 1))}
              </Fragment>
            ))}
            {partial && (
              <li aria-live="off" className="py-2 pl-8.5 leading-6 text-muted">
                {partial.text}
              </li>
            )}
          </ol>
        )}
        {(blocks.length > 0 ? isBrokenOff : ordered.length > 0) && !partial && (
          <div className="mx-auto max-w-200 pt-2">{empty}</div>
        )}
      </div>
      {!isFollowing && (isLive || activeId !== undefined) && (
        <Button
          size="compact"
          icon={ArrowDown}
          className="absolute bottom-3 left-1/2 -translate-x-1/2 rounded-full shadow-overlay"
          onClick={resume}
        >
          {t("meetingClient.transcript.backToNow")}
        </Button>
      )}
    </div>
  );
}
