/*
 * Registers the page, the settings tab and the background service of the external to-dos. Each
 * module is imported only when its loader is called.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const externalTodosDomain = pageDomain({
  pages: {
    externalTodos: async () => (await import("./DesktopExternalTodosPage.tsx")).DesktopExternalTodosPage,
  },
  settingsTabs: {
    "unified-todos": async () =>
      (await import("./UnifiedTodoSettingsSection.tsx")).UnifiedTodoSettingsSection,
  },
  slots: { services: async () => (await import("./InstallationTasks.tsx")).InstallationTasks },
});
