import { useVirtualizer } from "@tanstack/react-virtual";
import { useRef, type ReactNode } from "react";
import { cn } from "../cn.ts";

const MAX_UNVIRTUALIZED_ITEMS = 100;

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
  const virtual = items.length > MAX_UNVIRTUALIZED_ITEMS;
  const virtualizer = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => estimatedHeight,
    overscan: 10,
  });
  const visible = virtual ? virtualizer.getVirtualItems() : [];
  const indexes = virtual ? visible.map(({ index }) => index) : [...items.keys()];
  return (
    <div ref={scroller} className={cn("min-h-0 grow overflow-y-auto", className)}>
      <ul
        aria-label={label}
        style={virtual ? { height: virtualizer.getTotalSize(), paddingTop: visible[0]?.start } : undefined}
      >
        {indexes.map((index) => (
          <li
            key={itemKey(items[index] as Item)}
            ref={virtual ? virtualizer.measureElement : undefined}
            data-index={index}
          >
            {children(items[index] as Item, index)}
          </li>
        ))}
      </ul>
      {footer}
    </div>
  );
}
