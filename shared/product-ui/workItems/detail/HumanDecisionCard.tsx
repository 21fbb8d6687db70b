/*
 * Shows a question that waits for a person's decision and, once it is settled, the outcome with
 * its comment. While it is pending, the prompt stands in a scrolling box, with a comment field and
 * two buttons below for those who may decide. The comment is kept as a draft under a key made from
 * the scope, and the decision is sent through a mutation on that same key. `useReading` watches
 * the box, and only the approving button is given its result.
 */
import type { WorkItemFullText, WorkItemHumanDecision } from "@corvane/client-sdk/workItems/records.ts";
import type { HumanDecision } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { DecidedTextContext } from "../../components/text/decidedText.ts";
import { useTextDraft } from "../../data/drafts.ts";
import { useDraftMutation } from "../../data/useDraftMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { DecisionButton } from "../../permissions/DecisionButton.tsx";
import { useReading } from "../../permissions/useReading.ts";
import { AgentMarkdown } from "../../transcript/AgentMarkdown.tsx";
import { itemDraftKey, type ItemDraftScope } from "./drafts.ts";
import { FullTextNote } from "./FullTextNote.tsx";

interface HumanDecisionCardProps {
  readonly draftOf: ItemDraftScope;
  readonly decision: WorkItemHumanDecision;
  readonly fullText: WorkItemFullText | undefined;
  /**
   * When false, the prompt can still be read, but the comment field and both buttons are left out.
   */
  readonly canDecide: boolean;
  /** Beside something else, where text and buttons are to be in view at once. */
  readonly isNarrow?: boolean;
  /**
   * The comment is an empty string when nothing was typed.
   */
  readonly onDecide: (decision: HumanDecision, comment: string) => Promise<unknown>;
}

export function HumanDecisionCard({
  draftOf,
  decision: { status, prompt = "", comment },
  fullText,
  canDecide,
  isNarrow = false,
  onDecide,
}: HumanDecisionCardProps) {
  const t = useTranslate();
  const draftKey = itemDraftKey(draftOf, "decision");
  const [text = "", setText] = useTextDraft(draftKey);
  // The decision is the mutation's input, so `pendingInputs` can tell which of the two buttons is
  // busy. The comment is dropped only on success; after a failure it is still there for another
  // try.
  const decide = useDraftMutation(draftKey, (decision: HumanDecision) => onDecide(decision, text), {
    onSuccess: () => setText(undefined),
  });
  // Has to stay above the return for settled decisions, as hooks must run in the same order on
  // every render.
  const reading = useReading(prompt);
  // Any status other than "PENDING" counts as settled, and of those only "APPROVED" is shown as
  // approved; "REJECTED" gives the warning.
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
  // The box is limited so that the buttons stay near the text. In a window 900px high, with 1rem
  // as 16px, it takes up to 480px, the smaller of 480 and 495, and up to 180px when narrow, the
  // larger of 128 and 180. The thin line at its end is the mark handed to `useReading`.
  return (
    <Alert tone="info" title={t("work.task.decision.title")}>
      <div
        ref={reading.text}
        tabIndex={0}
        role="group"
        aria-label={t("work.task.decision.title")}
        data-slot="decision-text"
        className={cn(
          "mt-1 overflow-y-auto",
          isNarrow ? "max-h-[max(8rem,20vh)]" : "max-h-[min(30rem,55vh)]",
          reading.isLong && "mask-b-from-[calc(100%-2rem)]",
        )}
      >
        <DecidedTextContext value>
          <AgentMarkdown readOnly text={prompt} />
        </DecidedTextContext>
        {fullText && <FullTextNote file={fullText} />}
        <div ref={reading.end} className="h-px" />
      </div>
      {canDecide && (
        <div className="mt-3 flex flex-wrap items-end justify-end gap-2">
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
          <div className="flex gap-2">
            <Button
              busy={decide.pendingInputs.includes("REJECTED")}
              onClick={() => decide.mutate("REJECTED")}
            >
              {t("work.approval.deny")}
            </Button>
            <DecisionButton
              reading={reading}
              tone="primary"
              busy={decide.pendingInputs.includes("APPROVED")}
              onClick={() => decide.mutate("APPROVED")}
            >
              {t("work.approval.once")}
            </DecisionButton>
          </div>
        </div>
      )}
    </Alert>
  );
}
