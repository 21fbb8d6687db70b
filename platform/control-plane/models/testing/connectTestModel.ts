import {
  fixedBaseUrl,
  type ModelCapability,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { ControlPlane } from "../../module.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import { applySettings, newConfiguration, withConnection } from "../administration/applySettings.ts";
import { commitChange } from "../administration/changes.ts";
import { findConfiguration, type Configuration, type Connection } from "../configurations.ts";

export interface TestModel {
  readonly baseUrl: string;
  /** The first is the default. */
  readonly models: readonly string[];
  readonly apiKey?: string;
  readonly provider?: ModelProviderId;
  readonly capability?: ModelCapability;
  readonly visionModels?: readonly string[];
  readonly settings?: Readonly<Record<string, string>>;
}

/** Makes a server the workspace's default provider, by default "CUSTOM" for chat, with plain model names. */
export function connectTestModel(
  plane: ControlPlane,
  scope: WorkspaceScope,
  model: TestModel,
): Configuration {
  const {
    baseUrl,
    models,
    apiKey = "test-key",
    provider = "CUSTOM",
    capability = "CHAT",
    visionModels = [],
  } = model;
  const before =
    findConfiguration(plane, scope, capability, provider) ?? newConfiguration(capability, provider);
  const settings = {
    // A known provider's address is fixed; only the stored connection leads to the test's server.
    baseUrl: fixedBaseUrl(provider, capability) ?? baseUrl,
    modelId: models[0] ?? "",
    visionEnabledModels: visionModels.join("\n"),
    ...model.settings,
  };
  const saved = applySettings(plane, before, { credentialReference: apiKey, settings });
  const connection = { ...(saved.connections.find(({ id }) => id === "") as Connection), models, baseUrl };
  return commitChange(
    plane,
    scope,
    before,
    { ...withConnection(saved, connection), isDefault: true },
    "MODEL_DELETE",
  );
}
