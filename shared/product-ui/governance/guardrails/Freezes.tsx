/*
 * Shows the history of freezes and asks for a reason when one is started or ended. `Freezes`
 * renders the incidents in the order in which they come. `FreezeDialog` sends the operation with
 * the trimmed reason, and on success the data under `GUARDRAILS_KEY` is invalidated and the dialog
 * closes.
 */
import {
  governanceIncidentFailureTranslationKey,
  MAX_EVIDENCE_LENGTH,
  type GovernanceIncident,
} from "@corvane/client-sdk/governance/approvals.ts";
import Snowflake from "lucide-react/icons/snowflake";
import { useState } from "react";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { GovernanceApi } from "../api.ts";
import { GUARDRAILS_KEY } from "./useRuleEdit.ts";

export function Freezes({ incidents }: { readonly incidents: readonly GovernanceIncident[] }) {
  const [t, format] = [useTranslate(), useFormat()];
  if (incidents.length === 0) {
    return (
      <EmptyState
        icon={Snowflake}
        title={t("guardrails.noFreezes")}
        description={t("guardrails.noFreezesDescription")}
      />
    );
  }
  // `version` is the key, so it has to be unique among the incidents. `frozen` tells which way an
  // entry went: true is the start of a freeze, false its end. The evidence keeps its own line
  // breaks and wraps long words.
  return (
    <ul className="min-h-0 grow divide-y divide-line overflow-y-auto px-6">
      {incidents.map(({ version, frozen, evidence, changedAt }) => (
        <li key={version} className="flex items-start gap-3 py-3">
          <Badge tone={frozen ? "danger" : "success"}>
            {t(frozen ? "guardrails.wasFrozen" : "guardrails.wasLifted")}
          </Badge>
          <p className="min-w-0 grow break-words whitespace-pre-wrap">{evidence}</p>
          <time dateTime={changedAt} className="shrink-0 text-sm text-muted">
            {format.dateTime(changedAt)}
          </time>
        </li>
      ))}
    </ul>
  );
}

interface FreezeDialogProps {
  readonly api: Pick<GovernanceApi, "changeIncident">;
  readonly operation: "freeze" | "resolve";
  readonly onClose: () => void;
}

/** Names what happens, and asks why. */
export function FreezeDialog({ api, operation, onClose }: FreezeDialogProps) {
  const t = useTranslate();
  // Plain state, unlike the drafted reason of an approval. The page mounts the dialog anew for
  // each operation, so the field starts blank and unsent text is gone after closing.
  const [reason, setReason] = useState("");
  // Selects the wording of the whole dialog and its success message. It also marks the form as
  // dangerous for a freeze, but not for lifting one.
  const isFreeze = operation === "freeze";
  // `onClose` is tied to success alone. When the request fails, the dialog stays open with the
  // error text in the form and the reason untouched, so it can be sent again.
  const change = useMutation(() => api.changeIncident(operation, reason.trim()), {
    invalidates: [GUARDRAILS_KEY],
    inlineError: true,
    errors: (failure, translate) => translate(governanceIncidentFailureTranslationKey(failure)),
    successMessage: t(isFreeze ? "governance.notice.incidentFrozen" : "governance.notice.incidentResolved"),
    onSuccess: onClose,
  });
  return (
    <FormDialog
      title={t(isFreeze ? "guardrails.freeze" : "guardrails.lift")}
      description={t(isFreeze ? "guardrails.freezeDescription" : "guardrails.liftDescription")}
      submitLabel={t(isFreeze ? "guardrails.freeze" : "guardrails.lift")}
      dangerous={isFreeze}
      busy={change.isPending}
      submitDisabled={reason.trim() === ""}
      error={change.errorText}
      onSubmit={() => change.mutate()}
      onClose={onClose}
    >
      <Field label={t("guardrails.reason")}>
        <Input autoFocus maxLength={MAX_EVIDENCE_LENGTH} value={reason} onValueChange={setReason} />
      </Field>
    </FormDialog>
  );
}
