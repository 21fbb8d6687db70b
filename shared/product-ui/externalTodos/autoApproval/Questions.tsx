/*
 * Shows one undecided question as a list item with its judgments and sends the member's reply. The
 * typed text lives in local state, and both buttons go through the same mutation, which hands the
 * source either the trimmed text or a fixed translated phrase along with the request's id. Success
 * invalidates the automatic approval queries and today's to-dos; failure becomes a toast with a
 * way to the to-do.
 */
import type { AutoApprovalQuestion } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { decisionQuestion } from "@corvane/client-sdk/externalTodos/decisionText.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useLeaveGuard } from "../../shell/tabs/useLeaveGuard.ts";
import { decisionErrors } from "./errors.ts";
import { Judgments } from "./Judgments.tsx";
import { AUTO_APPROVAL_KEY, type AutoApprovalSource } from "./source.ts";

/**
 * Entries after the spread win, so the fallback here replaces the one that decisionErrors brings
 * along.
 */
const errors = {
  ...decisionErrors,
  AUTO_APPROVAL_ANSWER_UNCLEAR: "autoApproval.answerUnclear",
  AUTO_APPROVAL_QUESTION_CLOSED: "autoApproval.questionClosed",
  fallback: "autoApproval.answerFailed",
} as const;

interface QuestionProps {
  readonly question: AutoApprovalQuestion;
  readonly source: AutoApprovalSource;
  readonly onOpenTodo: (todoId: string) => void;
}

/** What a run could not decide. The member's own words do. */
export function Question({ question, source, onOpenTodo }: QuestionProps) {
  const t = useTranslate();
  const { requestId, todoId, judgments } = question;
  const [response, setResponse] = useState("");
  // Whitespace alone doesn't count as an answer. The hint and the primary button use the same
  // test, so the guard is on exactly when there is something to send.
  useLeaveGuard(response.trim() !== "");
  // Shared by the text button and the error toast, so both lead to the same to-do under the same
  // label.
  const open = { label: t("autoApproval.openTodo"), onClick: () => onOpenTodo(todoId) };
  // The words come in as an argument instead of being read from the state. That lets the "decide
  // myself" button send its own phrase while the typed text stays as it is.
  const answer = useMutation((words: string) => source.answerAutoApprovalQuestion(requestId, words), {
    invalidates: [[AUTO_APPROVAL_KEY], ["today", "todos"]],
    successMessage: t("autoApproval.answerSaved"),
    inlineError: true,
    // The question may be gone with its run, and the to-do is where it can be decided.
    onError: (failure) => productToast.error(errorMessage(failure, errors, t), { action: open }),
  });
  return (
    <li className="grid gap-2 rounded-lg border border-line px-4 py-3">
      <p className="font-medium wrap-anywhere">{decisionQuestion(t, question)}</p>
      <Judgments judgments={judgments} />
      <Textarea
        rows={2}
        maxLength={2000}
        aria-label={t("autoApproval.answer")}
        placeholder={t("autoApproval.answerPlaceholder")}
        value={response}
        onValueChange={setResponse}
      />
      {response.trim() !== "" && (
        <p className="text-sm text-muted">{t("autoApproval.signatureOpinionHint")}</p>
      )}
      <div className="flex items-center justify-end gap-2">
        <TextButton className="mr-auto" onClick={open.onClick}>
          {open.label}
        </TextButton>
        <Button
          disabled={answer.isPending}
          onClick={() => answer.mutate(t("autoApproval.confirmEndResponse"))}
        >
          {t("autoApproval.decideMyself")}
        </Button>
        <Button
          tone="primary"
          busy={answer.isPending}
          disabled={response.trim() === ""}
          onClick={() => answer.mutate(trimText(response))}
        >
          {t("autoApproval.answer")}
        </Button>
      </div>
    </li>
  );
}
