/*
 * Gives the canvas its sizes and spacings and the rectangle arithmetic that goes with them. A
 * rectangle's x and y are its top left corner, so its right and bottom edges come from adding
 * width and height. Until a size has been measured, the component's kind and the minimized flag
 * decide which fixed size stands in for it.
 */
import { GROUP_PADDING } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type { OrchestrationNode, OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";

export interface Size {
  readonly width: number;
  readonly height: number;
}
export interface Rectangle extends OrchestrationPoint, Size {}

export type MeasuredSizes = Readonly<Record<string, Size>>;

/** Nodes snap to it; every second line has dots. */
export const GRID = 12;
export const NODE_WIDTH = 240;
export const NODE_SIZE: Size = { width: NODE_WIDTH, height: 58 };
const NOTE_SIZE: Size = { width: 216, height: 72 };
/**
 * Exactly wide enough for one ordinary node with padding on both sides.
 */
export const GROUP_MINIMUM: Size = { width: NODE_WIDTH + 2 * GROUP_PADDING, height: 132 };

/** Between a node and the one after it, and between neighbours. */
export const FLOW_SPACING = 72;
export const CROSS_SPACING = 48;

export { GROUP_PADDING };

export const isContainer = ({ componentKey }: Pick<OrchestrationNode, "componentKey">): boolean =>
  findComponent(componentKey)?.isContainer === true;

/** Until it has been measured. */
export function defaultNodeSize(node: Pick<OrchestrationNode, "componentKey" | "minimized">): Size {
  if (node.componentKey === "native.note") return NOTE_SIZE;
  // A minimized container takes up no more than an ordinary node, and so does a component the
  // registry doesn't know.
  return isContainer(node) && !node.minimized ? GROUP_MINIMUM : NODE_SIZE;
}

/**
 * Touching edges don't count: a rectangle from 0 to 240 and one that starts at 240 don't overlap.
 */
export const overlaps = (one: Rectangle, other: Rectangle): boolean =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height;

/** Around all of them; undefined for none. */
export function boundsOf(rectangles: readonly Rectangle[]): Rectangle | undefined {
  if (rectangles.length === 0) return undefined;
  // The first rectangle replaces all four starting values. With no rectangles they would remain
  // and give an infinite negative size, hence the return above.
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const { x, y, width, height } of rectangles) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x + width);
    bottom = Math.max(bottom, y + height);
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}
