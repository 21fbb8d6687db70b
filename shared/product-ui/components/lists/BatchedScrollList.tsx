import { useState, type ReactNode } from "react";

interface BatchedScrollListProps {
  readonly items: readonly ReactNode[];
  /** More rows than fit in the list, or it could not be scrolled. Without it all rows are shown. */
  readonly batchSize?: number | undefined;
}

/** Reveals rows that are loaded already, a batch each time its end is reached. */
export function BatchedScrollList({ items, batchSize }: BatchedScrollListProps) {
  const [shown, setShown] = useState(batchSize);
  if (batchSize === undefined) return <div>{items}</div>;
  const count = shown ?? batchSize;
  return (
    <div
      data-slot="batched-list"
      tabIndex={0}
      className="max-h-120 overflow-y-auto"
      onScroll={({ currentTarget: { scrollHeight, clientHeight, scrollTop } }) => {
        if (count < items.length && scrollHeight - clientHeight - scrollTop <= 1)
          setShown(Math.min(count + batchSize, items.length));
      }}
    >
      {items.slice(0, count)}
    </div>
  );
}
