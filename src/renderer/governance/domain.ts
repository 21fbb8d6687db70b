import { pageDomain } from "../routes/pageDomain.ts";

const settings = () => import("./settingsSections.tsx");

export const governanceDomain = pageDomain({
  settingsTabs: {
    "audit-log": async () => (await settings()).AuditLogSection,
    "production-logs": async () => (await settings()).ProductionLogsSection,
  },
});
