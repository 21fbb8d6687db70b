import { buildSegmentItems } from "@corvane/client-sdk/transcript/displayItems.ts";
import { isActorHandover } from "@corvane/client-sdk/transcript/squadTurns.ts";
import { itemEntries, type TranscriptEntry } from "@corvane/client-sdk/transcript/types.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { countUnlistedFiles } from "@corvane/client-sdk/workbench/outputFiles.ts";
import type { WorkbenchOutputFile } from "@corvane/client-sdk/workbench/outputs.ts";
import { memo, type ReactNode } from "react";
import { cn } from "../components/cn.ts";
import { OutputFiles } from "../outputs/OutputFiles.tsx";
import { GoalProgress } from "./activity/GoalProgress.tsx";
import { GraphRun } from "./activity/GraphRun.tsx";
import { UserMessage } from "./messages.tsx";
import { ErrorNotice, StatusNotice, type ErrorActions } from "./notices.tsx";
import { Turn } from "./Turn.tsx";
import type { TranscriptProps } from "./types.ts";

const FILES_PER_PAGE = 6;

interface SegmentProps extends ErrorActions, Pick<TranscriptProps, "renderUserText"> {
  readonly entries: readonly StructuredHistoryEntry[];
  readonly live: boolean;
  /** The files that its calls produced. */
  readonly files: readonly WorkbenchOutputFile[];
  /** Shown under the user's message. */
  readonly linked: ReactNode;
  readonly focusedSequence: number | undefined;
}

function SegmentView({
  entries,
  live,
  files,
  linked,
  focusedSequence,
  renderUserText,
  ...errorActions
}: SegmentProps) {
  const items = buildSegmentItems(entries);
  const actors = [
    ...new Map(entries.flatMap(({ actor }) => (actor ? [[actor.id, actor] as const] : []))).values(),
  ];
  const lastError = entries.findLast(({ kind }) => kind === "error");
  // What was at work when the answer broke off doesn't go on with the retry. Another agent's failure ends only its own part.
  const retriedAfter = entries.findLast(({ kind, actor }) => kind === "error" && !actor)?.sequence ?? -1;
  // A retry does not count its time from the message that failed.
  const firstTurn = items.find((item) => item.kind === "turn" || itemEntries(item)[0]?.kind === "error");

  function single(entry: TranscriptEntry): ReactNode {
    if (entry.kind === "user-message") return <UserMessage message={entry} renderText={renderUserText} />;
    if (entry.kind === "error")
      return <ErrorNotice entry={entry} {...(entry === lastError && !live && errorActions)} />;
    if (entry.kind !== "runtime") return <StatusNotice entry={entry} />;
    return entry.event.mode === "GRAPH" ? (
      <GraphRun event={entry.event} />
    ) : (
      <GoalProgress event={entry.event} />
    );
  }

  const isMessage = entries.at(-1)?.kind.endsWith("message");

  return (
    // A message and the files keep room below them; a question or a stopped answer has none of its own.
    <div data-slot="segment" className={cn("flex flex-col", !isMessage && files.length === 0 && "pb-5")}>
      {items.map((item, index) => {
        const [entry] = itemEntries(item);
        if (!entry) return null;
        if (item.kind !== "turn") {
          return (
            <div key={entry.sequence} data-workbench-message-sequence={entry.sequence}>
              {single(entry)}
              {entry.kind === "user-message" && linked}
            </div>
          );
        }
        return (
          <Turn
            // Not by sequence: a turn's first entry may be hidden later, as a superseded plan is.
            key={`turn-${items.slice(0, index).filter(({ kind }) => kind === "turn").length}`}
            turn={item}
            actors={actors}
            live={live && (itemEntries(item).at(-1)?.sequence ?? 0) > retriedAfter}
            startedAt={item === firstTurn ? entries[0]?.at : undefined}
            isHandover={isActorHandover(items[index - 1], item)}
            focusedSequence={focusedSequence}
          />
        );
      })}
      {!live && (
        <OutputFiles
          files={files}
          unlisted={countUnlistedFiles(entries)}
          pageSize={FILES_PER_PAGE}
          className="mt-1 mb-8 flex flex-wrap gap-2"
        />
      )}
    </div>
  );
}

const isSameValue = (one: unknown, other: unknown) =>
  one === other ||
  (Array.isArray(one) &&
    Array.isArray(other) &&
    one.length === other.length &&
    one.every((item, index) => item === other[index]));

/** A user message and what followed it. While one segment streams, the others are not rendered again. */
export const Segment = memo(SegmentView, (before, after) =>
  Object.entries(after).every(([name, value]) => isSameValue(value, before[name as keyof SegmentProps])),
);
