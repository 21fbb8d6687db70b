import {
  WEB_SEARCH_PROVIDERS,
  type WebSearchProvider,
} from "@corvane/client-sdk/modelProviders/webSearch.ts";
import { serviceToken } from "../lifecycle/host.ts";

/** Who knows a workspace's keys for searching the web. */
export interface WebSearchCredentialResolver {
  resolveWebSearchCredential(workspaceId: string, provider: WebSearchProvider): Promise<string | undefined>;
  /** Search services of the workspace's own, with their keys. */
  resolveCustomWebSearchConnections?(
    workspaceId: string,
  ): Promise<readonly { readonly id: string }[] | undefined>;
  /** The ids of those that are on: others may have deleted a service whose key is still here. */
  listWebSearchServices(workspaceId: string): Promise<readonly string[] | undefined>;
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
  const services = workspaceId && (await resolver?.listWebSearchServices(workspaceId));
  const isOn = (id: string) => !services || services.includes(id);
  for (const provider of Object.keys(WEB_SEARCH_PROVIDERS) as WebSearchProvider[]) {
    const credential =
      workspaceId && isOn(provider) && (await resolver?.resolveWebSearchCredential(workspaceId, provider));
    environment[WEB_SEARCH_PROVIDERS[provider].environmentKey] = credential || "";
  }
  const connections = workspaceId && (await resolver?.resolveCustomWebSearchConnections?.(workspaceId));
  environment["CORVANE_CUSTOM_WEB_SEARCH"] = JSON.stringify((connections || []).filter(({ id }) => isOn(id)));
  return environment;
}
