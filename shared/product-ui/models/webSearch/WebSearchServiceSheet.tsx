import { mayKeepKey } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { WEB_SEARCH_PROTOCOLS } from "@corvane/client-sdk/modelProviders/webSearch.ts";
import { useId, useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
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
import type { WebSearchAction, WebSearchConnectionInput, WebSearchInput, WebSearchService } from "./types.ts";

export const PROTOCOL_NAMES = {
  TAVILY: "Tavily",
  BOCHA: "Bocha",
  BRAVE: "Brave",
  EXA: "Exa",
  DEEPSEEK: "DeepSeek",
  DASHSCOPE: "DashScope",
} as const;

interface WebSearchServiceSheetProps {
  readonly service: WebSearchService;
  readonly saving: boolean;
  readonly onSave: (input: WebSearchInput) => void;
  readonly onTest: WebSearchAction;
  readonly onClose: () => void;
}

export function WebSearchServiceSheet({
  service,
  saving,
  onSave,
  onTest,
  onClose,
}: WebSearchServiceSheetProps) {
  const t = useTranslate();
  const formId = useId();
  const { provider, name, hint, enabled } = service;
  const test = useConnectionTest(provider);
  const [credential, setCredential] = useState("");
  const [connection, setConnection] = useState(service.connection);
  const [showsErrors, setShowsErrors] = useState(false);
  const keepsKey =
    hint !== "" && mayKeepKey([service.connection?.baseUrl ?? ""], [connection?.baseUrl ?? ""]);
  const problems = {
    credential: !keepsKey && credential.trim() === "" ? ("models.validation.required" as const) : undefined,
    name: connection?.name.trim() === "" ? ("models.validation.required" as const) : undefined,
    baseUrl: connection && baseUrlFieldError(connection.baseUrl),
  };
  const errorOf = (field: keyof typeof problems) =>
    showsErrors && problems[field] ? t(problems[field]) : undefined;

  function edit(change: Partial<WebSearchConnectionInput>) {
    test.clear();
    setConnection((current) => current && { ...current, ...change });
  }

  function submit(send: (input: WebSearchInput) => void) {
    setShowsErrors(true);
    if (!Object.values(problems).some(Boolean))
      send({ provider, credential, enabled: enabled || hint === "", connection });
  }

  return (
    <Sheet
      isForm
      title={name || t("models.custom.title")}
      description={t("settings.webSearch.keyLocation")}
      footer={
        <ConnectionFooter
          formId={formId}
          saving={saving}
          testing={test.busy}
          onTest={() => submit((input) => test.run(() => onTest(input)))}
          onClose={onClose}
        />
      }
      onClose={onClose}
    >
      <ConnectionForm id={formId} onSubmit={() => submit(onSave)}>
        {connection && (
          <>
            <ConnectionNameField
              value={connection.name}
              error={errorOf("name")}
              onChange={(value) => edit({ name: value })}
              logo={connection.logo}
              onLogoChange={(logo) => edit({ logo })}
            />
            <Field label={t("settings.webSearch.protocol")}>
              <Select
                value={connection.protocol}
                onValueChange={(protocol) => edit({ protocol })}
                choices={WEB_SEARCH_PROTOCOLS.map((value) => ({ value, label: PROTOCOL_NAMES[value] }))}
              />
            </Field>
            <BaseUrlField
              description={t("settings.webSearch.baseUrlHint")}
              value={connection.baseUrl}
              error={errorOf("baseUrl")}
              onChange={(baseUrl) => edit({ baseUrl })}
            />
            {connection.protocol === "DASHSCOPE" && (
              <Field label={t("models.custom.modelId")} description={t("settings.webSearch.modelHint")}>
                <Input
                  spellCheck={false}
                  maxLength={150}
                  value={connection.modelId ?? ""}
                  onValueChange={(modelId) => edit({ modelId })}
                />
              </Field>
            )}
          </>
        )}
        <ApiKeyField
          hint={keepsKey ? hint : ""}
          value={credential}
          error={
            hint !== "" && problems.credential ? t("models.validation.keyForAddress") : errorOf("credential")
          }
          onChange={(key) => {
            test.clear();
            setCredential(key);
          }}
        />
        <TestResult result={test.result} />
      </ConnectionForm>
    </Sheet>
  );
}
