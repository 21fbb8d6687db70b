/*
 * Shows the form in which one orchestration variable is added or edited, as a plain value or as a
 * secret. What the user types stays in local state, and `useSharedEdit` sets it against the newest
 * record that comes in through `variable`. On submit the checks for name and value run first, then
 * the save command asks `write` for the merged fields and sends them, and success closes the
 * dialog. The stored text of a secret isn't shown, so an empty value field means something
 * different for a secret that exists than for a plain value.
 */
import { VARIABLE_NAME } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type { OrchestrationVariable } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type { Translate } from "@corvane/localization";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { PasswordInput } from "../../components/forms/PasswordInput.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ORCHESTRATIONS, useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";

/**
 * The list query of the variables panel starts its key with the same two parts and adds the view
 * as a third, so the two keys have to change together.
 */
export const VARIABLES = [[ORCHESTRATIONS, "variables"]] as const;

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
  // Tests the trimmed name because the trimmed name is what gets saved: " API_KEY " is judged as
  // "API_KEY".
  if (!VARIABLE_NAME.test(name.trim())) return t("orchestration.variables.nameInvalid");
  // A variable being edited may find its own name in the list, so the check for taken names
  // applies to new ones alone. The comparison is case-sensitive.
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

interface VariableFields extends Pick<OrchestrationVariable, "name" | "kind" | "description"> {
  /** Empty for a secret that stays. */
  readonly value: string;
}

/**
 * Without a record the form starts as an empty plain value. A record without a `value` starts with
 * empty text as well.
 */
const fieldsOf = (variable: OrchestrationVariable | undefined): VariableFields => ({
  name: variable?.name ?? "",
  kind: variable?.kind ?? "VALUE",
  value: variable?.value ?? "",
  description: variable?.description ?? "",
});

/** A secret isn't shown, but that somebody else has entered another one is. */
const sharedFieldsOf = (variable: OrchestrationVariable | undefined, fields = fieldsOf(variable)) => ({
  ...fields,
  value: {
    text: fields.value,
    ...(fields.value === "" && { secretRevision: variable?.secretRevision }),
  },
});

export function VariableDialog(props: VariableFormProps) {
  const { orchestrationId, variable, onClose } = props;
  const t = useTranslate();
  // The initial state is read at mount. A newer `variable` that arrives later doesn't overwrite
  // what was typed; it reaches the form through `useSharedEdit` instead.
  const [fields, setFields] = useState(() => fieldsOf(variable));
  const [isChecked, setChecked] = useState(false);
  const { name, kind, value, description } = fields;
  // Builds on the fields of this render, so two changes from one event belong in a single call, or
  // the second would drop the first. Switching the kind keeps the text already entered.
  const change = (next: Partial<VariableFields>) => setFields({ ...fields, ...next });
  // The value is compared as a text plus, when that text is empty, the revision of the secret. A
  // secret opened at revision "a" and replaced by somebody at "b" has an empty text both times,
  // and just the revision tells the two apart. Once "mine" is typed, the user's side is that text
  // without a revision.
  const write = useSharedEdit(variable, sharedFieldsOf(variable, fields), {
    fieldsOf: (shown) => sharedFieldsOf(shown),
    reloads: VARIABLES,
    labels: {
      name: t("common.name"),
      kind: [
        t("orchestration.variables.value"),
        (each) => t(`orchestration.variables.${each === "VALUE" ? "regularTab" : "secretTab"}`),
      ],
      value: [
        t("orchestration.variables.value"),
        ({ text, secretRevision }) => (secretRevision ? t("orchestration.variables.secretReplaced") : text),
      ],
      description: t("common.description"),
    },
  });
  const saving = useOrchestrationCommand({
    // `write` decides when `send` runs: after somebody else's change the first save may merely
    // show what is new. The id and version come from the newest record, not from the one the
    // dialog opened with, so a save after version 2 arrived carries version 2. Without a record
    // both are left out, and a new variable is made.
    save: (send) =>
      write((merged, newest) =>
        send({
          command: "save-variable",
          orchestrationId,
          ...(newest && { variableId: newest.id, version: newest.version }),
          variableName: merged.name.trim(),
          variableKind: merged.kind,
          storedValue: merged.value.text,
          variableDescription: merged.description,
        }),
      ),
    inlineError: true,
    onSuccess: onClose,
  });
  const isSecret = kind === "SECRET_REFERENCE";
  // Holds only if the stored variable is a secret already. A plain value that is switched to
  // secret and then emptied has nothing to keep, so it still needs a value.
  const keepsValue = isSecret && variable?.kind === "SECRET_REFERENCE";
  const nameError = variableNameError(name, props, t);
  // Whitespace alone counts as missing, but the text itself is sent untrimmed, so spaces around a
  // real value survive.
  const valueError =
    value.trim() === "" && !keepsValue ? t("orchestration.variables.valueRequired") : undefined;

  // Errors stay hidden until the first attempt, then follow each keystroke. The argument of
  // `mutate` merely names the command; the content is put together in `save` above.
  function submit(): void {
    setChecked(true);
    if (!nameError && !valueError) saving.mutate({ command: "save-variable" });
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
      <VariableNameField
        error={isChecked ? nameError : undefined}
        value={name}
        onValueChange={(next) => change({ name: next })}
      />
      <SegmentedControl
        aria-label={t("orchestration.variables.value")}
        className="mb-3"
        value={kind}
        onValueChange={(next) => change({ kind: next })}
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
            onChange={({ currentTarget }) => change({ value: currentTarget.value })}
          />
        ) : (
          <Textarea
            autoGrow
            rows={1}
            maxLength={100_000}
            value={value}
            onValueChange={(next) => change({ value: next })}
          />
        )}
      </Field>
      <Field label={t("common.description")}>
        <Input maxLength={1000} value={description} onValueChange={(next) => change({ description: next })} />
      </Field>
    </FormDialog>
  );
}
