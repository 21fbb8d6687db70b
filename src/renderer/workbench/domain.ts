/*
 * Registers the workbench's page, its service slot and a settings tab, each behind a dynamic
 * import that runs when its loader is called.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const workbenchDomain = pageDomain({
  pages: { workbench: async () => (await import("./WorkbenchPage.tsx")).WorkbenchPage },
  slots: { services: async () => (await import("./initialization.ts")).CatalogInvalidation },
  settingsTabs: { "archived-tasks": async () => (await import("./ArchivedTasksTab.tsx")).ArchivedTasksTab },
});
