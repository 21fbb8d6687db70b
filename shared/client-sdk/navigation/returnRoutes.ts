/** Preview and run pages open in a tab of their own and remember, in their route, where they came from. */
import {
  formatRoute,
  isUnder,
  parseRoute,
  routeParameter,
  routePath,
  withRouteParameters,
  workspaceHref,
} from "./routes.ts";
import type { RoutedTab } from "./tabs.ts";

/**
 * URL parsers read "//" and "/\" as the start of a host, so the pattern refuses both. They also
 * drop tabs and line breaks, so a slash, a tab and another slash pass the pattern yet parse to
 * another host, which the origin comparison catches.
 */
const isLocalPath = (value: string) =>
  /^\/(?!\/)[^\\]*$/.test(value) && parseRoute(value).origin === parseRoute("/").origin;
const PREVIEW_PATH = /^\/(?:attachments\/[^/]+\/preview|files\/[^/]+)\/?$/;
const RUN_PATH = /^\/runs\/[^/]+$/;

export const isAttachmentPreviewRoute = (route: string): boolean => PREVIEW_PATH.test(routePath(route));

/** The value when it is an href inside the workspace, else the fallback. */
export function sanitizeAttachmentReturnPath(
  value: string | null | undefined,
  slug: string,
  fallback: string,
): string {
  if (!value || !isLocalPath(value)) return fallback;
  const url = parseRoute(value);
  // The check uses the parsed path, in which dot segments are resolved: for the slug "team",
  // "/team/../other" becomes "/other" and gives the fallback.
  return isUnder(url.pathname, workspaceHref(slug, "")) ? formatRoute(url) : fallback;
}

export function attachmentPreviewWithReturnPath(href: string, slug: string, fallback: string): string {
  if (!isLocalPath(href)) return href;
  const path = routePath(href);
  const prefix = workspaceHref(slug, "");
  // The pattern describes workspace-relative paths, so the slug comes off first: "/team/files/7"
  // is tested as "/files/7".
  if (!PREVIEW_PATH.test(path.startsWith(`${prefix}/`) ? path.slice(prefix.length) : path)) return href;
  // A valid "returnTo" that the href already has wins over the fallback. Both calls signal failure
  // with an empty string, hence || and not ??.
  const returnTo =
    sanitizeAttachmentReturnPath(routeParameter(href, "returnTo"), slug, "") ||
    sanitizeAttachmentReturnPath(fallback, slug, "");
  return returnTo ? withRouteParameters(href, { returnTo }) : href;
}

export function attachmentReturnTabId(
  tabs: readonly RoutedTab[],
  previewTabId: string,
  route: string,
): string | undefined {
  const index = tabs.findIndex(({ id }) => id === previewTabId);
  const preview = tabs[index];
  if (!preview) return undefined;
  const showsRoute = (tab: RoutedTab) => tab !== preview && tab.route === route;
  const sourceId = routeParameter(preview.route, "returnTabId");
  // The remembered tab comes first, if it still shows the route, then the nearest match to the
  // left of the preview, then the first match anywhere. With A, B and the preview in this order,
  // both showing the route and none remembered, B is chosen.
  const tab =
    tabs.find((each) => each.id === sourceId && showsRoute(each)) ??
    tabs.slice(0, index).findLast(showsRoute) ??
    tabs.find(showsRoute);
  return tab?.id;
}

export function executionTabWithSource(route: string, source: RoutedTab | undefined, slug: string): string {
  if (!source || !RUN_PATH.test(routePath(route))) return route;
  return withRouteParameters(route, {
    returnHref: workspaceHref(slug, source.route),
    returnTabId: source.id,
  });
}

/** The tab that the active run page returns to when it navigates to `route`. */
export function executionReturnTabId(
  tabs: readonly RoutedTab[],
  activeTabId: string | null,
  route: string,
  slug: string,
): string | undefined {
  const active = tabs.find(({ id }) => id === activeTabId);
  if (!active || !RUN_PATH.test(routePath(active.route))) return undefined;
  // The parameter was written as a workspace href by executionTabWithSource, so the route must be
  // given the same form before the two can match.
  if (routeParameter(active.route, "returnHref") !== workspaceHref(slug, route)) return undefined;
  const sourceId = routeParameter(active.route, "returnTabId");
  // With a remembered id only that tab qualifies. Without one, each tab's id is compared with
  // itself, so the first other tab on the route is taken.
  return tabs.find((tab) => tab !== active && tab.route === route && (sourceId ?? tab.id) === tab.id)?.id;
}
