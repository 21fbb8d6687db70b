/*
 * Registers the updates settings tab and two shell slots; each component is imported when its
 * loader is called.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const updatesDomain = pageDomain({
  settingsTabs: { updates: async () => (await import("./UpdatesSection.tsx")).UpdatesSection },
  slots: {
    railTools: async () => (await import("./UpdateEntry.tsx")).UpdateEntry,
    services: async () => (await import("./UpdateNotices.tsx")).UpdateNotices,
  },
});
