/*
 * Registers the companion's settings tab, whose component is imported only when its loader runs.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const digitalCompanionDomain = pageDomain({
  settingsTabs: {
    "digital-companion": async () =>
      (await import("./CompanionSettingsSection.tsx")).CompanionSettingsSection,
  },
});
