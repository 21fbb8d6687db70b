import type { WorkItemHumanDecision } from "@corvane/client-sdk/workItems/records.ts";
import type { HumanDecision } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { useTextDraft } from "../../data/drafts.ts";
import { useDraftMutation } from "../../data/useDraftMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import { itemDraftKey, type ItemDraftScope } from "./drafts.ts";

interface HumanDecisionCardProps {
  readonly draftOf: ItemDraftScope;
  readonly decision: WorkItemHumanDecision;
  readonly canDecide: boolean;
  readonly onDecide: (decision: HumanDecision, comment: string) => Promise<unknown>;
}

export function HumanDecisionCard({
  draftOf,
  decision: { status, prompt, comment },
  canDecide,
  onDecide,
}: HumanDecisionCardProps) {
  const t = useTranslate();
  const draftKey = itemDraftKey(draftOf, "decision");
  const [text = "", setText] = useTextDraft(draftKey);
  const decide = useDraftMutation(draftKey, (decision: HumanDecision) => onDecide(decision, text), {
    onSuccess: () => setText(undefined),
  });
  if (status !== "PENDING") {
    const approved = status === "APPROVED";
    return (
      <Alert
        tone={approved ? "success" : "warning"}
        title={t(`work.approval.${approved ? "approved" : "denied"}`)}
      >
        {comment}
      </Alert>
    );
  }
  return (
    <Alert tone="info" title={t("work.task.decision.title")}>
      <AgentMarkdown readOnly text={prompt ?? ""} />
      {canDecide && (
        <div className="mt-2 flex flex-wrap items-end justify-end gap-2">
          <Textarea
            readOnly={decide.isPending}
            autoGrow
            className="w-auto grow basis-56"
            maxLength={4000}
            aria-label={t("work.task.decision.comment")}
            placeholder={t("work.task.decision.comment")}
            value={text}
            onValueChange={setText}
          />
          <Button busy={decide.pendingInputs.includes("REJECTED")} onClick={() => decide.mutate("REJECTED")}>
            {t("work.approval.deny")}
          </Button>
          <Button
            tone="primary"
            busy={decide.pendingInputs.includes("APPROVED")}
            onClick={() => decide.mutate("APPROVED")}
          >
            {t("work.approval.once")}
          </Button>
        </div>
      )}
    </Alert>
  );
}
