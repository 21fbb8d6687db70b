/** A route is a workspace-relative path with an optional query and fragment; an href starts with the slug. */
import { isIdentifier } from "../validation/values.ts";

/** Only lets the URL parser read routes; it never leaves the process. */
const BASE = "https://route.invalid";

export const DEFAULT_ROUTE = { route: "/inbox" } as const;
export const WORKSPACE_TASK_MONITOR_ROUTE = { route: "/my-issues" } as const;
export const HOME_ROUTE = "/home";
export const WORKBENCH_ROUTE = "/work";

export const parseRoute = (route: string): URL => URL.parse(route, BASE) ?? new URL("/", BASE);
export const formatRoute = ({ pathname, search, hash }: URL): string => pathname + search + hash;
export const routePath = (route: string): string => parseRoute(route).pathname;
export const routeParameter = (route: string, name: string): string | undefined =>
  parseRoute(route).searchParams.get(name) ?? undefined;

export function withRouteParameters(route: string, parameters: Readonly<Record<string, string>>): string {
  const url = parseRoute(route);
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
  return formatRoute(url);
}

/** A page that opens with these words in its search field. */
export const searchOnPage = (route: string, words: string): string =>
  withRouteParameters(route, { search: words });

export const workspaceHref = (slug: string, route: string): string => `/${encodeURIComponent(slug)}${route}`;

const PAGE_NAMES = new Set(
  `agents attachments audit-logs autopilots billing chat chats digital-employees external-todos feedback files
  group-chat guardrails home inbox issues knowledge mcp-hub meetings members models my-issues notifications
  orchestrations organizations projects runs runtimes search settings skills squads usage value-flows
  value-streams wiki work workspaces`.split(/\s+/),
);

/** Whether a page's route begins with it, so that no new workspace may have this address. */
export const isPageName = (segment: string): boolean => PAGE_NAMES.has(segment);

/** An id in a route. A badly encoded one stays as it is, and fails to load like any unknown one. */
export function decodeRouteSegment(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

const segmentsOf = (pathname: string) => pathname.split("/").filter(Boolean);

/** The workspace that an href names. An older one may be called like a page: only "/slug/page" means it then. */
export function hrefWorkspaceSlug(href: string): string | undefined {
  const [first = "", second = ""] = segmentsOf(routePath(href));
  return isPageName(first) && !isPageName(second) ? undefined : first;
}

/** The route of an href; a route passes through unchanged. */
export function desktopWorkspaceRoute(href: string, slug: string): string {
  const { pathname, search, hash } = parseRoute(href);
  const segments = segmentsOf(pathname);
  if (hrefWorkspaceSlug(href) === slug) segments.shift();
  return `/${segments.join("/")}${search}${hash}`;
}

/** The path is `root` or lies below it. */
export const isUnder = (path: string, root: string): boolean => path === root || path.startsWith(`${root}/`);

export const isProductHomeRoute = (route: string): boolean => routePath(route) === HOME_ROUTE;

export const isLocalWorkbenchRoute = (route: string | undefined): boolean =>
  route !== undefined && isUnder(routePath(route), WORKBENCH_ROUTE);

export const canViewWorkspaceTaskMonitor = (role: string): boolean => role === "OWNER" || role === "ADMIN";

const SETTINGS_TAB_BY_PATH = new Map([
  ["/models", "ai-model"],
  ["/guardrails", "guardrails"],
  ["/audit-logs", "audit-log"],
]);

/** Several older addresses lead into the settings, and one leads out of them. */
export function canonicalSettingsRoute(route: string): string {
  const url = parseRoute(route);
  const { pathname, searchParams } = url;
  const tab = SETTINGS_TAB_BY_PATH.get(pathname);
  if (tab) {
    url.pathname = "/settings";
    searchParams.set("tab", tab);
  } else if (
    pathname === "/settings/meetings" ||
    (pathname === "/settings" && searchParams.get("tab") === "meetings")
  ) {
    url.pathname = "/meetings";
    searchParams.delete("tab");
  } else if (
    pathname === "/orchestrations" &&
    /^(?:settings|components)$/.test(searchParams.get("view") ?? "")
  ) {
    url.pathname = "/settings";
    url.search = "?tab=orchestration-settings";
  }
  return formatRoute(url);
}

export type PrimaryDestination = "home" | "workbench" | "collaboration" | "settings" | "feedback";

/** Paths that are shown inside the settings frame although they do not start with "/settings". */
export const isSettingsSurface = (path: string, role: string): boolean =>
  isUnder(path, "/organizations") ||
  isUnder(path, "/usage") ||
  (canViewWorkspaceTaskMonitor(role) && isUnder(path, "/runtimes"));

export function productPrimaryDestinationForPath(route: string, settingsSurface = false): PrimaryDestination {
  const path = routePath(canonicalSettingsRoute(route));
  if (path === HOME_ROUTE) return "home";
  if (path === "/feedback") return "feedback";
  if (isUnder(path, WORKBENCH_ROUTE)) return "workbench";
  return settingsSurface || isUnder(path, "/settings") ? "settings" : "collaboration";
}

export const primaryDestinationOf = (route: string, role: string): PrimaryDestination =>
  productPrimaryDestinationForPath(route, isSettingsSurface(routePath(route), role));

export const isCollaborationRoute = (route: string): boolean =>
  productPrimaryDestinationForPath(route) === "collaboration";

/** The session that "/work/<id>" names. */
export function workbenchSessionIdFromRoute(route: string): string | undefined {
  const [, segment = ""] = /^\/work\/([^/]+)\/?$/.exec(routePath(route)) ?? [];
  try {
    const id = decodeURIComponent(segment);
    return isIdentifier(id) ? id : undefined;
  } catch {
    return undefined;
  }
}
