/*
 * Converts a speech provider between its stored settings, the state of its form, flat fields for
 * comparing edits, and the form data that is sent. `speechFormOf` reads a target into a form, and
 * `speechFields` flattens that form into one entry per field. For a save, `mergedSpeechData` reads
 * the newest target the same way, puts the flat fields back over it and passes the result to
 * `speechFormData`; a test calls `speechFormData` directly. Nothing here keeps state.
 */
import {
  parseSpeechPurposeSelection,
  SPEECH_MODES,
  type SpeechMode,
  type SpeechModeConfiguration,
} from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import type { Translate } from "@corvane/localization";
import type { FieldLabels } from "../../data/useSharedEdit.ts";
import type { SPEECH_ACCOUNT_KEYS } from "../definitions.ts";
import {
  draftOf,
  providerFields,
  speechDefaults,
  speechModeFormConfigurations,
  speechModesOf,
  speechProtocolOf,
  toFormData,
  type ProviderTarget,
} from "../forms.ts";

type AccountKey = (typeof SPEECH_ACCOUNT_KEYS)[number];
type ModeField = keyof SpeechModeConfiguration;

/** One key, and an address, a model and a language for each mode. */
export interface SpeechForm extends Readonly<Record<AccountKey, string>> {
  /** Empty keeps the stored key. */
  readonly apiKey: string;
  readonly isDefault: boolean;
  readonly dictationMode: SpeechMode;
  readonly configurations: Readonly<Record<SpeechMode, SpeechModeConfiguration>>;
}

export function speechFormOf(target: ProviderTarget): SpeechForm & { readonly mode: SpeechMode } {
  const { definition, record } = target;
  // Empty settings yield the mode that the definition starts with, which `speechDefaults` needs to
  // fill in a provider that isn't saved yet.
  const { mode: first } = speechModeFormConfigurations({}, definition);
  const { mode, configurations } = speechModeFormConfigurations(
    record?.settings ?? speechDefaults(definition, first),
    definition,
  );
  // Dictation falls back to the opened mode when no selection is stored; the parser then gets the
  // text "null".
  return {
    apiKey: "",
    speechWorkspaceId: record?.settings["speechWorkspaceId"] ?? "",
    speechResourceId: record?.settings["speechResourceId"] ?? "",
    isDefault: draftOf(target).isDefault,
    dictationMode:
      parseSpeechPurposeSelection(record?.settings["speechPurposeSelection"] ?? "null")?.mode ?? mode,
    configurations,
    mode,
  };
}

/** Each field of each mode by itself, so that two administrators can edit one mode. */
export type SpeechFields = Omit<SpeechForm, "configurations"> & {
  readonly [Key in `${SpeechMode}.${ModeField}`]?: string | boolean;
};

/**
 * Drives both flattening and rebuilding. A field of the configuration that isn't listed here would
 * be lost in `withFields` and so in each save.
 */
const MODE_FIELDS: readonly ModeField[] = ["enabled", "modelId", "baseUrl", "language"];

/**
 * Names each mode's field after both, such as "BATCH.modelId". Two modes give eight such entries
 * beside the five shared ones.
 */
export const speechFields = ({
  apiKey,
  speechWorkspaceId,
  speechResourceId,
  isDefault,
  dictationMode,
  configurations,
}: SpeechForm): SpeechFields => ({
  apiKey,
  speechWorkspaceId,
  speechResourceId,
  isDefault,
  dictationMode,
  ...Object.fromEntries(
    Object.entries(configurations).flatMap(([mode, configuration]) =>
      MODE_FIELDS.map((field) => [`${mode}.${field}`, configuration[field]]),
    ),
  ),
});

/**
 * The reverse of `speechFields`. The modes come from `form` but their values from `fields`, which
 * must therefore have an entry for each of them; the cast hides a missing one from the compiler.
 */
const withFields = (form: SpeechForm, fields: SpeechFields): SpeechForm => ({
  ...form,
  apiKey: fields.apiKey,
  speechWorkspaceId: fields.speechWorkspaceId,
  speechResourceId: fields.speechResourceId,
  isDefault: fields.isDefault,
  dictationMode: fields.dictationMode,
  configurations: Object.fromEntries(
    Object.keys(form.configurations).map((mode) => [
      mode,
      Object.fromEntries(MODE_FIELDS.map((field) => [field, fields[`${mode as SpeechMode}.${field}`]])),
    ]),
  ) as unknown as SpeechForm["configurations"],
});

/**
 * The mode's name goes in front of a field's label only when the provider has several modes. The
 * label for dictation comes with a function that turns its value into text.
 */
export function speechLabels(t: Translate, { definition }: ProviderTarget): FieldLabels<SpeechFields> {
  const accountLabels = definition.speechAccountLabels ?? {};
  const fieldLabels = {
    enabled: t("common.status"),
    modelId: t("models.custom.modelId"),
    baseUrl: t("models.form.baseUrl"),
    language: t("models.speech.language"),
  };
  return {
    apiKey: definition.keyLabel ?? t("models.form.apiKey"),
    speechWorkspaceId: accountLabels.speechWorkspaceId ?? "",
    speechResourceId: accountLabels.speechResourceId ?? "",
    isDefault: t("models.form.makeDefault"),
    dictationMode: [t("models.speech.dictation"), (mode) => t(`models.speech.${mode}`)],
    ...(Object.fromEntries(
      SPEECH_MODES.flatMap((mode) =>
        MODE_FIELDS.map((field) => [
          `${mode}.${field}`,
          speechModesOf(definition).length > 1
            ? `${t(`models.speech.${mode}`)} · ${fieldLabels[field]}`
            : fieldLabels[field],
        ]),
      ),
    ) as Record<`${SpeechMode}.${ModeField}`, string>),
  };
}

/**
 * The configurations with what the user has entered for one mode. As long as the provider has none, that is the one that
 * they set up, in place of one that they have left empty.
 */
export function withModeFields(
  { record }: ProviderTarget,
  configurations: SpeechForm["configurations"],
  mode: SpeechMode,
  fields: Partial<SpeechModeConfiguration>,
): SpeechForm["configurations"] {
  const others = Object.entries(configurations).filter(([each]) => each !== mode);
  // Typing a model into BATCH for a new provider whose STREAMING model is blank switches STREAMING
  // off and BATCH on. It stops once another mode has a model, and switching a mode off never
  // triggers it.
  const isFirst =
    !record && fields.enabled !== false && others.every(([, { modelId }]) => modelId.trim() === "");
  // The order matters: the user's fields come last, so an explicit `enabled` beats the one set
  // here.
  return {
    ...configurations,
    ...(isFirst && Object.fromEntries(others.map(([each, other]) => [each, { ...other, enabled: false }]))),
    [mode]: { ...configurations[mode], ...(isFirst && { enabled: true }), ...fields },
  };
}

/**
 * Follows the order of `SPEECH_MODES`, which decides the mode that `mergedSpeechData` falls back
 * to.
 */
export const enabledSpeechModes = ({ configurations }: SpeechForm): SpeechMode[] =>
  SPEECH_MODES.filter((mode) => configurations[mode]?.enabled);

/** What a save or a test sends, with one mode as the provider's own. */
export function speechFormData(target: ProviderTarget, form: SpeechForm, mode: SpeechMode): FormData {
  const { configurations, apiKey, isDefault, dictationMode, speechWorkspaceId, speechResourceId } = form;
  const { baseUrl, modelId, language } = configurations[mode];
  // A dictation mode that is off can't stay selected: with BATCH chosen but off, and STREAMING
  // sent, the selection becomes STREAMING.
  const selected = enabledSpeechModes(form).includes(dictationMode) ? dictationMode : mode;
  // The given mode fills the provider's general address and model, while the configurations of all
  // modes, including those that are off, go along as JSON.
  return toFormData({
    ...providerFields(target, { ...draftOf(target), apiKey, baseUrl, modelId, isDefault }),
    speechWorkspaceId,
    speechResourceId,
    speechMode: mode,
    speechProtocol: speechProtocolOf(target.definition, mode),
    speechLanguage: language,
    speechModeConfigurations: JSON.stringify(configurations),
    speechPurposeSelection: JSON.stringify({
      mode: selected,
      model: configurations[selected].modelId.trim() || modelId,
    }),
  });
}

/** As `speechFormData`, for the newest configuration with what the user has changed. */
export function mergedSpeechData(newest: ProviderTarget, fields: SpeechFields, shown: SpeechMode): FormData {
  const form = withFields(speechFormOf(newest), fields);
  const enabled = enabledSpeechModes(form);
  // Prefers the visible mode, then the first that is on. With BATCH visible but off and STREAMING
  // on, STREAMING is sent; with none on, the visible one is.
  return speechFormData(newest, form, enabled.includes(shown) ? shown : (enabled[0] ?? shown));
}
