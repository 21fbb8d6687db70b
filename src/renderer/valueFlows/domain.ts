/*
 * Registers the value flows page, imported when its loader runs.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const valueFlowsDomain = pageDomain({
  pages: { valueFlows: async () => (await import("./ValueFlowsPage.tsx")).ValueFlowsPage },
});
