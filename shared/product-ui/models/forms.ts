/*
 * Turns a stored provider record, or one connection inside it, into an editable draft, and turns a
 * draft back into the complete set of fields that a save sends. Data goes from a ProviderTarget
 * through draftOf to the form, then through providerFields and toFormData into a request. Nothing
 * here keeps state: each function works from the target it is given, so the version and carried
 * settings of a save are as recent as that target's record. The rest checks base URLs, fills in
 * speech settings by mode and builds the request for usage permissions.
 */
import { mayKeepKey } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { isLoopback } from "@corvane/client-sdk/validation/values.ts";
import {
  connectionModelName,
  type CustomConnection,
} from "@corvane/client-sdk/modelProviders/customConnections.ts";
import {
  parseSpeechMode,
  parseSpeechModeConfigurations,
  type SpeechMode,
  type SpeechModeConfiguration,
} from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import type {
  ModelUsageIntent,
  ModelUsagePermission,
} from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import { visualKindOf, type VisualKind } from "@corvane/client-sdk/modelProviders/visualModels.ts";
import type { MessageKey } from "@corvane/localization";
import type { ModelProviderDefinition } from "./definitions.ts";
import { connectionsOf, CREDENTIAL_MASK, listSetting, type ProductModelProviderRecord } from "./records.ts";

export type FormFields = Readonly<Record<string, string | number | boolean | readonly string[] | undefined>>;

/**
 * An undefined value or an empty array adds no entry, while false, 0 and an empty string are sent
 * as text. An array adds one entry per element under the same name: { models: ["a", "b"], page: 1,
 * x: undefined } becomes models=a, models=b, page=1.
 */
export function toFormData(fields: FormFields): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) {
    for (const each of [value ?? []].flat()) form.append(name, String(each));
  }
  return form;
}

/** What one form edits: a provider of one capability, or one connection of the custom chat provider. */
export interface ProviderTarget {
  readonly definition: ModelProviderDefinition;
  readonly record: ProductModelProviderRecord | undefined;
  /** Also set for a connection that is not saved yet. */
  readonly connectionId?: string | undefined;
  /** A new provider then leaves the capability's default as it is, unless the user asks for the change. */
  readonly hasDefault?: boolean;
}

/**
 * Undefined both for a target that is a whole provider and for a connection that isn't saved yet,
 * so callers tell the two apart by connectionId.
 */
export const connectionOf = ({ record, connectionId }: ProviderTarget): CustomConnection | undefined =>
  connectionsOf(record).find(({ id }) => id === connectionId);

/**
 * A new connection counts as unsaved even when the provider's record already exists with other
 * connections.
 */
export const isSaved = (target: ProviderTarget): boolean =>
  (target.connectionId === undefined ? target.record : connectionOf(target)) !== undefined;

/**
 * The record marks the provider as the default, but not which connection. A connection is the
 * default only if the record's modelId is also the combined name of that connection and its own
 * model.
 */
export const isDefaultTarget = (target: ProviderTarget): boolean => {
  const connection = connectionOf(target);
  const holdsModel =
    target.connectionId === undefined ||
    (connection !== undefined &&
      target.record?.settings["modelId"] === connectionModelName(connection.id, connection.modelId));
  return target.record?.isDefault === true && holdsModel;
};

/**
 * The || after the lookup makes an empty hint fall back to the mask as well, so a saved target
 * shows some sign of its key. An unsaved one gives an empty string, which providerFields then
 * sends as no key.
 */
export const credentialHintOf = (target: ProviderTarget): string =>
  isSaved(target)
    ? (connectionOf(target)?.credentialHint ?? target.record?.settings["credentialHint"]) || CREDENTIAL_MASK
    : "";

export interface ProviderDraft {
  /** Empty keeps the stored key. */
  readonly apiKey: string;
  /**
   * The name and logo come from a connection. For a whole provider both stay empty, and
   * providerFields leaves them out.
   */
  readonly name: string;
  readonly logo: string;
  readonly baseUrl: string;
  readonly modelId: string;
  /** Of a provider that generates media; `modelId` is then its image model. Either may be empty. */
  readonly videoModelId: string;
  readonly compatibilityProfile: string;
  readonly embeddingPath: string;
  readonly rerankPath: string;
  readonly isDefault: boolean;
}

/** The model that generates this kind: the default one if it does. */
const visualModelOf = ({ models, settings }: ProductModelProviderRecord, kind: VisualKind): string =>
  [settings["modelId"] ?? "", ...models].find(
    (model) => model !== "" && visualKindOf(model, settings["visualGenerationCapabilities"]) === kind,
  ) ?? "";

/**
 * Reads the saved state in the shape the form edits. It also serves as the baseline for finding
 * changes, so it has to give equal values for an unchanged target. The key is never filled in. A
 * visual provider's two models override the general modelId, and either is empty if no listed
 * model generates that kind.
 */
export function draftOf(target: ProviderTarget): ProviderDraft {
  const { definition, record, connectionId } = target;
  const connection = connectionOf(target);
  // For an unsaved connection this is undefined even if the provider has a record, so the address,
  // model and profile start from defaults and not from another connection's settings.
  const stored = connectionId === undefined ? record?.settings : connection;
  return {
    apiKey: "",
    name: connection?.name ?? "",
    logo: connection?.logo ?? "",
    baseUrl: stored?.baseUrl ?? definition.defaultBaseUrl,
    // A chat provider's own list names its models.
    modelId: stored?.modelId ?? (definition.capability === "CHAT" ? "" : definition.modelPlaceholder),
    videoModelId: "",
    ...(record?.capability === "VISUAL" && {
      modelId: visualModelOf(record, "IMAGE"),
      videoModelId: visualModelOf(record, "VIDEO"),
    }),
    compatibilityProfile: stored?.compatibilityProfile ?? "CONSERVATIVE",
    embeddingPath: record?.settings["embeddingPath"] ?? "",
    rerankPath: record?.settings["rerankPath"] ?? "",
    isDefault: isSaved(target) ? isDefaultTarget(target) : !target.hasDefault,
  };
}

/**
 * Settings copied unread from the record into each save. A key the record lacks becomes undefined,
 * which toFormData drops. A new setting that the draft doesn't hold must be listed here, or a save
 * won't carry it.
 */
const CARRIED_SETTINGS = [
  "visionEnabledModels",
  "visionDisabledModels",
  "modelRuntimeSettings",
  "modelPricing",
  "moderationRegion",
  "moderationAppId",
  "moderationDomesticModels",
  "moderationForeignModels",
];

/** Servers on this computer seldom ask for a key. */
export const isLocalServer = (baseUrl: string): boolean => {
  // URL.parse returns null where the constructor would throw, so a half-typed address simply
  // counts as not local.
  const url = URL.parse(baseUrl.trim());
  return url !== null && isLoopback(url);
};

/** Stands for the key that such a server doesn't have: an empty one is refused, or would keep the stored one. */
const NO_KEY = "none";

/** A save carries the whole configuration, so what the form doesn't edit comes from the latest record. */
export function providerFields(target: ProviderTarget, draft = draftOf(target)): FormFields {
  // Called without a draft, this describes a save that changes nothing. Callers then spread their
  // own fields after the result to change a single thing.
  const {
    definition: { slug, capability },
    record,
    connectionId,
  } = target;
  // These four are taken out so that they aren't spread under their draft names: name and logo are
  // sent as connection fields, the video model joins the model list, and isDefault is worked out
  // again for a connection.
  const { name, logo, isDefault, videoModelId, ...fields } = draft;
  const connection = connectionOf(target);
  const modelId = draft.modelId.trim();
  // The baseline before the edits, used to see whether the address and the default model have
  // changed.
  const stored = draftOf(target);
  // True for a local address unless a stored key may stay. A typed key still wins. Otherwise a new
  // local server sends NO_KEY, a saved target whose key may stay sends its hint, and a new remote
  // one sends an empty string.
  const hasNoKey =
    isLocalServer(draft.baseUrl) && !(isSaved(target) && mayKeepKey([stored.baseUrl], [draft.baseUrl]));
  const saved = (connectionId === undefined ? record : connection)?.models ?? [];
  // These forms name their models outright, so a changed name replaces the old one.
  const replaced =
    capability === "SPEECH" ? saved : capability === "VISUAL" ? [stored.modelId, stored.videoModelId] : [];
  // The new names go last, and the Set below drops repeats and empties. A chat provider with [a,
  // b] that picks b keeps [a, b]. A visual one with [img-a, vid-a] whose image model becomes img-b
  // ends with [img-b, vid-a].
  const models = [...saved.filter((model) => !replaced.includes(model)), modelId, videoModelId.trim()];
  // A model that has just become the default is taken off the disabled list below. With an
  // unchanged model this is undefined and the list stays as it was.
  const newDefault =
    modelId === stored.modelId ? undefined : connectionModelName(connectionId ?? "", modelId);
  // Later keys win, so the order matters: the computed apiKey replaces the draft's, and the
  // connection block replaces isDefault and enabled. With connection A as the default, saving B
  // unticked sends isDefault true for the provider and customMakeDefault false. Unticking A itself
  // sends false for both.
  return {
    ...Object.fromEntries(CARRIED_SETTINGS.map((key) => [key, record?.settings[key]])),
    ...fields,
    provider: slug,
    capability,
    // None yet: whoever adds the provider meanwhile is not overwritten.
    version: record?.version ?? 0,
    apiKey: draft.apiKey.trim() || (hasNoKey ? NO_KEY : credentialHintOf(target)),
    credentialHint: credentialHintOf(target),
    models: [...new Set(models.filter(Boolean))],
    disabledModels: listSetting(record, "disabledModels")
      .filter((model) => model !== newDefault)
      .join("\n"),
    isDefault,
    enabled: record?.enabled ?? true,
    ...(connectionId !== undefined && {
      customConnectionId: connectionId,
      customConnectionName: name,
      customConnectionLogo: logo,
      customConnectionEnabled: connection?.enabled ?? true,
      customMakeDefault: isDefault,
      existingCredentialReference: connection?.credentialReference,
      // The provider stays the default while another of its connections is.
      isDefault: isDefault || (record?.isDefault === true && !isDefaultTarget(target)),
      enabled: true,
    }),
  };
}

/**
 * Returns the first problem found, or undefined if the address can be used. The later checks need
 * the parsed URL, so the empty and unparsable cases come first.
 */
export function baseUrlFieldError(value: string, isSpeech = false): MessageKey | undefined {
  if (value.trim() === "") return "models.validation.baseUrlRequired";
  const url = URL.parse(value.trim());
  if (!url) return "models.validation.baseUrlInvalid";
  if (!(isSpeech ? /^(?:https?|wss?):$/ : /^https?:$/).test(url.protocol)) {
    return isSpeech ? "models.validation.speechBaseUrl" : "models.validation.baseUrlHttps";
  }
  if (url.username || url.password) return "models.validation.baseUrlCredentials";
  return /[?#]/.test(url.href) ? "models.validation.baseUrlQuery" : undefined;
}

export const speechModesOf = ({ speechModes }: ModelProviderDefinition): readonly SpeechMode[] =>
  speechModes ?? ["STREAMING"];

/**
 * A provider without a batch address gets an empty one, but a missing batch model falls back to
 * the streaming model.
 */
export const speechDefaults = (definition: ModelProviderDefinition, mode: SpeechMode) =>
  mode === "BATCH"
    ? {
        baseUrl: definition.batchBaseUrl ?? "",
        modelId: definition.batchModelPlaceholder ?? definition.modelPlaceholder,
      }
    : { baseUrl: definition.defaultBaseUrl, modelId: definition.modelPlaceholder };

/**
 * Only the custom provider changes its protocol with the mode. Any other uses its slug for both.
 */
export const speechProtocolOf = ({ slug }: ModelProviderDefinition, mode: SpeechMode): string =>
  slug !== "CUSTOM" ? slug : mode === "BATCH" ? "CUSTOM_OPENAI" : "CUSTOM_WEBSOCKET";

/** Defaults follow the mode; what the administrator typed stays. */
export function withSpeechMode(
  definition: ModelProviderDefinition,
  fields: Pick<SpeechModeConfiguration, "baseUrl" | "modelId">,
  from: SpeechMode,
  to: SpeechMode,
) {
  // A field counts as untouched if, once trimmed, it is empty or equals the default of the mode
  // being left. It then takes the new mode's default. Anything else is returned exactly as typed.
  const follow = (key: keyof typeof fields) =>
    ["", speechDefaults(definition, from)[key]].includes(fields[key].trim())
      ? speechDefaults(definition, to)[key]
      : fields[key];
  return { baseUrl: follow("baseUrl"), modelId: follow("modelId") };
}

/**
 * Gives the form one configuration per offered mode, preferring what is stored for that mode and
 * building the others from the older flat settings or from defaults.
 */
export function speechModeFormConfigurations(
  settings: ProductModelProviderRecord["settings"],
  definition: ModelProviderDefinition,
) {
  const modes = speechModesOf(definition);
  const storedMode = parseSpeechMode(settings["speechMode"]);
  // A stored mode that the provider doesn't offer gives way to its first one. The cast relies on
  // speechModes not being an empty list.
  const mode = modes.includes(storedMode) ? storedMode : (modes[0] as SpeechMode);
  const stored = parseSpeechModeConfigurations(settings["speechModeConfigurations"]);
  const fresh = (each: SpeechMode): SpeechModeConfiguration => {
    // The flat settings describe the current mode alone, so the other modes start from defaults.
    const own = each === mode ? settings : {};
    // The current mode starts enabled only while no per-mode configuration is stored at all. If
    // STREAMING is stored and BATCH isn't, BATCH starts disabled.
    return {
      enabled: each === mode && Object.keys(stored).length === 0,
      modelId: own["modelId"] ?? "",
      baseUrl: own["baseUrl"] || speechDefaults(definition, each).baseUrl,
      language: own["speechLanguage"] || "auto",
    };
  };
  const configurations = Object.fromEntries(modes.map((each) => [each, stored[each] ?? fresh(each)]));
  // Has entries for the modes of speechModesOf, so look up no others, although the type would
  // allow it.
  return { mode, configurations: configurations as Readonly<Record<SpeechMode, SpeechModeConfiguration>> };
}

export interface ModelUsageTarget extends ModelUsagePermission {
  readonly provider: string;
  readonly capability: string;
  readonly modelId: string;
}

/**
 * Each of memberIds becomes an entry of its own, so an empty list sends no memberIds at all.
 */
export const modelUsagePermissionForm = (
  { provider, capability, modelId, scope, version, memberIds }: ModelUsageTarget,
  intent: ModelUsageIntent,
  page = 1,
  limit = 10,
  locale = "zh-CN",
): FormData =>
  toFormData({ intent, provider, capability, modelId, scope, version, page, limit, locale, memberIds });
