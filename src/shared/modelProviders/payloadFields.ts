/*
 * Checks the settings of a model provider on their way over the bridge, from tables that say how
 * each key is read, which key it depends on and what stands in for it when it is left out. `input`
 * turns such a table into an argument: `put` fills the gaps on the sending side, and `take` reads
 * each field on the other and refuses those out of place. The draft and the full configuration
 * share the connection fields and add their own.
 */
import { MODEL_PURPOSES, purposeSettingKeys } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { MODEL_COMPATIBILITY_PROFILES } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { SPEECH_MODES } from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import { WEB_SEARCH_PROTOCOLS } from "@corvane/client-sdk/modelProviders/webSearch.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Argument } from "../ipc/fields.ts";
import {
  choiceReader,
  readBoolean,
  readField,
  readNonNegativeInteger,
  readOneOf,
  readRecord,
  readString,
  readStringArrayAllowEmpty,
  readTextRecord,
  refusePayload,
} from "../ipc/payload.ts";
import {
  MODERATION_DRAFT_KEYS,
  MODERATION_KEYS,
  SPEECH_KEYS,
  type ModelProviderConfigurationInput,
  type ModelProviderDraftInput,
} from "./types.ts";

export const readSpeechMode = choiceReader("speechMode", SPEECH_MODES);

export const readModelCompatibilityProfile = choiceReader(
  "compatibilityProfile",
  MODEL_COMPATIBILITY_PROFILES,
);

/**
 * The key is "models" for a caller that passes the payload alone; the tables below pass the key
 * they are reading, such as "disabledModels".
 */
export const readModelList = (payload: unknown, key = "models") =>
  readStringArrayAllowEmpty(payload, key, 1000);

/**
 * Gets the whole payload and not just the value, because some fields are allowed only for a
 * certain `capability` or `provider` beside them.
 */
type Reader = (payload: ValueRecord, key: string) => unknown;

/**
 * With neither `with` nor `optional`, the key must arrive in every payload. A `fallback` doesn't
 * loosen that: only `put` applies it, so `take` still expects the key.
 */
interface InputField {
  readonly read: Reader;
  /** It may appear only beside this key, and then must unless it is optional. */
  readonly with?: string;
  readonly optional?: true;
  /** What the bridge sends when the page leaves it out. */
  readonly fallback?: unknown;
}

type InputFields = Readonly<Record<string, InputField>>;

const each = (keys: readonly string[], field: InputField): InputFields =>
  Object.fromEntries(keys.map((key) => [key, field]));

const string = { read: readString };
/**
 * `as const` keeps `optional` as the literal true; widened to boolean, it wouldn't fit
 * `InputField`.
 */
const optionalString = { read: readString, optional: true } as const;

/**
 * `capability` isn't in these tables but is a separate argument of the same request, read here
 * from the shared payload. Moderation settings beside another capability are refused, not dropped.
 */
const moderation = (keys: readonly string[]): InputField => ({
  optional: true,
  read: (payload, key) =>
    payload["capability"] === "MODERATION"
      ? readTextRecord(readField(payload, key), ...keys)
      : refusePayload(),
});

/**
 * Needs both conditions, so "WEB_SEARCH" with a provider other than "CUSTOM" is refused. It runs
 * only when the key is present, as the field is optional.
 */
const readCustomWebSearchProtocol: Reader = (payload, key) =>
  payload["capability"] === "WEB_SEARCH" && payload["provider"] === "CUSTOM"
    ? readOneOf(payload, key, WEB_SEARCH_PROTOCOLS)
    : refusePayload();

/**
 * When a page sends just `speechMode`, `put` adds the four speech keys as empty texts. Without
 * `speechMode` it adds none, and `take` refuses any that arrive.
 */
const connectionFields: InputFields = {
  ...each(["credential", "baseUrl", "modelId"], string),
  ...each(["embeddingPath", "rerankPath"], { ...string, fallback: "" }),
  compatibilityProfile: { read: readModelCompatibilityProfile, fallback: "CONSERVATIVE" },
  webSearchProtocol: { read: readCustomWebSearchProtocol, optional: true },
  speechMode: { read: readSpeechMode, optional: true },
  ...each(SPEECH_KEYS, { ...string, with: "speechMode", fallback: "" }),
  speechModeConfigurations: { ...optionalString, with: "speechMode" },
};

/**
 * A purpose's model goes with its provider: neither may be sent, or the provider with a model, but
 * not a model alone.
 */
const purposeFields = MODEL_PURPOSES.flatMap((purpose): [string, InputField][] => {
  const [provider, model] = purposeSettingKeys(purpose);
  // For this one purpose nothing is filled in, so a page that names the provider must name the
  // model too.
  const fallback = purpose === "EMPLOYEE_REPLY_EVALUATION" ? undefined : "";
  return [
    [provider, optionalString],
    [model, { ...string, with: provider, fallback }],
  ];
});

/** A record that is spread into the payload, and whose keys depend on each other. */
function input<Input extends object>(fields: InputFields): Argument<Input> {
  const entries = Object.entries(fields);
  // Tests that the key exists, not what it holds: a key set to undefined still counts.
  const applies = (payload: ValueRecord, field: InputField) =>
    field.with === undefined || Object.hasOwn(payload, field.with);
  // Fields that depend on another key are listed as optional, since these lists can't express the
  // condition; `take` enforces it.
  const isAlways = (field: InputField) => field.with === undefined && !field.optional;
  return {
    required: entries.filter(([, field]) => isAlways(field)).map(([key]) => key),
    optional: entries.filter(([, field]) => !isAlways(field)).map(([key]) => key),
    // The given values go in first, because `applies` looks for keys in the payload. `??=`
    // replaces null and undefined but keeps false and an empty text. Fields are filled in table
    // order, so a key that others name in `with` would have to stand before them if it ever got a
    // fallback.
    put(payload, given) {
      Object.assign(payload, readRecord(given));
      for (const [key, field] of entries) {
        if (field.fallback !== undefined && applies(payload, field)) payload[key] ??= field.fallback;
      }
      return payload;
    },
    take(value) {
      const payload = readRecord(value);
      // Only keys of the table are copied into a fresh record; the request's other arguments lie
      // in the same payload and are passed over.
      const parsed: ValueRecord = {};
      for (const [key, field] of entries) {
        const isPresent = Object.hasOwn(payload, key);
        if (!applies(payload, field)) {
          if (isPresent) refusePayload();
        } else if (isPresent || !field.optional) parsed[key] = field.read(payload, key);
      }
      // The compiler can't derive `Input` from the table, so a change to one needs the matching
      // change to the other.
      return parsed as Input;
    },
  };
}

/**
 * Here `customConnectionId` is required beside `webSearchProtocol` and refused without it, unlike
 * in the configuration, where it may come by itself.
 */
export const modelProviderDraft = input<ModelProviderDraftInput>({
  ...connectionFields,
  customConnectionId: { ...string, with: "webSearchProtocol" },
  models: { read: readModelList, optional: true },
  moderationSettings: moderation(MODERATION_DRAFT_KEYS),
});

/**
 * A `customConnectionId` brings duties: name, operation, `customConnectionEnabled` and
 * `customMakeDefault` must come with it, while logo and `customModelId` may. `customModelId` in
 * turn requires `customModelDisplayName`.
 */
export const modelProviderConfiguration = input<ModelProviderConfigurationInput>({
  ...connectionFields,
  displayName: optionalString,
  expectedVersion: { read: readNonNegativeInteger, optional: true },
  impactConfirmation: { ...string, fallback: "" },
  ...each(["models", "disabledModels"], { read: readModelList }),
  ...each(["visionEnabledModels", "visionDisabledModels"], { read: readModelList, fallback: [] }),
  ...each(["modelRuntimeSettings", "modelPricing"], { ...string, fallback: "{}" }),
  ...each(["isDefault", "enabled"], { read: readBoolean }),
  moderationSettings: moderation(MODERATION_KEYS),
  speechPurposeSelection: { ...optionalString, with: "speechMode" },
  customConnectionId: optionalString,
  customConnectionName: { ...string, with: "customConnectionId" },
  ...each(["customConnectionLogo", "customModelId"], { ...optionalString, with: "customConnectionId" }),
  customConnectionOperation: {
    // Any text other than "DELETE" counts as "UPSERT".
    read: (payload, key) => (readString(payload, key) === "DELETE" ? "DELETE" : "UPSERT"),
    with: "customConnectionId",
  },
  ...each(["customConnectionEnabled", "customMakeDefault"], {
    read: readBoolean,
    with: "customConnectionId",
  }),
  customModelDisplayName: { ...string, with: "customModelId" },
  ...Object.fromEntries(purposeFields),
});
