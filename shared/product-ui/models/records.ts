import type { ModelCapability, ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { splitListSetting } from "@corvane/client-sdk/modelProviders/catalog.ts";
import {
  connectionModelName,
  parseCustomConnections,
  type CustomConnection,
} from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { ModelReferenceConflict } from "@corvane/client-sdk/modelProviders/references.ts";
import type { ModelUsagePermission } from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";

/** Web search has a screen of its own. */
export const SCREEN_CAPABILITIES = [
  "CHAT",
  "EMBEDDING",
  "RERANK",
  "SPEECH",
  "DECISION",
  "MODERATION",
  "VISUAL",
] as const satisfies ModelCapability[];
export type ScreenCapability = (typeof SCREEN_CAPABILITIES)[number];

/** What a key field shows for a stored key that has no hint. */
export const CREDENTIAL_MASK = "••••****";

export interface ProductModelProviderRecord {
  readonly capability: ModelCapability;
  readonly provider: ModelProviderId;
  /** A placeholder. Never send it: it would be taken for a key's reference. */
  readonly credentialReference: string;
  readonly settings: Readonly<Record<string, string | undefined>>;
  readonly models: readonly string[];
  readonly isDefault: boolean;
  readonly enabled: boolean;
  readonly version: number;
}

export interface ModelProviderActionResult {
  readonly kind: "success" | "warning" | "error";
  /** Localised, possibly empty. */
  readonly message: string;
  /** Why the provider could not be used, where that is known. */
  readonly detail?: string | undefined;
  /** The field of a connection that `detail` is about. */
  readonly field?: "apiKey" | "baseUrl" | undefined;
  readonly configuration?: ProductModelProviderRecord | undefined;
  readonly conflict?: ModelReferenceConflict | undefined;
  /** Somebody else has saved meanwhile, which the screen now shows. */
  readonly isVersionConflict?: true;
  readonly provider?: ModelProviderId;
  readonly available?: boolean;
  readonly testedAt?: string;
  readonly latencyMs?: number;
  readonly models?: readonly string[];
  readonly visionModels?: readonly string[];
  /** As it is stored now, or with a `conflict` the one that was refused. */
  readonly permission?: ModelUsagePermission;
  readonly updatedCount?: number;
}

export type ModelProviderAction = (form: FormData) => Promise<ModelProviderActionResult>;

/** Each action also brings the screen's list of records up to date. */
export interface ModelProviderActions {
  /** Saves. */
  readonly action: ModelProviderAction;
  readonly toggleAction: ModelProviderAction;
  readonly modelToggleAction: ModelProviderAction;
  readonly deleteAction: ModelProviderAction;
  readonly testAction: ModelProviderAction;
  /** Lists what the provider offers to the form's key, the best model to begin with first. */
  readonly listModelsAction: ModelProviderAction;
  readonly syncAction: ModelProviderAction;
  readonly usagePermissionAction: ModelProviderAction;
  readonly replaceReferencesAction: ModelProviderAction;
}

export const isSameProvider = (
  one: Pick<ProductModelProviderRecord, "provider" | "capability">,
  other: typeof one,
): boolean => one.provider === other.provider && one.capability === other.capability;

/** Mirrors the control plane: a new default takes the mark from the others and raises their versions. */
export function upsertProviderRecord(
  records: readonly ProductModelProviderRecord[],
  saved: ProductModelProviderRecord,
): ProductModelProviderRecord[] {
  const updated = records.map((record) => {
    if (isSameProvider(record, saved)) return saved;
    const losesMark = saved.isDefault && record.isDefault && record.capability === saved.capability;
    return losesMark ? { ...record, isDefault: false, version: record.version + 1 } : record;
  });
  return updated.includes(saved) ? updated : [...updated, saved];
}

export const listSetting = (record: ProductModelProviderRecord | undefined, key: string): string[] =>
  splitListSetting(record?.settings[key] ?? "");

export const connectionsOf = (record: ProductModelProviderRecord | undefined): readonly CustomConnection[] =>
  parseCustomConnections(record?.settings["customConnections"]);

export interface ModelEntry {
  /** Its name in the workspace: for a custom connection, its route. */
  readonly name: string;
  readonly label: string;
  readonly connection?: CustomConnection;
}

export function modelsOf(record: ProductModelProviderRecord): ModelEntry[] {
  if (record.settings["customConnections"] === undefined)
    return record.models.map((name) => ({ name, label: name }));
  return connectionsOf(record).flatMap((connection) =>
    connection.models.map((model) => ({
      name: connectionModelName(connection.id, model),
      label: ownValue(connection.modelDisplayNames, model) ?? model,
      connection,
    })),
  );
}

/** The models that are switched on, as are their connections and providers. */
export const enabledModels = (records: readonly ProductModelProviderRecord[], capability: string) =>
  records
    .filter((record) => record.capability === capability && record.enabled)
    .flatMap((record) => {
      const disabled = new Set(listSetting(record, "disabledModels"));
      return modelsOf(record)
        .filter(({ name, connection }) => !disabled.has(name) && connection?.enabled !== false)
        .map((model) => ({ ...model, record }));
    });
