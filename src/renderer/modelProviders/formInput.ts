/*
 * Turns the FormData of a model provider form into the typed input for the host, and a host record
 * into the shape that the shared product screens read. Small readers trim and check single fields;
 * connectionInput gathers what a draft and a full configuration have in common, and the two
 * exported builders add their own fields to it. Some groups are copied only if the form holds
 * their first field, so that a group that was not rendered is left out instead of being sent as
 * empty. An unsupported choice throws an error whose message is a code.
 */
import {
  MODEL_PURPOSES,
  purposeSettingKeys,
  splitListSetting,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import { MODEL_COMPATIBILITY_PROFILES } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { parseSpeechMode } from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { allModelProviderDefinitions } from "@corvane/product-ui/models/definitions.ts";
import {
  CREDENTIAL_MASK,
  SCREEN_CAPABILITIES,
  type ProductModelProviderRecord,
} from "@corvane/product-ui/models/records.ts";
import {
  MODERATION_DRAFT_KEYS,
  MODERATION_KEYS,
  SPEECH_KEYS,
  type ModelProviderConfigurationInput,
  type ModelProviderDraftInput,
  type ModelProviderRecord,
} from "../../shared/modelProviders/types.ts";

/** Between the screen's forms and records and the host's. */

export const values = (form: FormData, name: string): string[] =>
  form.getAll(name).filter((value) => typeof value === "string");
/**
 * A missing field and a blank one both give "", so code that must tell them apart asks form.has
 * first.
 */
export const text = (form: FormData, name: string): string => values(form, name)[0]?.trim() ?? "";
/**
 * Only the exact text "true" counts; a checkbox without a value attribute submits "on" and would
 * read as false.
 */
export const flag = (form: FormData, name: string): boolean => text(form, name) === "true";
const list = (form: FormData, name: string) =>
  values(form, name)
    .map((value) => value.trim())
    .filter(Boolean);
/**
 * Splits the text of one field, whereas list above collects repeated fields of the same name.
 */
const lines = (form: FormData, name: string) => splitListSetting(text(form, name));

const texts = <const Name extends string>(form: FormData, ...names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, text(form, name)])) as Record<Name, string>;

/** All of them, if the form has the first. */
const textsIfPresent = <const Name extends string>(form: FormData, first: Name, ...others: readonly Name[]) =>
  form.has(first) && texts(form, first, ...others);

/**
 * Compares and returns the upper-case form, so "speech" passes as "SPEECH". The allowed values
 * must be in upper case themselves, or they could never match.
 */
function oneOf<const Value extends string>(value: string, allowed: readonly Value[], code: string): Value {
  const upper = value.toUpperCase();
  if (!isOneOf(upper, allowed)) throw new Error(code);
  return upper;
}

/**
 * There is no default here, unlike for the capability: an empty provider field throws.
 */
export const providerFrom = (form: FormData, name = "provider"): ModelProviderId =>
  oneOf(
    text(form, name),
    allModelProviderDefinitions.map(({ slug }) => slug),
    "MODEL_PROVIDER_UNSUPPORTED",
  );

export const capabilityFrom = (form: FormData) =>
  oneOf(text(form, "capability") || "CHAT", SCREEN_CAPABILITIES, "MODEL_CAPABILITY_UNSUPPORTED");

/** A typed key; else a custom connection's own reference, or empty for the stored key. */
function credentialFrom(form: FormData): string {
  // The key field can come back with the hint or the mask that stands for a stored key, and
  // neither may be saved as if it were a key. With the hint "••••cdef", an untouched "••••cdef" is
  // equal to it and falls through to the next line.
  const typed = text(form, "apiKey");
  if (typed !== text(form, "credentialHint") && typed !== CREDENTIAL_MASK) return typed;
  return form.has("customConnectionId") ? text(form, "existingCredentialReference") : "";
}

/**
 * Spreading false adds nothing, so the speech fields exist only for SPEECH. Both builders below
 * rely on this for the credential and the checked profile.
 */
const connectionInput = (form: FormData) => ({
  credential: credentialFrom(form),
  ...texts(form, "baseUrl", "modelId", "embeddingPath", "rerankPath"),
  compatibilityProfile: oneOf(
    text(form, "compatibilityProfile") || "CONSERVATIVE",
    MODEL_COMPATIBILITY_PROFILES,
    "MODEL_COMPATIBILITY_PROFILE_INVALID",
  ),
  ...(capabilityFrom(form) === "SPEECH" && {
    speechMode: parseSpeechMode(text(form, "speechMode")),
    ...texts(form, ...SPEECH_KEYS),
    ...textsIfPresent(form, "speechModeConfigurations"),
  }),
});

export const draftInput = (form: FormData): ModelProviderDraftInput => ({
  ...connectionInput(form),
  ...(capabilityFrom(form) === "VISUAL" && { models: list(form, "models") }),
  ...(capabilityFrom(form) === "MODERATION" && { moderationSettings: texts(form, ...MODERATION_DRAFT_KEYS) }),
});

/**
 * A form without a version sends no expectedVersion; with one, the host can tell whether the
 * record has changed since. Any custom connection operation other than "DELETE" counts as
 * "UPSERT". The settings of each purpose are sent together or not at all: if the first key is
 * missing, textsIfPresent gives false, and Object.entries(false) is empty.
 */
export const configurationInput = (form: FormData): ModelProviderConfigurationInput => ({
  ...connectionInput(form),
  ...texts(form, "displayName", "impactConfirmation", "modelRuntimeSettings", "modelPricing"),
  ...(form.has("version") && { expectedVersion: Number(text(form, "version")) }),
  models: list(form, "models"),
  disabledModels: lines(form, "disabledModels"),
  visionEnabledModels: lines(form, "visionEnabledModels"),
  visionDisabledModels: lines(form, "visionDisabledModels"),
  ...(capabilityFrom(form) === "MODERATION" && { moderationSettings: texts(form, ...MODERATION_KEYS) }),
  ...(capabilityFrom(form) === "SPEECH" && textsIfPresent(form, "speechPurposeSelection")),
  ...(form.has("customConnectionId") && {
    ...texts(form, "customConnectionId", "customConnectionName"),
    ...textsIfPresent(form, "customConnectionLogo"),
    ...textsIfPresent(form, "customModelId", "customModelDisplayName"),
    customConnectionOperation: text(form, "customConnectionOperation") === "DELETE" ? "DELETE" : "UPSERT",
    customConnectionEnabled: flag(form, "customConnectionEnabled"),
    customMakeDefault: flag(form, "customMakeDefault"),
  }),
  ...Object.fromEntries(
    MODEL_PURPOSES.flatMap((purpose) => Object.entries(textsIfPresent(form, ...purposeSettingKeys(purpose)))),
  ),
  isDefault: flag(form, "isDefault"),
  enabled: flag(form, "enabled"),
});

export function toProductRecord(record: ModelProviderRecord): ProductModelProviderRecord {
  // Takes out what has its own place in the result or does not belong in the settings; whatever
  // remains in copied becomes a setting. A field added to the record therefore ends up in the
  // settings unless it is named here.
  const {
    capability,
    provider,
    models,
    isDefault,
    enabled,
    version,
    moderationSettings,
    disabledModels,
    visionModels,
    visionEnabledModels,
    visionDisabledModels,
    configured: _configured,
    locallyConfigured: _local,
    customSearchConnections: _search,
    ...copied
  } = record;
  // The order of the spreads matters: the defaults come first, so that fields in copied can
  // replace them, and the joined lists come last. Lists become text with one entry per line, so
  // ["a", "b"] is "a\nb". The credential reference is the same for every record and does not tell
  // whether a key is stored.
  return {
    capability,
    provider,
    models,
    isDefault,
    enabled,
    version,
    credentialReference: "keychain://desktop-managed",
    settings: {
      displayName: "",
      visualGenerationCapabilities: "{}",
      modelOrigins: "{}",
      ...(capability === "VISUAL" && { visualModels: record.modelId }),
      ...copied,
      ...moderationSettings,
      disabledModels: disabledModels.join("\n"),
      visionModels: visionModels.join("\n"),
      visionEnabledModels: visionEnabledModels.join("\n"),
      visionDisabledModels: visionDisabledModels.join("\n"),
    },
  };
}
