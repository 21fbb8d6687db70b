import type { Rectangle } from "../../../../platform/desktop-shell/index.ts";

export const WINDOW_WIDTH = 356;
export const WINDOW_HEIGHT = 64;
const SCREEN_GAP = 16;

export type Point = Pick<Rectangle, "x" | "y">;

const SIZE = { width: WINDOW_WIDTH, height: WINDOW_HEIGHT };

const isInside = (area: Rectangle, { x, y }: Point): boolean =>
  x >= area.x &&
  y >= area.y &&
  x + SIZE.width <= area.x + area.width &&
  y + SIZE.height <= area.y + area.height;

/** How far a point lies outside an area. */
const distance = (area: Rectangle, { x, y }: Point): number =>
  Math.hypot(
    Math.max(area.x - x, 0, x - (area.x + area.width)),
    Math.max(area.y - y, 0, y - (area.y + area.height)),
  );

/**
 * Where the user has left the window, as long as all of it is seen there; otherwise the top right corner of the
 * display that the user works on.
 */
export function visibleBounds(
  areas: readonly Rectangle[],
  saved: Point | undefined,
  near: Point,
): Rectangle | undefined {
  if (saved && areas.some((area) => isInside(area, saved))) return { ...saved, ...SIZE };
  const [area] = areas.toSorted((one, other) => distance(one, near) - distance(other, near));
  return area && { x: area.x + area.width - SIZE.width - SCREEN_GAP, y: area.y + SCREEN_GAP, ...SIZE };
}
