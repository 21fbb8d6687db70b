/*
 * Describes the settings pages to the router: the provider, the page, its frame and a loader for
 * each tab, keyed by the tab's name. Every loader is a function around a dynamic import, so
 * building this object loads no section; a section's module is fetched when its tab is first asked
 * for.
 */
import { pageDomain } from "../routes/pageDomain.ts";
import { SendKeyProvider } from "./SendKeyProvider.tsx";

/**
 * Four tabs share this module. Importing it again yields the module already loaded, so opening
 * "github" after "repositories" fetches nothing new.
 */
const connections = () => import("./workspace/connectionSections.tsx");
const personnel = () => import("./workspace/personnelSections.tsx");

export const productSettingsDomain = pageDomain({
  provider: SendKeyProvider,
  pages: { settings: async () => (await import("./SettingsPage.tsx")).DesktopSettingsPage },
  settingsFrame: async () => (await import("./SettingsPage.tsx")).SettingsFrame,
  settingsTabs: {
    profile: async () => (await import("./account/ProfileSection.tsx")).ProfileSection,
    preferences: async () => (await import("./account/PreferencesSection.tsx")).PreferencesSection,
    notifications: async () =>
      (await import("./account/NotificationPreferencesSection.tsx")).NotificationPreferencesSection,
    tokens: async () => (await import("./account/TokensSection.tsx")).TokensSection,
    general: async () => (await import("./workspace/GeneralSettingsSection.tsx")).GeneralSettingsSection,
    positions: async () => (await personnel()).PositionsSection,
    groups: async () => (await personnel()).GroupsSection,
    "org-sync": async () => (await connections()).OrganizationSyncSection,
    repositories: async () => (await connections()).RepositoriesSettingsSection,
    github: async () => (await connections()).GithubSettingsSection,
    integrations: async () => (await connections()).IntegrationsSettingsSection,
    "open-platform": async () =>
      (await import("./workspace/OpenPlatformSection.tsx")).DesktopOpenPlatformPanel,
    labs: async () => (await import("./LabsSection.tsx")).LabsSection,
  },
});
