/*
 * Turns the model provider form into the flat map of string settings that goes to the control
 * plane. providerSettings builds the full set for a configuration and draftSettings a smaller one,
 * and both share the small builders for search, paths and speech. Those builders check their
 * fields and hand back partial objects, which are spread into the result. Lists are joined with
 * line breaks and structured speech values become JSON, because the map holds nothing but strings.
 * The cross-field checks on models run before the full result is put together.
 */
import { parseModelRuntimeSettings } from "@corvane/client-sdk/modelProviders/capabilities.ts";
import {
  MODEL_PURPOSES,
  purposeSettingKeys,
  validateBaseUrl,
  type ModelCapability,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import { parseCompatibilityProfile } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import {
  customModelRoute,
  MAX_CONNECTION_LOGO_LENGTH,
} from "@corvane/client-sdk/modelProviders/customConnections.ts";
import {
  parseSpeechMode,
  parseSpeechModeConfigurations,
  parseSpeechPurposeSelection,
} from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import type {
  ModelProviderConfigurationInput,
  ModelProviderDraftInput,
} from "../../shared/modelProviders/types.ts";
import {
  CONNECTION_INVALID,
  fail,
  MODEL_INVALID,
  normalizeModels,
  optionalInput,
  REQUEST_INVALID,
  RUNTIME_SETTINGS_INVALID,
  validatedModelPricing,
  validatedModelRuntimeSettings,
} from "./fields.ts";
import { moderationFields } from "./records.ts";

/** What the control plane is sent for a save or a test. */
export type ModelProviderSettings = Readonly<Record<string, string>>;

/**
 * Gives false when no protocol was sent. Spreading false adds no key, so an absent choice stays
 * distinct from a submitted one.
 */
const searchSettings = ({ webSearchProtocol }: ModelProviderDraftInput) =>
  webSearchProtocol !== undefined && {
    webSearchProtocol: optionalInput(
      webSearchProtocol,
      20,
      "MODEL_PROVIDER_WEB_SEARCH_CONFIGURATION_INVALID",
    ),
  };

const pathSettings = (input: ModelProviderDraftInput) => ({
  embeddingPath: optionalInput(input.embeddingPath, 500, "DESKTOP_MODEL_PROVIDER_PATH_INVALID"),
  rerankPath: optionalInput(input.rerankPath, 500, "DESKTOP_MODEL_PROVIDER_PATH_INVALID"),
});

/**
 * The purpose selection is a separate argument because the configuration passes one and a draft
 * does not. It and the mode configurations are parsed before being turned into JSON, and their
 * keys are left out when undefined.
 */
const speechSettings = (input: ModelProviderDraftInput, selection?: string) => ({
  speechMode: parseSpeechMode(input.speechMode),
  ...(selection !== undefined && {
    speechPurposeSelection: JSON.stringify(parseSpeechPurposeSelection(selection)),
  }),
  speechProtocol: optionalInput(input.speechProtocol, 40, REQUEST_INVALID),
  speechLanguage: optionalInput(input.speechLanguage, 20, REQUEST_INVALID),
  speechWorkspaceId: optionalInput(input.speechWorkspaceId, 200, REQUEST_INVALID),
  speechResourceId: optionalInput(input.speechResourceId, 200, REQUEST_INVALID),
  ...(input.speechModeConfigurations !== undefined && {
    speechModeConfigurations: JSON.stringify(parseSpeechModeConfigurations(input.speechModeConfigurations)),
  }),
});

/**
 * The defaults lean opposite ways: a connection counts as enabled unless the input is exactly
 * false, and becomes the default only when the input is exactly true. With both flags undefined
 * the result is "true" for enabled and "false" for default. The display name travels only along
 * with a model id, so a name sent alone is dropped.
 */
const connectionSettings = (input: ModelProviderConfigurationInput, customConnectionId: string) => ({
  customConnectionId,
  customConnectionName: optionalInput(input.customConnectionName, 80, CONNECTION_INVALID),
  ...(input.customConnectionLogo !== undefined && {
    customConnectionLogo: optionalInput(
      input.customConnectionLogo,
      MAX_CONNECTION_LOGO_LENGTH,
      "MODEL_PROVIDER_LOGO_INVALID",
    ),
  }),
  customConnectionOperation: input.customConnectionOperation ?? "UPSERT",
  customConnectionEnabled: String(input.customConnectionEnabled !== false),
  customMakeDefault: String(input.customMakeDefault === true),
  ...(input.customModelId !== undefined && {
    customModelId: optionalInput(input.customModelId, 150, MODEL_INVALID),
    customModelDisplayName: optionalInput(input.customModelDisplayName, 80, MODEL_INVALID),
  }),
});

/**
 * The provider key decides for its pair: when it is undefined, the model key is dropped too, even
 * if it has a value. When it is defined, both keys are sent, so a purpose is not changed by
 * halves.
 */
const purposeSettings = (input: ModelProviderConfigurationInput): ModelProviderSettings =>
  Object.fromEntries(
    MODEL_PURPOSES.map(purposeSettingKeys)
      .filter(([provider]) => input[provider] !== undefined)
      .flatMap(([provider, model]) => [
        [provider, optionalInput(input[provider], 40, "DESKTOP_MODEL_PROVIDER_PURPOSE_INVALID")],
        [model, optionalInput(input[model], 300, "DESKTOP_MODEL_PROVIDER_PURPOSE_INVALID")],
      ]),
  );

/**
 * Each check runs on the normalized lists, so the order here matters: the set of allowed models
 * must exist before the lists are filtered, and the lists must be filtered before they are
 * compared.
 */
export function providerSettings(
  provider: ModelProviderId,
  input: ModelProviderConfigurationInput,
  credentialHint: string,
  capability: ModelCapability,
  currentModels: readonly string[],
): ModelProviderSettings {
  const models = normalizeModels(input.models);
  const connectionId = optionalInput(input.customConnectionId, 64, CONNECTION_INVALID);
  const isCustom = provider === "CUSTOM";
  // Grouping depends on the id being present in the input rather than on connectionId, which is a
  // string in either case.
  const isGrouped = isCustom && input.customConnectionId !== undefined;
  // Disabled, vision and runtime settings of the custom provider cover all of its connections.
  const routes = [...models, input.customModelId?.trim() ?? ""]
    .filter(Boolean)
    .map((model) => customModelRoute(connectionId, model));
  // A grouped save submits the models of one connection, while its lists may name models of the
  // others. With current models a and b and a submitted model routed as c, the set is a, b and c.
  // Without a group, just the submitted models count.
  const settingModels = new Set(isGrouped ? [...currentModels, ...routes] : models);
  // Names outside the set are dropped silently, so a disabled list may still mention a model that
  // was just removed from the form. An undefined list becomes an empty one.
  const known = (list: readonly string[] = []) =>
    normalizeModels(list).filter((model) => settingModels.has(model));
  const disabled = known(input.disabledModels);
  const visionEnabled = known(input.visionEnabledModels);
  const visionDisabled = known(input.visionDisabledModels);
  // Unlike the lists above, runtime settings are not filtered: a single entry for a model outside
  // the set fails the whole save. The text is validated first, since the check below parses it
  // again to read its model names.
  const modelRuntimeSettings = validatedModelRuntimeSettings(input.modelRuntimeSettings ?? "");
  const modelPricing = validatedModelPricing(input.modelPricing ?? "");
  if (
    Object.keys(parseModelRuntimeSettings(modelRuntimeSettings)).some((model) => !settingModels.has(model))
  ) {
    fail(RUNTIME_SETTINGS_INVALID);
  }
  // Compares the filtered lists, so a model named in both but outside the set raises no conflict.
  if (visionEnabled.some((model) => visionDisabled.includes(model)))
    fail("DESKTOP_MODEL_PROVIDER_CAPABILITY_CONFLICT");
  const modelId = optionalInput(input.modelId, 300, MODEL_INVALID);
  // Visual models are sent as one text joined with line breaks, so a name containing a line break
  // would read as two models. Spaces and tabs are refused as well.
  if (capability === "VISUAL" && models.some((model) => /\s/.test(model))) fail(MODEL_INVALID);
  // The chosen chat model must be in the submitted list, but just when both are given. With models
  // a and b, the id c fails; with an empty list, c passes.
  if (capability === "CHAT" && modelId !== "" && models.length > 0 && !models.includes(modelId))
    fail(MODEL_INVALID);

  // Conditional parts spread false when they do not apply and so add no key. Later spreads win
  // over earlier ones with the same key, which matters when adding a setting. An empty credential
  // hint is omitted rather than sent.
  return {
    baseUrl: validateBaseUrl(provider, input.baseUrl, capability),
    ...searchSettings(input),
    ...(capability === "VISUAL" && { visualModels: models.join("\n") }),
    modelId,
    disabledModels: disabled.join("\n"),
    visionEnabledModels: visionEnabled.join("\n"),
    visionDisabledModels: visionDisabled.join("\n"),
    modelRuntimeSettings,
    modelPricing,
    ...(isCustom && {
      compatibilityProfile: parseCompatibilityProfile(provider, input.compatibilityProfile),
    }),
    ...(isGrouped && connectionSettings(input, connectionId)),
    ...pathSettings(input),
    ...(capability === "SPEECH" && speechSettings(input, input.speechPurposeSelection)),
    ...(capability === "MODERATION" && moderationFields(input.moderationSettings)),
    ...purposeSettings(input),
    ...(credentialHint !== "" && { credentialHint }),
  };
}

/**
 * Carries what is needed to reach a provider and leaves out disabled and vision lists, runtime
 * settings, pricing and purposes. Moderation is cut down to region and app id. No check ties
 * modelId to the models here, and visualModels is absent when the draft has no list.
 */
export const draftSettings = (
  provider: ModelProviderId,
  input: ModelProviderDraftInput,
  capability: ModelCapability,
): ModelProviderSettings => ({
  ...searchSettings(input),
  ...(input.customConnectionId !== undefined && {
    customConnectionId: optionalInput(input.customConnectionId, 64, CONNECTION_INVALID),
  }),
  ...(capability === "VISUAL" && input.models && { visualModels: normalizeModels(input.models).join("\n") }),
  ...(capability === "MODERATION" && {
    moderationRegion: optionalInput(input.moderationSettings?.moderationRegion, 200, REQUEST_INVALID),
    moderationAppId: optionalInput(input.moderationSettings?.moderationAppId, 200, REQUEST_INVALID),
  }),
  baseUrl: validateBaseUrl(provider, input.baseUrl, capability),
  modelId: optionalInput(input.modelId, 300, MODEL_INVALID),
  ...pathSettings(input),
  ...(capability === "SPEECH" && speechSettings(input)),
  ...(provider === "CUSTOM" && {
    compatibilityProfile: parseCompatibilityProfile(provider, input.compatibilityProfile),
  }),
});
