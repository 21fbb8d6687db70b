/*
 * Commits a changed provider configuration, together with what depends on it. `commitChange` first
 * prunes settings of models that are gone, then in one transaction stores the next version, takes
 * the default flag from other providers, applies purpose settings, checks references and records
 * the audit entry. The reference check compares the models offered before and after, and asks the
 * registered sources whether something still uses a lost one. A conflict is thrown as an error
 * with status 409 that lists the users.
 */
import { changedValues } from "@corvane/client-sdk/governance/auditChanges.ts";
import {
  parseModelRuntimeSettings,
  serializeModelRuntimeSettings,
} from "@corvane/client-sdk/modelProviders/capabilities.ts";
import { connectionModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import {
  parseModelPricingSettings,
  serializeModelPricingSettings,
} from "@corvane/client-sdk/modelProviders/pricing.ts";
import {
  MODEL_REFERENCE_CONFLICT,
  type ModelReferenceConflictType,
} from "@corvane/client-sdk/modelProviders/references.ts";
import { recordAudit, type AuditedCaller } from "../../governance/services.ts";
import { ApiError, type ControlPlane } from "../../module.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import {
  listConfigurations,
  storeConfiguration,
  type Configuration,
  type Connection,
} from "../configurations.ts";
import { modelNames, offeringsOf } from "../offerings.ts";
import { applyPurposeSettings } from "../purposes.ts";
import { modelReferences, type ModelReference, type ModelReferenceSource } from "../references.ts";

/** Clients refuse a provider with more. */
export const MAX_MODELS = 1000;

export type SourcedReference = ModelReference & { readonly source: ModelReferenceSource };

/**
 * A reference that states no capability counts as `CHAT`. Each result carries the source that
 * listed it, so a caller can get back to that source.
 */
export const referencesTo = (
  plane: ControlPlane,
  scope: WorkspaceScope,
  configuration: Configuration,
  models: readonly string[],
): SourcedReference[] =>
  plane
    .services(modelReferences)
    .flatMap((source) => source.list(scope).map((reference) => ({ ...reference, source })))
    .filter(
      ({ provider, capability = "CHAT", model }) =>
        provider === configuration.provider &&
        capability === configuration.capability &&
        models.includes(model),
    );

/**
 * `total` may be larger than the number of references passed, for a caller that lists only some.
 * The fields are picked one by one, which keeps `source` out of the error details.
 */
export const referenceConflict = (
  conflictType: ModelReferenceConflictType,
  { id: sourceConfigurationId, provider, capability }: Configuration,
  models: readonly string[],
  references: readonly ModelReference[],
  total = references.length,
) =>
  new ApiError(409, MODEL_REFERENCE_CONFLICT, {
    conflictType,
    sourceConfigurationId,
    provider,
    capability,
    models,
    total,
    references: references.map(({ id, type, name, model }) => ({ id, type, name, model })),
  });

/** Fails if the change takes a model from something that uses it. No `after` means deletion. */
export function requireUnreferenced(
  plane: ControlPlane,
  scope: WorkspaceScope,
  before: Configuration,
  after: Configuration | undefined,
  conflictType: ModelReferenceConflictType,
): void {
  // Names are compared as the offerings give them, so a model counts as lost when its offering
  // disappears, even if the connection itself stays.
  const lost = [...offeringsOf(before).keys()].filter((name) => !after || !offeringsOf(after).has(name));
  const references = lost.length === 0 ? [] : referencesTo(plane, scope, before, lost);
  if (references.length > 0) throw referenceConflict(conflictType, before, lost, references);
}

const pick = <Value>(record: Readonly<Record<string, Value>>, isKept: (key: string) => boolean) =>
  Object.fromEntries(Object.entries(record).filter(([key]) => isKept(key)));

function prunedConnection(connection: Connection): Connection {
  const exists = (model: string) => connection.models.includes(model);
  // If models `a` and `b` remain and `modelId` was `c`, it becomes `a`; with no models left it
  // becomes empty.
  return {
    ...connection,
    modelId: exists(connection.modelId) ? connection.modelId : (connection.models[0] ?? ""),
    manualModels: connection.manualModels.filter(exists),
    modelDisplayNames: pick(connection.modelDisplayNames, exists),
    modelProfiles: pick(connection.modelProfiles ?? {}, exists),
  };
}

/** Drops what is set for models that are gone. Permissions stay, so that a model that returns is still restricted. */
function pruned(configuration: Configuration): Configuration {
  const names = new Set(modelNames(configuration));
  // The limit applies to distinct names across all connections: 1000 pass and 1001 fail.
  if (names.size > MAX_MODELS) throw new ApiError(400, "MODEL_PROVIDER_MODEL_LIMIT");
  const exists = (name: string) => names.has(name);
  const { settings, defaultModel } = configuration;
  const connections = configuration.connections.map(prunedConnection);
  // This searches the pruned connections, whose `modelId` is either one of their models or empty.
  // Searching the old ones could make a removed model the default.
  const fallback = connections.find(({ modelId }) => modelId !== "");
  return {
    ...configuration,
    connections,
    defaultModel: exists(defaultModel)
      ? defaultModel
      : fallback
        ? connectionModelName(fallback.id, fallback.modelId)
        : "",
    disabledModels: configuration.disabledModels.filter(exists),
    visionEnabledModels: configuration.visionEnabledModels.filter(exists),
    visionDisabledModels: configuration.visionDisabledModels.filter(exists),
    settings: {
      ...settings,
      modelRuntimeSettings: serializeModelRuntimeSettings(
        pick(parseModelRuntimeSettings(settings["modelRuntimeSettings"] ?? ""), exists),
      ),
      modelPricing: serializeModelPricingSettings(
        pick(parseModelPricingSettings(settings["modelPricing"] ?? ""), exists),
      ),
    },
  };
}

/** Stores the next version. `settings` may move purposes away from a model in the same change. */
export const auditProvider = (
  plane: ControlPlane,
  caller: AuditedCaller,
  change: string,
  { id, capability, provider, enabled }: Configuration,
  before?: Configuration,
): void =>
  recordAudit(plane, caller, {
    action: `model-provider.${change}`,
    targetType: "model-provider",
    targetId: id,
    targetDisplayName: provider,
    riskLevel: "MEDIUM",
    payload: { capability, ...(!before && { enabled }) },
    changes: before && changedValues({ enabled: before.enabled }, { enabled }),
  });

export function commitChange(
  plane: ControlPlane,
  scope: AuditedCaller,
  before: Configuration,
  change: Configuration,
  conflictType: ModelReferenceConflictType,
  settings: Readonly<Record<string, string>> = {},
): Configuration {
  const updatedAt = new Date(plane.now()).toISOString();
  // The version counts up from `before`, so a version set in `change` has no effect.
  const after = { ...pruned(change), version: before.version + 1, updatedAt };
  return plane.transaction(() => {
    // The provider's own stored row is left out, so the loop below can't write its old state back
    // with a raised version.
    const others = listConfigurations(plane, scope, after.capability).filter(
      ({ provider }) => provider !== after.provider,
    );
    // At most one provider per capability stays the default. The others lose the flag only if this
    // one has it, and their versions rise because they are stored again.
    for (const other of others.filter(({ isDefault }) => isDefault && after.isDefault)) {
      storeConfiguration(plane, scope, { ...other, isDefault: false, version: other.version + 1, updatedAt });
    }
    storeConfiguration(plane, scope, after);
    applyPurposeSettings(plane, scope, settings);
    // This runs after the purpose settings are applied, so a purpose that moves to another model
    // in the same change no longer blocks it. The writes above have already happened by then,
    // which is why it must throw inside the transaction.
    requireUnreferenced(plane, scope, before, after, conflictType);
    if (before.version === 0) auditProvider(plane, scope, "configured", after);
    else auditProvider(plane, scope, "changed", after, before);
    return after;
  });
}
