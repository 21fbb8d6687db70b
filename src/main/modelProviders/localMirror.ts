/*
 * Carries a provider configuration that has been saved over to the agent runtime on this computer.
 * The capability decides the path in mirrorLocally: built-in search services, custom search
 * connections and chat models each go to their own method of the store. For chat, the runtime
 * parameters and the reasoning effort are first worked out from the saved JSON settings. A typed
 * secret reference is not handed to the store as a key.
 */
import {
  modelCapabilityProfile,
  modelReasoningEffort,
  modelRuntimeParameters,
  parseModelCapabilityMatrix,
  parseModelRuntimeSettings,
} from "@corvane/client-sdk/modelProviders/capabilities.ts";
import { isSecretReference, type ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { ModelRuntimeBudget } from "@corvane/client-sdk/modelProviders/runtimeDefaults.ts";
import {
  isWebSearchProvider,
  parseCustomWebSearchConnections,
  type CustomWebSearchConnection,
  type WebSearchProvider,
  type WebSearchService,
} from "@corvane/client-sdk/modelProviders/webSearch.ts";
import type { ModelProviderRecord } from "../../shared/modelProviders/types.ts";

export interface LocalAgentModelInput
  extends
    Partial<ModelRuntimeBudget>,
    Pick<
      ModelProviderRecord,
      "provider" | "baseUrl" | "modelId" | "models" | "disabledModels" | "compatibilityProfile" | "isDefault"
    > {
  /** The key typed in this save, possibly empty. */
  readonly credential: string;
  readonly reasoningEffort?: string | undefined;
}

export interface LocalWebSearchInput {
  readonly workspaceId: string;
  readonly provider?: WebSearchProvider;
  readonly enabled?: boolean;
  /** Empty keeps the stored key. */
  readonly credential: string;
  /** Of the key that is typed. */
  readonly credentialReference?: string | undefined;
}

export interface LocalCustomWebSearchInput {
  readonly workspaceId: string;
  readonly connections: readonly CustomWebSearchConnection[];
  /** The connection whose key was typed. */
  readonly connectionId?: string | undefined;
  readonly credential?: string;
}

/** The agent runtime's own configuration on this computer. */
export interface LocalAgentModels {
  listConfigured(): Promise<ReadonlySet<ModelProviderId>>;
  /**
   * Its result becomes that of mirrorLocally.
   */
  synchronize(input: LocalAgentModelInput): Promise<boolean>;
  synchronizeWebSearch(input: LocalWebSearchInput): Promise<boolean>;
  synchronizeCustomWebSearch(input: LocalCustomWebSearchInput): Promise<void>;
  /** The search services whose keys are here, also those that are switched off. */
  listSearchKeys(
    workspaceId: string,
    load: () => Promise<readonly WebSearchService[]>,
  ): Promise<readonly string[]>;
}

interface SavedKey {
  readonly typedCredential: string;
  /** What the control plane calls it. Custom connections name their own. */
  readonly credentialReference: string;
  /**
   * When set, the typed key belongs to this connection, and the chat configuration is left alone.
   */
  readonly connectionId: string | undefined;
}

/** Lets the local configuration follow a saved one. Returns whether the chat configuration was rewritten. */
export async function mirrorLocally(
  store: LocalAgentModels,
  workspaceId: string,
  saved: ModelProviderRecord,
  { typedCredential, credentialReference, connectionId }: SavedKey,
): Promise<boolean> {
  const {
    provider,
    capability,
    baseUrl,
    modelId,
    models,
    disabledModels,
    compatibilityProfile,
    isDefault,
    enabled,
  } = saved;
  // For a reference the search methods get an empty credential, which keeps the key stored for a
  // search service. The chat configuration is then not synchronized at all.
  const isReference = isSecretReference(typedCredential);
  const credential = isReference ? "" : typedCredential;
  // The outcome of this write is dropped: a failure is caught, and the function returns false
  // further down either way.
  if (capability === "WEB_SEARCH" && isWebSearchProvider(provider)) {
    await store
      .synchronizeWebSearch({ workspaceId, provider, enabled, credential, credentialReference })
      .catch(() => false);
  } else if (capability === "WEB_SEARCH" && provider === "CUSTOM") {
    // Nothing is caught on this path, so a failure to parse or to write reaches the caller.
    const connections = parseCustomWebSearchConnections(saved.customSearchConnections);
    await store.synchronizeCustomWebSearch({ workspaceId, connections, connectionId, credential });
  }
  // Both kinds of web search end here, as their writes don't touch the chat configuration.
  if (capability !== "CHAT" || connectionId !== undefined || isReference) return false;

  // Used twice: for the runtime parameters, and for the profile that the effort is worked out
  // with.
  const matrix = parseModelCapabilityMatrix(saved.modelCapabilityMatrix);
  const parameters = modelRuntimeParameters(
    parseModelRuntimeSettings(saved.modelRuntimeSettings),
    modelId,
    provider,
    matrix,
  );
  const effort = modelReasoningEffort(parameters, modelCapabilityProfile(matrix, provider, modelId));
  // The effort follows the parameters, so it wins over a field of that name in them, and it is
  // left out when there is none. A failed write counts as not rewritten.
  return store
    .synchronize({
      provider,
      credential,
      baseUrl,
      modelId,
      models,
      disabledModels,
      compatibilityProfile,
      isDefault,
      ...parameters,
      ...(effort !== undefined && { reasoningEffort: effort }),
    })
    .catch(() => false);
}
