/*
 * Loads who may start one orchestration, lets the scope and the named members be changed, and
 * saves both under a version check. Edits lie over the loaded record as a partial change, and the
 * combination feeds the controls as well as the shared edit. On submit the shared edit supplies
 * merged fields and the newest record, whose version goes along with the update. Without
 * permission to manage, the dialog can be read but not submitted.
 */
import {
  USAGE_SCOPES,
  type OrchestrationUsageAccess,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { rejectWithRefusal } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import { useState } from "react";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { labelsOf } from "../../components/forms/choice.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useMemberChoices } from "../../components/identity/useMemberChoices.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";

type AccessFields = Pick<OrchestrationUsageAccess, "scope" | "memberIds">;

/**
 * Reduces a record to the two editable fields. While nothing is loaded it gives the scope
 * WORKSPACE and no members, so the code below never meets an undefined field.
 */
const accessOf = (access: OrchestrationUsageAccess | undefined): AccessFields => ({
  scope: access?.scope ?? "WORKSPACE",
  memberIds: access?.memberIds ?? [],
});

/** Who may start an orchestration. */
export function UsageAccessDialog({
  orchestrationId,
  onClose,
}: {
  readonly orchestrationId: string;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const locale = useLocale();
  const format = useFormat();
  const { api } = useOrchestrationsScreen();
  const members = useMemberChoices();
  // Used by both the query and the shared edit, so both read the same record in the same language.
  const load = () => api.loadUsageAccess(orchestrationId, locale);
  const stored = useQuery({ key: [ORCHESTRATIONS, "usage-access", orchestrationId], load });
  // Compared with true so that a pending or failed load counts as no permission and keeps the
  // controls and the submit button disabled.
  const canManage = stored.data?.canManage === true;
  // Changing the scope leaves `memberIds` alone, so members picked under SPECIFIED are still there
  // after a detour to another scope.
  const [change, setChange] = useState<Partial<AccessFields>>({});
  const access = { ...accessOf(stored.data), ...change };
  const { scope, memberIds } = access;
  // The record type allows undefined because this hook runs before the load has finished;
  // `accessOf` copes with that.
  const write = useSharedEdit<OrchestrationUsageAccess | undefined, AccessFields>(stored.data, access, {
    fieldsOf: accessOf,
    load,
    labels: {
      scope: [t("orchestration.access.title"), (value) => t(`orchestration.access.${value}`)],
      memberIds: [t("orchestration.access.members"), (ids) => format.list(labelsOf(members, ids))],
    },
  });
  // `expectedVersion` comes from the newest record, or is 0 when there is none. The member list is
  // copied because the merged one is read-only.
  const form = useWriteForm(
    () =>
      write((merged, newest) =>
        api
          .updateUsageAccess(
            orchestrationId,
            { ...merged, memberIds: [...merged.memberIds], expectedVersion: newest?.version ?? 0 },
            locale,
          )
          .catch(rejectWithRefusal),
      ),
    {
      onClose,
      invalidates: [[ORCHESTRATIONS, "usage-access", orchestrationId]],
      successMessage: t("orchestration.access.saved"),
      errors: failureSentence,
    },
  );
  // A failed load is shown in the place of the form's own error, which takes precedence when both
  // exist.
  const loadError = stored.error === undefined ? undefined : failureSentence(stored.error, t);
  // SPECIFIED with no members cannot be submitted, while one member is enough. For other scopes
  // the length of the list does not matter.
  return (
    <FormDialog
      {...form}
      title={t("orchestration.access.title")}
      description={t("orchestration.access.hint")}
      error={form.error ?? loadError}
      submitDisabled={!canManage || (scope === "SPECIFIED" && memberIds.length === 0)}
    >
      {stored.isPending ? (
        <Skeleton className="h-8" />
      ) : (
        <>
          <Field label={t("orchestration.access.title")}>
            <Select
              disabled={!canManage}
              value={scope}
              onValueChange={(next) => setChange({ ...change, scope: next })}
              choices={USAGE_SCOPES.map((value) => ({ value, label: t(`orchestration.access.${value}`) }))}
            />
          </Field>
          {scope === "SPECIFIED" && (
            <Field label={t("orchestration.access.members")}>
              <Combobox
                multiple
                disabled={!canManage}
                choices={members}
                value={memberIds}
                onValueChange={(next) => setChange({ ...change, memberIds: next })}
              />
            </Field>
          )}
        </>
      )}
    </FormDialog>
  );
}
