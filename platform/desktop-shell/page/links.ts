/** Link click handling, shared by the top frame and embedded frames. */
import type { ComposedLink } from "../interface.ts";

export type Link = HTMLAnchorElement | HTMLAreaElement;

export function linkIn(event: Event): Link | undefined {
  return event
    .composedPath()
    .find((element) => element instanceof HTMLAnchorElement || element instanceof HTMLAreaElement);
}

/** The link of a click for which the browser would open a window. */
export function linkToWindow(event: MouseEvent): Link | undefined {
  const link = linkIn(event);
  if (event.defaultPrevented || !link?.href || link.download || link.protocol === "javascript:") {
    return undefined;
  }
  const { button, ctrlKey, metaKey, shiftKey } = event;
  // The browser doesn't follow these itself, or asks over the page first.
  const isOutside = /^(?:file|mailto|tel):$/.test(link.protocol);
  const wanted = button === 1 || ctrlKey || metaKey || shiftKey || isOutside;
  return wanted || (link.target !== "" && opensWindow(link.target)) ? link : undefined;
}

/** Whether there is no frame of that name yet, here or above. */
export function opensWindow(target: string): boolean {
  if (/^_(?:self|parent|top)$/i.test(target)) return false;
  return target === "" || document.querySelector(`iframe[name="${CSS.escape(target)}"]`) === null;
}

export const composedOpener = (link: Link | undefined): ComposedLink | undefined =>
  link?.dataset["composed"] === undefined ? undefined : "about:composed";
