import type { ReactNode } from "react";
import { cn } from "../cn.ts";

export interface TimeLineEntry {
  readonly id: string;
  /** A time of day, or the day. */
  readonly time: string;
  readonly title: ReactNode;
  readonly onOpen?: (() => void) | undefined;
}

/** What comes next, in the order of time. The first entry stands out. */
export const TimeLine = ({ entries }: { readonly entries: readonly TimeLineEntry[] }) => (
  <ol data-slot="time-line">
    {entries.map(({ id, time, title, onOpen }, index) => (
      <li key={id} className="relative flex min-h-8 items-baseline gap-2 py-1">
        <span
          className={cn(
            "w-11 shrink-0 text-right text-sm whitespace-nowrap tabular-nums",
            index === 0 ? "font-medium text-accent-ink" : "text-muted",
          )}
        >
          {time}
        </span>
        <span
          aria-hidden="true"
          className={cn(
            "relative size-2 shrink-0 self-start rounded-full [margin-top:0.4rem]",
            index === 0 ? "bg-accent-ink" : "bg-fill-strong",
            index < entries.length - 1 &&
              "after:absolute after:top-3.5 after:left-[3.5px] after:h-3 after:w-px after:bg-line",
          )}
        />
        {onOpen ? (
          <button
            type="button"
            className="min-w-0 grow rounded-sm text-left hover:text-accent-ink"
            onClick={onOpen}
          >
            <span className="line-clamp-2">{title}</span>
          </button>
        ) : (
          <span className="line-clamp-2 min-w-0 grow">{title}</span>
        )}
      </li>
    ))}
  </ol>
);
