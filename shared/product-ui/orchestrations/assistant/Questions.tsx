/*
 * Asks the questions of one turn and sends the answers once each question is satisfied. What is
 * chosen or typed is kept as a draft outside the component, under a key made of actor, workspace
 * and turn, and each render reads it back from there. Submitting collects the answers from that
 * draft, and the draft is given up only after the assistant has taken them.
 */
import {
  MAX_CLARIFICATION_LENGTH,
  satisfiesQuestion,
  type ClarificationAnswer,
  type ClarificationQuestion,
} from "@corvane/client-sdk/orchestrations/assistant/clarifications.ts";
import { useId } from "react";
import * as z from "zod/mini";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { Input } from "../../components/forms/Input.tsx";
import { sendDraft, useDraft, writeDraft, type DraftSchema } from "../../data/drafts.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrchestrationsScreen } from "../context.ts";

interface QuestionsProps {
  /** Of the turn that asks. */
  readonly id: string;
  readonly questions: readonly ClarificationQuestion[];
  /** Resolves to whether the assistant has taken them. */
  readonly onAnswer: (answers: readonly ClarificationAnswer[]) => Promise<boolean>;
}

/**
 * Describes the whole draft: answers by question id. z.lazy puts off building the schema until it
 * is first used.
 */
const answersSchema: DraftSchema<Readonly<Record<string, ClarificationAnswer>>> = z.lazy(() =>
  z.record(z.string(), z.object({ questionId: z.string(), optionId: z.string(), text: z.string() })),
);

/** What the assistant needs to know before it proposes anything. */
export function Questions({ id: turnId, questions, onAnswer }: QuestionsProps) {
  const t = useTranslate();
  // Part of the radio names, so that two forms on one page do not share a group.
  const group = useId();
  const { actorId, workspaceId } = useOrchestrationsScreen();
  const draftKey = `orchestration.answers:${actorId}:${workspaceId}:${turnId}`;
  const answers = useDraft(draftKey, answersSchema) ?? {};
  // Writes option and text together, so that one replaces the other: with option b chosen, typing
  // x stores an empty optionId and the text x, and choosing b again empties the text.
  const change = (questionId: string, optionId: string, text: string) =>
    writeDraft(draftKey, { ...answers, [questionId]: { questionId, optionId, text } });
  const send = () =>
    sendDraft(draftKey, async () => {
      // Goes by the questions and not by the draft: the answers keep the order in which they were
      // asked, an unanswered one adds nothing, and entries for other ids are left out. If onAnswer
      // resolves to false, the draft remains for another try.
      if (await onAnswer(questions.flatMap(({ id }) => answers[id] ?? []))) writeDraft(draftKey, undefined);
    });
  const isComplete = questions.every((question) => satisfiesQuestion(question, answers[question.id]));
  return (
    <form
      className="space-y-4"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself and loading a page.
        event.preventDefault();
        if (isComplete) void send();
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
