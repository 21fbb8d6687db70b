/*
 * Registers the inbox with the window: page, rail button and notices are imported on demand, while
 * the provider is imported along with this module.
 */
import { pageDomain } from "../routes/pageDomain.ts";
import { TaskCompletionProvider } from "./TaskCompletionProvider.tsx";

export const inboxDomain = pageDomain({
  pages: { notifications: async () => (await import("./NotificationCenterPage.tsx")).NotificationCenterPage },
  slots: {
    railTools: async () => (await import("./NotificationButton.tsx")).NotificationButton,
    services: async () => (await import("./notices/Notices.tsx")).Notices,
  },
  provider: TaskCompletionProvider,
});
