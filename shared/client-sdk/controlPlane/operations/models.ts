import * as z from "zod/mini";
import type { ModelPricingSettings } from "../../modelProviders/pricing.ts";
import type { WebSearchService } from "../../modelProviders/webSearch.ts";
import { body, header, operation, unparsedBody } from "../operation.ts";
import { operationPath } from "../request.ts";

/** The models that a workspace has of one provider, as far as its members may use them. */
export interface AvailableModelProviderRecord {
  readonly provider: string;
  readonly models: readonly string[];
  /** Those that are known to take pictures. */
  readonly visionModels?: readonly string[];
  readonly modelDisplayNames?: Readonly<Record<string, string>>;
  /** Empty when the provider's first model is as good as any. */
  readonly defaultModel: string;
  readonly isDefault: boolean;
  /** JSON texts, which `modelProviders/capabilities.ts` reads. */
  readonly modelRuntimeSettings?: string;
  readonly modelCapabilityMatrix?: string;
  /** How a provider of an unknown kind wants to be spoken to. */
  readonly compatibilityProfile?: string;
  readonly streamIdleTimeoutMs?: number | null;
  readonly displayName?: string;
  readonly configurationId?: string;
  /** The custom provider has one entry for each of its connections. */
  readonly connectionId?: string;
  readonly connectionLogo?: string;
}

/** Of the chat models, by provider. Those that nobody knows are missing. */
export type ModelPrices = Readonly<Record<string, ModelPricingSettings>>;

export interface ModelPurposeSelectionRecord {
  readonly provider: string;
  readonly model: string;
}

export const modelOperations = {
  listModelPricesV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/model-prices",
    "tenantId",
    "workspaceId",
  ).returns<ModelPrices>(),
  listAvailableModelsV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/model-providers/available",
    "tenantId",
    "workspaceId",
  ).returns<readonly AvailableModelProviderRecord[]>(),
  /** Without their keys. */
  listWebSearchServicesV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/web-search-services",
    "tenantId",
    "workspaceId",
  )
    .role("VIEWER")
    .returns<readonly WebSearchService[]>(),
  /** Which model a workspace uses for a purpose, such as WORKSPACE_VISION. */
  resolveModelPurposeV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/model-providers/purposes/{purpose}",
    "tenantId",
    "workspaceId",
    "purpose",
  ).returns<ModelPurposeSelectionRecord>(),
  /** A short title for a task, written by the workspace's utility model. */
  generateWorkItemTitleV1: operation(
    "POST /v1/tenants/{tenantId}/workspaces/{workspaceId}/model-providers/titles",
    "tenantId",
    "workspaceId",
    body(z.lazy(() => z.object({ content: z.string().check(z.minLength(1)) }))),
  )
    .role("VIEWER")
    .returns<{ readonly title: string }>(),
};

const CHAT_PATH =
  "/v1/tenants/{tenantId}/workspaces/{workspaceId}/model-providers/gateway/{provider}/chat/completions";

/** A conversation may come with pictures. */
const MAX_CHAT_BYTES = 64 * 1024 * 1024;

/** The gateway to a workspace's models. It speaks their own protocol and streams its responses. */
export const modelGatewayOperations = {
  completeChatV1: operation(
    `POST ${CHAT_PATH}`,
    "tenantId",
    "workspaceId",
    "provider",
    unparsedBody,
    header<string | undefined>("X-Corvane-Usage-Context"),
    header<string | undefined>("X-Corvane-Usage-Source"),
  )
    .role("VIEWER")
    .maxBody(MAX_CHAT_BYTES)
    .returns<unknown>(),
};

export const modelGatewayUrl = (
  baseUrl: string,
  values: Readonly<Record<"tenantId" | "workspaceId" | "provider", string>>,
): string => baseUrl.replace(/\/$/, "") + operationPath(modelGatewayOperations.completeChatV1, values);
