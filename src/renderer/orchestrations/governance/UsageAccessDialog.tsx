/*
 * Loads who may start one orchestration, lets the user edit that and saves it as a form. The
 * stored answer and the unsaved edits are kept apart and merged at each render, so the fields and
 * the request are built from the same values. The version that was loaded goes back with the save,
 * and a successful save invalidates the query that the dialog reads from.
 */
import {
  USAGE_SCOPES,
  type OrchestrationUsageAccess,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { Skeleton } from "@corvane/product-ui/components/feedback/Skeleton.tsx";
import { Combobox } from "@corvane/product-ui/components/forms/Combobox.tsx";
import { Field } from "@corvane/product-ui/components/forms/Field.tsx";
import { Select } from "@corvane/product-ui/components/forms/Select.tsx";
import { useMemberChoices } from "@corvane/product-ui/components/identity/useMemberChoices.tsx";
import { FormDialog } from "@corvane/product-ui/components/overlays/FormDialog.tsx";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useWriteForm } from "@corvane/product-ui/data/useWriteForm.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useState } from "react";
import { useWorkspaceBridge } from "../../data/pageContext.ts";
import { ORCHESTRATIONS } from "../pages/commands.ts";
import { failureSentence } from "../pages/mutationError.ts";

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
  const { orchestrations: api } = useWorkspaceBridge();
  const members = useMemberChoices();
  // The same key stands in `invalidates` below; the two must stay equal, or a save would leave the
  // old answer in the cache.
  const stored = useQuery({
    key: [ORCHESTRATIONS, "usage-access", orchestrationId],
    load: () => api.loadUsageAccess(orchestrationId, locale),
  });
  // Holds only what the user has touched. An empty object means that the stored values show
  // through.
  const [change, setChange] = useState<Partial<Pick<OrchestrationUsageAccess, "scope" | "memberIds">>>({});
  // Edits win over stored values, and stored values over the defaults. With WORKSPACE at version 7
  // stored and only the scope changed to SPECIFIED, the result is SPECIFIED, the stored members
  // and version 7. Until data is there, `canManage` is false, so the placeholder version 0 can't
  // be submitted.
  const { scope, memberIds, version, canManage } = {
    ...(stored.data ?? { scope: "WORKSPACE" as const, memberIds: [], version: 0, canManage: false }),
    ...change,
  };
  const form = useWriteForm(
    () =>
      api.updateUsageAccess(
        orchestrationId,
        { scope, memberIds: [...memberIds], expectedVersion: version },
        locale,
      ),
    {
      onClose,
      invalidates: [[ORCHESTRATIONS, "usage-access", orchestrationId]],
      successMessage: t("orchestration.access.saved"),
      errors: failureSentence,
    },
  );
  // Shown only while the form has no error of its own, since that one is about the user's latest
  // attempt.
  const loadError = stored.error === undefined ? undefined : failureSentence(stored.error, t);
  // Saving needs the right to manage and, for SPECIFIED, at least one member. Members stay in
  // `change` when the scope is switched away, so switching back shows them again.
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
