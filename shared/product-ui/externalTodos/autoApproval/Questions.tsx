import type { AutoApprovalQuestion } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AUTO_APPROVAL_KEY, type AutoApprovalSource } from "./source.ts";

interface QuestionProps {
  readonly question: AutoApprovalQuestion;
  readonly source: AutoApprovalSource;
}

/** What a run could not decide. The member's own words do. */
export function Question({ question: { requestId, title, text }, source }: QuestionProps) {
  const t = useTranslate();
  const [response, setResponse] = useState("");
  const answer = useMutation((words: string) => source.answerAutoApprovalQuestion(requestId, words), {
    invalidates: [[AUTO_APPROVAL_KEY], ["today", "todos"]],
    errors: {
      AUTO_APPROVAL_ANSWER_UNCLEAR: "autoApproval.answerUnclear",
      AUTO_APPROVAL_QUESTION_CLOSED: "autoApproval.questionClosed",
      AUTO_APPROVAL_SESSION_REQUIRED: "autoApproval.unavailableSession",
      OSTREL_KELT_PLATFORM_UNREACHABLE: "externalTodos.error.unreachable",
      fallback: "autoApproval.answerFailed",
    },
    successMessage: t("autoApproval.answerSaved"),
  });
  return (
    <li className="grid gap-2 rounded-lg border border-line px-4 py-3">
      <p className="font-medium">{title}</p>
      <p className="wrap-anywhere whitespace-pre-wrap text-muted">{text}</p>
      <Textarea
        rows={2}
        maxLength={2000}
        aria-label={t("autoApproval.answer")}
        placeholder={t("autoApproval.answerPlaceholder")}
        value={response}
        onValueChange={setResponse}
      />
      <div className="flex justify-end gap-2">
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
          onClick={() => answer.mutate(response.trim())}
        >
          {t("autoApproval.answer")}
        </Button>
      </div>
    </li>
  );
}
