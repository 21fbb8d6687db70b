/*
 * Draws the card that asks the user to allow an action, and holds back approval until the action's
 * text has been read. `useReading` supplies the refs for the text and its end as well as the
 * reading state, and `answer` turns that state into the behaviour of each button. The same entries
 * feed the visible text, a shortened version for screen readers, the count of changed lines and
 * the list of called programs. When the card goes away while it has the focus, the focus moves on
 * to something nearby.
 */
import {
  actionEntriesText,
  type ActionCard,
  type ActionEntry,
  type ActionReaders,
} from "@corvane/client-sdk/toolCalls/actionCard.ts";
import { calledPrograms } from "@corvane/client-sdk/toolCalls/calledPrograms.ts";
import Check from "lucide-react/icons/check";
import ShieldQuestionMark from "lucide-react/icons/shield-question-mark";
import { useId, useLayoutEffect, useMemo, useRef, type KeyboardEvent, type ReactNode } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { TextButton } from "../components/buttons/TextButton.tsx";
import { cn } from "../components/cn.ts";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { isolatedWords } from "../components/text/isolatedWords.tsx";
import type { AsyncState } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { DiffStat } from "../transcript/activity/DiffView.tsx";
import { ActionEntries } from "./ActionEntries.tsx";
import { Attempts } from "./Attempts.tsx";
import { AttemptsContext } from "./Marked.tsx";
import { ReadingLabel } from "./ReadingLabel.tsx";
import { useReading } from "./useReading.ts";

/**
 * Counts characters of the action that screen readers hear; what follows is summed up as a number
 * of lines.
 */
const ANNOUNCED_LENGTH = 200;

export interface Answer {
  readonly label: string;
  readonly onChoose: () => void;
  readonly busy?: boolean;
  readonly disabled?: boolean;
  /** It needs everything to have been read. */
  readonly grants?: boolean;
  /** For one that only chooses the step: whether it is chosen. */
  readonly pressed?: boolean;
  /** The option's kind, by which tests and guides find it. */
  readonly option?: string;
}

interface ActionCardFrameProps {
  readonly slot: string;
  readonly card: ActionCard;
  /** What the card still waits for. Until it is there, nobody has read to the end. */
  readonly coming?: AsyncState<unknown> | undefined;
  /** Who asks, and where. */
  readonly origin: readonly (string | undefined)[];
  /** People are told before they say yes. */
  readonly readers: ActionReaders;
  /** Beside the question. */
  readonly aside?: ReactNode;
  /** Answers that hold for longer. */
  readonly lasting?: readonly Answer[];
  readonly links?: ReactNode;
  readonly refusals?: readonly Answer[];
  readonly act?: Answer | undefined;
  /** Among others in a list, which nobody is called to. */
  readonly isListed?: boolean;
  /** In place of the answers. */
  readonly children?: ReactNode;
}

/** Nobody needs to hear what stays folded, and a change must not be lost behind it. */
function heardOf(entry: ActionEntry): ActionEntry[] {
  // Entries of other kinds are passed on whole. For changes the kept lines are dropped, and an
  // entry with nothing else returns an empty array, which `flatMap` removes altogether.
  if (entry.kind !== "changes") return [entry];
  const lines = entry.lines.filter(({ change }) => change !== "kept");
  return lines.length > 0 ? [{ ...entry, lines }] : [];
}

/** After an answer the keyboard goes on with the next card, or where the user writes. */
function focusNear(from: Element | null): void {
  // Starts at the given element and widens the search by one ancestor at a time, so a match close
  // by wins over one further away. If nothing matches up to the root, the focus is left alone.
  for (let scope = from; scope; scope = scope.parentElement) {
    const next = scope.querySelector<HTMLElement>("[data-slot=action-text], [role=textbox]");
    if (next) return next.focus();
  }
}

/** Selects the words, so that they are found in a long text. */
function reveal(region: HTMLElement | null, name: string, earlier: number): void {
  const walker = region && document.createTreeWalker(region, NodeFilter.SHOW_TEXT);
  // The number of occurrences to pass over, so that the intended one is selected and not the first
  // that looks alike. In "echo git; git push" with the call at offset 10, "git" occurs once before
  // it, so one is skipped and the second is selected.
  let left = earlier;
  while (walker?.nextNode()) {
    const { currentNode } = walker;
    const text = currentNode.textContent ?? "";
    // Matches are looked for inside one text node at a time, and `left` carries over from node to
    // node. A name spread over two nodes isn't found.
    for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
      if (left > 0) left -= 1;
      else {
        getSelection()?.setBaseAndExtent(currentNode, at, currentNode, at + name.length);
        // Returning ends the walk; otherwise later occurrences would take over the selection.
        return currentNode.parentElement?.scrollIntoView({ block: "center" });
      }
    }
  }
}

/**
 * Asks for a click, and shows all that it lets happen. Give it the request's id as its `key`. It never takes the
 * focus: a key meant for the composer must not approve anything.
 */
export function ActionCardFrame(props: ActionCardFrameProps) {
  const {
    slot,
    card,
    coming,
    origin,
    readers,
    aside,
    lasting = [],
    links,
    refusals = [],
    act,
    isListed,
    children,
  } = props;
  const t = useTranslate();
  const [titleId, originId, actionId] = [useId(), useId(), useId()];
  const section = useRef<HTMLElement>(null);
  const reading = useReading();
  const { text, end, longest, isLong, isMeasured, isRead, isRested, readOn } = reading;
  useLayoutEffect(() => {
    // Both elements are remembered at mount, because a removed card no longer has a parent from
    // which to search.
    const [element, around] = [section.current, section.current?.parentElement ?? null];
    return () => {
      // The focus moves only if it was inside the card, so somebody typing elsewhere isn't
      // disturbed. A layout effect cleans up while the card is still in the document and can still
      // contain the active element. The microtask waits until the removal is done, or the search
      // could find the text of the card that is leaving.
      if (element?.contains(document.activeElement)) queueMicrotask(() => focusNear(around));
    };
  }, []);

  const { question, context = [], entries, attempts = [] } = card;
  const whole = useMemo(() => actionEntriesText(entries.flatMap(heardOf)), [entries]);
  const announced = whole.slice(0, ANNOUNCED_LENGTH);
  // Counts the line breaks after the cut: a remainder of "ab\ncd\nef" gives 2, as the line that
  // was cut is already partly heard.
  const unannounced = whole.slice(ANNOUNCED_LENGTH).split("\n").length - 1;
  const script = entries.find(({ kind }) => kind === "command");
  // Worked out only for a command, and only once `longest` is above 0. `find` doesn't narrow the
  // type of the entry, so the kind is tested again before its text is read.
  const programs = useMemo(
    () => (script?.kind === "command" && longest > 0 ? [...calledPrograms(script.text)] : []),
    [script, longest],
  );
  // Kept lines are context and would distort the statistics beside the origin.
  const changes = entries
    .flatMap((entry) => (entry.kind === "changes" ? entry.lines : []))
    .filter(({ change }) => change !== "kept");
  // Ties each button to the question, the origin and the start of the action, so that a screen
  // reader gives them together with the label.
  const described = `${titleId} ${originId} ${actionId}`;
  const answer = ({ label, onChoose, busy = false, disabled = false, grants, pressed, option }: Answer) => {
    // Applies to granting answers in two phases: before the text has been measured, and after it
    // has been read but while `isRested` is still false. In between, with unread text, the button
    // isn't dimmed, because a click then has a use.
    const isResting = grants === true && !isRested && (isRead || !isMeasured);
    // Resting is expressed through `aria-disabled` and a paler look, not through `disabled`, so
    // the button keeps its place in the tab order and the click handler has to hold the answer
    // back itself.
    return {
      "aria-describedby": described,
      "aria-disabled": isResting || busy || undefined,
      "aria-pressed": pressed,
      "data-option": option,
      busy,
      disabled,
      className: isResting ? "opacity-45" : "",
      // A held key is no answer.
      onKeyDown: (event: KeyboardEvent) => event.repeat && event.preventDefault(),
      // A granting answer has three outcomes: chosen once rested, reading on while unread, and
      // nothing in between. Answers without `grants`, as a refusal would be, go through at once.
      onClick: () => {
        if (!grants || isRested) onChoose();
        else if (!isRead) readOn();
      },
      children: label,
    };
  };
  // The element behind `end` marks where reading is complete. While `coming` has no data, its
  // loading view stands in that place, so the end can't be reached early. With no entries and
  // nothing to come, the marker sits directly in the card. Listed cards drop the alert role so
  // that they don't announce themselves. For the main answer, `className` is set after the spread
  // and therefore replaces the one from `answer`.
  return (
    <section
      ref={section}
      data-slot={slot}
      data-read={isRested || undefined}
      aria-labelledby={titleId}
      className="@container flex max-h-[min(36rem,75vh)] min-h-0 flex-col gap-2.5 overflow-y-auto rounded-xl border border-warning-ink/40 bg-surface p-3.5 shadow-raised animate-appear"
    >
      <div
        role={isListed ? undefined : "alert"}
        className="grid shrink-0 grid-cols-[auto_minmax(0,1fr)_auto] gap-x-2"
      >
        <ShieldQuestionMark aria-hidden="true" className="mt-0.5 size-4.5 text-warning-ink" />
        <h2 id={titleId} className="font-semibold wrap-anywhere">
          {isolatedWords(question)}
        </h2>
        <div className="text-sm text-muted">{aside}</div>
        <p id={originId} className="col-start-2 text-sm wrap-anywhere text-muted empty:hidden">
          {[...origin, ...context].filter(Boolean).join(" · ")}
          {changes.length > 0 && (
            <>
              {[...origin, ...context].some(Boolean) && " · "}
              <DiffStat lines={changes} />
            </>
          )}
          {(readers === "task" || readers === "chat") && (
            <span className="block">{t(`toolPermission.readers.${readers}`)}</span>
          )}
        </p>
        <span id={actionId} className="sr-only">
          {announced} {unannounced > 0 && t("toolPermission.moreLines", { count: unannounced })}
        </span>
        {programs.length > 0 && (
          <p className="col-start-2 flex flex-wrap gap-x-2 text-sm text-muted">
            {t("toolPermission.programs")}
            {programs.map(([name, offset]) => (
              <TextButton
                key={name}
                className="font-mono font-normal wrap-anywhere"
                onClick={() =>
                  reveal(
                    text.current,
                    name,
                    (script?.kind === "command" ? script.text : "").slice(0, offset).split(name).length - 1,
                  )
                }
              >
                {name}
              </TextButton>
            ))}
          </p>
        )}
      </div>
      {attempts.length > 0 && <Attempts attempts={attempts} />}
      {entries.length === 0 && !coming ? (
        <div ref={end} className="-mt-2.5 h-px shrink-0" />
      ) : (
        <div
          ref={text}
          tabIndex={0}
          role="group"
          aria-labelledby={titleId}
          data-slot="action-text"
          className={cn(
            "flex min-h-9 flex-col gap-2 overflow-y-auto *:shrink-0",
            isLong && "mask-b-from-[calc(100%-2rem)]",
          )}
        >
          <AttemptsContext value={attempts}>
            <ActionEntries entries={entries} />
          </AttemptsContext>
          {coming && coming.data === undefined ? (
            <AsyncView query={coming}>{() => undefined}</AsyncView>
          ) : (
            <div ref={end} className="-mt-2 h-px" />
          )}
        </div>
      )}
      {children ?? (
        <div className="flex shrink-0 flex-wrap items-center gap-2 [&>[data-tone=ghost]]:-ml-3">
          {lasting.map((each) => (
            <Button key={each.label} tone="ghost" {...answer(each)} />
          ))}
          {links}
          <div className="flex grow justify-end gap-2 @max-sm:*:grow">
            {refusals.map((each) => (
              <Button key={each.label} {...answer(each)} />
            ))}
            {act && (
              <Button
                {...answer(act)}
                tone={act.pressed ? "secondary" : "primary"}
                {...(act.pressed && { icon: Check })}
                className={cn(
                  "min-w-20",
                  isLong && "bg-accent-soft text-accent-ink hover:bg-accent-soft",
                  isRead && !isRested && "opacity-45",
                )}
              >
                <ReadingLabel reading={reading}>{act.label}</ReadingLabel>
              </Button>
            )}
          </div>
        </div>
      )}
    </section>
  );
}
