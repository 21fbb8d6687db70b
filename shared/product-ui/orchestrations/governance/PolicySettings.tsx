/*
 * Turns the workspace policy into an editable form and saves it as one command. The stored policy
 * becomes form values, edits are laid over them in `changes`, and the rows of POLICY_SECTIONS are
 * drawn by `Control` according to their kind. Submitting checks the combined values first; if they
 * pass, the shared edit hands over merged values together with the newest policy, and `policyForm`
 * builds the command from both. Deleting expired data runs as a command of its own, after a
 * confirmation, and takes no part in the save.
 */
import type { WorkbenchModelOption } from "@corvane/client-sdk/modelProviders/options.ts";
import type {
  OrchestrationWorkspacePolicy,
  PolicyAuditCategory,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import type { MessageKey, Translate } from "@corvane/localization";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { FormError } from "../../components/forms/FormError.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { useMemberChoices } from "../../components/identity/useMemberChoices.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { modelChoiceValue } from "../../models/modelChoices.tsx";
import { SaveBar } from "../../productSettings/SaveBar.tsx";
import {
  CommandRefused,
  ORCHESTRATIONS,
  useOrchestrationCommand,
} from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import {
  numberRulesOf,
  POLICY_SECTIONS,
  policyForm,
  policyFormErrors,
  policyFormValues,
  policyRows,
  type PolicyFormValues,
  type PolicyRow,
} from "./policyForm.ts";

type Value = PolicyFormValues[string];

/**
 * `value` is loosely typed because its shape depends on `row.kind`. `Control` casts it, relying on
 * `policyFormValues` for text in number, cost, choice and source rows, and for lists in member
 * rows.
 */
interface ControlProps {
  readonly row: PolicyRow;
  readonly value: Value | undefined;
  readonly models: readonly WorkbenchModelOption[];
  readonly onChange: (value: Value) => void;
}

function Control({ row, value, models, onChange }: ControlProps) {
  const t = useTranslate();
  // Read before the switch although only "members" rows use it, since hooks must run in the same
  // order on each render.
  const members = useMemberChoices();
  switch (row.kind) {
    case "number":
    case "usd":
      // The value stays text while it is typed, so a half-finished or empty entry is kept as it
      // is. `numberRulesOf` supplies min, max and step here and also feeds `policyFormErrors`,
      // which does the blocking because the form is `noValidate`.
      return (
        <Input
          required
          type="number"
          className="w-36 min-w-0!"
          {...numberRulesOf(row)}
          value={value as string}
          onValueChange={onChange}
        />
      );
    case "switch":
      return <Switch checked={value === true} onCheckedChange={onChange} />;
    case "choice":
      return (
        <Select
          className="w-64"
          value={value as string}
          onValueChange={onChange}
          choices={row.values.map((each) => ({
            value: each as string,
            label: t(`orchestration.policy.option.${each}`),
          }))}
        />
      );
    case "sources":
      return <Textarea autoGrow rows={2} value={value as string} onValueChange={onChange} />;
    case "members":
      return (
        <Combobox
          multiple
          className="w-64"
          choices={members}
          value={value as string[]}
          onValueChange={onChange}
        />
      );
    case "models":
      // One value carries two decisions: false means the default models, a list means chosen ones.
      // Picking CHOSEN sets an empty list, which is not false, so the second control appears with
      // nothing selected. Picking DEFAULT puts false in place of the list, and the models chosen
      // until then are dropped.
      return (
        <div className="flex w-64 flex-col gap-2">
          <Select
            value={value === false ? "DEFAULT" : "CHOSEN"}
            onValueChange={(next) => onChange(next === "DEFAULT" ? false : [])}
            choices={(["DEFAULT", "CHOSEN"] as const).map((each) => ({
              value: each,
              label: t(`orchestration.policy.option.${each}`),
            }))}
          />
          {value !== false && (
            <Combobox
              multiple
              choices={models.map(({ provider, model, displayName }) => ({
                value: modelChoiceValue(provider, model),
                label: displayName,
                description: provider,
              }))}
              value={value as string[]}
              onValueChange={onChange}
            />
          )}
        </div>
      );
  }
}

/**
 * Gives the short text for a value in the labels of the shared edit. Once booleans and texts are
 * ruled out only lists remain, so a list of three members reads "3". Options of a choice are
 * translated; numbers, costs and sources appear as typed.
 */
function valueText(row: PolicyRow, value: Value, t: Translate): string {
  if (typeof value === "boolean") return t(value ? "common.on" : "common.off");
  if (typeof value !== "string") return String(value.length);
  return row.kind === "choice"
    ? t(`orchestration.policy.option.${value as (typeof row.values)[number]}`)
    : value;
}

/**
 * A row without an entry here gets no description, as the lookup yields undefined.
 */
const hints: Partial<Record<PolicyRow["name"], MessageKey>> = {
  perRunCostLimitMicros: "orchestration.policy.noLimit",
  monthlyCostLimitMicros: "orchestration.policy.noLimit",
  webhookSourceCidrs: "orchestration.policy.sourcesHint",
};

/** The rules of all orchestrations in the workspace. What has been changed stays until it is saved. */
export function PolicySettings({
  policy,
  models,
}: {
  readonly policy: OrchestrationWorkspacePolicy;
  readonly models: readonly WorkbenchModelOption[];
}) {
  const t = useTranslate();
  const confirm = useConfirm();
  const { UncountedModels } = useOrchestrationsScreen();
  // Holds just the fields that were touched, so an untouched one keeps following the `policy`
  // prop. Controls add to it through an updater function, which keeps two changes made before the
  // next render from overwriting each other.
  const [changes, setChanges] = useState<PolicyFormValues>({});
  // Errors stay hidden until the first attempt to save. From then on they are worked out anew on
  // each render, so a message goes away as soon as its field is corrected.
  const [isChecked, setChecked] = useState(false);
  const stored = policyFormValues(policy);
  // The order matters: `changes` comes last and wins over the stored value.
  const values = { ...stored, ...changes };
  // Cost values are texts in dollars, hence the conversion: "0" counts as no limit, "0.5" as one.
  // It follows unsaved edits too, so the block under the COST rows reacts while typing.
  const hasCostLimit = policyRows.some(({ kind, name }) => kind === "usd" && Number(values[name]) > 0);
  // Compared as JSON because lists are built anew on each render and would never be identical by
  // reference. A field changed from "10" to "12" and back to "10" is still in `changes` but no
  // longer counts as dirty.
  const isDirty = Object.entries(changes).some(
    ([name, value]) => JSON.stringify(value) !== JSON.stringify(stored[name]),
  );
  // `fieldsOf` brings a policy into the same shape as `values`, so stored and edited fields can be
  // compared name by name. The labels pair each field's title with a way to put its value into
  // words.
  const write = useSharedEdit<OrchestrationWorkspacePolicy, PolicyFormValues>(policy, values, {
    fieldsOf: policyFormValues,
    reloads: [[ORCHESTRATIONS, "policy"]],
    labels: Object.fromEntries(
      policyRows.map((row) => [
        row.name,
        [t(`orchestration.policy.${row.name}`), (value: Value) => valueText(row, value, t)] as const,
      ]),
    ),
  });
  const saving = useOrchestrationCommand({
    // The version and the kept rules are taken from `newest`, not from the `policy` prop, which
    // may be older by the time of saving.
    save: (send) => write((merged, newest) => send(policyForm(merged, newest))),
    inlineError: true,
    // With the edits cleared the controls show the `policy` prop again, and the next round of
    // editing starts without error messages.
    onSuccess() {
      setChanges({});
      setChecked(false);
    },
  });
  const cleaning = useOrchestrationCommand();
  const errors = isChecked ? policyFormErrors(values, t) : {};
  // Only a CommandRefused has a result whose flags point to a field. After another kind of failure
  // this is undefined and no row is marked.
  const refused = saving.failure?.error instanceof CommandRefused ? saving.failure.error.result : undefined;

  // A hidden member list stays in `values`, so switching the scope away from SPECIFIED and back
  // brings the same members up again.
  const isShown = (row: PolicyRow) => row.kind !== "members" || values[row.scope] === "SPECIFIED";
  const errorOf = ({ name }: PolicyRow) => {
    const isRefused =
      (name === "accessMemberIds" && refused?.workspacePolicyAccessMemberInvalid) ||
      (name === "webhookMemberIds" && refused?.workspacePolicyWebhookMemberInvalid);
    // The check made here wins over the refusal, so a row shows one message at a time.
    return errors[name] ?? (isRefused ? refused?.message : undefined);
  };
  const cleanUp = async () => {
    const isSure = await confirm({
      title: t("orchestration.settings.cleanup"),
      description: t("orchestration.settings.cleanupHint"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
    // Uses a mutation separate from `saving`, so the delete button and the save bar show their
    // busy states independently.
    if (isSure) cleaning.mutate({ command: "cleanup-expired-data" });
  };

  return (
    <form
      noValidate
      className="relative flex shrink-0 flex-col gap-7"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault();
        // The new state is seen on the next render, and `errors` may still be empty in this one.
        // That is why the check below calls `policyFormErrors` directly instead of reading
        // `errors`.
        setChecked(true);
        if (Object.keys(policyFormErrors(values, t)).length === 0)
          saving.mutate({ command: "save-workspace-policy" });
      }}
    >
      {POLICY_SECTIONS.map(([group, rows]) => (
        <SettingsSection
          key={group}
          title={t(`orchestration.settings.group.${group satisfies PolicyAuditCategory}`)}
        >
          {rows.filter(isShown).map((row) => {
            const hint = hints[row.name];
            return (
              <SettingsRow
                key={row.name}
                label={t(`orchestration.policy.${row.name}`)}
                description={hint && t(hint)}
                error={errorOf(row)}
                stacked={row.kind === "sources"}
              >
                <Control
                  row={row}
                  models={models}
                  value={values[row.name]}
                  onChange={(value) => setChanges((known) => ({ ...known, [row.name]: value }))}
                />
              </SettingsRow>
            );
          })}
          {group === "COST" && <div className="p-3 empty:hidden">{hasCostLimit && <UncountedModels />}</div>}
          {group === "RETENTION" && (
            <SettingsRow
              label={t("orchestration.settings.cleanup")}
              description={t("orchestration.settings.cleanupHint")}
            >
              <Button busy={cleaning.isPending} onClick={() => void cleanUp()}>
                {t("common.delete")}
              </Button>
            </SettingsRow>
          )}
        </SettingsSection>
      ))}
      <FormError text={saving.errorText} />
      <SaveBar
        label={t("common.save")}
        dirty={isDirty}
        busy={saving.isPending}
        invalid={!isDirty}
        onDiscard={() => {
          // Dropping the edits returns the controls to the stored values. The mutation is reset
          // with them, so that a refusal does not outlast the edits it was about.
          setChanges({});
          saving.reset();
        }}
      />
    </form>
  );
}
