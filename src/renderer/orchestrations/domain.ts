import { pageDomain } from "../routes/pageDomain.ts";

export const orchestrationsDomain = pageDomain({
  pages: { orchestrations: async () => (await import("./pages/OrchestrationsPage.tsx")).OrchestrationsPage },
  settingsTabs: {
    "orchestration-settings": async () =>
      (await import("./pages/ComponentSettings.tsx")).OrchestrationSettings,
  },
  slots: { services: async () => (await import("./services.ts")).OrchestrationServices },
});
