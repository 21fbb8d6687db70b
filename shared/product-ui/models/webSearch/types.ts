import type {
  CustomWebSearchConnection,
  WebSearchProvider,
} from "@corvane/client-sdk/modelProviders/webSearch.ts";
import type { ModelProviderActionResult } from "../records.ts";

export type WebSearchViewProvider = WebSearchProvider | "CUSTOM";

export interface WebSearchViewConfiguration {
  readonly provider: WebSearchViewProvider;
  readonly customConnections?: readonly CustomWebSearchConnection[];
  readonly configured: true;
  readonly credentialHint: string;
  readonly enabled: boolean;
  readonly version: number;
}

export interface WebSearchSettings {
  readonly configurations: readonly WebSearchViewConfiguration[];
  /** The services whose keys this computer has, by provider or connection. */
  readonly keysHere: readonly string[];
}

export type WebSearchConnectionInput = Omit<CustomWebSearchConnection, "credentialReference"> & {
  readonly operation?: "UPSERT" | "DELETE";
};

export interface WebSearchInput {
  readonly provider: WebSearchViewProvider;
  /** Of the provider's configuration. 0 if there is none yet. */
  readonly version: number;
  /** Empty keeps the stored key. */
  readonly credential: string;
  readonly enabled: boolean;
  readonly connection?: WebSearchConnectionInput | undefined;
}

export type WebSearchTest = (
  input: WebSearchInput,
) => Promise<Pick<ModelProviderActionResult, "kind" | "message" | "detail">>;

export interface WebSearchActions {
  readonly onSave: (input: WebSearchInput) => Promise<unknown>;
  readonly onTest: WebSearchTest;
  /** Brings the panel's settings up to date. */
  readonly onReload: () => Promise<WebSearchSettings>;
}

/** A known service or a custom connection, as one row and one form show it. */
export interface WebSearchService extends Omit<WebSearchInput, "credential"> {
  readonly name: string;
  /** Empty until a key is stored. */
  readonly hint: string;
  /** Whether agents on this computer have the key, too. */
  readonly hasKeyHere: boolean;
}
