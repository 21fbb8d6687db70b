import { linkToWindow } from "../links.ts";
import { notifyHost } from "./events.ts";

/**
 * Keeps links in embedded frames from opening a window of the browser. What the frame's own scripts open,
 * the browser shows for a moment before it is closed.
 */
export function watchLinks(): void {
  for (const type of ["click", "auxclick"] as const) addEventListener(type, follow);
}

function follow(event: PointerEvent): void {
  const link = linkToWindow(event);
  if (!link || !event.isTrusted) return;
  event.preventDefault();
  notifyHost({ newWindow: link.href });
}
