import { pageDomain } from "../routes/pageDomain.ts";

export const orchestrationsDomain = pageDomain({
  slots: { services: async () => (await import("./clipboard/scope.ts")).OrchestrationClipboard },
});
