import type { ReactNode } from "react";
import { cn } from "../cn.ts";

export interface TimeLineEntry {
  readonly id: string;
  /** A time of day, or the day. */
  readonly time: string;
  readonly title: ReactNode;
  readonly onOpen?: (() => void) | undefined;
  /** Shown at the end, such as how often it comes. */
  readonly note?: ReactNode;
  /** In place of the title, such as a form that edits it. */
  readonly content?: ReactNode;
}

interface TimeLineProps {
  readonly entries: readonly TimeLineEntry[];
  /** Leaves room for a day with its time. */
  readonly wide?: boolean;
  /** Marks the first entry as the next one. */
  readonly hasNext?: boolean;
}

/** What comes next, in the order of time. The first entry stands out. */
export const TimeLine = ({ entries, wide = false, hasNext = true }: TimeLineProps) => (
  <ol data-slot="time-line" className="grid grid-cols-[auto_auto_1fr_auto] gap-x-2">
    {entries.map(({ id, time, title, onOpen, note, content }, index) => (
      <li key={id} className="col-span-full grid min-h-8 grid-cols-subgrid items-baseline py-1">
        <span
          className={cn(
            "text-right text-sm whitespace-nowrap tabular-nums",
            wide ? "min-w-24" : "min-w-11",
            hasNext && index === 0 ? "font-medium text-accent-ink" : "text-muted",
          )}
        >
          {time}
        </span>
        <span
          aria-hidden="true"
          className={cn(
            "relative size-2 self-start rounded-full [margin-top:0.4rem]",
            hasNext && index === 0 ? "bg-accent-ink" : "bg-fill-strong",
            index < entries.length - 1 &&
              "after:absolute after:top-3.5 after:left-[3.5px] after:h-3 after:w-px after:bg-line",
          )}
        />
        {content !== undefined ? (
          <div className="col-span-2 min-w-0">{content}</div>
        ) : onOpen ? (
          <button
            type="button"
            className="min-w-0 rounded-sm text-left hover:text-accent-ink"
            onClick={onOpen}
          >
            <span className="line-clamp-2">{title}</span>
          </button>
        ) : (
          <span className="line-clamp-2 min-w-0">{title}</span>
        )}
        {content === undefined && note && <span className="text-sm text-muted">{note}</span>}
      </li>
    ))}
  </ol>
);
