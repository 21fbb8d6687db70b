import { changeEarlierLines } from "@corvane/client-sdk/text/earlierTexts.ts";
import { withoutSensitiveData } from "@corvane/client-sdk/text/sensitiveData.ts";
import { SUSPECT, withoutSuspects } from "@corvane/client-sdk/text/suspects.ts";
import { USER_MESSAGE_MARKER } from "@corvane/client-sdk/workbench/promptContext.ts";
import { memorySearchesIn } from "./memory.ts";
import { isRequest, plainAnswer, USER, type Message, type SaidWords } from "./messages.ts";

const WITHHELD = "is left out here, because the workspace's rules refused to send it.]";
const WITHHELD_REQUEST = `[A message of the user ${WITHHELD}`;
const WITHHELD_RESULT = `[What this tool gave ${WITHHELD}`;
const WITHHELD_ANSWER = `[Your latest answer ${WITHHELD}`;

/** Stand around a summary that the agent gives as its own answer. */
const SUMMARY_REQUEST = { role: "user", text: "What has happened so far?", isOwn: true } as const;

const GO_ON_FROM_SUMMARY: Message = {
  role: "user",
  text: "Go on from there, with what I have asked for last.",
  isOwn: true,
};

export const withoutSuspectWords = (words: SaidWords): SaidWords => ({
  ...words,
  text: withoutSuspects(words.text),
  typed: words.typed && withoutSuspects(words.typed),
});

/** What the product has added to the user's message is nobody's request. */
function withoutAddedSuspects(text: string): string {
  const end = Math.max(text.lastIndexOf(USER_MESSAGE_MARKER), 0);
  return withoutSuspects(text.slice(0, end)) + changeEarlierLines(text.slice(end), withoutSuspects);
}

/**
 * A rule may be newer than what was said before or is remembered. What the user asks now stays whole, with its results,
 * and so does what stands before `start`.
 */
function withoutSuspectMessages(messages: readonly Message[], start: number): Message[] {
  const latest = messages.findLastIndex(isRequest);
  const searches = memorySearchesIn(messages);
  return messages.map((message, index): Message => {
    if (index < start) return message;
    const isRemembered = message.role === "tool" && searches.has(message.id);
    if (index === latest) return { ...message, text: withoutAddedSuspects(message.text) };
    if (index > latest && !isRemembered) return message;
    const text = withoutSuspects(message.text);
    if (message.role === "assistant") {
      const tools = message.tools.map((tool) =>
        withoutSuspects(tool.input) === tool.input ? tool : { ...tool, input: "{}" },
      );
      const { opening = "", thought } = message;
      const isSame =
        text === message.text &&
        withoutSuspects(opening) === opening &&
        withoutSuspects(thought) === thought &&
        tools.every((tool, place) => tool === message.tools[place]);
      // The provider's own items may hold it as well: as another model's, the answer goes without them.
      return isSame ? message : { ...message, text, tools, model: "" };
    }
    if (text === message.text) return message;
    // Summaries keep the user's own words.
    if (message.role === "user")
      return { ...message, text, words: message.words && withoutSuspectWords(message.words) };
    // The model might write gaps into a file.
    return { ...message, text: isRemembered ? text : WITHHELD_RESULT };
  });
}

/**
 * What is left out of a conversation that the workspace's rules refuse, one after the other until they allow it:
 * - `nothing`: a summary only comes as the agent's own words
 * - `news`: what rules look for, since the latest answer; what a model has answered was mostly allowed
 * - `suspects`: the same in all that was said before
 * - `unread`: also whole messages and results that no model has read
 * - `answer`: also the latest answer
 */
export const OMISSIONS = ["nothing", "news", "suspects", "unread", "answer"] as const;

export interface Omission {
  readonly omitted: (typeof OMISSIONS)[number];
  /** How many messages there were. */
  readonly length: number;
}

/** Instructions may hold what an employee remembers, or what was said before. No rule looks for suspicious words there. */
export const instructionsWith = ({ omitted }: Omission, instructions: string): string =>
  omitted === "nothing" || omitted === "news" ? instructions : withoutSensitiveData(instructions, SUSPECT);

/** Rules for what people write would also refuse what the agent has said, if it came as a message of theirs. */
function toldSummary(message: Message): Message[] {
  if (message.role !== "user" || !message.summary) return [message];
  const [summary = "", ...said] = message.summary;
  // Where answers stand beside them, a request without one may have been refused.
  const hasAnswers = said.some((text) => !text.startsWith(USER));
  const messages = said.map((text, index): Message => {
    if (!text.startsWith(USER)) return plainAnswer(text);
    const isAnswered = !hasAnswers || said[index + 1]?.startsWith(USER) === false;
    return { role: "user", text: isAnswered ? text : WITHHELD_REQUEST, isOwn: true };
  });
  const { number } = message;
  return [{ ...SUMMARY_REQUEST, number }, plainAnswer(summary), ...messages, GO_ON_FROM_SUMMARY];
}

/** The latest request stays. A text before it that the rules refuse would have all later requests refused, too. */
export function withOmission(messages: readonly Message[], { omitted, length }: Omission): Message[] {
  const later = messages.slice(length);
  const told = messages.slice(0, length).flatMap(toldSummary);
  if (omitted === "nothing") return [...told, ...later];
  const answer = told.findLastIndex(({ role }) => role === "assistant");
  // Others' answers, such as a colleague's, say nothing of what the rules allow here.
  const own = told.findLastIndex((message) => message.role === "assistant" && message.model !== "");
  const sent = withoutSuspectMessages(told, omitted === "news" ? (own < 0 ? answer : own) + 1 : 0);
  const latest = sent.findLastIndex(isRequest);
  if (omitted === "news" || omitted === "suspects" || answer >= latest) return [...sent, ...later];
  const withAnswer = omitted === "answer";
  const unread = sent.slice(Math.max(answer, 0), latest);
  const changed = unread.flatMap((message): Message[] => {
    if (message.role === "user" && isRequest(message))
      return [{ role: "user", text: WITHHELD_REQUEST, isOwn: true, number: message.number }];
    if (message.role === "tool") return withAnswer ? [] : [{ ...message, text: WITHHELD_RESULT }];
    return message.role === "user" || !withAnswer ? [message] : [plainAnswer(WITHHELD_ANSWER)];
  });
  return [...sent.slice(0, latest - unread.length), ...changed, ...sent.slice(latest), ...later];
}
