import { pageDomain } from "../routes/pageDomain.ts";

export const orchestrationsDomain = pageDomain({
  pages: { orchestrations: async () => (await import("./pages/OrchestrationsPage.tsx")).OrchestrationsPage },
  slots: { services: async () => (await import("./clipboard/scope.ts")).OrchestrationClipboard },
});
