/*
 * Draws a summary line with optional details beneath it. The line becomes a toggle button only
 * when there are children; otherwise it is a plain element that cannot take focus. Each row keeps
 * its own open state, so toggling one leaves the others alone. `OutputBox` is independent of that
 * state and just frames long text in a scrollable, focusable box.
 */
import ChevronRight from "lucide-react/icons/chevron-right";
import { useState, type ReactNode } from "react";
import { cn } from "../../components/cn.ts";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { decorativeIcon, type Icon } from "../../components/icon.tsx";
import { isolatedWords } from "../../components/text/isolatedWords.tsx";

interface ActivityRowProps {
  readonly icon: Icon;
  readonly label: ReactNode;
  /**
   * Puts a spinner in the icon's place.
   */
  readonly busy?: boolean | undefined;
  /** Follows the label, such as a status or line counts. */
  readonly meta?: ReactNode;
  /** Always shown, under the label. */
  readonly note?: ReactNode;
  /** Holds until the user toggles the row. */
  readonly defaultOpen?: boolean | undefined;
  /**
   * Written to `data-slot`, which tells the kinds of row apart in the DOM.
   */
  readonly slot?: string;
  /** The details, which are mounted only while open. */
  readonly children?: ReactNode;
}

/** One line of an agent's work. */
export function ActivityRow({
  icon,
  label,
  busy,
  meta,
  note,
  defaultOpen = false,
  slot = "activity-row",
  children,
}: ActivityRowProps) {
  // Undefined means not toggled yet, so a later change of `defaultOpen` still takes effect. The
  // first click fixes the state for as long as the row is mounted.
  const [chosen, setChosen] = useState<boolean>();
  const isOpen = chosen ?? defaultOpen;
  // Shared by the button and the plain variant, so rows with and without details line up.
  const className =
    "local-workbench-activity-summary flex min-h-7 max-w-full items-center gap-2 rounded-md text-left text-sm text-muted";
  // Only string labels go through `isolatedWords`; a label that is already a node is rendered as
  // it is.
  const summary = (
    <>
      {busy ? <Spinner className="size-3.5 text-accent-ink" /> : decorativeIcon(icon, "size-3.5")}
      <span className="truncate">{typeof label === "string" ? isolatedWords(label) : label}</span>
      {meta && <span className="shrink-0 text-xs tabular-nums">{meta}</span>}
    </>
  );
  return (
    <div data-slot={slot} className="local-workbench-activity-group min-w-0">
      {children ? (
        <button
          type="button"
          aria-expanded={isOpen}
          className={cn(className, "transition-colors hover:text-ink")}
          onClick={() => setChosen(!isOpen)}
        >
          {summary}
          <ChevronRight
            aria-hidden="true"
            className={cn("size-3.5 shrink-0 opacity-60 transition-transform", isOpen && "rotate-90")}
          />
        </button>
      ) : (
        <div className={className}>{summary}</div>
      )}
      {note && <div className="mb-1 pl-5.5 text-sm">{note}</div>}
      {isOpen && children && (
        <div className="local-workbench-tool-details mb-1.5 ml-1.5 flex flex-col gap-1.5 border-l border-line pl-3.75 text-sm">
          {children}
        </div>
      )}
    </div>
  );
}

/** Preformatted text in a box of limited height. With `fromEnd` it starts scrolled to its last line. */
export const OutputBox = ({
  children,
  fromEnd,
}: {
  readonly children: ReactNode;
  /**
   * Works through `flex-col-reverse`: a reversed column starts its scroll position at the bottom,
   * so no script has to scroll. The single child means no content is reordered.
   */
  readonly fromEnd?: boolean;
}) => (
  <div
    tabIndex={0}
    className={cn(
      "flex max-h-72 overflow-auto rounded-lg border border-line bg-canvas",
      fromEnd ? "flex-col-reverse" : "flex-col",
    )}
  >
    <pre className="px-3 py-2 text-xs/5 whitespace-pre-wrap text-ink">{children}</pre>
  </div>
);
