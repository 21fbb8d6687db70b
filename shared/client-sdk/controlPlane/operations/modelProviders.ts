/*
 * Describes how administrators set up, test, enable, delete and replace the model providers of a
 * workspace, and who may use a model. Most paths name a capability and a provider, while a few
 * name only the provider. Settings can be tried as a draft before they are saved, since the draft
 * and save bodies share their fields. Calls that save, test, list or sync against a provider get a
 * timeout of 60,000 ms. All operations ask for the ADMIN role.
 */
import * as z from "zod/mini";
import { MODEL_USAGE_SCOPES, type ModelUsagePermission } from "../../modelProviders/usagePermission.ts";
import { boundedString, integer, line, list, uuid } from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";

/** One configured provider of one capability. The key is only ever referred to. */
export interface ModelProviderResource {
  readonly provider: string;
  /**
   * Holds the reference and not the key. A draft or a save may send it back unchanged to go on
   * using the key that is already held.
   */
  readonly credentialReference: string;
  /**
   * Values are text only. The request schema refuses a bare number or boolean, so a setting such
   * as 30 has to be sent as "30".
   */
  readonly settings: Readonly<Record<string, string>>;
  readonly models: readonly string[];
  readonly isDefault: boolean;
  readonly enabled: boolean;
  readonly version: number;
  readonly updatedAt: string;
}

export interface ModelProviderTestResult {
  readonly available: boolean;
  /** "OK", or an error code with the provider's HTTP status. */
  readonly message: string;
  readonly testedAt: string;
}

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
/**
 * The providers of one capability. The same provider can occur under several capabilities, so a
 * configuration is identified by both names.
 */
const CAPABILITY = `${WORKSPACE}/model-capabilities/{capability}/providers`;
const CONFIGURATION = `${CAPABILITY}/{provider}`;
/**
 * Has no capability in it. Operations on this path take the plain ids and "provider", not the
 * configuration tuple.
 */
const CHAT_PROVIDER = `${WORKSPACE}/model-providers/{provider}`;
const ids = ["tenantId", "workspaceId"] as const;
/**
 * The order follows the placeholders of CONFIGURATION: tenantId, workspaceId, capability,
 * provider.
 */
const configuration = [...ids, "capability", "provider"] as const;

/** These wait for a provider. */
const PROVIDER_TIMEOUT_MS = 60_000;
/**
 * 4 * 1024 * 1024 = 4,194,304 bytes. Only the call that saves a configuration sets this limit; the
 * draft calls don't.
 */
const MAX_SETTINGS_BYTES = 4 * 1024 * 1024;

/**
 * A function, so that the fields are built inside the lazy schemas that spread them. Whatever is
 * added here is required in drafts and in saves alike.
 */
const draftFields = () => ({
  /** A new key, or a reference that this configuration already holds. */
  credentialReference: line(4096, 0),
  settings: z.record(z.string(), z.string()),
});
const draft = z.lazy(() => z.object(draftFields()));
/**
 * A draft with two more answers: whether the configuration is the default and whether it is
 * enabled. Both must be given, also when only the settings change.
 */
const saveRequest = z.lazy(() =>
  z.object({ ...draftFields(), isDefault: z.boolean(), enabled: z.boolean() }),
);
/**
 * Shared by the calls that enable or disable a provider or a model and, through the schema below,
 * by the check and the deletion of a capability's provider. The confirmation may be left out of
 * each.
 */
const impactFields = () => ({ impactConfirmation: z.optional(boundedString(64)) });
const impact = z.lazy(() => z.object(impactFields()));
/**
 * The check and the save take the same request, with page, limit and locale included, so what was
 * checked can be saved without reshaping it.
 */
const permissionRequest = z.lazy(() =>
  z.object({
    modelId: line(300),
    scope: z.enum(MODEL_USAGE_SCOPES),
    memberIds: list(uuid, 10_000),
    page: integer(1),
    limit: integer(1, 100),
    locale: z.string(),
  }),
);
/**
 * connectionId must be present, while the other fields may be left out.
 */
const deletionCheck = z.lazy(() =>
  z.object({
    connectionId: line(200, 0),
    conflictType: z.optional(line(40)),
    modelId: z.optional(line(1000)),
    modelIds: z.optional(list(z.string(), 1000)),
  }),
);
/**
 * The source is named by the id of its configuration, the target by provider and model.
 * affectedSelection is accepted in any form, so its content isn't checked here.
 */
const replacement = z.lazy(() =>
  z.object({
    sourceConfigurationId: uuid,
    sourceModel: line(300),
    targetProvider: line(40),
    targetModel: line(300),
    /** Without ids and selection, every reference to the source model moves. */
    referenceIds: z.optional(list(uuid)),
    affectedSelection: z.optional(z.unknown()),
  }),
);
/**
 * The capability is in the body because the path of the sync names only the provider. The token
 * must be present as a string, and retainMissingModels has no default, so the caller has to
 * decide.
 */
const syncRequest = z.lazy(() =>
  z.object({
    capability: z.string(),
    models: list(z.string(), 1000),
    confirmationToken: z.string(),
    retainMissingModels: z.boolean(),
    connectionId: z.optional(line(64)),
  }),
);

/**
 * These types follow their schemas: a field added above becomes part of the type at once.
 */
export type ModelProviderDraftRequest = z.infer<typeof draft>;
export type ModelUsagePermissionRequest = z.infer<typeof permissionRequest>;
export type ModelReplacementRequest = z.infer<typeof replacement>;

/** What administrators do with a workspace's providers. */
export const modelProviderOperations = {
  listModelProvidersByCapabilityV1: operation(`GET ${CAPABILITY}`, ...ids, "capability")
    .role("ADMIN")
    .returns<readonly ModelProviderResource[]>(),
  configureModelProviderCapabilityV1: operation(
    `PUT ${CONFIGURATION}`,
    ...configuration,
    entityTag,
    body(saveRequest),
  )
    .role("ADMIN")
    .timeout(PROVIDER_TIMEOUT_MS)
    .maxBody(MAX_SETTINGS_BYTES)
    .returns<ModelProviderResource>(),
  setModelProviderCapabilityEnabledV1: operation(
    `PUT ${CONFIGURATION}/enabled`,
    ...configuration,
    entityTag,
    body(z.lazy(() => z.object({ enabled: z.boolean(), ...impactFields() }))),
  )
    .role("ADMIN")
    .returns<ModelProviderResource>(),
  setModelEnabledV1: operation(
    `PUT ${CONFIGURATION}/model-enabled`,
    ...configuration,
    entityTag,
    body(z.lazy(() => z.object({ model: line(300), enabled: z.boolean(), ...impactFields() }))),
  )
    .role("ADMIN")
    .returns<ModelProviderResource>(),
  checkModelProviderDeletionV1: operation(
    `POST ${CHAT_PROVIDER}/deletion-check`,
    ...ids,
    "provider",
    body(deletionCheck),
  ).role("ADMIN"),
  checkModelCapabilityDeletionV1: operation(
    `POST ${CONFIGURATION}/deletion-check`,
    ...configuration,
    body(impact),
  ).role("ADMIN"),
  deleteModelProviderV1: operation(`DELETE ${CHAT_PROVIDER}`, ...ids, "provider").role("ADMIN"),
  deleteModelCapabilityProviderV1: operation(
    `POST ${CONFIGURATION}/deletion`,
    ...configuration,
    body(impact),
  ).role("ADMIN"),
  replaceModelReferencesV1: operation(
    `POST ${WORKSPACE}/model-references/replacements`,
    ...ids,
    body(replacement),
  )
    .role("ADMIN")
    .returns<{ readonly updatedCount: number }>(),
  getModelUsagePermissionV1: operation(
    `GET ${CONFIGURATION}/usage-permissions/{modelId}`,
    ...configuration,
    "modelId",
  )
    .role("ADMIN")
    .returns<ModelUsagePermission>(),
  checkModelUsagePermissionV1: operation(
    `POST ${CONFIGURATION}/usage-permission-check`,
    ...configuration,
    entityTag,
    body(permissionRequest),
  )
    .role("ADMIN")
    .returns<ModelUsagePermission>(),
  saveModelUsagePermissionV1: operation(
    `PUT ${CONFIGURATION}/usage-permissions`,
    ...configuration,
    entityTag,
    body(permissionRequest),
  )
    .role("ADMIN")
    .returns<ModelUsagePermission>(),
  testModelProviderCapabilityV1: operation(`POST ${CONFIGURATION}/test`, ...configuration)
    .role("ADMIN")
    .timeout(PROVIDER_TIMEOUT_MS)
    .returns<ModelProviderTestResult>(),
  testModelProviderCapabilityDraftV1: operation(
    `POST ${CONFIGURATION}/draft-test`,
    ...configuration,
    body(draft),
  )
    .role("ADMIN")
    .timeout(PROVIDER_TIMEOUT_MS)
    .returns<ModelProviderTestResult>(),
  listDraftProviderModelsV1: operation(`POST ${CONFIGURATION}/draft-models`, ...configuration, body(draft))
    .role("ADMIN")
    .timeout(PROVIDER_TIMEOUT_MS)
    /** The best to begin with first. */
    .returns<{ readonly models: readonly string[] }>(),
  syncModelProviderModelsV1: operation(
    `POST ${CHAT_PROVIDER}/model-sync`,
    ...ids,
    "provider",
    body(syncRequest),
  )
    .role("ADMIN")
    .timeout(PROVIDER_TIMEOUT_MS)
    .returns<{
      readonly models: readonly string[];
      readonly visionModels: readonly string[];
      /**
       * The whole configuration comes back with the model lists, so the caller also has its
       * version without asking again.
       */
      readonly configuration: ModelProviderResource;
    }>(),
};
