/*
 * Names two pages and, for each, a function that imports its component when called.
 */
import { pageDomain } from "../../routes/pageDomain.ts";

export const workListsDomain = pageDomain({
  pages: {
    inbox: async () => (await import("./InboxPage.tsx")).InboxPage,
    taskMonitor: async () =>
      (await import("./DesktopWorkspaceTaskMonitorPage.tsx")).DesktopWorkspaceTaskMonitorPage,
  },
});
