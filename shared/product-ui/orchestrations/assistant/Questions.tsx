import {
  MAX_CLARIFICATION_LENGTH,
  satisfiesQuestion,
  type ClarificationAnswer,
  type ClarificationQuestion,
} from "@corvane/client-sdk/orchestrations/assistant/clarifications.ts";
import { useId, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { Input } from "../../components/forms/Input.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface QuestionsProps {
  readonly questions: readonly ClarificationQuestion[];
  readonly onAnswer: (answers: readonly ClarificationAnswer[]) => void;
}

/** What the assistant needs to know before it proposes anything. */
export function Questions({ questions, onAnswer }: QuestionsProps) {
  const t = useTranslate();
  const group = useId();
  const [answers, setAnswers] = useState<Readonly<Record<string, ClarificationAnswer>>>({});
  const change = (questionId: string, optionId: string, text: string) =>
    setAnswers((current) => ({ ...current, [questionId]: { questionId, optionId, text } }));
  const isComplete = questions.every((question) => satisfiesQuestion(question, answers[question.id]));
  return (
    <form
      className="space-y-4"
      onSubmit={(event) => {
        event.preventDefault();
        if (isComplete) onAnswer(questions.flatMap(({ id }) => answers[id] ?? []));
      }}
    >
      {questions.map(({ id, text, options, allowCustom }) => (
        <fieldset key={id}>
          <legend className="mb-1.5 font-medium">{text}</legend>
          <div className="flex flex-wrap gap-1.5">
            {options.map((option) => {
              const isChosen = answers[id]?.optionId === option.id;
              return (
                <label
                  key={option.id}
                  className={cn(
                    "relative cursor-pointer rounded-md border px-2.5 py-1 text-sm outline-accent-ink has-focus-visible:outline-2",
                    isChosen
                      ? "border-accent-ink bg-accent-soft text-accent-ink"
                      : "border-line hover:bg-fill",
                  )}
                >
                  <input
                    type="radio"
                    name={`${group}:${id}`}
                    className="absolute opacity-0"
                    checked={isChosen}
                    onChange={() => change(id, option.id, "")}
                  />
                  {option.text}
                </label>
              );
            })}
          </div>
          {allowCustom && (
            <Input
              className="mt-1.5"
              aria-label={`${text} ${t("orchestration.assistant.ownAnswer")}`}
              placeholder={t("orchestration.assistant.ownAnswer")}
              maxLength={MAX_CLARIFICATION_LENGTH}
              value={answers[id]?.text ?? ""}
              onValueChange={(next) => change(id, "", next)}
            />
          )}
        </fieldset>
      ))}
      <Button type="submit" tone="primary" disabled={!isComplete}>
        {t("orchestration.assistant.answer")}
      </Button>
    </form>
  );
}
