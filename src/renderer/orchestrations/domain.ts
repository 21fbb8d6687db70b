/*
 * Registers the orchestrations page, its settings tab, provider and services. The page, the tab
 * and the services are imported only when their loader is called.
 */
import { OrchestrationsProvider } from "./OrchestrationsProvider.tsx";
import { pageDomain } from "../routes/pageDomain.ts";

export const orchestrationsDomain = pageDomain({
  pages: { orchestrations: async () => (await import("./OrchestrationsPage.tsx")).OrchestrationsPage },
  settingsTabs: {
    "orchestration-settings": async () =>
      (await import("@corvane/product-ui/orchestrations/pages/ComponentSettings.tsx")).OrchestrationSettings,
  },
  provider: OrchestrationsProvider,
  slots: { services: async () => (await import("./services.ts")).OrchestrationServices },
});
