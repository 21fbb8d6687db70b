/*
 * Turns a stored configuration into the resource that clients receive. toResource flattens
 * everything into string settings: lists are joined by line breaks and structures become JSON
 * text. connectionSettings adds the custom provider's connections, each reduced by publicFields to
 * the fields picked there.
 */
import type { ModelProviderResource } from "@corvane/client-sdk/controlPlane/operations/modelProviders.ts";
import { connectionModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { ControlPlane } from "../../module.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import type { Configuration, Connection } from "../configurations.ts";
import { capabilityMatrix, hasVision } from "../modelTraits.ts";
import { modelNames } from "../offerings.ts";
import { purposeSettings } from "../purposes.ts";

/** Fields are picked by name, so that the sealed key can't slip out. */
const publicFields = ({
  id,
  name,
  logo,
  baseUrl,
  enabled,
  modelId,
  credentialReference,
  credentialHint,
}: Connection) => ({
  id,
  name,
  logo,
  baseUrl,
  enabled,
  modelId,
  credentialReference,
  credentialHint,
});

/**
 * Gives an empty object wherever there is nothing to add, so the caller can spread the result
 * without a check.
 */
function connectionSettings({ provider, capability, connections }: Configuration): Record<string, string> {
  if (provider !== "CUSTOM") return {};
  if (capability === "WEB_SEARCH") {
    // The stored searchProtocol goes out under the name protocol, and JSON leaves the key out when
    // it is undefined.
    return {
      customSearchConnections: JSON.stringify(
        connections.map((each) => ({ ...publicFields(each), protocol: each.searchProtocol })),
      ),
    };
  }
  if (capability !== "CHAT") return {};
  // Only chat connections also carry their profile, models and display names.
  const listed = connections.map((each) => {
    const { compatibilityProfile, models, modelDisplayNames } = each;
    return { ...publicFields(each), compatibilityProfile, models, modelDisplayNames };
  });
  return { customConnections: JSON.stringify(listed) };
}

export function toResource(
  plane: ControlPlane,
  scope: WorkspaceScope,
  configuration: Configuration,
): ModelProviderResource {
  const { provider, capability, connections, isDefault, enabled, version, updatedAt } = configuration;
  const models = modelNames(configuration);
  // The connection with the empty id is the provider's own. A configuration whose connections all
  // have ids has none, so the fields read from it below fall back to "" or "CONSERVATIVE".
  const own = connections.find(({ id }) => id === "");
  // Only models entered by hand get an entry, so a name absent from modelOrigins was not entered
  // by hand.
  const manual = connections.flatMap(({ id, manualModels }) =>
    manualModels.map((model) => [connectionModelName(id, model), "MANUAL"]),
  );
  // Later keys win: a stored setting named baseUrl or modelId is replaced by the value computed
  // here. Disabled models "a" and "b" become the text "a\nb". A capability check that fails
  // spreads false, which adds no keys.
  return {
    provider,
    credentialReference: own?.credentialReference ?? "",
    settings: {
      ...configuration.settings,
      ...connectionSettings(configuration),
      baseUrl: own?.baseUrl ?? "",
      credentialHint: own?.credentialHint ?? "",
      compatibilityProfile: own?.compatibilityProfile ?? "CONSERVATIVE",
      modelId: configuration.defaultModel,
      disabledModels: configuration.disabledModels.join("\n"),
      modelUsagePermissions: JSON.stringify(configuration.permissions),
      modelOrigins: JSON.stringify(Object.fromEntries(manual)),
      ...(capability === "VISUAL" && { visualModels: models.join("\n") }),
      ...(capability === "CHAT" && {
        visionModels: models.filter((name) => hasVision(configuration, name)).join("\n"),
        visionEnabledModels: configuration.visionEnabledModels.join("\n"),
        visionDisabledModels: configuration.visionDisabledModels.join("\n"),
        modelCapabilityMatrix: capabilityMatrix(configuration, models),
        ...purposeSettings(plane, scope),
      }),
    },
    models,
    isDefault,
    enabled,
    version,
    updatedAt,
  };
}
