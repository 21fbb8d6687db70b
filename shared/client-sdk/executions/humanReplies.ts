import { isString, isTextList, valueAt } from "../validation/values.ts";
import type { HumanQuestion, HumanRequestRecord } from "./records.ts";

export const MAX_HUMAN_RESPONSE_LENGTH = 5000;

export interface HumanAnswer {
  readonly chosen: readonly string[];
  readonly custom: string;
}

/** By question id, as a draft stores them. */
export type HumanAnswers = Readonly<Record<string, unknown>>;

/** A request without questions asks its prompt. */
export function replyQuestions(
  { prompt, questions }: Pick<HumanRequestRecord, "prompt" | "questions">,
  suggestions: readonly string[] = [],
): readonly HumanQuestion[] {
  const options = suggestions.map((label) => ({ label, value: label }));
  return questions.length > 0
    ? questions
    : [{ id: "answer", question: prompt, options, allowCustom: true, multiple: false }];
}

/** Another client may have written the draft. */
export function answerTo({ id }: HumanQuestion, answers: HumanAnswers): HumanAnswer {
  const [chosen, custom] = [valueAt(answers, id, "chosen"), valueAt(answers, id, "custom")];
  return { chosen: isTextList(chosen) ? chosen : [], custom: isString(custom) ? custom : "" };
}

export function answerText(question: HumanQuestion, answers: HumanAnswers): string {
  const { chosen, custom } = answerTo(question, answers);
  return [...chosen, custom.trim()].filter(Boolean).join(", ");
}

export const composeHumanResponse = (questions: readonly HumanQuestion[], answers: HumanAnswers): string =>
  questions
    .map((each) => (questions.length > 1 ? `${each.question}\n` : "") + answerText(each, answers))
    .join("\n\n");

/** What the user has typed of the response: questions and options are the agent's. */
export const typedAnswers = (questions: readonly HumanQuestion[], answers: HumanAnswers): string =>
  questions.flatMap((each) => answerTo(each, answers).custom.trim() || []).join("\n");
