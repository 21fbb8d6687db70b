/*
 * Edits the speech settings of one provider in a sheet and lets the user test or save them. The
 * form state comes from `speechFormOf` once, when the sheet opens, and holds the visible mode next
 * to the fields that are sent. Each input changes that state and clears the test results it makes
 * stale. Both ways out pass through `isValid` first: a test sends the form as it stands, while a
 * save goes through `useSharedEdit` and `mergedSave`, which put the user's changes on top of the
 * newest configuration. After a save the form is built again from the returned configuration.
 */
import { mayKeepKey } from "@corvane/client-sdk/modelProviders/catalog.ts";
import type {
  SpeechMode,
  SpeechModeConfiguration,
} from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import { isSame } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { useId, useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import {
  ApiKeyField,
  BaseUrlField,
  ConnectionFooter,
  ConnectionForm,
  TestResult,
  useConnectionTest,
} from "../connectionFields.tsx";
import { SPEECH_ACCOUNT_KEYS } from "../definitions.ts";
import {
  baseUrlFieldError,
  credentialHintOf,
  speechModeFormConfigurations,
  speechModesOf,
  withSpeechMode,
} from "../forms.ts";
import { useModelAction, useModelScreen } from "../screenContext.ts";
import { SettingsSwitchRow } from "../status.tsx";
import { ModelUsagePermissionButton } from "../usage/ModelUsagePermission.tsx";
import { useProviderName } from "./ConfiguredProvider.tsx";
import { mergedSave } from "./mergedSave.ts";
import type { ProviderSheetProps } from "./ProviderSheet.tsx";
import {
  enabledSpeechModes,
  mergedSpeechData,
  speechFields,
  speechFormData,
  speechFormOf,
  speechLabels,
  withModeFields,
  type SpeechForm,
} from "./speechForm.ts";

/**
 * The languages offered by name. The select adds "auto" in front and, if it isn't here, the
 * language that the current mode already has.
 */
const LANGUAGES = ["zh", "en", "ja", "ko", "de", "es", "fr"];

/**
 * Takes the address of each mode, switched on or not, because one key serves them all.
 */
const addressesOf = (configurations: Readonly<Record<SpeechMode, SpeechModeConfiguration>>) =>
  Object.values(configurations).map(({ baseUrl }) => baseUrl);

/**
 * Gives message keys, not texts, so that `isValid` can test for a problem without translating. A
 * model of only spaces counts as missing.
 */
const problemsOf = ({ baseUrl, modelId }: SpeechModeConfiguration) => ({
  baseUrl: baseUrlFieldError(baseUrl, true),
  modelId: modelId.trim() === "" ? ("models.validation.required" as const) : undefined,
});

/** One key, and an address, a model and a language for each mode. */
export function SpeechSheet({ target, onClose, onConnected }: ProviderSheetProps) {
  const t = useTranslate();
  const locale = useLocale();
  const formId = useId();
  const { actions } = useModelScreen();
  const { definition, record } = target;
  const modes = speechModesOf(definition);
  // The mode is split off because it only says what is visible; `form` is what gets compared and
  // sent. The initialiser runs once, so a target that changes while the sheet is open doesn't
  // overwrite what the user has typed.
  const [{ mode, ...form }, setForm] = useState(() => speechFormOf(target));
  const { apiKey, isDefault, dictationMode, configurations } = form;
  // Merges into the latest state, not the rendered one, so two changes within one event both
  // survive.
  const change = (fields: Partial<SpeechForm>) => setForm((current) => ({ ...current, ...fields }));
  const [showsErrors, setShowsErrors] = useState(false);
  const save = useModelAction("models.toast.saveUnavailable");
  // One test for each mode, so that a result stays with the mode it belongs to. Both hooks run
  // even when the provider offers a single mode, since hooks have to be called in the same order
  // on each render.
  const tests = { STREAMING: useConnectionTest(definition.slug), BATCH: useConnectionTest(definition.slug) };
  const testing = tests.STREAMING.busy || tests.BATCH.busy;
  const current = configurations[mode];
  const enabledModes = enabledSpeechModes(form);
  // The stored key can stand in for an empty key field only if `mayKeepKey` accepts the entered
  // addresses against the saved ones. A new provider has no stored key, so this is false.
  const keepsKey =
    record !== undefined &&
    mayKeepKey(
      addressesOf(speechModeFormConfigurations(record.settings, definition).configurations),
      addressesOf(configurations),
    );
  // For a saved provider the key field shows this at once, without waiting for a submit, because
  // editing an address can be enough to make a new key necessary.
  const lacksKey = !keepsKey && apiKey.trim() === "";
  // Only the account keys that the definition labels are shown, and only these are required.
  const accountFields = SPEECH_ACCOUNT_KEYS.flatMap((key) => {
    const label = definition.speechAccountLabels?.[key];
    return label === undefined ? [] : [{ key, label }];
  });
  const lacks = (key: (typeof SPEECH_ACCOUNT_KEYS)[number]) => form[key].trim() === "";
  // For the key and the account fields, which the modes share: a change there outdates the results
  // of all modes, whereas `edit` clears just the visible one.
  const clearTests = () => modes.forEach((each) => tests[each].clear());
  // Stays silent until `isValid` has run once, so a form that was just opened doesn't start out
  // full of errors.
  const errorOf = (field: "baseUrl" | "modelId") => {
    const key = problemsOf(current)[field];
    return showsErrors && key ? t(key) : undefined;
  };

  function edit(fields: Partial<SpeechModeConfiguration>) {
    tests[mode].clear();
    // This can also switch other modes off while a new provider is being set up, so the result
    // replaces all configurations, not just the visible one.
    change({ configurations: withModeFields(target, configurations, mode, fields) });
  }

  function changeMode(next: SpeechMode) {
    // A mode without a model is filled from the one being left, through `withSpeechMode`. One that
    // has a model keeps its own values, so moving back and forth loses nothing.
    const known = configurations[next];
    const seeded =
      known.modelId === "" ? { ...known, ...withSpeechMode(definition, current, mode, next) } : known;
    setForm({ ...form, mode: next, configurations: { ...configurations, [next]: seeded } });
  }

  /** Whether these modes can be sent. The first that can't is shown. */
  function isValid(checked: readonly SpeechMode[]): boolean {
    // Checking also changes the screen: errors become visible, and the first mode with a problem
    // is opened, since its fields would otherwise be hidden behind the control. A missing key or
    // account field, or a running save or test, blocks too, but leaves the mode as it is.
    setShowsErrors(true);
    const invalid = checked.find((each) => Object.values(problemsOf(configurations[each])).some(Boolean));
    if (invalid) setForm({ ...form, mode: invalid });
    return !invalid && !lacksKey && !accountFields.some(({ key }) => lacks(key)) && !save.busy && !testing;
  }

  // Both sides are given in the same flat shape, the form as entered and `fieldsOf` for a
  // configuration, so that they can be compared field by field.
  const write = useSharedEdit(target, speechFields(form), {
    fieldsOf: (shown) => speechFields(speechFormOf(shown)),
    // The refused save has brought the screen up to date.
    reloads: [],
    labels: speechLabels(t, target),
  });

  function submit() {
    // Modes that are switched off may stay incomplete: with STREAMING on and BATCH off and empty,
    // only STREAMING is checked. With none on, the visible mode is checked instead.
    if (!isValid(enabledModes.length > 0 ? enabledModes : [mode])) return;
    const saveMerged = mergedSave(
      write,
      actions.action,
      (fields, newest) => mergedSpeechData(newest, fields, mode),
      t,
    );
    // The form data starts empty because `mergedSpeechData` builds the content; `mergedSave` reads
    // only a confirmation from it.
    save.run(saveMerged, new FormData(), {
      inlineError: true,
      onSuccess({ configuration }) {
        if (!record) onConnected();
        // Empties the key field, as `speechFormOf` always starts it blank, and takes over what was
        // stored. The visible mode is put back so that the user stays where they were.
        if (configuration) setForm({ ...speechFormOf({ ...target, record: configuration }), mode });
      },
    });
  }

  function test() {
    // Needs only the visible mode to be complete, and sends the unsaved input against the target
    // on screen, without merging.
    if (isValid([mode])) tests[mode].run(() => actions.testAction(speechFormData(target, form, mode)));
  }

  const modeChoices = modes.map((value) => ({ value, label: t(`models.speech.${value}`) }));
  const languageNames = new Intl.DisplayNames(locale, { type: "language" });
  // The set drops duplicates: "en" gives eight choices, a language outside the list nine. Such a
  // language is labelled with its own code and never reaches `of`, which throws on a malformed
  // tag.
  const languageChoices = [...new Set(["auto", ...LANGUAGES, current.language])].map((value) => ({
    value,
    label:
      value === "auto"
        ? t("models.speech.detect")
        : LANGUAGES.includes(value)
          ? (languageNames.of(value) ?? value)
          : value,
  }));
  // Appears only for a model that the saved provider already has, so it goes away while another ID
  // is being typed.
  const permissionButton = record?.models.includes(current.modelId) && (
    <ModelUsagePermissionButton
      provider={definition.slug}
      capability="SPEECH"
      model={current.modelId}
      name={current.modelId}
      settings={record.settings}
    />
  );
  // The comparison behind `isForm` leaves out the mode, so merely moving between modes that both
  // have a model doesn't count as an edit.
  return (
    <Sheet
      // It stays open after a save.
      isForm={!isSame(speechFields(form), speechFields(speechFormOf(target)))}
      size="large"
      title={useProviderName(target)}
      description={t("models.capabilityHint.SPEECH")}
      footer={
        <ConnectionFooter
          formId={formId}
          saving={save.busy}
          testing={testing}
          testDisabled={!current.enabled}
          onTest={test}
          onClose={onClose}
        />
      }
      onClose={onClose}
    >
      <ConnectionForm id={formId} onSubmit={submit}>
        {accountFields.map(({ key, label }) => (
          <Field
            key={key}
            label={label}
            error={showsErrors && lacks(key) ? t("models.validation.required") : undefined}
          >
            <Input
              spellCheck={false}
              maxLength={200}
              value={form[key]}
              onValueChange={(value) => {
                change({ [key]: value });
                clearTests();
              }}
            />
          </Field>
        ))}
        <ApiKeyField
          label={definition.keyLabel}
          hint={keepsKey ? credentialHintOf(target) : ""}
          value={apiKey}
          error={
            lacksKey && (record || showsErrors)
              ? t(record ? "models.validation.keyForAddress" : "models.validation.required")
              : undefined
          }
          onChange={(key) => {
            change({ apiKey: key });
            clearTests();
          }}
        />
        {modes.length > 1 && (
          <SegmentedControl
            aria-label={t("models.speech.mode")}
            className="mb-3"
            choices={modeChoices}
            value={mode}
            onValueChange={changeMode}
          />
        )}
        <div className="mb-4 rounded-lg border border-line px-4 pt-4">
          <SettingsSwitchRow
            label={t(`models.speech.${mode}`)}
            description={t(`models.speechHint.${mode}`)}
            checked={current.enabled}
            onCheckedChange={(enabled) => edit({ enabled })}
          />
          <BaseUrlField
            description={t(
              definition.slug === "CUSTOM" ? `models.speechAddress.${mode}` : "models.speechAddress.preset",
            )}
            value={current.baseUrl}
            error={errorOf("baseUrl")}
            onChange={(baseUrl) => edit({ baseUrl })}
          />
          <div className="grid grid-cols-2 gap-x-4">
            <Field label={t("models.custom.modelId")} error={errorOf("modelId")}>
              <div className="flex items-center gap-2">
                <Input
                  spellCheck={false}
                  maxLength={150}
                  value={current.modelId}
                  onValueChange={(modelId) => edit({ modelId })}
                />
                {permissionButton}
              </div>
            </Field>
            <Field label={t("models.speech.language")}>
              <Select
                choices={languageChoices}
                value={current.language}
                onValueChange={(language) => edit({ language })}
              />
            </Field>
          </div>
        </div>
        {enabledModes.length > 1 && (
          <Field label={t("models.speech.dictation")}>
            <Select
              choices={modeChoices}
              value={dictationMode}
              onValueChange={(value) => change({ dictationMode: value })}
            />
          </Field>
        )}
        <SettingsSwitchRow
          label={t("models.form.makeDefault")}
          description={t("models.form.makeDefaultHint")}
          checked={isDefault}
          onCheckedChange={(value) => change({ isDefault: value })}
        />
        <TestResult result={tests[mode].result} />
        <FormError text={save.error} />
      </ConnectionForm>
    </Sheet>
  );
}
