import type { WorkflowRecorderButton } from "@corvane/client-sdk/workflowRecorder/events.ts";
import type { WorkflowRecorderDesktopClickEvent } from "../../../shared/workflowRecorder/control.ts";

const DUPLICATE_CLICK_WINDOW_MS = 1000;
const DUPLICATE_CLICK_DISTANCE_PX = 6;

/** A click that the application's own page has seen. */
export interface DomClick {
  readonly sessionId: string;
  readonly timestamp: number;
  readonly button: WorkflowRecorderButton;
  readonly x: number;
  readonly y: number;
  /** Of the page's pixels to the screen's. */
  readonly scale: number;
}

/** Whether the system has seen the same click, of which the page knows more. */
export function isDuplicateDesktopClick(
  { sessionId, timestamp, button, x, y }: WorkflowRecorderDesktopClickEvent,
  click: DomClick | undefined,
): boolean {
  if (!click || x === undefined || y === undefined) return false;
  if (sessionId !== click.sessionId || button !== click.button) return false;
  if (Math.abs(timestamp - click.timestamp) > DUPLICATE_CLICK_WINDOW_MS) return false;
  const isNear = (scale: number) =>
    Math.abs(click.x * scale - x) <= DUPLICATE_CLICK_DISTANCE_PX &&
    Math.abs(click.y * scale - y) <= DUPLICATE_CLICK_DISTANCE_PX;
  return isNear(1) || isNear(click.scale);
}
