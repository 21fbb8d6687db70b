/*
 * Decides which page a route leads to and how it is placed. `matchRoute` parses the route once,
 * takes the first row whose test passes, and adds what that row's `place` returns to its page.
 * Tests look at the path, the whole text or the canonical settings route, so order matters: a
 * narrow row must stand above a wider one that would also match. The page names in the rows make
 * up `PageId`, by which domains supply their pages.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { isKnowledgeCenterRoute } from "@corvane/client-sdk/navigation/knowledgeRoutes.ts";
import {
  canonicalSettingsRoute,
  canViewWorkspaceTaskMonitor,
  DEFAULT_ROUTE,
  isUnder,
  parseRoute,
  routePath,
  WORKSPACE_TASK_MONITOR_ROUTE,
} from "@corvane/client-sdk/navigation/routes.ts";

export type SettingsFrameTab = "knowledge" | "usage" | "runtimes" | "organizations";

interface Location {
  /**
   * The whole text with its query and hash, unlike `path`.
   */
  readonly route: string;
  /**
   * The route as a settings address: "/models?x=1#top" becomes "/settings?x=1&tab=ai-model#top".
   * The meetings and settings rows test this, so they also catch routes whose own path looks
   * different.
   */
  readonly canonical: string;
  readonly path: string;
  readonly query: URLSearchParams;
  readonly role: string;
}

interface Placement {
  /** The route that the page sees, where it differs from the tab's. */
  readonly route?: string;
  /**
   * When set, `TabPage` shows no page and navigates here.
   */
  readonly redirect?: string;
  /** A change gives a fresh instance of the page. */
  readonly key?: string;
  /**
   * Asks for the settings navigation around the page; `TabPage` leaves it out when `bare` is set
   * or no domain supplies a frame.
   */
  readonly settingsTab?: SettingsFrameTab;
}

type Test = (location: Location) => boolean;

/**
 * Ignores the query: "/billing?x=1" passes for "/billing", "/billing2" doesn't.
 */
const is =
  (expected: string): Test =>
  ({ path }) =>
    path === expected;
/**
 * Leaves out the root itself: "/issues/1" passes for "/issues", "/issues" doesn't.
 */
const below =
  (root: string): Test =>
  ({ path }) =>
    path.startsWith(`${root}/`);
const under =
  (root: string): Test =>
  ({ path }) =>
    isUnder(path, root);
/** Tests the whole text, so "/chat" also takes "/chats". */
const startsWith =
  (prefix: string): Test =>
  ({ route }) =>
    route.startsWith(prefix);
const either =
  (...tests: Test[]): Test =>
  (location) =>
    tests.some((test) => test(location));

/**
 * The `const` type parameter keeps each name as a literal; widened to string, `PageId` would
 * accept any name.
 */
const row = <const Page extends string>(
  page: Page,
  test: Test,
  place?: (location: Location) => Placement,
) => ({
  page,
  test,
  place,
});

/**
 * Those who may not see the monitor are sent to the default route: a viewer who asks for
 * "/my-issues?view=board" ends at "/inbox".
 */
const monitorOnly = (role: string, route: string): Placement =>
  canViewWorkspaceTaskMonitor(role) ? { route } : { redirect: DEFAULT_ROUTE.route };
/**
 * Everyone gets the page; the role decides only about the frame around it.
 */
const framedForManagers = ({ role }: Location): Placement =>
  canManageWorkspace(role) ? { settingsTab: "runtimes" } : {};

/** The first row that matches decides. Domains supply the pages in their `pageDomain`. */
const rows = [
  row(
    "knowledge",
    ({ route }) => isKnowledgeCenterRoute(route),
    ({ path }) => (path.startsWith("/knowledge") ? {} : { settingsTab: "knowledge" }),
  ),
  row(
    "meetings",
    ({ canonical }) => routePath(canonical) === "/meetings",
    ({ route, canonical }) => (route === canonical ? {} : { redirect: canonical }),
  ),
  row(
    "settings",
    ({ canonical }) => canonical.startsWith("/settings"),
    ({ canonical }) => ({ route: canonical }),
  ),
  row("taskMonitor", is("/issues"), ({ role }) => monitorOnly(role, WORKSPACE_TASK_MONITOR_ROUTE.route)),
  row("quickCreate", is("/issues/new")),
  row("search", is("/search")),
  row("home", is("/home")),
  row("feedback", is("/feedback")),
  row("notifications", is("/notifications")),
  row("externalTodos", under("/external-todos")),
  row("workItem", below("/issues")),
  row("projects", is("/projects")),
  row("wiki", either(is("/wiki"), below("/wiki/external"))),
  row("wikiCopies", is("/wiki/copies")),
  row("project", below("/projects")),
  row("taskMonitor", startsWith("/my-issues"), ({ role, route }) => monitorOnly(role, route)),
  row("workbench", under("/work")),
  row("directChat", startsWith("/chat")),
  row("groupChat", startsWith("/group-chat")),
  row("billing", is("/billing")),
  row("attachment", either(below("/attachments"), below("/files"))),
  row("inbox", startsWith("/inbox")),
  row("valueFlows", either(startsWith("/value-streams"), startsWith("/value-flows"))),
  row("orchestrations", startsWith("/orchestrations")),
  row("usage", startsWith("/usage"), () => ({ settingsTab: "usage" })),
  row("runs", under("/runs"), ({ path }) => ({ key: path })),
  row("runtime", below("/runtimes"), framedForManagers),
  row("runtimes", is("/runtimes"), framedForManagers),
  row(
    "mcpHub",
    ({ path, query }) => path === "/mcp-hub" || (path === "/skills" && query.get("tab") === "connectors"),
    ({ route }) => ({ key: route }),
  ),
  row("workflowRecorder", is("/skills/recorder")),
  row("skill", startsWith("/skills/")),
  row("skills", startsWith("/skills")),
  row("digitalEmployees", startsWith("/digital-employees")),
  row("agents", startsWith("/agents")),
  row("squads", startsWith("/squads")),
  row("autopilots", startsWith("/autopilots")),
  row("organizations", startsWith("/organizations"), () => ({ settingsTab: "organizations" })),
  row("members", startsWith("/members")),
];

/**
 * A name that stands in two rows, such as "taskMonitor", is still one page, so a domain supplies
 * it once.
 */
export type PageId = (typeof rows)[number]["page"];

export interface RouteMatch extends Placement {
  readonly page: PageId;
}

export function matchRoute(route: string, role: string): RouteMatch | undefined {
  const { pathname: path, searchParams: query } = parseRoute(route);
  const location = { route, canonical: canonicalSettingsRoute(route), path, query, role };
  // For "/skills?tab=connectors" the mcpHub row comes before the skills row, whose prefix test
  // would pass too.
  const match = rows.find(({ test }) => test(location));
  // A row without `place` adds nothing, so its result holds just the page. No match gives
  // undefined.
  return match && { page: match.page, ...match.place?.(location) };
}
