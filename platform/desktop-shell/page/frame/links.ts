import { tell } from "./news.ts";

/**
 * Keeps links in embedded frames from opening a window of the browser. What the frame's own scripts open,
 * the browser shows for a moment before it is closed.
 */
export function watchLinks(): void {
  for (const type of ["click", "auxclick"] as const) addEventListener(type, follow);
}

function follow(event: PointerEvent): void {
  const link = linkIn(event);
  const { button, ctrlKey, metaKey, shiftKey } = event;
  const opens = button === 1 || ctrlKey || metaKey || shiftKey || link?.target === "_blank";
  if (!link?.href || !opens || !event.isTrusted || event.defaultPrevented) return;
  event.preventDefault();
  tell({ newWindow: link.href });
}

export function linkIn(event: Event): HTMLAnchorElement | HTMLAreaElement | undefined {
  return event
    .composedPath()
    .find((element) => element instanceof HTMLAnchorElement || element instanceof HTMLAreaElement);
}
