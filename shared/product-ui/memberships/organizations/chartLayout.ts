export const CARD_WIDTH = 214;
export const CARD_HEIGHT = 112;
export const LEVEL_GAP = 56;
const SIBLING_GAP = 24;
/** Below this the cards' text is too small to read. */
const MIN_FIT_ZOOM = 12 / 13;

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Viewport extends Point {
  readonly zoom: number;
}

/** Places a tree given in reading order: leaves side by side, each parent centred above its children. */
export function layOutTree(
  rows: readonly { readonly depth: number }[],
): (Point & { readonly parent: number | undefined })[] {
  const path: number[] = [];
  let leaves = 0;
  const cards = rows.map(({ depth }, index) => {
    path[depth] = index;
    const isLeaf = (rows[index + 1]?.depth ?? 0) <= depth;
    return {
      x: isLeaf ? leaves++ * (CARD_WIDTH + SIBLING_GAP) : 0,
      y: depth * (CARD_HEIGHT + LEVEL_GAP),
      parent: path[depth - 1],
    };
  });
  const children = Map.groupBy(cards, ({ parent }) => parent);
  // Backwards, so that children are placed before their parent.
  for (const [index, card] of [...cards.entries()].toReversed()) {
    const below = children.get(index);
    if (below) card.x = ((below[0]?.x ?? 0) + (below.at(-1)?.x ?? 0)) / 2;
  }
  return cards;
}

/** Centres the chart if it fits legibly, else the focus card. */
export function fitChart(cards: readonly Point[], focus: Point, width: number, height: number): Viewport {
  const [xs, ys] = [cards.map(({ x }) => x), cards.map(({ y }) => y)];
  const [left, top] = [Math.min(...xs), Math.min(...ys)];
  const boundsWidth = Math.max(...xs) + CARD_WIDTH - left;
  const boundsHeight = Math.max(...ys) + CARD_HEIGHT - top;
  const scale = Math.min(1, Math.max(1, width - 48) / boundsWidth, Math.max(1, height - 96) / boundsHeight);
  const zoom = Math.max(MIN_FIT_ZOOM, scale);
  const x =
    scale >= MIN_FIT_ZOOM
      ? (width - boundsWidth * zoom) / 2 - left * zoom
      : width / 2 - (focus.x + CARD_WIDTH / 2) * zoom;
  return { x, y: 48 - top * zoom, zoom };
}
