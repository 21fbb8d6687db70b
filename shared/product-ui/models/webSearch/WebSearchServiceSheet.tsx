/*
 * Shows the form in which a known service or a custom connection is set up, edited and tested.
 * Input is collected in `fields`, with the logo kept apart, and `problems` is worked out from it
 * on each render. Testing and saving both pass through `submit`, which holds them back while a
 * problem remains. A test sends the fields as typed, whereas a save goes through `write`, which
 * hands over merged fields and the newest service. A successful save closes the sheet.
 */
import { mayKeepKey } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { WEB_SEARCH_PROTOCOLS } from "@corvane/client-sdk/modelProviders/webSearch.ts";
import { useId, useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useMutation } from "../../data/useMutation.ts";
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
import { baseUrlFieldError } from "../forms.ts";
import {
  PROTOCOL_NAMES,
  serviceFields,
  serviceInput,
  serviceLabels,
  type ServiceFields,
} from "./services.ts";
import type { WebSearchActions, WebSearchService } from "./types.ts";

/**
 * Also used by the settings panel, so a failed save falls back to the same message from a row and
 * from the sheet.
 */
export const WEB_SEARCH_ERRORS = { fallback: "settings.webSearch.operationFailed" } as const;

/**
 * `onReload` is left out because `load` takes its place: the sheet needs its one service, not the
 * whole settings.
 */
interface WebSearchServiceSheetProps extends Omit<WebSearchActions, "onReload"> {
  readonly service: WebSearchService;
  /** The service as it stands now. */
  readonly load: () => Promise<WebSearchService>;
  readonly onClose: () => void;
}

export function WebSearchServiceSheet({
  service,
  load,
  onSave,
  onTest,
  onClose,
}: WebSearchServiceSheetProps) {
  const t = useTranslate();
  // Given to both the form and the footer, which is passed to the sheet separately from the form
  // and needs the id to refer to it.
  const formId = useId();
  const { provider, name, hint, connection } = service;
  const test = useConnectionTest(provider);
  // Computed once, on mounting, so later changes to `service` don't overwrite what was typed. A
  // service without a key that is off starts as on; one with a key that was switched off stays
  // off.
  const [fields, setFields] = useState(() => ({
    ...serviceFields(service),
    // Whoever sets it up wants to use it.
    enabled: service.enabled || hint === "",
  }));
  // Undefined until the user changes it, and then a save uses the logo of the newest service. It
  // isn't among the merged fields, and changing it leaves a test result in place.
  const [logo, setLogo] = useState<string>();
  const [showsErrors, setShowsErrors] = useState(false);
  const write = useSharedEdit(service, fields, {
    fieldsOf: serviceFields,
    labels: serviceLabels(t),
    load,
  });
  // Builds the input from `newest`, so the version sent is the current one and not that of the
  // moment the sheet opened.
  const save = useMutation(
    () => write((merged, newest) => onSave(serviceInput(newest, merged, logo ?? newest.connection?.logo))),
    {
      errors: WEB_SEARCH_ERRORS,
      inlineError: true,
      successMessage: t("settings.status.saved"),
      onSuccess: onClose,
    },
  );
  // Whether the key field may stay empty. It takes a stored key and a base URL that `mayKeepKey`
  // accepts in place of the old one. If a changed address rules the key out, the key field says so
  // at once, without waiting for a submit.
  const keepsKey = hint !== "" && mayKeepKey([connection?.baseUrl ?? ""], [fields.baseUrl]);
  // An undefined entry means no problem. Name and address are checked for custom connections only,
  // since a known service has no inputs for them. A key of nothing but spaces counts as empty.
  const problems = {
    credential:
      !keepsKey && fields.credential.trim() === "" ? ("models.validation.required" as const) : undefined,
    name: connection && fields.name.trim() === "" ? ("models.validation.required" as const) : undefined,
    baseUrl: connection && baseUrlFieldError(fields.baseUrl),
  };
  // Stays silent until the first attempt to test or save, so a fresh form doesn't open full of
  // errors.
  const errorOf = (field: keyof typeof problems) =>
    showsErrors && problems[field] ? t(problems[field]) : undefined;

  // The test result belongs to the values it was run with, so each edit through here clears it
  // first.
  function edit(change: Partial<ServiceFields>) {
    test.clear();
    setFields((current) => ({ ...current, ...change }));
  }

  // Turns the messages on even when `send` is held back; otherwise the button would seem to do
  // nothing.
  function submit(send: () => void) {
    setShowsErrors(true);
    if (!Object.values(problems).some(Boolean)) send();
  }

  return (
    <Sheet
      isForm
      title={name || t("models.custom.title")}
      description={t("settings.webSearch.keyLocation")}
      footer={
        <ConnectionFooter
          formId={formId}
          saving={save.isPending}
          testing={test.busy}
          onTest={() => submit(() => test.run(() => onTest(serviceInput(service, fields))))}
          onClose={onClose}
        />
      }
      onClose={onClose}
    >
      <ConnectionForm id={formId} onSubmit={() => submit(save.mutate)}>
        {connection && (
          <>
            <ConnectionNameField
              value={fields.name}
              error={errorOf("name")}
              onChange={(value) => edit({ name: value })}
              logo={logo ?? connection.logo}
              onLogoChange={setLogo}
            />
            <Field label={t("settings.webSearch.protocol")}>
              <Select
                value={fields.protocol}
                onValueChange={(protocol) => edit({ protocol })}
                choices={WEB_SEARCH_PROTOCOLS.map((value) => ({ value, label: PROTOCOL_NAMES[value] }))}
              />
            </Field>
            <BaseUrlField
              description={t("settings.webSearch.baseUrlHint")}
              value={fields.baseUrl}
              error={errorOf("baseUrl")}
              onChange={(baseUrl) => edit({ baseUrl })}
            />
            {fields.protocol === "DASHSCOPE" && (
              <Field label={t("models.custom.modelId")} description={t("settings.webSearch.modelHint")}>
                <Input
                  spellCheck={false}
                  maxLength={150}
                  value={fields.modelId}
                  onValueChange={(modelId) => edit({ modelId })}
                />
              </Field>
            )}
          </>
        )}
        <ApiKeyField
          hint={keepsKey ? hint : ""}
          description={keepsKey && !service.hasKeyHere ? t("settings.webSearch.keyElsewhere") : undefined}
          value={fields.credential}
          error={
            hint !== "" && problems.credential ? t("models.validation.keyForAddress") : errorOf("credential")
          }
          onChange={(credential) => edit({ credential })}
        />
        <TestResult result={test.result} />
        <FormError text={save.errorText} />
      </ConnectionForm>
    </Sheet>
  );
}
