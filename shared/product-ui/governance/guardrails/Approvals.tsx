/*
 * Lists the approvals that wait and lets an administrator decide several of them with one written
 * reason. Ticking a step stores its id, the bar below the list appears while a listed step is
 * ticked, and both buttons send their decision through the same mutation. The reason is a text
 * draft under `draftKey`, whereas the ticks are plain component state and go when the component
 * unmounts.
 */
import {
  governanceApprovalFailureTranslationKey,
  MAX_EVIDENCE_LENGTH,
  type GovernanceApproval,
} from "@corvane/client-sdk/governance/approvals.ts";
import CircleCheckBig from "lucide-react/icons/circle-check-big";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { useTextDraft } from "../../data/drafts.ts";
import { useDraftMutation } from "../../data/useDraftMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { GovernanceApi } from "../api.ts";
import { ReviewedStep } from "./ReviewedStep.tsx";
import { GUARDRAILS_KEY } from "./useRuleEdit.ts";

interface ApprovalsProps {
  readonly api: Pick<GovernanceApi, "resolveApproval" | "loadReviewedStep">;
  readonly approvals: readonly GovernanceApproval[];
  /** Names the account and the workspace. */
  readonly draftKey: string;
}

export function Approvals({ api, approvals, draftKey }: ApprovalsProps) {
  const t = useTranslate();
  const [ticked, setTicked] = useState<readonly string[]>([]);
  const [reason = "", setReason] = useTextDraft(draftKey);
  // One that somebody else has decided is no longer in the list.
  const chosen = approvals.map(({ id }) => id).filter((id) => ticked.includes(id));

  const decide = useDraftMutation(
    draftKey,
    async (decision: "approve" | "reject") => {
      // The first id names the approval to resolve, and the whole list goes along with it. The
      // order is that of the list, not of the clicks: ticking b and then a, with a listed first,
      // sends a and [a, b].
      const [first] = chosen;
      if (first !== undefined) await api.resolveApproval(first, decision, reason.trim(), chosen);
      return decision;
    },
    {
      invalidates: [GUARDRAILS_KEY],
      errors: (failure, translate) => translate(governanceApprovalFailureTranslationKey(failure)),
      onSuccess: (decision) => {
        productToast.success(
          t(
            decision === "approve"
              ? "governance.notice.approvalApproved"
              : "governance.notice.approvalRejected",
          ),
        );
        setTicked([]);
        // Undefined makes the field fall back to blank, so the reason isn't carried over to the
        // next decision. Both resets wait for success: after a failure the ticks and the text are
        // still there for another try.
        setReason(undefined);
      },
    },
  );

  if (approvals.length === 0) {
    return (
      <EmptyState
        icon={CircleCheckBig}
        title={t("guardrails.noApprovals")}
        description={t("guardrails.noApprovalsDescription")}
      />
    );
  }
  // Builds on `chosen` and not on `ticked`, so a click also drops ids that have left the list.
  // With a and b ticked and b gone since, clicking c stores [a, c].
  const toggle = (id: string) =>
    setTicked(chosen.includes(id) ? chosen.filter((each) => each !== id) : [...chosen, id]);
  // A reason of spaces doesn't count, as it would be trimmed to nothing. While one decision is on
  // its way both buttons are off, so an approval can't be followed by a rejection of the same
  // steps.
  const isReady = reason.trim() !== "" && !decide.isPending;
  return (
    <>
      <ul className="flex min-h-0 grow flex-col gap-3 overflow-y-auto px-6 py-3">
        {approvals.map((approval) => (
          <li key={approval.id} className="shrink-0">
            <ReviewedStep
              api={api}
              approval={approval}
              isChosen={chosen.includes(approval.id)}
              onToggle={() => toggle(approval.id)}
            />
          </li>
        ))}
      </ul>
      {chosen.length > 0 && (
        <div className="flex shrink-0 items-center gap-2 border-t border-line px-6 py-3">
          <span className="shrink-0 font-medium">{t("guardrails.selected", { count: chosen.length })}</span>
          <Input
            aria-label={t("guardrails.reason")}
            placeholder={t("guardrails.reasonPlaceholder")}
            maxLength={MAX_EVIDENCE_LENGTH}
            value={reason}
            onValueChange={(text) => setReason(text || undefined)}
          />
          <Button sends disabled={!isReady} onClick={() => decide.mutate("reject")}>
            {t("guardrails.reject")}
          </Button>
          <Button tone="primary" disabled={!isReady} onClick={() => decide.mutate("approve")}>
            {t("guardrails.approve")}
          </Button>
        </div>
      )}
    </>
  );
}
