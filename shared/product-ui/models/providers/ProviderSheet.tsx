/*
 * Edits, tests and saves the connection to a provider, and shows its model list once it is saved.
 * The form's values are the stored draft overlaid with the user's edits, so fields nobody touched
 * follow the record when it changes. Saving and testing pass through the same submit step, which
 * stops at the first unmet rule, but a save then goes through a merge with the newest record. The
 * failures of saving, testing and listing models are gathered and shown at the field they concern,
 * or below the form if they name none. Edits live here and not in the form, so they survive a
 * change of tabs.
 */
import { fixedBaseUrl, mayKeepKey } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { MODEL_COMPATIBILITY_PROFILES } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { useEffect, useId, useState } from "react";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import {
  ApiKeyField,
  BaseUrlField,
  ConnectionFooter,
  ConnectionForm,
  ConnectionNameField,
  TestResult,
  useConnectionTest,
} from "../connectionFields.tsx";
import {
  baseUrlFieldError,
  connectionOf,
  credentialHintOf,
  draftOf,
  isLocalServer,
  isSaved,
  providerFields,
  toFormData,
  type ProviderDraft,
  type ProviderTarget,
} from "../forms.ts";
import type { ModelProviderActionResult } from "../records.ts";
import { useModelAction, useModelScreen } from "../screenContext.ts";
import { SettingsSwitchRow } from "../status.tsx";
import { useProviderName } from "./ConfiguredProvider.tsx";
import { mergedSave } from "./mergedSave.ts";
import { ModelList } from "./ModelList.tsx";
import { useOfferedModels } from "./useOfferedModels.ts";

/**
 * Product names, shown untranslated. The remaining profiles get their labels from the
 * translations.
 */
const PROFILE_NAMES = { ANTHROPIC: "Anthropic", DEEPSEEK: "DeepSeek", KIMI: "Kimi", GLM: "GLM" } as const;

/** Without the logo, which nobody can read. */
const textsOf = ({ logo: _logo, ...texts }: ProviderDraft) => texts;

export interface ProviderSheetProps {
  readonly target: ProviderTarget;
  readonly onClose: () => void;
  /** After the first save, with which the form has done its work. */
  readonly onConnected: () => void;
}

export function ProviderSheet({ target, onClose, onConnected }: ProviderSheetProps) {
  const t = useTranslate();
  const formId = useId();
  const { actions } = useModelScreen();
  const {
    definition: { slug, capability, videoModelPlaceholder },
    record,
    connectionId,
  } = target;
  const save = useModelAction("models.toast.saveUnavailable");
  const sync = useModelAction("models.toast.syncUnavailable");
  const test = useConnectionTest(slug);
  const [view, setView] = useState<"settings" | "models">("settings");
  // Only the edits are state, so the other fields follow the saved record.
  const [edits, setEdits] = useState<Partial<ProviderDraft>>({});
  // Set by the first attempt to save or test, so an untouched form doesn't open full of errors.
  const [showsErrors, setShowsErrors] = useState(false);
  const stored = draftOf(target);
  const draft = { ...stored, ...edits };
  // Compares values and not keys: a field typed back to what is stored no longer counts as a
  // change, although it is still among the edits.
  const isDirty = (Object.keys(edits) as (keyof ProviderDraft)[]).some((key) => draft[key] !== stored[key]);
  const edit = (change: Partial<ProviderDraft>) => {
    setEdits((current) => ({ ...current, ...change }));
    // Any other change may make an earlier test or failure untrue, so both are cleared. The
    // default switch doesn't affect the connection, so a change of it alone leaves them standing.
    if (change.isDefault === undefined) {
      test.clear();
      save.clear();
    }
  };

  const saved = isSaved(target);
  // Without an address of its own the form has no such field, its check is skipped, and a key is
  // needed unless the stored one may stay.
  const hasAddress = capability !== "MODERATION" && fixedBaseUrl(slug, capability) === undefined;
  // Compares the stored address with the one being typed, so changing the address can make the
  // form ask for the key again.
  const keepsKey = saved && mayKeepKey([stored.baseUrl], [draft.baseUrl]);
  const needsKey = !hasAddress || !isLocalServer(draft.baseUrl);
  // Only custom embedding and rerank providers have a path. The cast merely satisfies the type:
  // any other capability finds nothing and gives undefined.
  const pathKey =
    slug === "CUSTOM" &&
    ({ EMBEDDING: "embeddingPath", RERANK: "rerankPath" } as const)[capability as "RERANK"];
  const required = (value: string) =>
    value.trim() === "" ? ("models.validation.required" as const) : undefined;
  // Worked out on every render, whether shown or not, because submit and the listing of models
  // depend on it. Joining the two model names means that one of them is enough, and a new chat
  // provider may leave its model open.
  const problems = {
    name: connectionId === undefined ? undefined : required(draft.name),
    baseUrl: hasAddress ? baseUrlFieldError(draft.baseUrl) : undefined,
    apiKey: keepsKey || !needsKey ? undefined : required(draft.apiKey),
    modelId: capability === "CHAT" && !saved ? undefined : required(draft.modelId + draft.videoModelId),
  };
  const errorOf = (field: keyof typeof problems) =>
    showsErrors && problems[field] ? t(problems[field]) : undefined;

  const picksModel = capability === "CHAT" && !saved;
  // A stored key needn't be considered here, since models are offered only to a provider that
  // isn't saved yet.
  const isComplete = !problems.baseUrl && (draft.apiKey.trim() !== "" || !needsKey);
  // The string names what the listing depends on: key, address and profile. It stays undefined
  // until the form is complete enough to ask. The model is left blank in the request because it is
  // what the list is to help choose.
  const offered = useOfferedModels(
    picksModel && isComplete
      ? JSON.stringify([draft.apiKey, draft.baseUrl, draft.compatibilityProfile])
      : undefined,
    () => actions.listModelsAction(toFormData(providerFields(target, { ...draft, modelId: "" }))),
  );

  /** Some servers converse, but list no models. */
  const listFailure = test.result?.kind === "success" ? undefined : offered.failure;
  // A complaint about the address has no field to stand at when the address is fixed, so it moves
  // to the model.
  const placeOf = ({ field }: ModelProviderActionResult) =>
    field === "baseUrl" && !hasAddress ? "modelId" : field;
  /** Saving, testing and listing models meet the same obstacle, which stands once, at its field. */
  const failureAt = (place: "apiKey" | "baseUrl" | "modelId") =>
    [save.failure, test.result, listFailure].find((result) => result && placeOf(result) === place)?.detail;
  const isPlaced = (result: ModelProviderActionResult | undefined) =>
    result !== undefined && placeOf(result) !== undefined;
  // A failure to list models is left out, since listing isn't started by a button and shouldn't
  // move the focus while someone types.
  const hasPlacedFailure = isPlaced(save.failure) || isPlaced(test.result);
  // Effects run after the render, when the field already carries aria-invalid. As the dependency
  // is a boolean, later renders with the same failure don't take the focus again.
  useEffect(() => {
    if (hasPlacedFailure)
      document.getElementById(formId)?.querySelector<HTMLElement>("[aria-invalid=true]")?.focus();
  }, [formId, hasPlacedFailure]);

  // Both the draft and any newer record pass through textsOf, so they are compared in the same
  // shape. The logo is missing from that shape and has to be put back when the request is built.
  const write = useSharedEdit(target, textsOf(draft), {
    fieldsOf: (shown) => textsOf(draftOf(shown)),
    // The refused save has brought the screen up to date.
    reloads: [],
    labels: {
      apiKey: t("models.form.apiKey"),
      name: t("common.name"),
      baseUrl: t("models.form.baseUrl"),
      modelId: t("models.form.defaultModel"),
      videoModelId: t("models.form.videoModel"),
      compatibilityProfile: t("models.form.profile"),
      embeddingPath: t("models.form.path"),
      rerankPath: t("models.form.path"),
      isDefault: t("models.form.makeDefault"),
    },
  });
  const saveMerged = mergedSave(
    write,
    actions.action,
    (fields, newest) => {
      // The user's new logo if there is one, otherwise that of the newest record.
      const { logo } = { ...draftOf(newest), ...edits };
      // Built from the newest record and not from the one the sheet was showing, so the version
      // and the settings outside the form are current.
      return toFormData(providerFields(newest, { ...fields, logo }));
    },
    t,
  );

  // Switches to the settings so that errors are in view, and sends nothing while a problem
  // remains. The check looks at the draft even when other fields are passed, as a test does.
  function submit(send: (form: FormData) => void, fields = draft) {
    setShowsErrors(true);
    setView("settings");
    if (!Object.values(problems).some(Boolean)) send(toFormData(providerFields(target, fields)));
  }
  /** What is shown is tested, while a save leaves the choice open until one is made. */
  const tested = { ...draft, modelId: draft.modelId || (offered.models[0] ?? "") };

  // An API key that is missing because the address of a saved provider changed is reported at
  // once, without waiting for an attempt to save. The model is a picker while it is empty or among
  // the offered names, and a text field otherwise. With [a, b] offered and nothing chosen, the
  // picker shows a and a test uses a, but a save sends an empty model.
  const form = (
    <ConnectionForm
      id={formId}
      onSubmit={() =>
        submit((data) =>
          save.run(saveMerged, data, {
            inlineError: true,
            // Clearing the edits lets the fields follow the saved record. Here saved still has its
            // value from the render that submitted, so it is false after a first save even if the
            // record exists by now.
            onSuccess() {
              setEdits({});
              if (!saved) onConnected();
              // A save that names a model stores only that one.
              if (offered.models.includes(draft.modelId))
                sync.run(actions.syncAction, data, { successMessage: "" });
            },
          }),
        )
      }
    >
      {connectionId !== undefined && (
        <ConnectionNameField
          value={draft.name}
          error={errorOf("name")}
          onChange={(name) => edit({ name })}
          logo={draft.logo}
          onLogoChange={(logo) => edit({ logo })}
        />
      )}
      {hasAddress && (
        <BaseUrlField
          description={t(
            draft.compatibilityProfile === "ANTHROPIC"
              ? "models.form.anthropicUrlHint"
              : "models.form.baseUrlHint",
          )}
          value={draft.baseUrl}
          error={errorOf("baseUrl") ?? failureAt("baseUrl")}
          onChange={(baseUrl) => edit({ baseUrl })}
        />
      )}
      <ApiKeyField
        hint={keepsKey ? credentialHintOf(target) : ""}
        isOptional={!needsKey}
        value={draft.apiKey}
        error={
          failureAt("apiKey") ??
          (saved && problems.apiKey ? t("models.validation.keyForAddress") : errorOf("apiKey"))
        }
        onChange={(apiKey) => edit({ apiKey })}
      />
      <Field
        label={t(capability === "VISUAL" ? "models.form.imageModel" : "models.form.defaultModel")}
        description={
          offered.isLoading
            ? t("models.form.modelsLoading")
            : offered.models.length > 0
              ? t("models.form.modelsOffered", { count: offered.models.length })
              : t(picksModel ? "models.form.modelOptional" : "models.form.modelHint")
        }
        error={
          failureAt("modelId") ??
          (listFailure && !isPlaced(listFailure)
            ? (listFailure.detail ?? listFailure.message)
            : errorOf("modelId"))
        }
      >
        {/* A name that is being typed, or that the list lacks, stays a text. */}
        {offered.models.length > 0 && ["", ...offered.models].includes(draft.modelId) ? (
          <Combobox
            choices={offered.models.map((value) => ({ value, label: value }))}
            value={draft.modelId || offered.models[0]}
            onValueChange={(modelId) => edit({ modelId })}
          />
        ) : (
          <Input
            list={`${formId}-models`}
            spellCheck={false}
            maxLength={150}
            value={draft.modelId}
            onValueChange={(modelId) => edit({ modelId })}
          />
        )}
        <datalist id={`${formId}-models`}>
          {(connectionId === undefined ? record : connectionOf(target))?.models.map((model) => (
            <option key={model}>{model}</option>
          ))}
        </datalist>
      </Field>
      {(videoModelPlaceholder ?? (stored.videoModelId || undefined)) !== undefined && (
        <Field label={t("models.form.videoModel")} description={t("models.form.videoModelHint")}>
          <Input
            spellCheck={false}
            maxLength={150}
            placeholder={videoModelPlaceholder}
            value={draft.videoModelId}
            onValueChange={(videoModelId) => edit({ videoModelId })}
          />
        </Field>
      )}
      {pathKey && (
        <Field label={t("models.form.path")} description={t("models.form.pathHint")}>
          <Input
            spellCheck={false}
            maxLength={500}
            placeholder={pathKey === "rerankPath" ? "/rerank" : "/embeddings"}
            value={draft[pathKey]}
            onValueChange={(path) => edit({ [pathKey]: path })}
          />
        </Field>
      )}
      {connectionId !== undefined && (
        <Field label={t("models.form.profile")} description={t("models.form.profileHint")}>
          <Select
            value={draft.compatibilityProfile}
            onValueChange={(compatibilityProfile) => edit({ compatibilityProfile })}
            choices={MODEL_COMPATIBILITY_PROFILES.map((value) => ({
              value,
              label:
                value === "CONSERVATIVE" || value === "AUTO" || value === "OPENAI_COMPATIBLE"
                  ? t(`models.profile.${value}`)
                  : PROFILE_NAMES[value],
            }))}
          />
        </Field>
      )}
      <SettingsSwitchRow
        label={t("models.form.makeDefault")}
        description={t("models.form.makeDefaultHint")}
        checked={draft.isDefault}
        onCheckedChange={(isDefault) => edit({ isDefault })}
      />
      <TestResult result={isPlaced(test.result) ? undefined : test.result} />
      <FormError text={isPlaced(save.failure) ? undefined : save.error} />
    </ConnectionForm>
  );

  // A test passes through submit like a save, so it too needs valid fields, but it goes straight
  // to the test action without the merge.
  const footer = (
    <ConnectionFooter
      formId={formId}
      saving={save.busy}
      testing={test.busy}
      onTest={() => submit((data) => test.run(() => actions.testAction(data)), tested)}
      onClose={onClose}
    />
  );
  // The count is the connection's own if the target is one, otherwise that of the whole provider.
  const tabs = [
    { value: "settings", label: t("models.form.connection") },
    {
      value: "models",
      label: t("models.list.title"),
      count: (connectionOf(target) ?? record)?.models.length,
    },
  ] as const;
  // The tabs appear only once something is saved, as the model list has nothing to show before.
  // The list is locked while edits are pending because its actions work on the saved record.
  // useProviderName is a hook called inside the markup, so this return must stay unconditional.
  return (
    <Sheet
      isForm={isDirty}
      size="large"
      title={useProviderName(target)}
      description={t(`models.capabilityHint.${capability}`)}
      bodyClassName={saved ? "flex flex-col pt-1" : undefined}
      footer={view === "settings" && footer}
      onClose={onClose}
    >
      {saved ? (
        <Tabs
          aria-label={t("models.form.connection")}
          listClassName="mb-3 px-0"
          tabs={tabs}
          value={view}
          onValueChange={setView}
        >
          {view === "settings" ? (
            form
          ) : (
            <ModelList target={target} locked={isDirty || save.busy} onUnsaved={() => setView("settings")} />
          )}
        </Tabs>
      ) : (
        form
      )}
    </Sheet>
  );
}
