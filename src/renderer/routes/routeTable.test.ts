/*
 * Checks `matchRoute` against routes and roles, including cases that depend on the order of the
 * rows, such as "/skills/recorder" before "/skills/abc".
 */
import { expect, test } from "vitest";
import { matchRoute } from "./routeTable.ts";

// The last three expect no match: "/billing" is compared as a whole, case counts, and text that
// can't be parsed as an address must not throw.
test.each([
  ["/issues", "ADMIN", { page: "taskMonitor", route: "/my-issues" }],
  ["/my-issues?view=board", "VIEWER", { page: "taskMonitor", redirect: "/inbox" }],
  ["/issues/new", "MEMBER", { page: "quickCreate" }],
  ["/issues/1", "MEMBER", { page: "workItem" }],
  ["/settings?tab=meetings&x=1", "MEMBER", { page: "meetings", redirect: "/meetings?x=1" }],
  [
    "/orchestrations?view=components&y=2",
    "OWNER",
    { page: "settings", route: "/settings?tab=orchestration-settings" },
  ],
  ["/models?x=1#top", "OWNER", { page: "settings", route: "/settings?x=1&tab=ai-model#top" }],
  ["/settings/knowledge/tags", "OWNER", { page: "knowledge", settingsTab: "knowledge" }],
  ["/skills?tab=connectors", "MEMBER", { page: "mcpHub", key: "/skills?tab=connectors" }],
  ["/skills/recorder", "MEMBER", { page: "workflowRecorder" }],
  ["/skills/abc", "MEMBER", { page: "skill" }],
  ["/runtimes", "OWNER", { page: "runtimes", settingsTab: "runtimes" }],
  ["/runtimes", "MEMBER", { page: "runtimes" }],
  ["/chats", "MEMBER", { page: "directChat" }],
  ["/billing2", "OWNER", undefined],
  ["/Inbox", "OWNER", undefined],
  ["//[", "OWNER", undefined],
])("%s for %s", (route, role, expected) => {
  // Compares the whole result, so a row that expects only a page also proves that there is no
  // redirect or frame.
  expect(matchRoute(route, role)).toEqual(expected);
});
