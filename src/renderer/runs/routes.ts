/*
 * Reads a run's id and the way back out of route strings, giving undefined where the route offers
 * none.
 */
import {
  decodeRouteSegment,
  formatRoute,
  parseRoute,
  workspaceHref,
} from "@corvane/client-sdk/navigation/routes.ts";

const DETAIL_PREFIX = "/runs/";

export function executionId(route: string): string | undefined {
  const { pathname } = parseRoute(route);
  const segment = pathname.startsWith(DETAIL_PREFIX) ? pathname.slice(DETAIL_PREFIX.length) : "";
  // An empty segment, as left by a route outside the prefix, becomes undefined as well.
  return decodeRouteSegment(segment) || undefined;
}

/** Where the page was opened from, if that is a page of this workspace. */
export function optionalReturnHref(route: string, slug: string): string | undefined {
  const page = parseRoute(route);
  const href = page.searchParams.get("returnHref")?.trim();
  const target = href ? URL.parse(href, parseRoute("/")) : undefined;
  // The origin is compared too, since a foreign address may have a path that begins with the same
  // slug.
  const isInside = target?.origin === page.origin && target.pathname.startsWith(workspaceHref(slug, "/"));
  return isInside ? formatRoute(target) : undefined;
}
