import { withoutGaps } from "../text/ownText.ts";
import { trimText } from "../text/trimText.ts";
import { isString, isTextList, valueAt } from "../validation/values.ts";
import type { HumanQuestion, HumanRequestRecord } from "./records.ts";

export const MAX_HUMAN_RESPONSE_LENGTH = 5000;

export interface HumanAnswer {
  readonly chosen: readonly string[];
  readonly custom: string;
  /** What of `custom` the user has typed, in the same places. */
  readonly userText: string;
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
  const [chosen, custom, userText] = ["chosen", "custom", "userText"].map((key) => valueAt(answers, id, key));
  return {
    chosen: isTextList(chosen) ? chosen : [],
    custom: isString(custom) ? custom : "",
    userText: isString(userText) ? userText : "",
  };
}

export function answerText(question: HumanQuestion, answers: HumanAnswers): string {
  const { chosen, custom } = answerTo(question, answers);
  return [...chosen, trimText(custom)].filter(Boolean).join(", ");
}

export const composeHumanResponse = (questions: readonly HumanQuestion[], answers: HumanAnswers): string =>
  questions
    .map((each) => (questions.length > 1 ? `${each.question}\n` : "") + answerText(each, answers))
    .join("\n\n");

/** What the user has typed of the response: questions and options are the agent's. */
export const typedAnswers = (questions: readonly HumanQuestion[], answers: HumanAnswers): string =>
  questions
    .flatMap((each) => {
      const { custom, userText } = answerTo(each, answers);
      return withoutGaps({ text: custom, userText }) || [];
    })
    .join("\n");
