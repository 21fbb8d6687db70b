/*
 * Registers the runtime pages, the component for the services slot and the host program's settings
 * tab; each loader imports its module when called.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const runtimesDomain = pageDomain({
  pages: {
    runtimes: async () => (await import("./RuntimePage.tsx")).RuntimePage,
    runtime: async () => (await import("./DesktopRuntimeDetailPage.tsx")).DesktopRuntimeDetailPage,
  },
  slots: { services: async () => (await import("./UseNotes.tsx")).UseNotes },
  settingsTabs: {
    "host-program": async () => (await import("./DaemonSettingsSection.tsx")).DaemonSettingsSection,
  },
});
