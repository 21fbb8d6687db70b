import { canManageWorkspace } from "../identity/workspaceRules.ts";
import { routeParameter } from "../navigation/routes.ts";

const MEMBER_TABS = [
  "profile",
  "preferences",
  "notifications",
  "tokens",
  "digital-companion",
  "archived-tasks",
  "desensitization",
  "host-program",
  "updates",
  "labs",
  "general",
  "members",
  "organizations",
  "repositories",
  "github",
] as const;

const ADMINISTRATOR_TABS = [
  "desensitization-admin",
  "ai-models",
  "web-search",
  "guardrails",
  "audit-log",
  "production-logs",
  "integrations",
  "unified-todos",
  "positions",
  "groups",
  "org-sync",
  "open-platform",
  "orchestration-settings",
] as const;

export const desktopSettingsTabs = [...MEMBER_TABS, ...ADMINISTRATOR_TABS] as const;

export type SettingsTabId = (typeof desktopSettingsTabs)[number];

export const isAdministratorSettingsTab = (tab: string): boolean =>
  ADMINISTRATOR_TABS.some((each) => each === tab);

export const canOpenSettingsTab = (tab: string, role: string): boolean =>
  !isAdministratorSettingsTab(tab) || canManageWorkspace(role);

export const settingsTabQueryValue = (tab: SettingsTabId): string => (tab === "ai-models" ? "ai-model" : tab);

export const settingsTabRoute = (tab: SettingsTabId): string => `/settings?tab=${settingsTabQueryValue(tab)}`;

export function settingsTabFromRoute(route: string): SettingsTabId {
  const value = routeParameter(route, "tab");
  return (
    desktopSettingsTabs.find((tab) => tab === value || settingsTabQueryValue(tab) === value) ?? "profile"
  );
}

/** The tab that a route opens for this role. */
export function settingsSectionFromRoute(route: string, role: string): SettingsTabId {
  const tab = settingsTabFromRoute(route);
  return canOpenSettingsTab(tab, role) ? tab : "general";
}
