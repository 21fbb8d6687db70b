/*
 * Binds a trigger's runs to the current actor, at a version chosen from the published ones.
 * useSharedEdit holds the edit against the trigger and gives the merged fields with the version to
 * write; useWriteForm runs the save and closes the dialog. Submitting first loads the
 * organization's members, because the call needs the version of the actor's own membership.
 */
import { rejectWithRefusal } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import type { OrchestrationTrigger } from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { useState } from "react";
import { labelsOf } from "../../components/forms/choice.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";

/**
 * One page is loaded, so the select offers at most 50 published versions and the active one.
 */
const LISTED_VERSIONS = 50;
/**
 * Stands for a trigger without a snapshotId, because the select needs a value for that choice too.
 */
const ACTIVE = "";

/**
 * Gives the trigger the same shape as the edited fields, so useSharedEdit can set the two side by
 * side.
 */
const fieldsOf = ({ snapshotId = ACTIVE, runAsActorId }: OrchestrationTrigger) => ({
  snapshotId,
  runAsActorId,
});

/** Takes a trigger's runs upon oneself, with the version that they keep to. Nobody can do it for others. */
export function RunAsDialog({
  trigger,
  onClose,
}: {
  readonly trigger: OrchestrationTrigger;
  readonly onClose: () => void;
}) {
  const { id, definitionId, runAsActorId, snapshotId = ACTIVE } = trigger;
  const t = useTranslate();
  const locale = useLocale();
  const nameOf = useMemberNames();
  const { actorId, api, organization } = useOrchestrationsScreen();
  // Until somebody chooses, the value follows the trigger's snapshotId, also when the trigger
  // changes meanwhile.
  const [chosen = snapshotId, setChosen] = useState<string>();
  const versions = useQuery({
    key: [ORCHESTRATIONS, "versions", definitionId, "choices"],
    load: () =>
      api.loadPublishedVersionPage(definitionId, "", 1, LISTED_VERSIONS, locale, undefined, undefined),
  });
  // The active version comes first and is there even while the list loads or after it fails.
  const choices = [
    { value: ACTIVE, label: t("orchestration.triggers.activeVersion") },
    ...(versions.data?.items ?? []).map((each) => ({
      value: each.snapshotId,
      label: t("orchestration.versions.name", { version: each.number }),
    })),
  ];
  const nameOfMember = (memberId: string | undefined) => nameOf(memberId, t("actorPicker.type.MEMBER"));
  // runAsActorId isn't a choice: whoever submits puts in their own id.
  const write = useSharedEdit(
    trigger,
    { snapshotId: chosen, runAsActorId: actorId },
    {
      fieldsOf,
      reloads: [[ORCHESTRATIONS, "triggers"]],
      labels: {
        snapshotId: [t("orchestration.triggers.version"), (each) => labelsOf(choices, [each]).join("")],
        runAsActorId: [t("orchestration.triggers.runAs"), nameOfMember],
      },
    },
  );
  const form = useWriteForm(
    async () => {
      // Loaded at submit and not when the dialog opens, so that grantVersion is recent. An actor
      // who isn't among the members gets 0.
      const { members } = await organization.loadOrganizationSnapshot();
      const grantVersion = members.find((member) => member.actorId === actorId)?.version ?? 0;
      // snapshotId comes from the merge and version from write, not from the trigger in the props.
      return write((merged, { version }) =>
        api
          .bindTriggerRunAs(
            id,
            version,
            { snapshotId: merged.snapshotId, grantId: actorId, grantVersion },
            locale,
          )
          .catch(rejectWithRefusal),
      );
    },
    {
      onClose,
      invalidates: [[ORCHESTRATIONS, "triggers"]],
      successMessage: t("orchestration.operationCompleted"),
      errors: failureSentence,
    },
  );
  // The form's own error goes before this one.
  const loadError = versions.error === undefined ? undefined : failureSentence(versions.error, t);
  return (
    <FormDialog
      {...form}
      title={t("orchestration.triggers.runAsMe")}
      description={
        runAsActorId === actorId
          ? t("orchestration.triggers.runsAsMe")
          : t("orchestration.triggers.runAsHint", { name: nameOfMember(runAsActorId) })
      }
      error={form.error ?? loadError}
      submitDisabled={versions.isPending}
    >
      <Field label={t("orchestration.triggers.version")}>
        <Select value={chosen} onValueChange={setChosen} choices={choices} />
      </Field>
    </FormDialog>
  );
}
