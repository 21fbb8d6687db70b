import { useLayoutEffect, useRef, type RefObject } from "react";

/** What somebody is reading or about to click stays where it is while others add or remove rows above it. */
export function useScrollAnchor<Item>(
  scroller: RefObject<HTMLElement | null>,
  items: readonly Item[],
  keyOf: (item: Item) => string,
  height: number,
): void {
  const former = useRef(items);
  useLayoutEffect(() => {
    const before = former.current;
    former.current = items;
    const element = scroller.current;
    if (before.length === 0 || !element?.scrollTop) return;
    const index = Math.floor(element.scrollTop / height);
    const [first, second] = before.slice(index, index + 2).map(keyOf);
    const isAt = (place: number, key: string | undefined) => {
      const item = items[place];
      return item !== undefined && keyOf(item) === key;
    };
    if (isAt(index, first)) return;
    const place = items.findIndex((item) => keyOf(item) === first);
    // In another order or search, it isn't followed.
    if (place !== -1 && isAt(place + 1, second)) element.scrollBy(0, (place - index) * height);
  });
}
