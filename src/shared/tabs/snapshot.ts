/*
 * Checks a stored tab snapshot before use and brings it up to date. Old routes are migrated first,
 * then each tab is checked, then the rules that span tabs, and last the expired history entries
 * are dropped. The result also says which entries expired and whether a route changed.
 */
import {
  hasControlCharacter,
  isIdentifier,
  isRecord,
  isString,
} from "@corvane/client-sdk/validation/values.ts";
import { requireRoute } from "../shell/routes.ts";
import {
  MAX_TAB_TITLE_LENGTH,
  type ClosedWorkspaceTab,
  type WorkspaceTab,
  type WorkspaceTabsSnapshot,
} from "./types.ts";

export const MAX_HISTORY = 20;
const MAX_CLOCK_SKEW_MS = 300_000;

function check(condition: boolean): asserts condition {
  if (!condition) throw new Error("TAB_SNAPSHOT_INVALID");
}

/**
 * Number.isFinite converts nothing, so numeric strings, NaN and Infinity are refused.
 */
const isTime = (value: unknown): value is number => Number.isFinite(value);
const isUnique = (ids: readonly string[]) => new Set(ids).size === ids.length;

export function requireTitle(title: string): void {
  if (title.trim() === "" || title.length > MAX_TAB_TITLE_LENGTH || hasControlCharacter(title)) {
    throw new Error("TAB_TITLE_INVALID");
  }
}

/** An older Windows build stored the drive and first folder of its page in front of the route. */
export function migrateLegacyWindowsFileRoute(route: string): string {
  // For "/D:/app/work?x=1" the prefix is "/D:/app", which leaves "/work?x=1". "/C:/app" leaves
  // nothing and becomes "/inbox".
  const prefix = /^\/[a-z](?::|%3a)\/[^/?#]+/i.exec(route)?.[0];
  if (prefix === undefined) return route;
  const suffix = route.slice(prefix.length);
  if (suffix === "/") return "/inbox";
  return suffix.startsWith("/") ? suffix : `/inbox${suffix}`;
}

export function validateTab(value: unknown): WorkspaceTab {
  check(isRecord(value));
  const { id, route: storedRoute, title: storedTitle, pinned, visitedAt } = value;
  check(isIdentifier(id) && isString(storedRoute) && isString(storedTitle) && isTime(visitedAt));
  // Must come before requireRoute, which refuses paths that start with a drive.
  const route = migrateLegacyWindowsFileRoute(storedRoute);
  // A title that merely repeated the route follows the migration.
  const title = storedTitle === storedRoute ? route : storedTitle;
  requireRoute(route);
  requireTitle(title);
  check(pinned === undefined || typeof pinned === "boolean");
  return { id, route, title, pinned: pinned === true, visitedAt };
}

export function validateClosedTab(value: unknown): ClosedWorkspaceTab {
  const tab = validateTab(value);
  const { tabId, closedAt } = value as Record<string, unknown>;
  check(tabId === tab.id && isTime(closedAt));
  return { ...tab, tabId: tab.id, closedAt };
}

export function validateSnapshot(value: unknown, workspaceId: string, now: number, historyTtlMs: number) {
  check(isRecord(value));
  const { tabs: storedTabs, history: storedHistory, activeTabId, savedAt } = value;
  // Stored times may lie up to five minutes ahead of the clock.
  const latest = now + MAX_CLOCK_SKEW_MS;
  check(value["workspaceId"] === workspaceId && Array.isArray(storedTabs) && Array.isArray(storedHistory));
  check(isTime(savedAt) && savedAt <= latest && storedHistory.length <= MAX_HISTORY);

  const tabs = storedTabs.map(validateTab);
  const ids = tabs.map(({ id }) => id);
  check(isUnique(ids));
  check(activeTabId === null || isString(activeTabId));
  // No active tab is allowed only when there are no tabs.
  check(activeTabId === null ? ids.length === 0 : ids.includes(activeTabId));

  const closed = storedHistory.map(validateClosedTab);
  check(closed.every(({ closedAt }) => closedAt <= latest));
  const isExpired = ({ closedAt }: ClosedWorkspaceTab) => now - closedAt > historyTtlMs;
  const history = closed.filter((entry) => !isExpired(entry));
  // Checked after expiry, so an expired entry may share its id with a live one.
  check(isUnique(history.map(({ tabId }) => tabId)));

  // Same order as tabs and closed below, so that each index compares a route with its stored form.
  // The sort makes a copy and leaves tabs in stored order, which this relies on.
  const stored: readonly WorkspaceTab[] = [...storedTabs, ...storedHistory];
  const snapshot: WorkspaceTabsSnapshot = {
    workspaceId,
    activeTabId,
    tabs: tabs.toSorted((a, b) => Number(b.pinned) - Number(a.pinned)),
    history,
    savedAt,
  };
  return {
    snapshot,
    expiredTabIds: new Set(closed.filter(isExpired).map(({ tabId }) => tabId)),
    migrated: [...tabs, ...closed].some(({ route }, index) => route !== stored[index]?.route),
  };
}
