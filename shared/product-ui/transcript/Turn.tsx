/*
 * Renders one actor's turn in a transcript: a heading, a button that folds the working steps, and
 * the rows themselves. `buildRows` filters the turn's entries, turns them into display items and
 * flattens those into rows flagged as step or not. `Turn` then counts the flags to choose the
 * opening state, and while folded it leaves the step rows out, so answers, questions and open
 * failures stay in view. Two contexts let the surrounding surface supply outcome content and actor
 * pictures, and the turn still renders when neither is provided.
 */
import { formatAnalysisDuration } from "@corvane/client-sdk/toolCalls/labels.ts";
import { isAnalysisCall, isDelegatingCall, isModelWait } from "@corvane/client-sdk/toolCalls/names.ts";
import { delegatedAgentKey } from "@corvane/client-sdk/transcript/actors.ts";
import { isCallNamed, supersededFailedCalls } from "@corvane/client-sdk/transcript/entryPasses.ts";
import { turnCompletionTime } from "@corvane/client-sdk/transcript/squadTurns.ts";
import { groupToolEntries } from "@corvane/client-sdk/transcript/toolGroups.ts";
import {
  buildTurnItems,
  finalAnswerFromFinishCall,
  finalAnswerSequence,
  splitDelegations,
} from "@corvane/client-sdk/transcript/turnItems.ts";
import type { DisplayItem, TranscriptToolEntry, TurnItem } from "@corvane/client-sdk/transcript/types.ts";
import { isWorkbenchClarification } from "@corvane/client-sdk/workbench/clarifications.ts";
import type { WorkbenchAgentActor, WorkbenchToolCall } from "@corvane/client-sdk/workbench/history.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import { createContext, use, useState, type ReactNode } from "react";
import { cn } from "../components/cn.ts";
import { Badge } from "../components/feedback/Badge.tsx";
import { IdentityAvatar } from "../components/identity/IdentityAvatar.tsx";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { DelegationRow, QuestionRow } from "./activity/conversationCalls.tsx";
import { ModelWaitRow } from "./activity/ModelWaitRow.tsx";
import { ContextCompactionNotice, PlanRow, ReasoningRow } from "./activity/thinking.tsx";
import { ToolCallRow, ToolGroupRow } from "./activity/ToolCallRow.tsx";
import { AgentMessage, SpeakerHeading } from "./messages.tsx";
import { StatusNotice } from "./notices.tsx";

/** A finished turn with more steps than this opens folded. */
const MAX_UNFOLDED_STEPS = 8;

interface Row {
  /**
   * Becomes the React key and the `data-workbench-message-sequence` attribute, so two rows of one
   * turn must not share it.
   */
  readonly sequence: number;
  /** Part of the working process, which can be folded away. Answers, questions and open failures are not. */
  readonly isStep: boolean;
  readonly content: ReactNode;
}

/** What a finished call has changed, for a surface that lets the user take it back. It stands in the call's place. */
export type RenderOutcome = (call: WorkbenchToolCall) => ReactNode;

/**
 * Without a provider, or when the function returns nothing for a call, that call keeps its usual
 * row.
 */
export const OutcomeContext = createContext<RenderOutcome | undefined>(undefined);

interface TurnProps {
  readonly turn: TurnItem;
  readonly actors: readonly WorkbenchAgentActor[];
  /** The turn is still running. */
  readonly live: boolean;
  /**
   * Fallback start time, used only when the turn carries no `executionStartedAt`.
   */
  readonly startedAt: number | undefined;
  /** Another actor takes over from the one before. */
  readonly isHandover: boolean;
  /**
   * A turn that contains this sequence unfolds, unless the user has already used the button.
   */
  readonly focusedSequence: number | undefined;
}

function buildRows(
  { turn: { entries }, actors, live }: TurnProps,
  renderOutcome: RenderOutcome | undefined,
): Row[] {
  // Taken from the unfiltered entries. When a call hidden below comes last, no earlier message or
  // thought is mistaken for the one in progress. An empty turn gives undefined.
  const lastSequence = entries.at(-1)?.sequence;
  const superseded = supersededFailedCalls(entries);
  // The same failures by call id, because `ToolGroupRow` receives bare calls without their
  // sequences.
  const supersededIds = new Set(
    entries.flatMap((entry) =>
      entry.kind === "tool" && superseded.has(entry.sequence) ? [entry.toolCall.id] : [],
    ),
  );
  // A failure that nothing has superseded. Its row is not a step, so folding the turn cannot hide
  // it.
  const isOpenFailure = ({ toolCall, sequence }: TranscriptToolEntry) =>
    toolCall.status === "failed" && !superseded.has(sequence);
  // A dispatched member's own `agent_run` only opens its turn: the leader's row has shown the task. Files that were
  // handed over are with the answer.
  const shown = entries.filter(
    (entry) =>
      !((entry.actor && isCallNamed(entry, "agent_run")) || isCallNamed(entry, "deliver_files")) ||
      (entry.kind === "tool" && entry.toolCall.status === "failed"),
  );
  // The flag is computed from all entries rather than from `shown`, so hiding a call cannot change
  // how delegations are split.
  const items = splitDelegations(buildTurnItems(shown), !entries.some(delegatedAgentKey));
  // The answer inside a finish call is used only when the items hold no final answer of their own,
  // which keeps a turn from showing both.
  const finish =
    finalAnswerSequence(items, true) === undefined ? finalAnswerFromFinishCall(items) : undefined;

  function callRow(entry: TranscriptToolEntry): Row {
    const { sequence, at, toolCall: call, reasoning = "" } = entry;
    // Has to come before the other checks, or the finish call would be drawn as an ordinary tool
    // row instead of as the answer it carries. With no `finish` the left side is undefined and
    // never matches.
    if (finish?.message.sequence === sequence)
      return {
        sequence,
        isStep: false,
        content: <AgentMessage message={finish.message} streaming={false} />,
      };
    // A clarification that failed falls through to the rows below, where it is displayed like
    // other failed calls.
    if (isWorkbenchClarification(call) && call.status !== "failed")
      return { sequence, isStep: false, content: <QuestionRow entry={entry} /> };
    if (isDelegatingCall(call)) {
      const content = <DelegationRow call={call} actors={actors} live={live} />;
      return { sequence, isStep: !isOpenFailure(entry), content };
    }
    if (isModelWait(call)) {
      // A wait in progress is kept out of the steps so that it shows even in a folded turn. Once
      // it ends, or the turn is no longer live, it folds away with the rest.
      const isWaiting = live && call.status === "in_progress";
      return { sequence, isStep: !isWaiting, content: <ModelWaitRow call={call} live={live} /> };
    }
    const content = isAnalysisCall(call) ? (
      <ReasoningRow reasoning={reasoning} at={at} active={live && call.status === "in_progress"} />
    ) : (
      <ToolCallRow call={call} live={live} superseded={superseded.has(sequence)} />
    );
    return { sequence, isStep: !isOpenFailure(entry), content };
  }

  function itemRows(item: DisplayItem): Row[] {
    if (item.kind === "turn") return [];
    if (item.kind === "tools") {
      // Outcomes are taken out before grouping, so a call that has one is neither swallowed by a
      // group nor shown twice. The map is keyed by the entry object itself, so the `has` check
      // below needs the same references.
      const outcomes = new Map(
        item.entries.flatMap((entry) => {
          const content = renderOutcome?.(entry.toolCall);
          return content ? [[entry, { sequence: entry.sequence, isStep: false, content }] as const] : [];
        }),
      );
      const steps = item.entries.filter((entry) => !outcomes.has(entry));
      const stepRows = groupToolEntries(steps).map((each): Row => {
        if (each.kind === "tool") return callRow(each);
        const calls = each.entries.map(({ toolCall }) => toolCall);
        const content = (
          <ToolGroupRow
            calls={calls}
            visualKind={each.visualKind}
            live={live}
            supersededIds={supersededIds}
          />
        );
        // A group stands at the sequence of its first entry. One open failure among its calls
        // keeps the whole group visible when the turn is folded.
        return {
          sequence: each.entries[0]?.sequence ?? 0,
          isStep: !each.entries.some(isOpenFailure),
          content,
        };
      });
      // Outcomes follow all steps of the item, even where that breaks sequence order: for calls 4,
      // 5 and 6 with an outcome on 5, the rows for 4 and 6 come first, then 5.
      return [...stepRows, ...outcomes.values()];
    }
    if (item.kind === "message") {
      const { sequence, messagePhase = "candidate" } = item.message;
      // A message without a phase counts as a candidate. Only the very last entry can be
      // streaming: in a live turn that ends at sequence 9, a candidate at 7 is already complete.
      const streaming = live && messagePhase === "candidate" && sequence === lastSequence;
      return [
        {
          sequence,
          isStep: messagePhase === "commentary",
          content: <AgentMessage message={item.message} streaming={streaming} />,
        },
      ];
    }
    const { entry } = item;
    const isLatest = live && entry.sequence === lastSequence;
    const step = (content: ReactNode) => [{ sequence: entry.sequence, isStep: true, content }];
    if (entry.kind === "tool") {
      // A call outside a tools item gets the same treatment: its outcome replaces the row and is
      // not a step, so it survives folding.
      const content = renderOutcome?.(entry.toolCall);
      return [content ? { sequence: entry.sequence, isStep: false, content } : callRow(entry)];
    }
    if (entry.kind === "thought")
      return step(<ReasoningRow reasoning={entry.text} at={entry.at} active={isLatest} />);
    if (entry.kind === "plan") return step(<PlanRow items={entry.entries} live={live} />);
    if (entry.kind === "compaction")
      return step(<ContextCompactionNotice compaction={entry.compaction} shimmer={isLatest} />);
    return step(<StatusNotice entry={entry} />);
  }

  return items.flatMap(itemRows);
}

/** Finds the picture of an agent that works in the conversation, perhaps as a member of a squad. */
export const ActorPictureContext = createContext<
  ((actorId: string, squadId: string | undefined) => string | undefined) | undefined
>(undefined);

/**
 * A turn without an actor gets a generic answer heading. Otherwise `workerKind` takes precedence
 * over `type` for the avatar, and the picture stays undefined when no lookup is provided.
 */
function TurnActor({ turn: { actor, squadId, attemptNumber } }: Pick<TurnProps, "turn">) {
  const t = useTranslate();
  const findPicture = use(ActorPictureContext);
  if (!actor) return <SpeakerHeading>{t("desktop.workbench.transcript.answer")}</SpeakerHeading>;
  return (
    <div className="flex h-8 items-center gap-2 font-medium">
      <IdentityAvatar
        identityType={actor.workerKind ?? actor.type}
        stableId={actor.id}
        label={actor.name}
        avatarUrl={findPicture?.(actor.id, squadId)}
        size="small"
      />
      <h3 className="truncate">{actor.name}</h3>
      {attemptNumber && <Badge>{t("desktop.workbench.transcript.attempt", { number: attemptNumber })}</Badge>}
    </div>
  );
}

/** One actor's steps and answer. A turn that was watched live stays unfolded: folding would move the answer. */
export function Turn(props: TurnProps) {
  const { turn, live, startedAt, isHandover, focusedSequence } = props;
  const [t, locale] = [useTranslate(), useLocale()];
  const rows = buildRows(props, use(OutcomeContext));
  // Counts rows, not calls: a group of five calls adds one.
  const count = rows.filter(({ isStep }) => isStep).length;
  // `useState` keeps the value from the first render, so a turn that was live then does not fold
  // when it finishes. A finished turn with 8 steps opens unfolded, and one with 9 steps and an
  // answer opens folded. With 9 steps and nothing else it opens unfolded, since folding would
  // leave no rows.
  const [opensUnfolded] = useState(live || count <= MAX_UNFOLDED_STEPS || count === rows.length);
  // Undefined until the button is pressed. From then on the user's choice outranks both the
  // opening state and the focus.
  const [chosen, setChosen] = useState<boolean>();
  // The focus is checked on each render, so a folded turn can still open when a sequence inside it
  // is focused later.
  const isUnfolded =
    chosen ?? (opensUnfolded || turn.entries.some(({ sequence }) => sequence === focusedSequence));
  // Times are in milliseconds: a start at 10,000 and a completion at 14,000 give 4. Without a
  // completion time a known start makes the result negative, and the `seconds >= 1` check then
  // leaves the duration out of the button.
  const seconds =
    ((turnCompletionTime(turn) ?? 0) - (turn.executionStartedAt ?? startedAt ?? turn.entries[0]?.at ?? 0)) /
    1000;
  return (
    <div
      data-slot="turn"
      className={cn(
        "local-workbench-agent-flow flex flex-col",
        isHandover && "mt-2 border-t border-line pt-2",
      )}
    >
      <TurnActor turn={turn} />
      {count > 1 && (
        <button
          type="button"
          aria-expanded={isUnfolded}
          className="flex h-7 w-fit items-center gap-1 rounded-md text-sm font-medium text-muted hover:text-ink"
          onClick={() => setChosen(!isUnfolded)}
        >
          {t("desktop.workbench.transcript.steps", { count })}
          {!live && seconds >= 1 && ` · ${formatAnalysisDuration(locale, seconds, t)}`}
          <ChevronRight
            aria-hidden="true"
            className={cn("size-3.5 transition-transform", isUnfolded && "rotate-90")}
          />
        </button>
      )}
      {rows.map(
        ({ sequence, isStep, content }) =>
          (isUnfolded || !isStep) && (
            <div key={sequence} data-workbench-message-sequence={sequence}>
              {content}
            </div>
          ),
      )}
    </div>
  );
}
