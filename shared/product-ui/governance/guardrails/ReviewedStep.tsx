/*
 * Renders one waiting approval as a card and loads its reviewed step when it names files. The card
 * is built from the approval alone until the loaded step is there. Whether it's chosen is up to
 * the parent, which hears of a click through `onToggle`.
 */
import { namesFiles, reviewedApprovalCard } from "@corvane/client-sdk/executions/approvalCard.ts";
import type { GovernanceApproval } from "@corvane/client-sdk/governance/approvals.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { ActionCardFrame } from "../../permissions/ActionCardFrame.tsx";
import type { GovernanceApi } from "../api.ts";

interface ReviewedStepProps {
  readonly api: Pick<GovernanceApi, "loadReviewedStep">;
  readonly approval: GovernanceApproval;
  readonly isChosen: boolean;
  readonly onToggle: () => void;
}

/** One that waits for an administrator, with what is in the files that it uses. */
export function ReviewedStep({ api, approval, isChosen, onToggle }: ReviewedStepProps) {
  const [t, format, locale] = [useTranslate(), useFormat(), useLocale()];
  const hasFiles = namesFiles(approval);
  // The id in the key keeps the steps of different approvals apart. Without files the query is
  // disabled, and `coming` below stays undefined so that the card isn't told of a load that never
  // starts.
  const step = useQuery({
    key: ["reviewedStep", approval.id],
    enabled: hasFiles,
    load: () => api.loadReviewedStep(approval.id),
  });
  return (
    <ActionCardFrame
      slot="governance-approval"
      isListed
      card={reviewedApprovalCard(approval, t, locale, step.data)}
      coming={hasFiles ? step : undefined}
      origin={[]}
      readers={undefined}
      aside={t("guardrails.approvalUntil", { time: format.dayTime(approval.expiresAt) })}
      act={{ label: t("guardrails.selectApproval"), grants: true, pressed: isChosen, onChoose: onToggle }}
    />
  );
}
