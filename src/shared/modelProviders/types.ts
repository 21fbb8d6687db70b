/*
 * Defines what the requests about model providers send and answer. The key lists at the top exist
 * at run time too: the types here are derived from them, and the field tables of
 * `payloadFields.ts` read by them, so both follow a change to a list. Records describe what is
 * stored, inputs what a page sends, and outcomes tell success from a conflict with references to a
 * model. Many inputs are optional here though they depend on each other; that is checked only when
 * a payload is read.
 */
import type { AvailableModelProviderRecord } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import type {
  ModelCapability,
  ModelProviderId,
  ModelPurposeSetting,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { ModelCompatibilityProfile } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import type { ModelReferenceConflict } from "@corvane/client-sdk/modelProviders/references.ts";
import type { SpeechMode } from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import type { ModelUsagePermission } from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import type { WebSearchProtocol } from "@corvane/client-sdk/modelProviders/webSearch.ts";

export const MODERATION_DRAFT_KEYS = ["moderationRegion", "moderationAppId"] as const;
/**
 * Extends the draft's keys, so a key added there is expected in both. `as const` keeps the names
 * as literals, without which the types below would accept any key.
 */
export const MODERATION_KEYS = [
  ...MODERATION_DRAFT_KEYS,
  "moderationDomesticModels",
  "moderationForeignModels",
] as const;
/**
 * A key added here becomes part of each provider record, and is required in a payload that has
 * `speechMode`, with an empty text filled in by the sending side.
 */
export const SPEECH_KEYS = [
  "speechProtocol",
  "speechLanguage",
  "speechWorkspaceId",
  "speechResourceId",
] as const;

type Strings<Key extends string> = Readonly<Record<Key, string>>;
export type ModerationSettings = Strings<(typeof MODERATION_KEYS)[number]>;
/**
 * Whole in a provider record, but partial in the inputs, where it applies only once `speechMode`
 * is sent.
 */
type SpeechSettings = Strings<(typeof SPEECH_KEYS)[number]> & {
  readonly speechMode: SpeechMode;
  /**
   * Has no fallback, so it stays absent when the page doesn't send it.
   */
  readonly speechModeConfigurations?: string;
};

/** One configured provider of one capability. */
export interface ModelProviderRecord extends Strings<ModelPurposeSetting>, SpeechSettings {
  readonly capability: ModelCapability;
  readonly provider: ModelProviderId;
  /**
   * Can only be true: a provider that isn't configured has no such record.
   */
  readonly configured: true;
  readonly displayName?: string;
  readonly visualGenerationCapabilities?: string;
  readonly visualModels?: string;
  /**
   * The record has this in place of the `credential` that the inputs carry.
   */
  readonly credentialHint: string;
  readonly baseUrl: string;
  readonly modelId: string;
  readonly models: readonly string[];
  readonly disabledModels: readonly string[];
  readonly visionModels: readonly string[];
  readonly visionEnabledModels: readonly string[];
  readonly visionDisabledModels: readonly string[];
  readonly modelRuntimeSettings: string;
  readonly modelPricing: string;
  readonly modelUsagePermissions?: string;
  readonly modelCapabilityMatrix: string;
  readonly modelOrigins?: string;
  readonly compatibilityProfile: ModelCompatibilityProfile;
  readonly customConnections?: string;
  readonly customSearchConnections?: string;
  readonly embeddingPath: string;
  readonly rerankPath: string;
  readonly speechPurposeSelection?: string;
  readonly moderationSettings?: ModerationSettings;
  readonly isDefault: boolean;
  readonly enabled: boolean;
  /** Whether the agent runtime's own configuration on this computer has the provider too. */
  readonly locallyConfigured: boolean;
  /**
   * A form filled from this record can send the number back as `expectedVersion`.
   */
  readonly version: number;
}

/** What the member may use of one provider, or of one custom connection. */
export interface AvailableModelProvider extends AvailableModelProviderRecord {
  readonly provider: ModelProviderId;
  readonly visionModels: readonly string[];
  readonly modelRuntimeSettings: string;
  readonly modelCapabilityMatrix: string;
  readonly compatibilityProfile: ModelCompatibilityProfile;
  readonly streamIdleTimeoutMs?: number;
}

export interface SyncedModelList {
  readonly models: readonly string[];
  readonly visionModels: readonly string[];
  /**
   * May be missing even after a sync that succeeded, so callers can't count on getting a record.
   */
  readonly configuration?: ModelProviderRecord;
}

export interface ModelReferenceReplacement {
  readonly updatedCount: number;
}

/**
 * Test `kind` before reading the rest. The members of `Success` lie directly beside it, so the
 * default gives `outcome.provider`. With `unknown`, as for a deletion, the intersection adds
 * nothing and success is `kind` alone.
 */
export type ModelProviderOutcome<Success = { readonly provider: ModelProviderRecord }> =
  | ({ readonly kind: "success" } & Success)
  | { readonly kind: "conflict"; readonly conflict: ModelReferenceConflict };

/**
 * Unlike `ModelProviderOutcome`, it has a `message` in both cases, and the failing kind is called
 * "error", though it carries a conflict as well.
 */
export type ModelUsagePermissionOutcome = { readonly message: string } & (
  | { readonly kind: "success"; readonly permission: ModelUsagePermission }
  | { readonly kind: "error"; readonly conflict: ModelReferenceConflict }
);

/** Fields that the bridge fills in are optional. */
interface ConnectionInput extends Partial<SpeechSettings> {
  /** A new key, a stored key's reference, or empty to keep the stored key. */
  readonly credential: string;
  readonly baseUrl: string;
  readonly modelId: string;
  readonly embeddingPath?: string;
  readonly rerankPath?: string;
  readonly compatibilityProfile?: ModelCompatibilityProfile;
  /**
   * Accepted only when the request's capability is "WEB_SEARCH" and its provider "CUSTOM".
   */
  readonly webSearchProtocol?: WebSearchProtocol;
  /**
   * In a draft it must accompany `webSearchProtocol` and can't come without it; in a configuration
   * it is independent of that.
   */
  readonly customConnectionId?: string;
}

export interface ModelProviderDraftInput extends ConnectionInput {
  readonly models?: readonly string[];
  /**
   * Just the two draft keys; the model lists of the full settings aren't part of a draft.
   */
  readonly moderationSettings?: Strings<(typeof MODERATION_DRAFT_KEYS)[number]>;
}

/**
 * Besides the connection, it can hold a provider and a model for each purpose. The types allow a
 * model alone, but reading the payload refuses it.
 */
export interface ModelProviderConfigurationInput
  extends ConnectionInput, Partial<Strings<ModelPurposeSetting>> {
  readonly displayName?: string;
  /** The version that the form was filled from. Without it, the save overwrites whatever there is. */
  readonly expectedVersion?: number;
  readonly impactConfirmation?: string;
  /**
   * Both this and `disabledModels` must be sent, even if empty, whereas the two vision lists
   * become empty when left out.
   */
  readonly models: readonly string[];
  readonly disabledModels: readonly string[];
  readonly visionEnabledModels?: readonly string[];
  readonly visionDisabledModels?: readonly string[];
  /**
   * An object written as text: "{}" is sent when it is left out, and likewise for `modelPricing`.
   */
  readonly modelRuntimeSettings?: string;
  readonly modelPricing?: string;
  readonly moderationSettings?: ModerationSettings;
  readonly speechPurposeSelection?: string;
  /**
   * Optional only because a configuration may have no custom connection. Beside
   * `customConnectionId`, this, the operation and the two flags are required, and without it they
   * are refused.
   */
  readonly customConnectionName?: string;
  readonly customConnectionLogo?: string;
  readonly customConnectionOperation?: "UPSERT" | "DELETE";
  readonly customConnectionEnabled?: boolean;
  readonly customMakeDefault?: boolean;
  /**
   * Allowed only beside `customConnectionId`, and then needs `customModelDisplayName`.
   */
  readonly customModelId?: string;
  readonly customModelDisplayName?: string;
  readonly isDefault: boolean;
  readonly enabled: boolean;
}
