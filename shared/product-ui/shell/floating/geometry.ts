const DOCK_WIDTH = 36;
const BARS =
  ":scope > :is(.window-bar, .desktop-windows-titlebar, .desktop-window-drag-area, .windows-window-controls[data-floating])";

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** The top-left corner in the window. A collapsed panel is a tab at the right edge. */
export interface FloatingPanelPosition extends Point {
  /** What the user has given it; as large as its content without one. */
  readonly size?: Size | undefined;
  readonly collapsed: boolean;
  readonly dock?: "right";
}

/** `width` and `height` are the right and bottom limits; `bottom` is the margin above the latter. */
export interface DragBounds extends Size {
  readonly inset: number;
  readonly left: number;
  readonly top: number;
  readonly bottom: number;
}

function measure(element: Element | null | undefined): DOMRect | undefined {
  const rectangle = element?.getBoundingClientRect();
  return rectangle?.width && rectangle.height ? rectangle : undefined;
}

/** The shell, less the primary navigation and the window's bars. */
export function floatingPanelBounds(panel: Element, collapsed: boolean): DragBounds {
  const shell = panel.closest(".workbench-shell");
  const area = measure(shell);
  const navigation = measure(shell?.querySelector('[data-slot="product-primary-navigation"]'));
  const bars = [...(shell?.parentElement?.querySelectorAll(BARS) ?? [])].map(
    (bar) => measure(bar)?.bottom ?? 0,
  );
  return {
    width: Math.min(innerWidth, area?.right ?? Infinity) - (collapsed ? 0 : DOCK_WIDTH),
    height: Math.min(innerHeight, area?.bottom ?? Infinity),
    inset: 0,
    left: Math.max(DOCK_WIDTH, Math.max(area?.left ?? 0, navigation?.right ?? 0) + 8),
    top: Math.max(0, area?.top ?? 0, ...bars) + 16,
    bottom: 16,
  };
}

export const clampIntoBounds = ({ x, y }: Point, size: Size, bounds: DragBounds): Point => ({
  x: Math.max(bounds.left, Math.min(x, bounds.width - size.width)),
  y: Math.max(bounds.top, Math.min(y, bounds.height - bounds.bottom - size.height)),
});

export const dockedPosition = (point: Point, size: Size, bounds: DragBounds): FloatingPanelPosition => ({
  ...clampIntoBounds({ x: Infinity, y: point.y }, size, bounds),
  collapsed: true,
  dock: "right",
});

/** The edges that a handle moves. */
export const RESIZE_DIRECTIONS = ["n", "e", "s", "w", "ne", "se", "sw", "nw"] as const;
export type ResizeDirection = (typeof RESIZE_DIRECTIONS)[number];

const MIN_SIZE: Size = { width: 200, height: 120 };

/** The panel after its handle has moved by `delta`, within the bounds and no smaller than is useful. */
export function resized(
  { x, y, width, height }: Point & Size,
  direction: ResizeDirection,
  delta: Point,
  bounds: DragBounds,
): Point & { readonly size: Size } {
  let [left, top, right, bottom] = [x, y, x + width, y + height];
  if (direction.includes("w")) left = Math.max(bounds.left, Math.min(left + delta.x, right - MIN_SIZE.width));
  if (direction.includes("n")) top = Math.max(bounds.top, Math.min(top + delta.y, bottom - MIN_SIZE.height));
  if (direction.includes("e"))
    right = Math.max(left + MIN_SIZE.width, Math.min(right + delta.x, bounds.width));
  if (direction.includes("s"))
    bottom = Math.max(top + MIN_SIZE.height, Math.min(bottom + delta.y, bounds.height - bounds.bottom));
  return { x: left, y: top, size: { width: right - left, height: bottom - top } };
}

/** The panel has been pushed past the right limit, and further than past any other. */
export function dockHint({ x, y }: Point, size: Size, bounds: DragBounds): "right" | undefined {
  const right = bounds.width - x - size.width;
  const others = [0, x - bounds.left, y - bounds.top, bounds.height - bounds.bottom - y - size.height];
  return right < Math.min(...others) ? "right" : undefined;
}
