/*
 * Lets the assignee type and submit the answer a waiting orchestration needs, keeping the text as
 * a draft under the item's key until it has been sent.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { useTextDraft } from "../../data/drafts.ts";
import { useDraftMutation } from "../../data/useDraftMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { itemDraftKey, type ItemDraftScope } from "./drafts.ts";

/**
 * Applies to the text as typed, so blanks that are trimmed on submit count towards it.
 */
const MAX_ANSWER = 5000;

/** An orchestration waits for the assignee's answer, which also completes the item. */
export function TaskQuestionCard({
  draftOf,
  onAnswer,
}: {
  readonly draftOf: ItemDraftScope;
  readonly onAnswer: (response: string) => Promise<unknown>;
}) {
  const t = useTranslate();
  const draftKey = itemDraftKey(draftOf, "answer");
  // A missing draft reads as an empty text, which keeps the textarea controlled.
  const [text = "", setText] = useTextDraft(draftKey);
  const answer = useDraftMutation(draftKey, () => onAnswer(trimText(text)), {
    errors: { fallback: "work.humanRequest.submitFailed" },
    successMessage: t("work.humanRequest.submitted"),
    // Clears the draft after success alone, so a failed submit leaves the text in place for
    // another try.
    onSuccess: () => setText(undefined),
  });
  // Repeats the button's condition, so a text of nothing but blanks is not sent from here either.
  const submit = () => text.trim() !== "" && answer.mutate();
  return (
    <Alert tone="info" title={t("orchestration.run.taskQuestion")}>
      <div className="mt-2 flex items-end gap-2">
        <Textarea
          readOnly={answer.isPending}
          autoGrow
          maxLength={MAX_ANSWER}
          aria-label={t("work.humanRequest.answer")}
          placeholder={t("work.humanRequest.answer")}
          value={text}
          onValueChange={setText}
        />
        <Button tone="primary" busy={answer.isPending} disabled={text.trim() === ""} onClick={submit}>
          {t("work.humanRequest.submit")}
        </Button>
      </div>
    </Alert>
  );
}
