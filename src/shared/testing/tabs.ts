import type { WorkspaceTabsSnapshot } from "../tabs/types.ts";

/** Tabs written as "id:route", with "!" in front of a pinned one and "*" in front of the active one. */
export function testTabs(...entries: readonly string[]): WorkspaceTabsSnapshot {
  const tabs = entries.map((entry, index) => {
    const [, marks = "", id = "", route = "/inbox"] = /^([!*]*)(\w+)(?::(.*))?$/.exec(entry) ?? [];
    return { id, route, title: route, pinned: marks.includes("!"), visitedAt: index };
  });
  const active = tabs[entries.findIndex((entry) => /^!?\*/.test(entry))] ?? tabs[0];
  return { workspaceId: "design", activeTabId: active?.id ?? null, tabs, history: [], savedAt: 0 };
}

/** The row in the same notation, with ids or with routes. */
export const describeTabs = (snapshot: WorkspaceTabsSnapshot | undefined, field: "id" | "route" = "id") =>
  snapshot?.tabs
    .map((tab) => `${tab.pinned ? "!" : ""}${tab.id === snapshot.activeTabId ? "*" : ""}${tab[field]}`)
    .join(" ");
