import { Fragment, useLayoutEffect, useRef, useState, type ReactNode } from "react";
import { nearestScroller } from "../layout/scroll.ts";

/** Far enough that fast scrolling and the keyboard meet what is already there. */
const MARGIN_PX = 600;
export const LIST_USES = ["pointermove", "wheel", "scroll", "focusin"] as const;
/** Where somebody has turned to the list. Until then, a page that opens draws only what is in view. */
const usedRegions = new WeakSet<EventTarget>();

interface ItemsWhenNearProps<Item> {
  readonly items: readonly Item[];
  readonly itemKey: (item: Item) => string;
  /** What an item takes in pixels until it is drawn, so that the list keeps its length. */
  readonly heightOf: (item: Item) => number;
  /** "li" inside a list. */
  readonly as?: "div" | "li";
  /**
   * About how many pixels of the list the first view shows. So much is drawn without measuring, which would lay out
   * the page once more.
   */
  readonly firstHeight?: number | undefined;
  readonly children: (item: Item) => ReactNode;
}

interface GapProps {
  readonly as: "div" | "li";
  readonly heights: readonly number[];
  /** Some of the items have come near, from the first index to before the second. */
  readonly onNear: (start: number, end: number) => void;
}

/** Stands for neighbouring items that are not drawn yet. */
function Gap({ as: Place, heights, onNear }: GapProps) {
  const place = useRef<HTMLElement>(null);
  const height = heights.reduce((sum, each) => sum + each, 0);
  useLayoutEffect(() => {
    const gap = place.current;
    if (!gap) return;
    const root = nearestScroller(gap);
    function draw(margin: number): boolean {
      // Nothing of a hidden list is near.
      if (!gap || gap.checkVisibility?.() === false) return false;
      const { top, height: drawnHeight } = gap.getBoundingClientRect();
      const view = root?.getBoundingClientRect() ?? { top: 0, bottom: innerHeight };
      const scale = drawnHeight / height;
      let edge = top;
      let start = 0;
      let end = 0;
      for (const each of heights) {
        if (edge > view.bottom + margin) break;
        edge += each * scale;
        end += 1;
        if (edge < view.top - margin) start = end;
      }
      if (start < end) onNear(start, end);
      return start < end;
    }
    // What is in view comes with the next picture, so that nothing appears late; the rest may follow it.
    if (draw(0)) return;
    const region = root ?? document;
    function drawAhead(margin: number): () => void {
      const observer = new IntersectionObserver(
        (entries) => {
          if (entries.some((entry) => entry.isIntersecting)) draw(margin);
        },
        // The margin only counts at the edges of the region that scrolls.
        { root, rootMargin: `${margin}px` },
      );
      if (gap) observer.observe(gap);
      return () => observer.disconnect();
    }
    if (usedRegions.has(region)) return drawAhead(MARGIN_PX);
    let stop = drawAhead(0);
    const listening = new AbortController();
    const onUse = () => {
      usedRegions.add(region);
      listening.abort();
      stop();
      stop = drawAhead(MARGIN_PX);
    };
    for (const use of LIST_USES)
      region.addEventListener(use, onUse, { passive: true, signal: listening.signal });
    return () => {
      listening.abort();
      stop();
    };
  });
  return <Place ref={place as never} aria-hidden="true" style={{ height }} />;
}

function firstKeys<Item>({ items, itemKey, heightOf, firstHeight = 0 }: ItemsWhenNearProps<Item>) {
  const keys = new Set<string>();
  let height = 0;
  for (const item of items) {
    if (height >= firstHeight) break;
    height += heightOf(item);
    keys.add(itemKey(item));
  }
  return keys;
}

/** Of a list that begins near the top of a page; the page's head takes the rest of the window. */
export const firstListHeight = (): number => innerHeight * 0.75;

/** A long list of items of different heights, each of which is drawn once it has come close to the view. */
export function ItemsWhenNear<Item>(props: ItemsWhenNearProps<Item>) {
  const { items, itemKey, heightOf, as = "div", children } = props;
  const [drawn, setDrawn] = useState<ReadonlySet<string>>(() => firstKeys(props));
  const parts: ReactNode[] = [];
  for (let index = 0; index < items.length; index += 1) {
    const item = items[index] as Item;
    const key = itemKey(item);
    if (drawn.has(key)) {
      parts.push(<Fragment key={key}>{children(item)}</Fragment>);
      continue;
    }
    let end = index + 1;
    while (end < items.length && !drawn.has(itemKey(items[end] as Item))) end += 1;
    const missing = items.slice(index, end);
    parts.push(
      <Gap
        as={as}
        key={`gap before ${end < items.length ? itemKey(items[end] as Item) : "the end"}`}
        heights={missing.map(heightOf)}
        onNear={(from, to) =>
          setDrawn((before) => new Set([...before, ...missing.slice(from, to).map(itemKey)]))
        }
      />,
    );
    index = end - 1;
  }
  return parts;
}

interface WhenNearProps {
  readonly height: number;
  readonly firstHeight?: number | undefined;
  readonly children: () => ReactNode;
}

/** One part of a long page, which is drawn once it has come close to the view. */
export const WhenNear = ({ height, firstHeight, children }: WhenNearProps) => (
  <ItemsWhenNear items={[""]} itemKey={String} heightOf={() => height} firstHeight={firstHeight}>
    {children}
  </ItemsWhenNear>
);
