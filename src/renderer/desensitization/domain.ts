/*
 * Registers redaction's settings tabs, its rail tool, its background service and its provider. The
 * provider is imported at once, the rest when its loader runs.
 */
import { pageDomain } from "../routes/pageDomain.ts";
import { DesensitizationProvider } from "./DesensitizationProvider.tsx";

/**
 * Both tabs come from this one module.
 */
const settings = () => import("./settingsSections.tsx");

export const desensitizationDomain = pageDomain({
  settingsTabs: {
    desensitization: async () => (await settings()).DesensitizationSection,
    "desensitization-admin": async () => (await settings()).DesensitizationAdminSection,
  },
  slots: {
    railTools: async () => (await import("./FileJobsButton.tsx")).FileJobsButton,
    services: async () => (await import("./RemoteChanges.ts")).RemoteChanges,
  },
  provider: DesensitizationProvider,
});
