/*
 * Maps three settings tabs to loaders that import their section on demand; two of the tabs share
 * one module through `settings`.
 */
import { pageDomain } from "../routes/pageDomain.ts";

const settings = () => import("./settingsSections.tsx");

export const governanceDomain = pageDomain({
  settingsTabs: {
    "audit-log": async () => (await settings()).AuditLogSection,
    guardrails: async () => (await import("./GuardrailsSection.tsx")).GuardrailsSection,
    "production-logs": async () => (await settings()).ProductionLogsSection,
  },
});
