import type { Environment } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { SkillServiceContext, SkillServiceScope } from "../skills/scope.ts";
import type { ConnectorOwner, LocalConnections } from "./ports.ts";

export const ACCESS_DENIED = "RUDUZOROR_MCP_ACCESS_DENIED";

/** What every part of the service works with. */
export interface ConnectorsContext extends SkillServiceContext {
  /** The host's own, from which references are resolved. */
  readonly environment: Environment;
  readonly localConnections: () => Promise<LocalConnections | undefined>;
  /** A login that had a browser of its own is over. */
  readonly closeLoginBrowser?: (() => void) | undefined;
}

/** The scope without its token: an install outlives the request that started it. */
export const ownerOf = ({ tenantId, workspaceId, actorId, locale }: SkillServiceScope): ConnectorOwner => ({
  tenantId,
  workspaceId,
  actorId,
  locale,
});
