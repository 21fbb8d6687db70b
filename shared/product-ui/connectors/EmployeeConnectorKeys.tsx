/*
 * Lists the connectors of a digital employee that need keys, and lets the viewer choose whose
 * credentials each one runs on or enter, replace and clear their own. The query loads the bindings
 * once through the list action. Every write resolves to a whole new list of bindings, which goes
 * straight into the query with setData, so the rows change without another load. Which control a
 * row gets depends on canManage first and on the credential mode second. The key dialog is open as
 * long as the entering state holds a binding.
 */
import { connectorName } from "@corvane/client-sdk/connectors/connectorName.ts";
import { findMcpCatalogDefinition } from "@corvane/client-sdk/connectors/catalog.ts";
import type { EmployeeMcpActions, EmployeeMcpBinding } from "@corvane/client-sdk/connectors/employeeMcp.ts";
import { useId, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { ErrorState } from "../components/feedback/AsyncView.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Select } from "../components/forms/Select.tsx";
import { SettingsRow, SettingsSection } from "../components/layout/Settings.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useConfirmDeletion } from "../components/overlays/useConfirm.tsx";
import { errorMessage } from "../data/errorMessage.ts";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { connectorErrors } from "./errors.ts";
import { SecretInput } from "./forms/SecretInput.tsx";

type Bindings = readonly EmployeeMcpBinding[];

interface KeysDialogProps {
  readonly binding: EmployeeMcpBinding;
  readonly actions: EmployeeMcpActions;
  readonly onSaved: (bindings: Bindings) => void;
  readonly onClose: () => void;
}

function KeysDialog({ binding, actions, onSaved, onClose }: KeysDialogProps) {
  const t = useTranslate();
  // Starts empty, because stored secrets are not shown again. Submit stays disabled until each key
  // of the binding has text that is more than blanks: with keys A and B, typing only A leaves B
  // undefined and the form closed to sending. The trim serves that check alone; the values are
  // sent as typed.
  const [values, setValues] = useState<Record<string, string>>({});
  const form = useWriteForm(() => actions.saveKeys(binding.serverId, values), {
    errors: connectorErrors,
    onSuccess: onSaved,
    onClose,
  });
  // Undefined when the catalog has no definition for this binding. The label then falls back to
  // the raw key name, so the form still works for connectors outside the catalog.
  const fields = findMcpCatalogDefinition(binding.catalogId)?.fields;
  return (
    <FormDialog
      {...form}
      title={connectorName(binding, t)}
      description={t("connectors.keys.dialogHint")}
      submitDisabled={binding.keys.some((key) => !values[key]?.trim())}
    >
      {binding.keys.map((key) => {
        const field = fields?.find((each) => each.key === key);
        return (
          <Field key={key} label={field ? t(`connectors.field.${field.key}`) : key}>
            <SecretInput
              isStored={false}
              value={values[key] ?? ""}
              onValueChange={(text) => setValues({ ...values, [key]: text })}
            />
          </Field>
        );
      })}
    </FormDialog>
  );
}

interface EmployeeConnectorKeysProps {
  readonly actions: EmployeeMcpActions;
  readonly invalidateOn?: readonly InvalidationSource[];
}

/** Whose secrets a digital employee's connectors use. Nothing, while none has any. Key it by the employee. */
export function EmployeeConnectorKeys({ actions, invalidateOn }: EmployeeConnectorKeysProps) {
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  // The binding whose keys are being entered, or undefined while the dialog is closed.
  const [entering, setEntering] = useState<EmployeeMcpBinding>();
  // useId gives each mounted instance its own cache key, as the bindings belong to one employee
  // and the key does not name which.
  const query = useQuery({ key: ["connectors", "keys", useId()], load: actions.list, invalidateOn });
  // Takes the request itself as its argument, so that clearing keys and changing the mode share
  // one pending flag and one error path. While either runs, the selects of all rows are disabled.
  const change = useMutation((send: () => Promise<Bindings>) => send(), {
    errors: connectorErrors,
    onSuccess: query.setData,
  });
  // An error takes over the view only when nothing was ever loaded. If a later reload fails, the
  // earlier rows stay on screen.
  if (query.error && !query.data)
    return <ErrorState message={errorMessage(query.error, connectorErrors, t)} onRetry={query.refetch} />;

  async function clear(binding: EmployeeMcpBinding) {
    if (await confirmDeletion(t("connectors.keys.clearTitle", { name: connectorName(binding, t) })))
      change.mutate(() => actions.clearKeys(binding.serverId));
  }

  // A binding without keys has no credentials to choose, so it gets no row. While the query is
  // loading, the list is empty too and nothing is rendered.
  const bindings = query.data?.filter(({ keys }) => keys.length > 0) ?? [];
  if (bindings.length === 0) return null;

  // A manager gets the mode select and no key buttons, even in personal mode. Anyone else sees
  // plain text for shared keys and buttons for personal ones: PERSONAL with hasOwnKeys true gives
  // clear and replace, with hasOwnKeys false only enter.
  function control(binding: EmployeeMcpBinding) {
    const { serverId, credentialMode, canManage, hasOwnKeys } = binding;
    if (canManage) {
      return (
        <Select
          value={credentialMode}
          disabled={change.isPending}
          choices={(["SHARED", "PERSONAL"] as const).map((value) => ({
            value,
            label: t(`connectors.keys.${value}`),
          }))}
          onValueChange={(mode) => change.mutate(() => actions.setCredentialMode(serverId, mode))}
        />
      );
    }
    if (credentialMode === "SHARED") return <span className="text-muted">{t("connectors.keys.SHARED")}</span>;
    return (
      <>
        {hasOwnKeys && (
          <Button tone="ghost" busy={change.isPending} onClick={() => void clear(binding)}>
            {t("connectors.keys.clear")}
          </Button>
        )}
        <Button onClick={() => setEntering(binding)}>
          {t(hasOwnKeys ? "connectors.keys.replace" : "connectors.keys.enter")}
        </Button>
      </>
    );
  }

  return (
    <>
      <SettingsSection title={t("connectors.keys.title")} description={t("connectors.keys.hint")}>
        {bindings.map((binding) => (
          <SettingsRow key={binding.serverId} label={connectorName(binding, t)}>
            {control(binding)}
          </SettingsRow>
        ))}
      </SettingsSection>
      {entering && (
        <KeysDialog
          binding={entering}
          actions={actions}
          onClose={() => setEntering(undefined)}
          onSaved={(saved) => {
            query.setData(saved);
            setEntering(undefined);
          }}
        />
      )}
    </>
  );
}
