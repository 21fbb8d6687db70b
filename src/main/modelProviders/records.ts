/*
 * Turns untyped responses of the control plane into typed records, and refuses a response as a
 * whole when a part of it does not fit. The parse functions narrow the value with record, which
 * also refuses unknown keys where a key list is given, and then read the fields through helpers
 * that limit their length. Model names are normalised before anything that refers to them, because
 * sub-lists, the default model and display names are compared with that list. A failure is thrown
 * through fail, with a general code unless the caller passes its own, so no half-read record gets
 * out.
 */
import type {
  WorkspaceSpeechAvailability,
  WorkspaceSpeechTranscription,
} from "@corvane/client-sdk/controlPlane/operations/media.ts";
import type { ModelProviderTestResult } from "@corvane/client-sdk/controlPlane/operations/modelProviders.ts";
import type { ModelPurposeSelectionRecord } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import {
  isSecretReference,
  MODEL_PURPOSES,
  normalizedSavedBaseUrl,
  purposeSettingKeys,
  requireProvider,
  splitListSetting,
  validateBaseUrl,
  type ModelCapability,
  type ModelProviderId,
  type ModelPurposeSetting,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import { parseCompatibilityProfile } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import {
  MAX_CONNECTION_LOGO_LENGTH,
  MAX_CUSTOM_CONNECTIONS,
} from "@corvane/client-sdk/modelProviders/customConnections.ts";
import {
  parseSpeechMode,
  parseSpeechModeConfigurations,
  parseSpeechPurposeSelection,
} from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import { parseCustomWebSearchConnections } from "@corvane/client-sdk/modelProviders/webSearch.ts";
import {
  hasOnlyKeys,
  isBoolean,
  isCount,
  isDateString,
  isRecord,
  isString,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import {
  MODERATION_KEYS,
  SPEECH_KEYS,
  type AvailableModelProvider,
  type ModelProviderRecord,
  type ModelReferenceReplacement,
  type ModerationSettings,
  type SyncedModelList,
} from "../../shared/modelProviders/types.ts";
import {
  fail,
  normalizeModels,
  optionalMultilineSetting,
  optionalResponseText,
  optionalSetting,
  responseText,
  validatedModelCapabilityMatrix,
  validatedModelPricing,
  validatedModelRuntimeSettings,
} from "./fields.ts";

/**
 * Passed to fail in place of its general code when an entry of the available models has no models,
 * or a default that is not among them.
 */
export const AVAILABLE_MODELS_INVALID = "DESKTOP_AVAILABLE_MODELS_RESPONSE_INVALID";

/** 1000 names of 300 characters and their separators. */
const MAX_MODEL_LIST_SETTING_LENGTH = 301_000;
/**
 * Leaves room for a logo of full length in each of the allowed connections, and 500,000 characters
 * for the rest of the setting.
 */
const MAX_CUSTOM_CONNECTIONS_LENGTH = MAX_CUSTOM_CONNECTIONS * MAX_CONNECTION_LOGO_LENGTH + 500_000;
/**
 * The largest signed 32-bit number. Timers in Node and browsers cannot hold a longer delay and
 * would fire almost at once instead of later.
 */
const MAX_TIMER_MS = 2_147_483_647;

/**
 * A key outside this list refuses the whole response. updatedAt is accepted but not copied into
 * the record.
 */
const PROVIDER_KEYS = [
  "provider",
  "credentialReference",
  "settings",
  "models",
  "isDefault",
  "enabled",
  "version",
  "updatedAt",
];
/**
 * A setting that the control plane starts to send must be added here first, or every record that
 * carries it is refused. Being listed does not put a setting into the record: dimensions, for one,
 * is accepted and then left out.
 */
const SETTING_KEYS = [
  "visualModels",
  "displayName",
  "visualGenerationCapabilities",
  "baseUrl",
  "modelId",
  "disabledModels",
  "visionModels",
  "visionEnabledModels",
  "visionDisabledModels",
  "modelRuntimeSettings",
  "modelPricing",
  "modelUsagePermissions",
  "modelOrigins",
  "modelCapabilityMatrix",
  "compatibilityProfile",
  "credentialHint",
  "dimensions",
  "embeddingPath",
  "rerankPath",
  "speechMode",
  "speechModeConfigurations",
  "speechPurposeSelection",
  "companionImageProvider",
  "companionImageModel",
  "customConnections",
  "customSearchConnections",
  "webSearchProtocol",
  "customConnectionId",
  ...SPEECH_KEYS,
  ...MODERATION_KEYS,
  ...MODEL_PURPOSES.flatMap(purposeSettingKeys),
];
const AVAILABLE_KEYS = [
  "provider",
  "models",
  "visionModels",
  "modelRuntimeSettings",
  "modelCapabilityMatrix",
  "compatibilityProfile",
  "defaultModel",
  "isDefault",
  "configurationId",
  "connectionId",
  "displayName",
  "connectionLogo",
  "streamIdleTimeoutMs",
  "modelDisplayNames",
  "modelPricing",
];

/**
 * Without allowedKeys any key passes, which providerValueOf needs because it is handed responses
 * of different shapes.
 */
export const record = (value: unknown, allowedKeys?: readonly string[]): ValueRecord =>
  isRecord(value) && (!allowedKeys || hasOnlyKeys(value, allowedKeys)) ? value : fail();
export const array = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : fail());
const responseBoolean = (value: unknown) => (isBoolean(value) ? value : fail());
const responseVersion = (value: unknown) => (isCount(value) ? value : fail());

/**
 * Takes the whole response and not the provider's name, so a value that is not a record is refused
 * here as well.
 */
export const providerValueOf = (raw: unknown): ModelProviderId =>
  requireProvider(responseText(record(raw)["provider"], 40));

/**
 * Reads the reference to a key that is already saved. Having no saved provider at all gets a code
 * of its own, which asks for a credential; a saved value that is not a secret reference, such as a
 * raw key, gets the general code.
 */
export function credentialReferenceOf(raw: unknown): string {
  if (raw === undefined) fail("DESKTOP_MODEL_PROVIDER_CREDENTIAL_REQUIRED");
  const reference = responseText(record(raw)["credentialReference"], 4096);
  return isSecretReference(reference) ? reference : fail();
}

/** A list of which every entry is one of the provider's models. */
function parseConfiguredModels(list: readonly unknown[], models: readonly string[]): string[] {
  // The names are normalised before the comparison, so models must already be normalised too. With
  // the models a and b, a list holding c is refused as a whole and not shortened.
  const known = new Set(models);
  const names = normalizeModels(list);
  return names.every((name) => known.has(name)) ? names : fail();
}

/**
 * Accepts a list either as text or as an array. Text over the limit falls through to array, which
 * refuses it because it is not one.
 */
function optionalSettingList(value: unknown): readonly unknown[] {
  if (value === undefined) return [];
  return isString(value) && value.length <= MAX_MODEL_LIST_SETTING_LENGTH
    ? splitListSetting(value)
    : array(value);
}

/**
 * A record without visualModels falls back to its single modelId. The check is for undefined, so
 * an empty visualModels does not trigger the fallback.
 */
const visualFields = (settings: ValueRecord) => ({
  displayName: optionalSetting(settings["displayName"], 200),
  visualGenerationCapabilities: optionalMultilineSetting(
    settings["visualGenerationCapabilities"],
    MAX_MODEL_LIST_SETTING_LENGTH,
  ),
  visualModels:
    settings["visualModels"] === undefined
      ? optionalSetting(settings["modelId"], 300)
      : optionalMultilineSetting(settings["visualModels"], MAX_MODEL_LIST_SETTING_LENGTH),
});

/**
 * Gives every moderation key an entry, even when settings is undefined; the cast to
 * ModerationSettings relies on that.
 */
export const moderationFields = (settings: Readonly<ValueRecord> | undefined) =>
  Object.fromEntries(
    MODERATION_KEYS.map((key) => [key, optionalMultilineSetting(settings?.[key], 300_000)]),
  ) as ModerationSettings;

/**
 * purposeSettingKeys gives a pair for a purpose, the key of its provider and the key of its model,
 * so each purpose adds two entries with limits of 40 and 300 characters.
 */
const purposeFields = (settings: ValueRecord) =>
  Object.fromEntries(
    MODEL_PURPOSES.map(purposeSettingKeys).flatMap(([provider, model]) => [
      [provider, optionalSetting(settings[provider], 40)],
      [model, optionalSetting(settings[model], 300)],
    ]),
  ) as Record<ModelPurposeSetting, string>;

/**
 * Reads one saved provider. The capability decides whether the base URL is normalised, by which
 * rules it is validated, and whether visual or moderation fields are added. The checks run in
 * sequence, and the first that fails ends the reading with its own code.
 */
export function parseProvider(response: unknown, capability: ModelCapability = "CHAT"): ModelProviderRecord {
  const raw = record(response, PROVIDER_KEYS);
  const provider = providerValueOf(raw);
  const reference = optionalResponseText(raw["credentialReference"], 4096);
  const settings = record(raw["settings"], SETTING_KEYS);
  // Each connection of a group has its own key, and the group has none.
  const isGroup =
    provider === "CUSTOM" &&
    (isString(settings["customConnections"]) || isString(settings["customSearchConnections"]));
  // An empty reference passes for a group alone. A CUSTOM record with neither kind of connections
  // in its settings needs a secret reference like any other provider.
  if (!isSecretReference(reference) && !(isGroup && reference === "")) fail();

  const line = (key: string, max: number) => optionalSetting(settings[key], max);
  const lines = (key: string, max: number) => optionalMultilineSetting(settings[key], max);
  // Leaves the key out of the record when the setting is undefined, so that a reader can tell a
  // missing setting from an empty one. The const type parameter keeps the literal key in the
  // result's type.
  const ifPresent = <const Key extends string>(key: Key, read: (value: unknown) => string) =>
    (settings[key] === undefined ? {} : { [key]: read(settings[key]) }) as Partial<Record<Key, string>>;
  // The results are dropped on purpose of the check alone: these two settings are not part of the
  // record, but a value that does not fit still refuses it.
  line("companionImageProvider", 40);
  line("companionImageModel", 300);

  // Has to come before the lists below, which are compared with it. For example, "b", " a" and "b"
  // become a and b.
  const models = normalizeModels(array(raw["models"]));
  const subList = (key: string) => parseConfiguredModels(optionalSettingList(settings[key]), models);
  // disabledModels is read as text, while the other three may be text or an array. The text "b,a"
  // with a line break after it becomes the list a, b.
  const lists = {
    disabledModels: parseConfiguredModels(
      splitListSetting(lines("disabledModels", MAX_MODEL_LIST_SETTING_LENGTH)),
      models,
    ),
    visionModels: subList("visionModels"),
    visionEnabledModels: subList("visionEnabledModels"),
    visionDisabledModels: subList("visionDisabledModels"),
  };
  const savedUrl = line("baseUrl", 2000);
  // A visual provider keeps its address as saved. For the others the address is normalised first,
  // so the validation below sees the form that is returned.
  const baseUrl = capability === "VISUAL" ? savedUrl : normalizedSavedBaseUrl(provider, savedUrl);
  const customConnections = lines("customConnections", MAX_CUSTOM_CONNECTIONS_LENGTH);
  // An empty address means that none was saved, and there is nothing to validate.
  if (baseUrl !== "") validateBaseUrl(provider, baseUrl, capability);

  // Spreading false adds no key, so the conditional fields are absent and not undefined. The
  // speech and search settings that hold JSON are parsed and written out again, so the record
  // carries the form that passed the parser and not the text as received.
  return {
    capability,
    provider,
    configured: true,
    ...(capability === "VISUAL" && visualFields(settings)),
    credentialHint: line("credentialHint", 64),
    baseUrl,
    modelId: line("modelId", 300),
    models,
    ...lists,
    modelRuntimeSettings: validatedModelRuntimeSettings(lines("modelRuntimeSettings", 300_000)),
    modelPricing: validatedModelPricing(lines("modelPricing", 500_000)),
    ...ifPresent("modelUsagePermissions", String),
    modelCapabilityMatrix: validatedModelCapabilityMatrix(lines("modelCapabilityMatrix", 1_000_000)),
    ...ifPresent("modelOrigins", (value) => optionalMultilineSetting(value, MAX_MODEL_LIST_SETTING_LENGTH)),
    compatibilityProfile: parseCompatibilityProfile(provider, line("compatibilityProfile", 40)),
    ...(customConnections !== "" && { customConnections }),
    ...ifPresent("customSearchConnections", (value) =>
      JSON.stringify(parseCustomWebSearchConnections(value)),
    ),
    embeddingPath: line("embeddingPath", 500),
    rerankPath: line("rerankPath", 500),
    speechMode: parseSpeechMode(line("speechMode", 20)),
    ...ifPresent("speechPurposeSelection", (value) => JSON.stringify(parseSpeechPurposeSelection(value))),
    speechProtocol: line("speechProtocol", 40),
    speechLanguage: line("speechLanguage", 20),
    speechWorkspaceId: line("speechWorkspaceId", 200),
    speechResourceId: line("speechResourceId", 200),
    ...(capability === "MODERATION" && { moderationSettings: moderationFields(settings) }),
    ...ifPresent("speechModeConfigurations", (value) => JSON.stringify(parseSpeechModeConfigurations(value))),
    ...purposeFields(settings),
    isDefault: responseBoolean(raw["isDefault"]),
    enabled: responseBoolean(raw["enabled"]),
    locallyConfigured: false,
    version: responseVersion(raw["version"]),
  };
}

/**
 * Reads one provider that a workspace can use now. It has no credential, settings or version, and
 * optional texts that are empty are left out of the result.
 */
export function parseAvailableProvider(entry: unknown): AvailableModelProvider {
  const raw = record(entry, AVAILABLE_KEYS);
  const provider = providerValueOf(raw);
  const models = normalizeModels(array(raw["models"]));
  // A provider without models offers nothing to choose from, so the entry is refused.
  if (models.length === 0) fail(AVAILABLE_MODELS_INVALID);
  const text = (key: string, max: number) => optionalResponseText(raw[key], max);
  // Treats an empty text like a missing one, unlike ifPresent in parseProvider, which keeps an
  // empty setting.
  const ifFilled = <const Key extends string>(key: Key, max: number) =>
    (text(key, max) === "" ? {} : { [key]: text(key, max) }) as Partial<Record<Key, string>>;
  const settings = {
    visionModels: parseConfiguredModels(array(raw["visionModels"] ?? []), models),
    modelRuntimeSettings: validatedModelRuntimeSettings(text("modelRuntimeSettings", 300_000)),
    modelCapabilityMatrix: validatedModelCapabilityMatrix(text("modelCapabilityMatrix", 1_000_000)),
    compatibilityProfile: parseCompatibilityProfile(provider, text("compatibilityProfile", 40)),
  };
  // The key itself is required, though its text may be empty: text would read a missing default as
  // empty and hide the difference.
  const defaultModel = isString(raw["defaultModel"]) ? text("defaultModel", 300) : fail();
  if (defaultModel !== "" && !models.includes(defaultModel)) fail(AVAILABLE_MODELS_INVALID);
  // The default null makes a timeout that is left out equal to one sent as null; both end up
  // without the key.
  const { modelDisplayNames = {}, streamIdleTimeoutMs: timeout = null } = raw;
  // Display names are filtered and not refused, so a name for an unknown model, or one that is not
  // text, costs only itself. The values are checked here because record looks at the keys alone.
  const names = Object.entries(record(modelDisplayNames)).filter(
    (pair): pair is [string, string] => models.includes(pair[0]) && isString(pair[1]),
  );
  // A timeout that is given must be a whole timer delay from 1 to MAX_TIMER_MS; 0 refuses the
  // entry instead of meaning no timeout.
  return {
    provider,
    models,
    ...settings,
    defaultModel,
    ...(names.length > 0 && { modelDisplayNames: Object.fromEntries(names) }),
    ...(timeout !== null && {
      streamIdleTimeoutMs: isCount(timeout) && timeout >= 1 && timeout <= MAX_TIMER_MS ? timeout : fail(),
    }),
    isDefault: responseBoolean(raw["isDefault"]),
    ...ifFilled("configurationId", 64),
    ...ifFilled("connectionId", 64),
    ...ifFilled("displayName", 80),
    ...ifFilled("connectionLogo", MAX_CONNECTION_LOGO_LENGTH),
  };
}

/**
 * The provider is read as text of at most 40 characters and is not looked up among the known
 * providers, as providerValueOf would do.
 */
export function parsePurposeSelection(response: unknown): ModelPurposeSelectionRecord {
  const { provider, model } = record(response, ["provider", "model"]);
  return { provider: responseText(provider, 40), model: responseText(model, 300) };
}

/**
 * testedAt must be a date, and is then limited to 64 characters as well. A failed connection test
 * is still a valid response, with available set to false.
 */
export function parseTest(response: unknown): ModelProviderTestResult {
  const { available, message, testedAt } = record(response, ["available", "message", "testedAt"]);
  return {
    available: responseBoolean(available),
    message: responseText(message, 1000),
    testedAt: isDateString(testedAt) ? responseText(testedAt, 64) : fail(),
  };
}

/**
 * Reads the result of a model sync, with the saved configuration when the response includes one.
 * That configuration passes through parseProvider, so an invalid one refuses the sync result too.
 */
export function parseModelList(response: unknown, capability: ModelCapability): SyncedModelList {
  const raw = record(response, ["models", "visionModels", "configuration"]);
  const models = normalizeModels(array(raw["models"]));
  const configuration =
    raw["configuration"] === undefined ? undefined : parseProvider(raw["configuration"], capability);
  // The configuration covers every custom connection; a sync returns the models of one.
  const known = configuration?.models ?? models;
  // A synchronised model that the configuration does not list refuses the response. Without a
  // configuration, the vision models are compared with the synchronised models themselves.
  return {
    models: parseConfiguredModels(models, known),
    visionModels: parseConfiguredModels(array(raw["visionModels"] ?? []), known),
    ...(configuration && { configuration }),
  };
}

/**
 * Any key besides updatedCount refuses the response.
 */
export const parseReferenceReplacement = (response: unknown): ModelReferenceReplacement => ({
  updatedCount: responseVersion(record(response, ["updatedCount"])["updatedCount"]),
});

/**
 * Without a speech provider the response has an empty provider, and the && then returns that empty
 * text instead of passing it to providerValueOf, which would refuse it.
 */
export function parseSpeechAvailability(response: unknown): WorkspaceSpeechAvailability {
  const raw = record(response, ["available", "mode", "provider", "model", "language"]);
  return {
    available: responseBoolean(raw["available"]),
    mode: parseSpeechMode(raw["mode"]),
    provider: optionalResponseText(raw["provider"], 40) && providerValueOf(raw),
    model: optionalResponseText(raw["model"], 300),
    language: optionalResponseText(raw["language"], 20),
  };
}

/**
 * The text is read as optional, so a recording without words gives an empty transcript and no
 * error. It may have up to 200,000 characters.
 */
export function parseSpeechTranscription(response: unknown): WorkspaceSpeechTranscription {
  const raw = record(response, ["text", "provider", "model", "receiptId"]);
  return {
    text: optionalResponseText(raw["text"], 200_000),
    provider: providerValueOf(raw),
    model: responseText(raw["model"], 300),
    receiptId: responseText(raw["receiptId"], 128),
  };
}
