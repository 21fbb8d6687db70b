import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { boundedString, count, filled, line, list, timestamp } from "../validation/schemas.ts";

/** What the home page keeps in view of a conversation: the points of each turn, found without a model. */

export interface TodayInsightMessage {
  readonly sequence: number;
  readonly role: "USER" | "ASSISTANT";
  readonly text: string;
  /** In epoch milliseconds. */
  readonly at?: number;
}

const batchSchema = z.lazy(() =>
  z.looseObject({
    status: line(40),
    sessionId: filled(128),
    locale: line(20),
    /** The history sequence of the answer. */
    throughSequence: count,
    generatedAt: timestamp,
    insights: list(
      z.looseObject({
        /** A later release may know others. */
        kind: line(40),
        text: boundedString(400, 1),
        /** The message that says it. */
        sequence: count,
      }),
      20,
    ),
  }),
);

/** The insights of one answered turn; there may be none. */
export type TodayInsightBatch = z.infer<typeof batchSchema>;

export const parseTodayInsightBatch = (value: unknown): TodayInsightBatch =>
  parse(batchSchema, value, "TODAY_INSIGHT_RESPONSE_INVALID");

const MAX_MESSAGES = 10_000;
const MAX_TEXT_LENGTH = 20_000;

/** The latest messages of a conversation, none of them endless. */
export const selectTodayInsightMessages = (
  messages: readonly TodayInsightMessage[],
): readonly TodayInsightMessage[] =>
  messages
    .slice(-MAX_MESSAGES)
    .map((message) =>
      message.text.length > MAX_TEXT_LENGTH
        ? { ...message, text: message.text.slice(0, MAX_TEXT_LENGTH).toWellFormed() }
        : message,
    );

/** The turn that the last message belongs to, or the last one before `end`: a question with its answers. */
export function selectTodayInsightTurn(
  messages: readonly TodayInsightMessage[],
  end = messages.length,
): readonly TodayInsightMessage[] {
  let start = Math.max(0, end - 1);
  const isBeginning = (at: number) => messages[at]?.role === "USER" && messages[at - 1]?.role !== "USER";
  while (start > 0 && !isBeginning(start)) start -= 1;
  return messages.slice(start, end);
}
