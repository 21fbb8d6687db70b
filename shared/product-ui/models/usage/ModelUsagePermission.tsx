/*
 * Lets somebody choose who may use a model, from a button that shows the stored scope. A click
 * copies the stored permission into `target`, and the dialog is mounted only while `target` is
 * set, so its fields start afresh each time. The dialog gives `useSharedEdit` both that starting
 * point and the edited fields, and `mergedSave` turns the outcome into an action. `useModelAction`
 * runs it and closes the dialog on success.
 */
import {
  MODEL_USAGE_SCOPES,
  storedModelUsagePermission,
  type ModelUsagePermission,
} from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import Lock from "lucide-react/icons/lock";
import Users from "lucide-react/icons/users";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { labelsOf } from "../../components/forms/choice.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { RadioGroup } from "../../components/forms/RadioGroup.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { modelUsagePermissionForm, type ModelUsageTarget } from "../forms.ts";
import { mergedSave } from "../providers/mergedSave.ts";
import type { ProductModelProviderRecord } from "../records.ts";
import { useModelAction, useModelScreen } from "../screenContext.ts";

interface DialogProps {
  /** With the permission as it was when the dialog opened. */
  readonly target: ModelUsageTarget;
  readonly description: string;
  readonly onClose: () => void;
}

/** The members belong to the scope, so both are one field. */
const fieldsOf = ({ scope, memberIds }: Pick<ModelUsagePermission, "scope" | "memberIds">) => ({
  access: { scope, memberIds },
});

function ModelUsagePermissionDialog({ target, description, onClose }: DialogProps) {
  const t = useTranslate();
  const format = useFormat();
  const { actions, loadMembers } = useModelScreen();
  const { run, busy, error } = useModelAction();
  const [scope, setScope] = useState(target.scope);
  // Keeps the picked members while another scope is selected, so going back to `MEMBERS` brings
  // them back. The filtering below works on a copy and leaves this state alone.
  const [chosen, setChosen] = useState(target.memberIds);
  const members = useQuery({
    key: ["modelProviders", "members"],
    load: loadMembers,
  });
  // Those who have left the workspace drop out.
  const memberIds =
    scope === "MEMBERS" ? chosen.filter((id) => members.data?.some(({ actorId }) => actorId === id)) : [];
  // `||` rather than `??`, so that an empty display name also falls back to the email address.
  const choices = (members.data ?? []).map(({ actorId, displayName, email }) => ({
    value: actorId,
    label: displayName || email,
    description: email,
  }));
  // The same fields are passed twice. With `a` and `b` picked and `b` no longer a member, the
  // second argument holds only `a`, while `chosen` still holds both. The two also differ while the
  // members are loading, when `memberIds` is empty whatever was picked. For a scope other than
  // `MEMBERS` both lists are empty.
  const write = useSharedEdit<ModelUsagePermission, ReturnType<typeof fieldsOf>>(
    target,
    fieldsOf({ scope, memberIds }),
    {
      fieldsOf,
      chosen: fieldsOf({ scope, memberIds: scope === "MEMBERS" ? chosen : [] }),
      async load() {
        // Reading goes through the same action as saving, told apart by "get" and "save". An
        // answer without a permission, such as an error, falls back to the one the dialog opened
        // with.
        const stored = await actions.usagePermissionAction(modelUsagePermissionForm(target, "get"));
        return stored.permission ?? target;
      },
      labels: {
        access: [
          t("models.usage.action"),
          (access) =>
            [t(`models.usage.scope.${access.scope}`), format.list(labelsOf(choices, access.memberIds))]
              .filter(Boolean)
              .join(" · "),
        ],
      },
    },
  );
  // The order of the spreads matters: `access` must follow `target`, or the old scope and members
  // would overwrite the edited ones. `version` comes from the callback's second argument and
  // replaces the one in `target`.
  const save = mergedSave(
    write,
    actions.usagePermissionAction,
    ({ access }, { version }) => modelUsagePermissionForm({ ...target, ...access, version }, "save"),
    t,
  );
  // `run` requires a form, but the fields to save are built in the callback above, so this one
  // starts empty. Errors appear inside the dialog and not also as a toast.
  const submit = () =>
    run(save, new FormData(), {
      inlineError: true,
      successMessage: t("models.usage.saved"),
      onSuccess: onClose,
    });
  // With `MEMBERS`, submitting stays disabled until at least one picked person is found among the
  // loaded members. That rules out saving an empty list, also while the members are loading or
  // have failed to load.
  return (
    <FormDialog
      title={t("models.usage.action")}
      description={description}
      busy={busy}
      error={error}
      submitDisabled={scope === "MEMBERS" && memberIds.length === 0}
      onSubmit={submit}
      onClose={onClose}
    >
      <RadioGroup
        aria-label={t("models.usage.action")}
        className="mb-4"
        value={scope}
        onValueChange={setScope}
        choices={MODEL_USAGE_SCOPES.map((value) => ({ value, label: t(`models.usage.scope.${value}`) }))}
      />
      {scope === "MEMBERS" && (
        <Field
          label={t("models.usage.members")}
          description={t("models.usage.membersHint")}
          error={members.error === undefined ? undefined : t("models.usage.failed")}
        >
          <Combobox
            multiple
            loading={members.isPending}
            value={memberIds}
            onValueChange={setChosen}
            choices={choices}
          />
        </Field>
      )}
    </FormDialog>
  );
}

interface ModelUsagePermissionButtonProps {
  readonly provider: string;
  readonly capability: string;
  readonly model: string;
  readonly name: string;
  readonly settings: ProductModelProviderRecord["settings"];
  readonly connectionName?: string | undefined;
}

export function ModelUsagePermissionButton({
  provider,
  capability,
  model,
  name,
  settings,
  connectionName,
}: ModelUsagePermissionButtonProps) {
  const t = useTranslate();
  // Holds the permission as it was at the click. Settings that change while the dialog is open
  // update the button but not this starting point.
  const [target, setTarget] = useState<ModelUsageTarget>();
  // Read from the settings at each render, so the icon, colour and title follow a saved change
  // once the new settings arrive.
  const permission = storedModelUsagePermission(settings["modelUsagePermissions"], model);
  const isRestricted = permission.scope !== "WORKSPACE";
  return (
    <>
      <Button
        tone="ghost"
        size="compact"
        icon={isRestricted ? Lock : Users}
        title={t(`models.usage.scope.${permission.scope}`)}
        className={isRestricted ? "text-warning-ink" : "text-muted"}
        onClick={() => setTarget({ ...permission, provider, capability, modelId: model })}
      >
        {t("models.usage.action")}
      </Button>
      {target && (
        <ModelUsagePermissionDialog
          target={target}
          description={[connectionName, name].filter(Boolean).join(" · ")}
          onClose={() => setTarget(undefined)}
        />
      )}
    </>
  );
}
