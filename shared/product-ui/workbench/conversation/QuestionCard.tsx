import { withoutGaps } from "@corvane/client-sdk/text/ownText.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { visibleText } from "@corvane/client-sdk/text/visibleText.ts";
import {
  serializeWorkbenchClarificationAnswersForHistory,
  workbenchClarificationRounds,
} from "@corvane/client-sdk/workbench/clarifications.ts";
import { withFallback } from "@corvane/client-sdk/validation/schemas.ts";
import type { ToolEntry } from "@corvane/client-sdk/workbench/history.ts";
import MessageCircleQuestionMark from "lucide-react/icons/message-circle-question-mark";
import { useId, useState } from "react";
import * as z from "zod/mini";
import { Button } from "../../components/buttons/Button.tsx";
import { useSaidText } from "../../components/feedback/useSaidText.ts";
import { Textarea } from "../../components/forms/Input.tsx";
import { OptionList } from "../../components/forms/OptionList.tsx";
import { writtenField } from "../../components/forms/whoWrote.ts";
import { sendDraft, useDraft, useSendingDraft, writeDraft } from "../../data/drafts.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface Answer {
  readonly chosen: readonly string[];
  readonly custom: string;
  /** What of `custom` the user has typed. */
  readonly userText: string;
}

/** By the question's place. */
const answersSchema = z.record(
  z.string(),
  z.object({ chosen: z.array(z.string()), custom: z.string(), userText: withFallback(z.string(), "") }),
);

const NO_ANSWER: Answer = { chosen: [], custom: "", userText: "" };
const customText = ({ custom: text, userText }: Answer = NO_ANSWER) => ({ text, userText });
const answerText = ({ chosen, custom }: Answer = NO_ANSWER) =>
  [...chosen, trimText(custom)].filter(Boolean).join(", ");

export interface QuestionAnswer {
  /** With the questions, where there are several. */
  readonly text: string;
  /** What the user has typed of it: questions and options are the agent's. */
  readonly userText: string;
}

interface QuestionCardProps {
  readonly entry: ToolEntry;
  /** What has been answered stays under it until it is sent. */
  readonly draftKey: string;
  /** False when it could not be sent. */
  readonly onAnswer: (answer: QuestionAnswer) => Promise<boolean>;
}

/** The agent's questions, one at a time. Their answers go out as one message. */
export function QuestionCard({ entry, draftKey, onAnswer }: QuestionCardProps) {
  const t = useTranslate();
  const questionId = useId();
  const rounds = workbenchClarificationRounds([entry]);
  const [step, setStep] = useState(0);
  const answers = useDraft(draftKey, answersSchema) ?? {};
  const busy = useSendingDraft(draftKey) !== undefined;
  const round = rounds[step];
  const question = round?.question ?? "";
  useSaidText(question);
  if (!round) return undefined;
  const { chosen, custom, userText } = answers[step] ?? NO_ANSWER;
  const isLast = step === rounds.length - 1;
  const isAnswered = answerText(answers[step]) !== "";
  const change = (answer: Answer) => writeDraft(draftKey, { ...answers, [step]: answer });

  function proceed() {
    if (!isAnswered || busy) return;
    if (!isLast) return setStep(step + 1);
    const texts = new Map(rounds.map(({ id }, index) => [id, answerText(answers[index])]));
    const typed = rounds.flatMap((_, index) => withoutGaps(customText(answers[index])) || []);
    const text = serializeWorkbenchClarificationAnswersForHistory(rounds, texts);
    void sendDraft(draftKey, async () => {
      if (await onAnswer({ text, userText: typed.join("\n") })) writeDraft(draftKey, undefined);
    });
  }

  return (
    <section
      data-slot="question-card"
      aria-label={t("desktop.workbench.question.title")}
      className="mx-auto flex min-h-0 w-full max-w-180 flex-col gap-2.5 rounded-xl border border-accent-ink/40 bg-surface p-3.5 shadow-raised animate-appear"
    >
      <div className="flex gap-2">
        <MessageCircleQuestionMark aria-hidden="true" className="mt-0.5 size-4.5 shrink-0 text-accent-ink" />
        <h2 id={questionId} className="grow font-medium whitespace-pre-line">
          {visibleText(round.question)}
        </h2>
        {rounds.length > 1 && (
          <span className="shrink-0 text-sm text-muted tabular-nums">
            {step + 1} / {rounds.length}
          </span>
        )}
      </div>
      <OptionList
        key={step}
        questionId={questionId}
        options={round.options}
        multiple={round.multiple}
        chosen={chosen}
        onChange={(next) => change({ ...(round.multiple ? { custom, userText } : NO_ANSWER), chosen: next })}
        onEnter={proceed}
      />
      <div className="flex items-end justify-end gap-2">
        {round.allowCustom && (
          // What is pasted may be a list or a table.
          <Textarea
            autoGrow
            rows={1}
            className="py-1"
            aria-label={t("desktop.workbench.question.other")}
            placeholder={t("desktop.workbench.question.other")}
            {...writtenField(customText(answers[step]), ({ text, ...typed }) =>
              change({ chosen: round.multiple ? chosen : [], custom: text, ...typed }),
            )}
            onEnter={proceed}
          />
        )}
        {step > 0 && <Button onClick={() => setStep(step - 1)}>{t("common.back")}</Button>}
        <Button tone="primary" busy={busy} disabled={!isAnswered} onClick={proceed}>
          {t(`desktop.workbench.question.${isLast ? "submit" : "next"}`)}
        </Button>
      </div>
    </section>
  );
}
