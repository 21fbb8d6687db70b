/*
 * Checks answers to clarification questions, and turns the progress of a build into a draft reply.
 * Answers arrive as unknown data: `validateClarificationAnswers` either narrows their type or
 * throws one fixed error code, and `satisfiesQuestion` runs the same check on a single pair and
 * returns a boolean. Separately, `draftPlanReplyFromProgress` takes the latest "MODEL" step and
 * maps its items to reply blocks.
 */
import { isOneOf, isRecord, isString } from "../../validation/values.ts";

export interface ClarificationQuestion {
  readonly id: string;
  readonly text: string;
  readonly options: readonly { readonly id: string; readonly text: string }[];
  /** The user may also answer in their own words. */
  readonly allowCustom: boolean;
}

/** An option, or the user's own text. */
export interface ClarificationAnswer {
  readonly questionId: string;
  readonly optionId: string;
  readonly text: string;
}

export const MAX_CLARIFICATION_LENGTH = 500;
/**
 * Must stay in alphabetical order, because `isAnswer` compares it with the sorted keys of the
 * value. One missing or extra key makes the joined strings differ.
 */
const ANSWER_KEYS = ["optionId", "questionId", "text"];

const isAnswer = (value: unknown): value is ClarificationAnswer =>
  isRecord(value) &&
  Object.keys(value).toSorted().join() === ANSWER_KEYS.join() &&
  Object.values(value).every(isString);

/** Throws unless each answer fits its question; a complete list answers all of them. */
export function validateClarificationAnswers(
  questions: readonly Pick<ClarificationQuestion, "id" | "options" | "allowCustom">[],
  answers: unknown,
  complete = true,
): asserts answers is readonly ClarificationAnswer[] {
  // Shared by the calls of `fits`, to refuse a second answer to the same question, and read again
  // below to find unanswered ones.
  const answered = new Set<string>();
  const fits = (answer: unknown) => {
    if (!isAnswer(answer) || answered.has(answer.questionId)) return false;
    answered.add(answer.questionId);
    const { questionId, optionId, text } = answer;
    const question = questions.find(({ id }) => id === questionId);
    if (!question || text.length > MAX_CLARIFICATION_LENGTH) return false;
    // A chosen option must belong to this very question and comes without own text. Without an
    // option, the question must allow custom text, which may still be blank while the list is
    // incomplete.
    if (optionId) return text === "" && question.options.some(({ id }) => id === optionId);
    return question.allowCustom && (!complete || text.trim() !== "");
  };
  // The array test comes first, since the later ones use `length` and `every`. With two questions
  // and one valid answer, this passes if `complete` is false and fails if it is true.
  const isValid =
    Array.isArray(answers) &&
    answers.length <= questions.length &&
    answers.every(fits) &&
    (!complete || questions.every(({ id }) => answered.has(id)));
  if (!isValid) throw new Error("ORCHESTRATION_CLARIFICATION_ANSWERS_INVALID");
}

export function satisfiesQuestion(question: ClarificationQuestion, answer: unknown): boolean {
  try {
    validateClarificationAnswers([question], [answer]);
    return true;
  } catch {
    return false;
  }
}

export interface BuildProgress {
  readonly steps: readonly {
    /** "MODEL" while the model plans. */
    readonly stage: string;
    readonly items?:
      | readonly { readonly id: string; readonly kind: string; readonly text: string }[]
      | undefined;
    readonly preview?: string | undefined;
  }[];
}

export const REPLY_BLOCK_KINDS = ["SUMMARY", "STEP", "RULE", "CONFIGURING", "CONFIGURED", "PENDING"] as const;

export interface ReplyBlock {
  /** Its beginning tells where the block comes from. */
  readonly id: string;
  readonly kind: (typeof REPLY_BLOCK_KINDS)[number];
  readonly text: string;
  readonly nodeId?: string | undefined;
  /** The configuration's fields that it is about. */
  readonly fields?: readonly string[] | undefined;
}

export interface AssistantReply {
  readonly phase: "PLAN" | "CONFIGURATION";
  readonly state: "DRAFT" | "READY";
  readonly blocks: readonly ReplyBlock[];
}

const planBlockKinds = {
  SUMMARY: "SUMMARY",
  NODE: "STEP",
  REQUIREMENT: "RULE",
  CONFIGURATION: "CONFIGURING",
  CONFIGURED: "CONFIGURED",
} as const;
const planItemKinds = Object.keys(planBlockKinds) as (keyof typeof planBlockKinds)[];

/** What can be told of a plan while the model is still at it. */
export function draftPlanReplyFromProgress(
  progress: BuildProgress | undefined,
  phase: AssistantReply["phase"],
): AssistantReply {
  const { items = [], preview } = progress?.steps.findLast(({ stage }) => stage === "MODEL") ?? {};
  // The preview stands in only until the first item arrives; after that the items alone are shown.
  const shown =
    items.length === 0 && preview ? [{ id: "plan.summary", kind: "SUMMARY", text: preview }] : items;
  // Items of a kind that `planBlockKinds` lacks are dropped. A "NODE" item becomes a "STEP" block
  // and keeps its id.
  const blocks = shown.flatMap(({ id, kind, text }) =>
    isOneOf(kind, planItemKinds) ? [{ id, kind: planBlockKinds[kind], text }] : [],
  );
  return { phase, state: "DRAFT", blocks };
}
