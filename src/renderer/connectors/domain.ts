/*
 * Registers the hub page and a services slot, both imported only when their loader runs.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const connectorsDomain = pageDomain({
  pages: { mcpHub: async () => (await import("./McpHubPage.tsx")).McpHubPage },
  slots: { services: async () => (await import("./AuthorizationNotices.ts")).AuthorizationNotices },
});
