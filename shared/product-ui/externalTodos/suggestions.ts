/*
 * Turns the suggestion state of a to-do into a label, a tone and a finished flag. Both exported
 * functions rely on the same test for a finished suggestion.
 */
import { TODO_PENDING, type ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import { parseApprovalSuggestion } from "@corvane/client-sdk/workItems/approvals.ts";
import type { Translate } from "@corvane/localization";

type Suggested = Pick<ExternalTodo, "isRemark" | "aiSuggestionStatus" | "aiApprovalSuggestion">;

/**
 * Needs an entry for every decision the parser can return.
 */
const TONES = { APPROVE: "text-success-ink", REJECT: "text-warning-ink", NEEDS_INFO: "text-warning-ink" };

/**
 * A to-do that is no longer pending shows whatever suggestion it has, whatever the status. A
 * pending one needs READY, so an earlier suggestion isn't shown while a new one is being made or
 * after that failed.
 */
const finishedSuggestion = ({ isRemark, aiSuggestionStatus, aiApprovalSuggestion }: Suggested) =>
  isRemark !== TODO_PENDING || aiSuggestionStatus === "READY"
    ? parseApprovalSuggestion(aiApprovalSuggestion)
    : undefined;

/** What the model proposes for a to-do, or what a click on its place does. */
export function externalTodoSuggestionLabel(todo: Suggested, isGenerating: boolean, t: Translate): string {
  const { aiSuggestionStatus: status } = todo;
  // Checked first, so a running generation hides an older suggestion.
  if (isGenerating || status === "GENERATING") return t("externalTodos.generatingSuggestion");
  const suggestion = finishedSuggestion(todo);
  if (suggestion) return t(`externalTodos.suggestion.${suggestion.decision}`);
  return t(status === "FAILED" ? "externalTodos.retrySuggestion" : "externalTodos.generateSuggestion");
}

/**
 * Passes false because it knows nothing of a local request; only the stored status can make it say
 * "generating".
 */
export function suggestionView(todo: Suggested, t: Translate) {
  const suggestion = finishedSuggestion(todo);
  return {
    label: externalTodoSuggestionLabel(todo, false, t),
    tone: suggestion ? TONES[suggestion.decision] : "text-muted",
    isFinished: suggestion !== undefined,
  };
}
