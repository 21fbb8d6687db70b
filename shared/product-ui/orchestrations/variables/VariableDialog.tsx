import { VARIABLE_NAME } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type { OrchestrationVariable } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type { Translate } from "@corvane/localization";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { PasswordInput } from "../../components/forms/PasswordInput.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";

export interface VariableFormProps {
  readonly orchestrationId: string;
  /** Without one, a new variable is made. */
  readonly variable?: OrchestrationVariable | undefined;
  /** Of the variables that are listed. */
  readonly names: readonly string[];
  readonly onClose: () => void;
}

export function variableNameError(
  name: string,
  { variable, names }: Pick<VariableFormProps, "variable" | "names">,
  t: Translate,
): string | undefined {
  if (!VARIABLE_NAME.test(name.trim())) return t("orchestration.variables.nameInvalid");
  return !variable && names.includes(name.trim()) ? t("orchestration.variables.nameTaken") : undefined;
}

interface VariableNameFieldProps {
  readonly error: string | undefined;
  readonly value: string;
  readonly onValueChange: (name: string) => void;
}

export function VariableNameField({ error, ...input }: VariableNameFieldProps) {
  const t = useTranslate();
  return (
    <Field label={t("common.name")} description={t("orchestration.variables.nameHint")} error={error}>
      <Input autoFocus spellCheck={false} maxLength={200} className="font-mono" {...input} />
    </Field>
  );
}

export function VariableDialog(props: VariableFormProps) {
  const { orchestrationId, variable, onClose } = props;
  const t = useTranslate();
  const [name, setName] = useState(variable?.name ?? "");
  const [kind, setKind] = useState(variable?.kind ?? "VALUE");
  const [value, setValue] = useState(variable?.value ?? "");
  const [description, setDescription] = useState(variable?.description ?? "");
  const [isChecked, setChecked] = useState(false);
  const saving = useOrchestrationCommand({ inlineError: true, onSuccess: onClose });
  const isSecret = kind === "SECRET_REFERENCE";
  const keepsValue = isSecret && variable?.kind === "SECRET_REFERENCE";
  const nameError = variableNameError(name, props, t);
  const valueError =
    value.trim() === "" && !keepsValue ? t("orchestration.variables.valueRequired") : undefined;

  function submit(): void {
    setChecked(true);
    if (nameError || valueError) return;
    saving.mutate({
      command: "save-variable",
      orchestrationId,
      ...(variable && { variableId: variable.id, version: variable.version }),
      variableName: name.trim(),
      variableKind: kind,
      storedValue: value,
      variableDescription: description,
    });
  }

  const secretHint = keepsValue ? "orchestration.variables.secretKept" : "orchestration.variables.secretHint";
  return (
    <FormDialog
      title={t(variable ? "orchestration.variables.edit" : "orchestration.variables.add")}
      busy={saving.isPending}
      error={saving.errorText}
      onSubmit={submit}
      onClose={onClose}
    >
      <VariableNameField error={isChecked ? nameError : undefined} value={name} onValueChange={setName} />
      <SegmentedControl
        aria-label={t("orchestration.variables.value")}
        className="mb-3"
        value={kind}
        onValueChange={setKind}
        choices={[
          { value: "VALUE", label: t("orchestration.variables.regularTab") },
          { value: "SECRET_REFERENCE", label: t("orchestration.variables.secretTab") },
        ]}
      />
      <Field
        label={t("orchestration.variables.value")}
        description={isSecret ? t(secretHint) : undefined}
        error={isChecked ? valueError : undefined}
      >
        {isSecret ? (
          <PasswordInput
            revealLabel={t("orchestration.variables.reveal")}
            autoComplete="new-password"
            maxLength={100_000}
            value={value}
            onChange={({ currentTarget }) => setValue(currentTarget.value)}
          />
        ) : (
          <Textarea autoGrow rows={1} maxLength={100_000} value={value} onValueChange={setValue} />
        )}
      </Field>
      <Field label={t("common.description")}>
        <Input maxLength={1000} value={description} onValueChange={setDescription} />
      </Field>
    </FormDialog>
  );
}
