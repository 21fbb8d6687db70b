import {
  todoMappingRules,
  type UnifiedTodoApplication,
  type UnifiedTodoApplicationInput,
} from "@corvane/client-sdk/externalTodos/centre.ts";
import { todoProviderTypes } from "@corvane/client-sdk/externalTodos/records.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { unifiedTodoErrors } from "./errors.ts";

const NEW: UnifiedTodoApplicationInput = {
  systemCode: "",
  systemName: "",
  mappingRule: "EMPLOYEE_NUMBER",
  providerType: "GENERIC_PUSH",
  enabled: true,
};

interface ApplicationDialogProps {
  /** Absent for a new one. */
  readonly application: UnifiedTodoApplication | undefined;
  readonly onSave: (input: UnifiedTodoApplicationInput) => Promise<unknown>;
  readonly onClose: () => void;
}

export function ApplicationDialog({ application, onSave, onClose }: ApplicationDialogProps) {
  const t = useTranslate();
  const [input, setInput] = useState<UnifiedTodoApplicationInput>(application ?? NEW);
  const change = (fields: Partial<UnifiedTodoApplicationInput>) => setInput({ ...input, ...fields });
  const isKelt = input.providerType === "OSTREL_KELT";
  const form = useWriteForm(
    () => {
      const { systemCode, systemName, mappingRule, providerType, enabled, webCallbackUrl } = input;
      return onSave({
        systemCode,
        systemName,
        mappingRule,
        providerType,
        enabled,
        ...(webCallbackUrl && { webCallbackUrl }),
        ...(input.pcBaseUrl && { pcBaseUrl: input.pcBaseUrl }),
        ...(input.apiBaseUrl && { apiBaseUrl: input.apiBaseUrl }),
        ...(isKelt && {
          oauthClientId: input.oauthClientId ?? "",
          oauthClientSecret: input.oauthClientSecret ?? "",
        }),
      });
    },
    { errors: unifiedTodoErrors, onClose },
  );
  const isComplete =
    input.systemCode.trim() !== "" && input.systemName.trim() !== "" && (!isKelt || Boolean(input.pcBaseUrl));
  return (
    <FormDialog
      {...form}
      title={t(application ? "settings.unifiedTodos.edit" : "settings.unifiedTodos.add")}
      submitDisabled={!isComplete}
    >
      <Field label={t("settings.unifiedTodos.systemName")}>
        <Input
          value={input.systemName}
          maxLength={200}
          onValueChange={(systemName) => change({ systemName })}
        />
      </Field>
      <Field label={t("settings.unifiedTodos.systemCode")}>
        <Input
          value={input.systemCode}
          maxLength={100}
          onValueChange={(systemCode) => change({ systemCode })}
        />
      </Field>
      <Field label={t("settings.unifiedTodos.provider")}>
        <Select
          value={input.providerType}
          disabled={application !== undefined}
          onValueChange={(providerType) => change({ providerType })}
          choices={todoProviderTypes.map((value) => ({
            value,
            label: t(`settings.unifiedTodos.provider.${value}`),
          }))}
        />
      </Field>
      <Field
        label={t("settings.unifiedTodos.mapping")}
        description={t("settings.unifiedTodos.mappingDescription")}
      >
        <Select
          value={input.mappingRule}
          onValueChange={(mappingRule) => change({ mappingRule })}
          choices={todoMappingRules.map((value) => ({
            value,
            label: t(`settings.unifiedTodos.mapping.${value}`),
          }))}
        />
      </Field>
      {isKelt && (
        <>
          <Field label={t("settings.unifiedTodos.pcAddress")}>
            <Input
              type="url"
              placeholder="https://"
              value={input.pcBaseUrl ?? ""}
              onValueChange={(pcBaseUrl) => change({ pcBaseUrl })}
            />
          </Field>
          <Field label={t("settings.unifiedTodos.apiAddress")}>
            <Input
              type="url"
              placeholder="https://"
              value={input.apiBaseUrl ?? ""}
              onValueChange={(apiBaseUrl) => change({ apiBaseUrl })}
            />
          </Field>
          <Field label={t("settings.unifiedTodos.clientId")}>
            <Input
              value={input.oauthClientId ?? ""}
              onValueChange={(oauthClientId) => change({ oauthClientId })}
            />
          </Field>
          <Field
            label={t("settings.unifiedTodos.clientSecret")}
            description={
              application?.hasOauthClientSecret ? t("settings.unifiedTodos.secretKept") : undefined
            }
          >
            <Input
              type="password"
              autoComplete="new-password"
              value={input.oauthClientSecret ?? ""}
              onValueChange={(oauthClientSecret) => change({ oauthClientSecret })}
            />
          </Field>
        </>
      )}
    </FormDialog>
  );
}
