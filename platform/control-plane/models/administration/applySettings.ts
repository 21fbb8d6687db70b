/*
 * Turns a draft request into the next value of a provider's configuration and stores nothing.
 * `applySettings` works out which connection the request addresses, then either removes that
 * connection or some of its models, or merges the settings, rebuilds the connection and puts it
 * back by id. Configurations are copied rather than changed in place, so the caller can still
 * compare the old one with the result. The key is handled in two steps: the connection's key
 * fields are settled while it is rebuilt, and the addresses before and after are compared once the
 * whole result exists. Input that breaks a rule ends in an `ApiError` that carries a code.
 */
import type { ModelProviderDraftRequest } from "@corvane/client-sdk/controlPlane/operations/modelProviders.ts";
import {
  DISPLAY_NAMES,
  isSecretReference,
  mayKeepKey,
  splitListSetting,
  validateBaseUrl,
  type ModelCapability,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import {
  isWorkspaceModelProvider,
  parseCompatibilityProfile,
} from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import {
  connectionModelName,
  MAX_CONNECTION_LOGO_LENGTH,
  MAX_CUSTOM_CONNECTIONS,
} from "@corvane/client-sdk/modelProviders/customConnections.ts";
import {
  parseSpeechModeConfigurations,
  parseSpeechPurposeSelection,
} from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import { visualGenerationCapabilities } from "@corvane/client-sdk/modelProviders/visualModels.ts";
import { WEB_SEARCH_PROTOCOLS } from "@corvane/client-sdk/modelProviders/webSearch.ts";
import { hasControlCharacter, isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { newId } from "../../ids.ts";
import { ApiError, type ControlPlane } from "../../module.ts";
import { openSecret, sealSecret } from "../../storage/sealedSecrets.ts";
import type { Configuration, Connection } from "../configurations.ts";
import { speechEndpoints } from "../speechOfferings.ts";
import { isModelName } from "../upstream/modelList.ts";

type Settings = ModelProviderDraftRequest["settings"];

/** Settings that are stored as they come, with their maximum lengths. */
const STORED_SETTINGS = {
  modelRuntimeSettings: 300_000,
  modelPricing: 500_000,
  embeddingPath: 500,
  rerankPath: 500,
  speechMode: 20,
  speechProtocol: 40,
  speechLanguage: 20,
  speechWorkspaceId: 200,
  speechResourceId: 200,
  speechModeConfigurations: 10_000,
  speechPurposeSelection: 1000,
  moderationRegion: 200,
  moderationAppId: 200,
  moderationDomesticModels: 300_000,
  moderationForeignModels: 300_000,
};

/** A shorter key would be given away by its last four characters. */
const MIN_HINTED_KEY_LENGTH = 12;

/**
 * The `never` return type lets a call stand as a branch of a conditional expression, and lets the
 * compiler narrow types after an `if` that ends in a call.
 */
function reject(code: string): never {
  throw new ApiError(400, code);
}

/** For the rules shared with the client, which throw plain errors. */
export function checked<Value>(rule: () => Value): Value {
  // Whatever the rule throws becomes a 400, so the callback should hold validation only. A message
  // such as `DESKTOP_REQUEST_INVALID` reaches the caller as `REQUEST_INVALID`.
  try {
    return rule();
  } catch (failure) {
    return reject((failure as Error).message.replace(/^DESKTOP_/, ""));
  }
}

/**
 * Version 0 stands for a configuration that was not stored yet. `commitChange` stores it as
 * version 1 and relies on the 0 to audit it as configured and not as changed.
 */
export const newConfiguration = (capability: ModelCapability, provider: ModelProviderId): Configuration => ({
  id: newId(),
  capability,
  provider,
  version: 0,
  updatedAt: "",
  isDefault: false,
  enabled: true,
  connections: [],
  defaultModel: "",
  disabledModels: [],
  visionEnabledModels: [],
  visionDisabledModels: [],
  settings: {},
  permissions: {},
});

/** Where a connection's key is sent. Speech modes have addresses of their own. */
const addressesOf = ({ capability, settings, connections }: Configuration, id: string): string[] => [
  connections.find((each) => each.id === id)?.baseUrl ?? "",
  ...(capability === "SPEECH"
    ? Object.values(parseSpeechModeConfigurations(settings["speechModeConfigurations"]))
    : []
  ).map(({ baseUrl }) => baseUrl),
];

/**
 * A credential comes in three forms: empty, a reference to a sealed key, or the key itself. The
 * first two both ask to keep what is stored, so only the third counts as typed.
 */
const isTypedKey = (credential: string) => credential !== "" && !isSecretReference(credential);

/** Whether a typed key is the one that the connection already has, for the same server. */
function isSameKey(
  plane: ControlPlane,
  typed: { readonly credential: string; readonly baseUrl: string },
  { baseUrl, credentialReference, sealedCredential }: Connection,
): boolean {
  // The addresses are compared first, so the sealed key is opened only if it may stay with the
  // typed address. A key that fails to open counts as different, and the typed one is then sealed
  // under a new reference.
  try {
    return (
      mayKeepKey([baseUrl], [typed.baseUrl]) &&
      openSecret(plane, credentialReference, sealedCredential) === typed.credential
    );
  } catch {
    return false;
  }
}

/** A reference keeps the connection's own key; any other could send a foreign key to this address. */
function credentialFields(
  plane: ControlPlane,
  credential: string,
  baseUrl: string,
  current: Connection | undefined,
) {
  const isTyped = isTypedKey(credential);
  if (!isTyped) {
    // Without a typed key there must be a connection to take the key from, so a new connection
    // can't be saved with an empty credential or a reference.
    if (!current) return reject("MODEL_PROVIDER_CREDENTIAL_REQUIRED");
    if (credential !== "" && credential !== current.credentialReference)
      reject("MODEL_PROVIDER_CREDENTIAL_INVALID");
  }
  // A new reference would take the key from the other computers that search with it.
  if (current && (!isTyped || isSameKey(plane, { credential, baseUrl }, current))) {
    // The three fields belong together and are carried over as a set, because the sealed key is
    // opened with the reference that it is stored beside.
    const { credentialReference, credentialHint, sealedCredential } = current;
    return { credentialReference, credentialHint, sealedCredential };
  }
  // It is sent as a header.
  if (!/^[\x20-\x7e]+$/.test(credential)) reject("MODEL_PROVIDER_CREDENTIAL_INVALID");
  const credentialReference = `vault://model-credentials/${newId()}`;
  // A key of 12 characters that ends in `wxyz` gets the hint `••••wxyz`, while one of 11
  // characters gets `••••****`.
  return {
    credentialReference,
    credentialHint: `••••${credential.length < MIN_HINTED_KEY_LENGTH ? "****" : credential.slice(-4)}`,
    sealedCredential: sealSecret(plane, credentialReference, credential),
  };
}

/**
 * Picks the known keys out of the request; other keys are dropped without an error. An absent key
 * is left out of the result, so the merge in `applySettings` keeps its old value, whereas an empty
 * string is returned and overwrites it.
 */
function storedSettings({ provider }: Configuration, settings: Settings): Settings {
  const entries = Object.entries(STORED_SETTINGS).flatMap(([key, maxLength]) => {
    const value = settings[key];
    if (value === undefined) return [];
    // Line feeds are taken out before the check because these values may span several lines. The
    // length is measured with them included.
    return value.length <= maxLength && !hasControlCharacter(value.replaceAll("\n", ""))
      ? [[key, value]]
      : reject("REQUEST_INVALID");
  });
  // The parsers run only for the errors they throw; the settings are stored as the original
  // strings. The text `null` takes the place of an absent purpose selection.
  checked(() => {
    parseSpeechPurposeSelection(settings["speechPurposeSelection"] ?? "null");
    for (const mode of Object.values(parseSpeechModeConfigurations(settings["speechModeConfigurations"]))) {
      // A mode that is switched off may hold an address that isn't valid yet, so only enabled
      // modes are checked.
      if (mode.enabled) validateBaseUrl(provider, mode.baseUrl, "SPEECH");
    }
  });
  return Object.fromEntries(entries);
}

/** The connection that a request addresses; empty where the provider has only one. */
export function connectionIdOf({ provider, capability }: Configuration, settings: Settings): string {
  // Only custom chat and web search providers tell connections apart by id. Elsewhere a
  // `customConnectionId` in the request is ignored, and the single connection has the empty id.
  const id =
    provider === "CUSTOM" && isOneOf(capability, ["CHAT", "WEB_SEARCH"])
      ? (settings["customConnectionId"] ?? "")
      : "";
  return /^[\w.:-]{0,64}$/.test(id) ? id : reject("MODEL_PROVIDER_CONNECTION_INVALID");
}

/** The models that the request names, which the provider's own list may lack. */
function namedModels(configuration: Configuration, settings: Settings): string[] {
  // The order matters: `modelId` comes first, so it is also the first name in the result when it
  // is given. Absent and empty names are dropped and duplicates merged: `a`, `b` and a visual list
  // of `a` and `c` give `a`, `b`, `c`.
  const names = [
    settings["modelId"],
    settings["customModelId"],
    ...splitListSetting(settings["visualModels"] ?? ""),
  ];
  // Speech models are read from the configuration and not from the request, so the caller must
  // pass one into which the new settings are already merged.
  if (configuration.capability === "SPEECH")
    names.push(...speechEndpoints(configuration).map(({ modelId }) => modelId));
  return [...new Set(names.filter(Boolean))].map((name) =>
    isModelName(name) ? name : reject("MODEL_PROVIDER_MODEL_INVALID"),
  );
}

function updatedConnection(
  plane: ControlPlane,
  configuration: Configuration,
  request: ModelProviderDraftRequest,
  id: string,
): Connection {
  const { provider, capability } = configuration;
  const { settings } = request;
  const current = configuration.connections.find((each) => each.id === id);
  const baseUrl = checked(() => validateBaseUrl(provider, settings["baseUrl"] ?? "", capability));
  // Only moderation may go without an address; its probe in `connectionTest.ts` uses a fixed one.
  if (baseUrl === "" && capability !== "MODERATION") reject("MODEL_PROVIDER_BASE_URL_REQUIRED");
  // An absent logo keeps the current one, while an empty string removes it, which is why this uses
  // `??` and the name below uses `||`.
  const logo = settings["customConnectionLogo"] ?? current?.logo ?? "";
  if (
    logo.length > MAX_CONNECTION_LOGO_LENGTH ||
    !/^(?:data:image\/(?:png|jpeg|webp);base64,[\w+/=]+)?$/.test(logo)
  ) {
    reject("MODEL_PROVIDER_LOGO_INVALID");
  }
  // Providers other than `CUSTOM` are looked up as protocols by their own id, so the request can't
  // choose another protocol for them.
  const protocol = provider === "CUSTOM" ? settings["webSearchProtocol"] : provider;
  const searchProtocol = isOneOf(protocol, WEB_SEARCH_PROTOCOLS) ? protocol : undefined;
  if (capability === "WEB_SEARCH" && !searchProtocol)
    reject("MODEL_PROVIDER_WEB_SEARCH_CONFIGURATION_INVALID");

  const named = namedModels(configuration, settings);
  // These capabilities have exactly the models that their forms name.
  const kept = isOneOf(capability, ["VISUAL", "SPEECH", "WEB_SEARCH", "MODERATION"]) ? undefined : current;
  // With kept models `a` and `b` and named models `b` and `c`, only `c` is added and the list
  // becomes `a`, `b`, `c`. Where `kept` is undefined, the named models replace the old list
  // entirely.
  const added = named.filter((model) => !kept?.models.includes(model));
  const { customModelId, customModelDisplayName } = settings;
  return {
    id,
    name: settings["customConnectionName"]?.slice(0, 80) || (current?.name ?? DISPLAY_NAMES[provider]),
    logo,
    baseUrl,
    enabled: settings["customConnectionEnabled"] !== "false",
    ...credentialFields(plane, request.credentialReference, baseUrl, current),
    compatibilityProfile: parseCompatibilityProfile(provider, settings["compatibilityProfile"]),
    modelId: settings["modelId"] || (kept?.modelId ?? named[0] ?? ""),
    models: [...(kept?.models ?? []), ...added],
    ...(kept?.modelProfiles && { modelProfiles: kept.modelProfiles }),
    manualModels: [...(kept?.manualModels ?? []), ...added],
    modelDisplayNames: {
      ...current?.modelDisplayNames,
      ...(customModelId && { [customModelId]: customModelDisplayName?.slice(0, 80) || customModelId }),
    },
    ...(capability === "WEB_SEARCH" && searchProtocol && { searchProtocol }),
  };
}

/**
 * A known connection keeps its place and a new one goes to the end. The order counts, since
 * `pruned` takes its fallback default from the first connection that has a model.
 */
export const withConnection = (configuration: Configuration, connection: Connection): Configuration => ({
  ...configuration,
  connections: configuration.connections.some(({ id }) => id === connection.id)
    ? configuration.connections.map((each) => (each.id === connection.id ? connection : each))
    : [...configuration.connections, connection],
});

/** Without one connection, or without some models of it. */
export function without(
  configuration: Configuration,
  connectionId: string,
  models: readonly string[],
): Configuration {
  const connection = configuration.connections.find(({ id }) => id === connectionId);
  if (!connection) throw new ApiError(404, "MODEL_PROVIDER_CONNECTION_NOT_FOUND");
  // An empty list means the whole connection, not "no models", so callers must not pass a list
  // that merely happens to be empty.
  if (models.length === 0)
    return { ...configuration, connections: configuration.connections.filter((each) => each !== connection) };
  // A model may be given by its bare name or by the name that includes the connection id. Only
  // `models` is filtered here; `prunedConnection` later clears the other fields that still mention
  // the model.
  const stays = (model: string) =>
    !models.includes(model) && !models.includes(connectionModelName(connectionId, model));
  return withConnection(configuration, { ...connection, models: connection.models.filter(stays) });
}

/** The configuration as a save or a test describes it. Nothing is stored. */
export function applySettings(
  plane: ControlPlane,
  current: Configuration,
  request: ModelProviderDraftRequest,
): Configuration {
  if (current.capability === "CHAT" && !isWorkspaceModelProvider(current.provider))
    reject("MODEL_PROVIDER_UNSUPPORTED");
  const { settings } = request;
  const id = connectionIdOf(current, settings);
  // Deletion returns before the address and key are validated, so the request needs neither.
  if (settings["customConnectionOperation"] === "DELETE") {
    return without(current, id, settings["customModelId"] ? [settings["customModelId"]] : []);
  }
  // Unlike the stored settings, an absent list counts as empty. A request therefore has to send
  // these three lists in full, or their old entries are lost.
  const list = (key: string) => splitListSetting(settings[key] ?? "");
  const base = {
    ...current,
    settings: {
      ...current.settings,
      ...storedSettings(current, settings),
      ...(current.capability === "VISUAL" && {
        visualGenerationCapabilities: visualGenerationCapabilities(
          namedModels(current, settings),
          settings["modelId"] ?? "",
        ),
      }),
    },
    disabledModels: list("disabledModels"),
    visionEnabledModels: list("visionEnabledModels"),
    visionDisabledModels: list("visionDisabledModels"),
  };
  // This gets `base` and not `current`, because the speech models are read from the merged
  // settings. The connections in `base` are still the old ones, so the current key can be found.
  const connection = updatedConnection(plane, base, request, id);
  // The key check needs the complete result: speech addresses sit in the settings, so a changed
  // one wouldn't show in the connection alone.
  const next = withConnection(base, connection);
  // A stored key stays with the servers that it was entered for.
  if (
    !isTypedKey(request.credentialReference) &&
    !mayKeepKey(addressesOf(current, id), addressesOf(next, id))
  )
    reject("MODEL_PROVIDER_CREDENTIAL_ADDRESS_CHANGED");
  // Counting after the merge lets an existing connection be edited when the limit is already
  // reached.
  if (next.connections.length > MAX_CUSTOM_CONNECTIONS) reject("MODEL_PROVIDER_CONNECTION_LIMIT");
  // The default follows the connection's model if the provider has a single connection, if the
  // request asks for it, or if the current default already belongs to this connection. Otherwise
  // saving one connection leaves the default with another.
  const holdsDefault =
    id === "" ||
    settings["customMakeDefault"] === "true" ||
    current.defaultModel.startsWith(connectionModelName(id, ""));
  return holdsDefault && connection.modelId !== ""
    ? { ...next, defaultModel: connectionModelName(id, connection.modelId) }
    : next;
}
