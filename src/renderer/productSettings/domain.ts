import { pageDomain } from "../routes/pageDomain.ts";

export const productSettingsDomain = pageDomain({
  pages: { settings: async () => (await import("./SettingsPage.tsx")).DesktopSettingsPage },
  settingsFrame: async () => (await import("./SettingsPage.tsx")).SettingsFrame,
});
