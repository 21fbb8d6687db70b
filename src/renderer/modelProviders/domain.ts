/*
 * Adds two settings tabs to the application's pages; each screen is imported when its loader is
 * called.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const modelProvidersDomain = pageDomain({
  settingsTabs: {
    "ai-models": async () => (await import("./ModelProvidersSection.tsx")).ModelProvidersSection,
    "web-search": async () => (await import("./WebSearchSettingsSection.tsx")).WebSearchSettingsSection,
  },
});
