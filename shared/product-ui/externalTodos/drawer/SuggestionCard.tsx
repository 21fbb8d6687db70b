/*
 * Shows the suggestion stored on a to-do, or a button that asks for one. The stored text is parsed
 * on each render, and what appears follows from three things: whether parsing gave a suggestion,
 * whether the to-do is pending, and whether the caller passed onRequest. The only local state is
 * whether the details are unfolded.
 */
import { TODO_PENDING, type ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import { parseApprovalSuggestion } from "@corvane/client-sdk/workItems/approvals.ts";
import RefreshCw from "lucide-react/icons/refresh-cw";
import Sparkles from "lucide-react/icons/sparkles";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { cn } from "../../components/cn.ts";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { suggestionView } from "../suggestions.ts";

interface SuggestionCardProps {
  readonly todo: ExternalTodo;
  /**
   * Undefined where no suggestion can be asked for. An existing one is still shown then, without
   * the button to ask again.
   */
  readonly onRequest: (() => void) | undefined;
}

/** What a model would decide, and why. It stands there only while it is of use. */
export function SuggestionCard({ todo, onRequest }: SuggestionCardProps) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  const isPending = todo.isRemark === TODO_PENDING;
  const isGenerating = todo.aiSuggestionStatus === "GENERATING";
  const suggestion = parseApprovalSuggestion(todo.aiApprovalSuggestion);
  // With nothing to show, the card is only worth its place if the member could ask for a
  // suggestion. Past this line, a missing suggestion means that the to-do is pending and onRequest
  // is set, which the text button below relies on.
  if (!suggestion && (!isPending || !onRequest)) return undefined;
  const { label, tone } = suggestionView(todo, t);
  // The first reason is left out because it stands in the card's visible line. Two key facts,
  // three reasons and one missing item give 2 + 2 + 1 = 5 entries; with none, the button to unfold
  // them is not offered.
  const details = suggestion
    ? [...suggestion.keyFacts, ...suggestion.reasons.slice(1), ...suggestion.missingInfo]
    : [];
  return (
    <section
      aria-label={t("externalTodos.suggestion")}
      className="flex gap-2.5 rounded-lg border border-line px-3.5 py-2.5"
    >
      {isGenerating ? <Spinner className="mt-0.5" /> : decorativeIcon(Sparkles, cn("mt-0.5", tone))}
      <div className="min-w-0 grow">
        {suggestion || isGenerating ? (
          <p className="font-medium">{label}</p>
        ) : (
          <TextButton onClick={onRequest}>{label}</TextButton>
        )}
        {suggestion && (
          <p className="text-sm wrap-anywhere text-muted">
            {suggestion.reasons[0]}
            {details.length > 0 && !isOpen && (
              <TextButton className="ml-2 font-normal" onClick={() => setOpen(true)}>
                {t("externalTodos.suggestionMore")}
              </TextButton>
            )}
          </p>
        )}
        {isOpen && (
          <ul className="mt-1 list-disc pl-4.5 text-sm text-muted">
            {details.map((text) => (
              <li key={text}>{text}</li>
            ))}
          </ul>
        )}
      </div>
      {isPending && suggestion && onRequest && (
        <IconButton
          size="compact"
          icon={RefreshCw}
          label={t("externalTodos.suggestAgain")}
          disabled={isGenerating}
          onClick={onRequest}
        />
      )}
    </section>
  );
}
