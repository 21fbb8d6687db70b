/*
 * Edits an application that delivers to-dos, or sets up a new one when none is given. The dialog
 * holds a draft of the fields, seeded from the application or from fixed defaults. On saving, the
 * form runs the shared edit, which has the original, the draft and a way to load the application
 * as it stands now, and which calls back with the fields to write and the newest copy. The version
 * of that copy goes to onSave with the fields.
 */
import { todoMappingRules, type UnifiedTodoApplication } from "@corvane/client-sdk/externalTodos/centre.ts";
import { todoProviderTypes } from "@corvane/client-sdk/externalTodos/records.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { applicationFields, applicationLabels, type ApplicationFields } from "./applicationEdit.ts";
import { unifiedTodoErrors } from "./errors.ts";

/**
 * Passed through applicationFields like a stored application, so both have the same shape. It
 * serves twice: as the first draft, and as what the shared edit takes for the fields of an
 * application that doesn't exist yet.
 */
const NEW = applicationFields({
  systemCode: "",
  systemName: "",
  mappingRule: "EMPLOYEE_NUMBER",
  providerType: "GENERIC_PUSH",
  enabled: true,
});

interface ApplicationDialogProps {
  /** Absent for a new one. */
  readonly application: UnifiedTodoApplication | undefined;
  /** Writes onto this version, if there is one already. */
  readonly onSave: (fields: ApplicationFields, version: number | undefined) => Promise<unknown>;
  /** The application as it stands now. */
  readonly load: (id: string) => Promise<UnifiedTodoApplication>;
  readonly onClose: () => void;
}

export function ApplicationDialog({ application, onSave, load, onClose }: ApplicationDialogProps) {
  const t = useTranslate();
  // The initial value counts only on the first render, so an application prop that changes while
  // the dialog is open doesn't overwrite what has been typed.
  const [input, setInput] = useState(application ? applicationFields(application) : NEW);
  // Builds on the input of the current render. Two calls in one event would lose the first one's
  // fields, so fields that change together belong in one call.
  const change = (fields: Partial<ApplicationFields>) => setInput({ ...input, ...fields });
  // Decides both whether the connection fields are shown and whether an address is required. The
  // provider can be chosen only for a new application, so this doesn't change while a stored one
  // is edited. Switching away from the provider hides the fields but leaves their values in the
  // draft.
  const isKelt = input.providerType === "OSTREL_KELT";
  const write = useSharedEdit<UnifiedTodoApplication | undefined, ApplicationFields>(application, input, {
    fieldsOf: (shown) => (shown ? applicationFields(shown) : NEW),
    // A new application has nothing to load, so this gives undefined, which fieldsOf turns into
    // NEW.
    load: async () => application && load(application.id),
    labels: applicationLabels(t),
  });
  // The version is taken from the newest copy, not from the application prop: if the dialog was
  // opened on version 4 and the shared edit calls back with version 5, onSave gets 5. For a new
  // application it is undefined.
  const form = useWriteForm(() => write((fields, newest) => onSave(fields, newest?.version)), {
    errors: unifiedTodoErrors,
    onClose,
  });
  // Code and name must hold more than spaces, so "  " keeps the button disabled. Of the connection
  // fields only pcBaseUrl is required; the other address, the client id and the secret may stay
  // blank, which lets a stored application be saved without typing its secret again.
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
              value={input.pcBaseUrl}
              onValueChange={(pcBaseUrl) => change({ pcBaseUrl })}
            />
          </Field>
          <Field label={t("settings.unifiedTodos.apiAddress")}>
            <Input
              type="url"
              placeholder="https://"
              value={input.apiBaseUrl}
              onValueChange={(apiBaseUrl) => change({ apiBaseUrl })}
            />
          </Field>
          <Field label={t("settings.unifiedTodos.clientId")}>
            <Input value={input.oauthClientId} onValueChange={(oauthClientId) => change({ oauthClientId })} />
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
              value={input.oauthClientSecret}
              onValueChange={(oauthClientSecret) => change({ oauthClientSecret })}
            />
          </Field>
        </>
      )}
    </FormDialog>
  );
}
