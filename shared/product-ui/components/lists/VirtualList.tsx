import { useVirtualizer } from "@tanstack/react-virtual";
import { useRef, type ReactNode } from "react";
import { cn } from "../cn.ts";
import { RowsBelow, useFirstRows } from "./RowsBelow.tsx";

const MAX_UNVIRTUALIZED_ITEMS = 100;
/** A window's tabs, and a list's title and search. */
const BESIDE_ITEMS_PX = 200;

interface VirtualListProps<Item> {
  readonly "aria-label": string;
  readonly items: readonly Item[];
  readonly itemKey: (item: Item) => string;
  /** A typical item's height in pixels; real heights are measured. */
  readonly estimatedHeight?: number;
  /** Below the last item, such as `LoadMore`. */
  readonly footer?: ReactNode;
  readonly className?: string;
  readonly children: (item: Item, index: number) => ReactNode;
}

/** A scrolling list that renders only the visible items once it is long. It needs a bounded height. */
export function VirtualList<Item>({
  "aria-label": label,
  items,
  itemKey,
  estimatedHeight = 40,
  footer,
  className,
  children,
}: VirtualListProps<Item>) {
  const scroller = useRef<HTMLDivElement>(null);
  const [firstRows, drawAllRows] = useFirstRows(estimatedHeight, BESIDE_ITEMS_PX);
  const missing = Math.max(0, items.length - firstRows);
  const virtual = missing === 0 && items.length > MAX_UNVIRTUALIZED_ITEMS;
  const virtualizer = useVirtualizer({
    enabled: virtual,
    count: items.length,
    getScrollElement: () => scroller.current,
    // The first rows stay when it takes over.
    initialRect: { width: 0, height: innerHeight },
    initialOffset: () => scroller.current?.scrollTop ?? 0,
    estimateSize: () => estimatedHeight,
    overscan: 10,
  });
  const visible = virtual ? virtualizer.getVirtualItems() : [];
  const indexes = virtual ? visible.map(({ index }) => index) : [...items.keys()].slice(0, firstRows);
  return (
    <div ref={scroller} data-slot="virtual-list" className={cn("min-h-0 grow overflow-y-auto", className)}>
      <ul
        aria-label={label}
        style={virtual ? { height: virtualizer.getTotalSize(), paddingTop: visible[0]?.start } : undefined}
      >
        {indexes.map((index) => (
          <li
            key={itemKey(items[index] as Item)}
            ref={virtual ? virtualizer.measureElement : undefined}
            data-index={index}
            aria-posinset={index + 1}
            aria-setsize={items.length}
          >
            {children(items[index] as Item, index)}
          </li>
        ))}
        {missing > 0 && (
          <RowsBelow as="li" region={scroller} height={missing * estimatedHeight} onWanted={drawAllRows} />
        )}
      </ul>
      {footer}
    </div>
  );
}
