import {
  WEB_SEARCH_PROVIDERS,
  type WebSearchProvider,
  type WebSearchService,
} from "@corvane/client-sdk/modelProviders/webSearch.ts";
import { serviceToken } from "../lifecycle/host.ts";

/** Who knows a workspace's keys for searching the web. */
export interface WebSearchCredentialResolver {
  /** Others may have deleted a service whose key is still here, or given it another. */
  listWebSearchServices(workspaceId: string): Promise<readonly WebSearchService[] | undefined>;
  resolveWebSearchCredential(
    workspaceId: string,
    provider: WebSearchProvider,
    services: readonly WebSearchService[] | undefined,
  ): Promise<string | undefined>;
  /** Search services of the workspace's own, with their keys. */
  resolveCustomWebSearchConnections?(
    workspaceId: string,
    services: readonly WebSearchService[] | undefined,
  ): Promise<readonly object[] | undefined>;
}

/** For the environment of agent sessions and of the host program. */
export const webSearchCredentials = serviceToken<WebSearchCredentialResolver>("IPC_CAPABILITY_UNAVAILABLE");

/**
 * Always sets every variable, so that no process inherits one that belongs to another workspace, or to
 * nobody.
 */
export async function workspaceWebSearchEnvironment(
  resolver: WebSearchCredentialResolver | undefined,
  workspaceId: string | undefined,
): Promise<Record<string, string>> {
  const environment: Record<string, string> = {};
  const services = workspaceId ? await resolver?.listWebSearchServices(workspaceId) : undefined;
  for (const provider of Object.keys(WEB_SEARCH_PROVIDERS) as WebSearchProvider[]) {
    const credential =
      workspaceId && (await resolver?.resolveWebSearchCredential(workspaceId, provider, services));
    environment[WEB_SEARCH_PROVIDERS[provider].environmentKey] = credential ?? "";
  }
  const connections =
    workspaceId && (await resolver?.resolveCustomWebSearchConnections?.(workspaceId, services));
  environment["CORVANE_CUSTOM_WEB_SEARCH"] = JSON.stringify(connections || []);
  return environment;
}
