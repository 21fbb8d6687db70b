/*
 * Groups the given items under day headings and shows the selected one's detail, beside the list
 * or in a sheet depending on the measured width. The caller holds the selection: rows report a key
 * through `onSelect`, and the caller passes back `selected` with the matching `detail`. Arrow keys
 * find their way through the drawn buttons in the document, so they cross from one day to the
 * next.
 */
import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { useFormat } from "../../i18n/useTranslate.ts";
import { cn } from "../cn.ts";
import { Sheet } from "../overlays/Sheet.tsx";

/** Below this width the detail opens over the list. */
const WIDE = 860;

interface LogViewProps<Item> {
  readonly "aria-label": string;
  readonly items: readonly Item[];
  /**
   * Must be unique in the list. It is written to the row's data attribute and read back from there
   * by the arrow keys.
   */
  readonly itemKey: (item: Item) => string;
  readonly itemTime: (item: Item) => string;
  readonly selected: string | undefined;
  /**
   * Gets undefined when the selected row is clicked again or the sheet closes.
   */
  readonly onSelect: (key: string | undefined) => void;
  readonly detailTitle: string;
  /** Of the selected item. */
  readonly detail: ReactNode;
  /** Below the last item, such as pages. */
  readonly footer?: ReactNode;
  /** What the row says, right of its time. */
  readonly children: (item: Item) => ReactNode;
}

/** Records by day, newest first, with the selected one's detail beside them. Arrow keys go from one to the next. */
export function LogView<Item>({
  "aria-label": label,
  items,
  itemKey,
  itemTime,
  selected,
  onSelect,
  detailTitle,
  detail,
  footer,
  children,
}: LogViewProps<Item>) {
  const format = useFormat();
  const frame = useRef<HTMLDivElement>(null);
  // A guess for the first render, which the observer's first report corrects.
  const [isWide, setWide] = useState(true);
  useEffect(() => {
    if (!frame.current) return;
    // Measures the frame and not the window, so a sidebar that takes room counts too. At exactly
    // 860 pixels the detail still stands beside the list.
    const observer = new ResizeObserver(([entry]) => setWide((entry?.contentRect.width ?? WIDE) >= WIDE));
    observer.observe(frame.current);
    return () => observer.disconnect();
  }, []);

  const move = (event: KeyboardEvent<HTMLElement>) => {
    // Undefined for all other keys, which then keep their usual effect.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step === undefined) return;
    // Otherwise the arrow would scroll the list as well.
    event.preventDefault();
    const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-log-row]")];
    // Past either end there is no such element: on the first row, ArrowUp reads index -1 and gets
    // undefined, so focus and selection stay.
    const next = rows[rows.indexOf(event.target as HTMLElement) + step];
    next?.focus();
    // In a narrow frame only the focus moves, since a selection would open the sheet over the list
    // at each step.
    if (next && isWide) onSelect(next.dataset["logRow"]);
  };

  // The formatted day is at once group key, React key and heading.
  const dayOf = (item: Item) => format.date(itemTime(item), { dateStyle: "full" });
  // Groups stand in the order in which their day first appears, and items keep theirs within a
  // day. Nothing is sorted here, so newest first depends on the order of `items`.
  const days = [...Map.groupBy(items, dayOf)];
  return (
    <div ref={frame} className="flex min-h-0 grow">
      <div className="flex min-w-0 grow flex-col">
        <div className="min-h-0 grow overflow-y-auto px-6 pb-4" onKeyDown={move}>
          <div role="group" aria-label={label}>
            {days.map(([day, records]) => (
              <section key={day} aria-label={day}>
                <h2 className="sticky top-0 z-1 bg-surface px-2 py-2 text-xs font-medium text-muted">
                  {day}
                </h2>
                <ul>
                  {records.map((item) => {
                    const key = itemKey(item);
                    return (
                      <li key={key}>
                        <button
                          type="button"
                          data-log-row={key}
                          aria-pressed={key === selected}
                          className={cn(
                            "flex h-9 w-full items-center gap-3 rounded-md px-2 text-left transition-colors hover:bg-fill focus-visible:-outline-offset-2",
                            key === selected && "bg-accent-soft hover:bg-accent-soft",
                          )}
                          onClick={() => onSelect(key === selected ? undefined : key)}
                        >
                          <time
                            dateTime={itemTime(item)}
                            className="w-14 shrink-0 text-xs text-muted tabular-nums"
                          >
                            {format.time(itemTime(item))}
                          </time>
                          {children(item)}
                        </button>
                      </li>
                    );
                  })}
                </ul>
              </section>
            ))}
          </div>
        </div>
        {footer && <div className="shrink-0 border-t border-line px-6 py-2">{footer}</div>}
      </div>
      {selected !== undefined && isWide && (
        <aside aria-label={detailTitle} className="w-100 shrink-0 overflow-y-auto border-l border-line p-5">
          {detail}
        </aside>
      )}
      {selected !== undefined && !isWide && (
        <Sheet title={detailTitle} onClose={() => onSelect(undefined)}>
          {detail}
        </Sheet>
      )}
    </div>
  );
}
