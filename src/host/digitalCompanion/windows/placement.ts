import type { Rectangle } from "../../../../platform/desktop-shell/index.ts";

type Size = Pick<Rectangle, "width" | "height">;
type Point = Pick<Rectangle, "x" | "y">;

export const PET_SIZE: Size = { width: 148, height: 178 };
export const CHAT_SIZE: Size = { width: 420, height: 560 };
export const CHAT_MINIMUM: Size = { width: 420, height: 480 };
export const PREVIEW_SIZE: Size = { width: 960, height: 720 };
export const PREVIEW_MINIMUM: Size = { width: 680, height: 460 };

/** Between the chat and the figure. */
const COMPANION_GAP = 10;
const EDGE_GAP = 8;
/** Of a new figure from the corner of the screen. */
const CORNER_GAP = 24;
const PREVIEW_MARGIN = 16;

/** In a range that holds nothing, the maximum counts. */
const clamp = (value: number, minimum: number, maximum: number) =>
  Math.min(Math.max(value, minimum), maximum);

const middleOf = ({ x, y, width, height }: Rectangle): Point => ({ x: x + width / 2, y: y + height / 2 });

function distance({ x, y }: Point, area: Rectangle): number {
  const nearest = { x: clamp(x, area.x, area.x + area.width), y: clamp(y, area.y, area.y + area.height) };
  return Math.hypot(x - nearest.x, y - nearest.y);
}

/** The work area of the display that the middle of the rectangle is on, or is nearest to. */
function areaOf(areas: readonly Rectangle[], rectangle: Rectangle): Rectangle | undefined {
  const middle = middleOf(rectangle);
  return areas.toSorted((one, other) => distance(middle, one) - distance(middle, other))[0];
}

const within = (area: Rectangle, { x, y }: Point, size: Size): Rectangle => ({
  x: Math.round(clamp(x, area.x + EDGE_GAP, area.x + area.width - size.width - EDGE_GAP)),
  y: Math.round(clamp(y, area.y + EDGE_GAP, area.y + area.height - size.height - EDGE_GAP)),
  ...size,
});

/** The lower right corner of the display that the user works on. */
export function newPetBounds(areas: readonly Rectangle[], near: Rectangle): Rectangle | undefined {
  const area = areaOf(areas, near);
  return (
    area && {
      x: area.x + area.width - PET_SIZE.width - CORNER_GAP,
      y: area.y + area.height - PET_SIZE.height - CORNER_GAP,
      ...PET_SIZE,
    }
  );
}

export function movedPetBounds(areas: readonly Rectangle[], to: Point): Rectangle {
  const bounds = { x: Math.round(to.x), y: Math.round(to.y), ...PET_SIZE };
  const area = areaOf(areas, bounds);
  return area ? within(area, bounds, PET_SIZE) : bounds;
}

/** Whether a chat of this size leaves room around it. */
export const isWithin = (area: Rectangle, { width, height }: Size): boolean =>
  width <= area.width - 2 * EDGE_GAP && height <= area.height - 2 * EDGE_GAP;

/** Left of the figure, level with it. Where there is no room, the chat covers the figure. */
export function chatBounds(areas: readonly Rectangle[], pet: Rectangle, wanted: Size): Rectangle | undefined {
  const area = areaOf(areas, pet);
  if (!area) return undefined;
  const size = {
    width: clamp(wanted.width, CHAT_MINIMUM.width, area.width - 2 * EDGE_GAP),
    height: clamp(wanted.height, CHAT_MINIMUM.height, area.height - 2 * EDGE_GAP),
  };
  const place = { x: pet.x - size.width - COMPANION_GAP, y: middleOf(pet).y - size.height / 2 };
  return within(area, place, size);
}

/** The middle of the display that the figure stands on. */
export function previewBounds(areas: readonly Rectangle[], near: Rectangle): Rectangle | undefined {
  const area = areaOf(areas, near);
  if (!area) return undefined;
  const width = Math.min(PREVIEW_SIZE.width, area.width - 2 * PREVIEW_MARGIN);
  const height = Math.min(PREVIEW_SIZE.height, area.height - 2 * PREVIEW_MARGIN);
  const middle = middleOf(area);
  return { x: Math.round(middle.x - width / 2), y: Math.round(middle.y - height / 2), width, height };
}
