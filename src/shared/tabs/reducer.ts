/*
 * Computes the next snapshot of a workspace's tabs from the current one, a command and the
 * caller's clock. The input is not changed, so a command that throws leaves the caller with a
 * usable snapshot. Pinned tabs stay in front and ids stay unique through every command, provided
 * the input has both properties. Closed tabs move into a short history, from which restore takes
 * them back.
 */
import { knowledgeDocumentOpenKey } from "@corvane/client-sdk/navigation/knowledgeRoutes.ts";
import { productTabAfterClose } from "@corvane/client-sdk/navigation/tabs.ts";
import { isIdentifier } from "@corvane/client-sdk/validation/values.ts";
import { requireRoute } from "../shell/routes.ts";
import type { TabCommand, WorkspaceTab, WorkspaceTabsSnapshot } from "./types.ts";
import { MAX_HISTORY, requireTitle } from "./snapshot.ts";

/**
 * Also the index of the first unpinned tab, since pinned ones come first.
 */
const countPinned = (tabs: readonly WorkspaceTab[]) => tabs.filter(({ pinned }) => pinned).length;

export function reduceTabs(
  snapshot: WorkspaceTabsSnapshot,
  command: TabCommand,
  now: number,
  historyTtlMs: number,
): WorkspaceTabsSnapshot {
  const { tabs, history } = snapshot;
  const find = (id: string) => tabs.find((tab) => tab.id === id);
  const without = (id: string) => tabs.filter((tab) => tab.id !== id);
  // Stamps savedAt; branches that return snapshot itself leave the old time in place.
  const change = (fields: Partial<WorkspaceTabsSnapshot>) => ({ ...snapshot, ...fields, savedAt: now });
  const replace = (next: WorkspaceTab) => tabs.map((tab) => (tab.id === next.id ? next : tab));
  const visit = (tab: WorkspaceTab) =>
    change({ tabs: replace({ ...tab, visitedAt: now }), activeTabId: tab.id });

  function requireTab(id: string): WorkspaceTab {
    const tab = find(id);
    if (!tab) throw new Error("TAB_NOT_FOUND");
    return tab;
  }

  // Dropping the id first keeps it unique. The fields are named one by one because restore passes
  // a history entry, whose tabId and closedAt must not end up in an open tab.
  const append = ({ id, route, title }: Pick<WorkspaceTab, "id" | "route" | "title">) =>
    change({ tabs: [...without(id), { id, route, title, pinned: false, visitedAt: now }], activeTabId: id });

  function close(closed: readonly WorkspaceTab[], activeTabId: string | null) {
    // With nothing to close, the active tab stays as it was too, whatever was passed.
    if (closed.length === 0) return snapshot;
    const ids = new Set(closed.map(({ id }) => id));
    return change({
      activeTabId,
      tabs: tabs.filter(({ id }) => !ids.has(id)),
      history: [
        ...closed.map((tab) => ({ ...tab, tabId: tab.id, closedAt: now })),
        // An id may have been closed, added again and closed again.
        ...history.filter(({ tabId }) => !ids.has(tabId)),
      ].slice(0, MAX_HISTORY),
    });
  }

  // There is no default, so under strict null checks a new kind without a case fails to compile.
  switch (command.kind) {
    case "add": {
      const { id, route, title } = command.tab;
      if (!isIdentifier(id)) throw new Error("TAB_ID_INVALID");
      requireRoute(route);
      requireTitle(title);
      // Without the test for undefined, a route that has no key would match the first tab that has
      // none either. An existing tab is only activated: it keeps its own route and title.
      const key = knowledgeDocumentOpenKey(route);
      const existing =
        find(id) ?? tabs.find((tab) => key !== undefined && knowledgeDocumentOpenKey(tab.route) === key);
      return existing ? visit(existing) : append(command.tab);
    }
    case "activate":
      return visit(requireTab(command.tabId));
    case "navigate": {
      const tab = requireTab(command.tabId);
      requireRoute(command.route);
      requireTitle(command.title);
      return visit({ ...tab, route: command.route, title: command.title });
    }
    case "rename": {
      const tab = requireTab(command.tabId);
      requireTitle(command.title);
      return tab.title === command.title
        ? snapshot
        : change({ tabs: replace({ ...tab, title: command.title }) });
    }
    case "pin": {
      const { tabId, pinned } = command;
      // The route check may have removed a tab that the page still unpins.
      if (!pinned && !find(tabId)) return snapshot;
      // Can only throw when pinning, as unpinning a missing tab has returned already.
      const tab = requireTab(tabId);
      if (tab.pinned === pinned) return change({ activeTabId: tabId });
      const others = without(tabId);
      // Counted without the tab itself: pinning puts it behind the last pinned tab, unpinning at
      // the end of the row.
      const index = pinned ? countPinned(others) : others.length;
      return change({
        tabs: others.toSpliced(index, 0, { ...tab, pinned, visitedAt: now }),
        activeTabId: tabId,
      });
    }
    case "reorder": {
      const tab = requireTab(command.tabId);
      const { index } = command;
      // The highest index, tabs.length - 1, equals others.length below and so means the end.
      if (!Number.isInteger(index) || index < 0 || index >= tabs.length) throw new Error("TAB_INDEX_INVALID");
      const others = without(tab.id);
      // Keeps a tab on its side of the pinned border. With two pinned tabs, an unpinned one sent
      // to 0 lands at max(0, 2) = 2; a pinned one sent to 5 lands at min(5, 1) = 1.
      const clamp = tab.pinned ? Math.min : Math.max;
      return change({ tabs: others.toSpliced(clamp(index, countPinned(others)), 0, tab) });
    }
    case "close": {
      const tab = find(command.tabId);
      // Closing a tab that is already gone changes nothing, so a repeated close does no harm.
      if (!tab) return snapshot;
      if (tab.pinned) throw new Error("TAB_PINNED_CLOSE_DENIED");
      const shown =
        command.activeTabId === undefined ? snapshot.activeTabId : requireTab(command.activeTabId).id;
      // Gets the row with the closing tab still in it.
      return close([tab], productTabAfterClose(tabs, shown, tab.id));
    }
    case "close-others": {
      const { id } = requireTab(command.tabId);
      return close(
        without(id).filter(({ pinned }) => !pinned),
        id,
      );
    }
    case "close-right": {
      const tab = requireTab(command.tabId);
      // indexOf compares by identity, which works because requireTab returns the element of tabs
      // itself.
      const closed = tabs.slice(tabs.indexOf(tab) + 1).filter(({ pinned }) => !pinned);
      return close(
        closed,
        closed.some(({ id }) => id === snapshot.activeTabId) ? tab.id : snapshot.activeTabId,
      );
    }
    case "restore": {
      const entry = history.find(({ tabId }) => tabId === command.tabId);
      if (!entry) throw new Error("TAB_HISTORY_NOT_FOUND");
      // A tab whose age equals the limit can still be restored.
      if (now - entry.closedAt > historyTtlMs) throw new Error("TAB_HISTORY_EXPIRED");
      // The tab returns unpinned, active and at the end of the row, and its entry leaves the
      // history.
      return { ...append(entry), history: history.filter(({ tabId }) => tabId !== entry.tabId) };
    }
  }
}
