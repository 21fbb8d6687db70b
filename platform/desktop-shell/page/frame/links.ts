import { linkIn, linkToWindow, type Link } from "../links.ts";
import { notifyHost } from "./events.ts";

/**
 * Keeps links in embedded frames from opening a window of the browser. What the frame's own scripts open,
 * the browser shows for a moment before it is closed.
 */
export function watchLinks(): void {
  for (const type of ["click", "auxclick"] as const) addEventListener(type, follow);
}

/** What this computer serves stays in its frame, which may not go to the web. */
function linkToWeb(event: PointerEvent): Link | undefined {
  const link = linkIn(event);
  const leaves = link && /^https?:$/.test(link.protocol) && link.origin !== origin;
  return leaves && !event.defaultPrevented && URL.parse(origin)?.hostname.endsWith(".localhost")
    ? link
    : undefined;
}

/** What a page writes into a frame of its own has no address, and counts as that page. */
export const openerUrl = (): string =>
  [location.href, origin, ...location.ancestorOrigins].find((address) => /^https?:/.test(address)) ?? "";

function follow(event: PointerEvent): void {
  const link = linkToWindow(event) ?? linkToWeb(event);
  if (!link || !event.isTrusted) return;
  event.preventDefault();
  notifyHost({ newWindow: link.href, opener: openerUrl() });
}
