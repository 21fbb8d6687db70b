import { randomUUID } from "node:crypto";
import { toldMessage } from "@corvane/client-sdk/text/earlierTexts.ts";
import { ModelFailure } from "../model/failure.ts";
import { compactionUpdate, toolCall, toolUpdate } from "../protocol/updates.ts";
import type { Conversation } from "../sessions/conversation.ts";
import { isRequest, type Message, type ToolRequest } from "../sessions/messages.ts";
import { isRecalled, withoutMemory } from "../sessions/memory.ts";
import { withOmission, type Omission } from "../sessions/omissions.ts";
import { REMOVED_PICTURES } from "../sessions/pictures.ts";
import type { ModelSettings } from "../sessions/settings.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { keepShownIn } from "../tools/files/readParts.ts";
import { callFor } from "../tools/skills/builtinSkills.ts";
import { unwrapCall } from "../tools/toolSearch.ts";
import { shorten, tokensOf, tokensOfAll, tokensOfText, usageOf } from "./tokens.ts";
import { othersWords } from "./othersWords.ts";
import { picturesOf } from "./pictures.ts";
import { summarizeAtEnd, summarizeText } from "./summarize.ts";
import { fittingLength, retainWords } from "./userWords.ts";

/** The latest messages stay word for word, as long as they take no more of the window than this. */
const KEPT_SHARE = 0.2;
/** What the user wants right now may take more. */
const REQUEST_SHARE = 0.5;
/** The next steps need room, too: of what there is besides instructions and tools, the request takes no more than this, */
const REQUEST_SHARE_OF_ROOM = 2 / 3;
/** and the latest messages no more than this of the rest. */
const KEPT_SHARE_OF_REST = 0.25;
/** For all that the user has said before, and for what others have. */
const EARLIER_SHARE = 0.1;
/** The share of the context window that a summary is generated from. */
const SOURCE_SHARE = 0.7;
/** The share of that which an earlier summary may take. */
const MAX_SUMMARY_SHARE = 0.25;
const ATTEMPTS = 3;

const HEADING = "Summary of the conversation so far:";

/** What the conversation's messages can take until its next summary, in tokens. */
function roomFor(
  { instructions, offeredTools }: Conversation,
  { contextTokens, compactPercent }: ModelSettings,
): number {
  const fixed = tokensOfText(instructions?.system ?? "") + tokensOfText(JSON.stringify(offeredTools ?? []));
  return Math.max((contextTokens * compactPercent) / 100 - fixed, 0);
}

/** How many of the last messages are kept, in so much room. A tool result is never kept without its call. */
function countKept(messages: readonly Message[], window: number, room: number): number {
  const last = messages.at(-1);
  let kept = last?.role === "user" && tokensOf(last) <= window * REQUEST_SHARE ? 1 : 0;
  let size = 0;
  for (let count = 1; count <= messages.length; count += 1) {
    const message = messages[messages.length - count];
    if (!message) break;
    size += tokensOf(message);
    if (size > room) break;
    if (message.role !== "tool") kept = count;
  }
  // Whoever asks for a summary wants the conversation shorter, however short it is.
  if (kept === messages.length) return last?.role === "user" ? 1 : 0;
  return kept;
}

/** Their calls can be made again at any time. */
const READING = ["read_file", "web_fetch", "wiki_read", "knowledge_read"];
const NO_ROOM = "(Not read yet: there was no room for it.)";
const READ_AGAIN =
  "There was no room for what these calls gave, so nothing above tells what it says. Make them again before you answer, a few at a time:";
const READ_IN_PART =
  "Of what these calls gave, only the beginning and the end had room, and nothing above tells the rest. Where it matters, get it in smaller parts, but repeat nothing that changes something:";
const SKILLS =
  "You have worked by these skills, whose text is gone. Read those again that still bear on the task, before you go on:";
const MAX_SKILLS = 10;
/** In tokens, of a call that is named. */
const MAX_NAMED_CALL = 500;
/** Of a summary's source, for all calls that are named. A long turn's commands would soon fill the window again. */
const NAMED_SHARE = 0.1;

const isAnswer = (message: Message): boolean => message.role === "assistant" && message.tools.length === 0;
const sinceAnswer = (messages: readonly Message[]) => messages.slice(messages.findLastIndex(isAnswer) + 1);

/** The calls on whose results no answer rests yet: a model that reads one document after the other notes nothing down. */
function unansweredCalls(messages: readonly Message[]): ReadonlyMap<Message, ToolRequest> {
  const unanswered = new Map<Message, ToolRequest>();
  let calls: readonly ToolRequest[] = [];
  for (const message of sinceAnswer(messages)) {
    if (message.role === "assistant") calls = message.tools;
    const call = message.role === "tool" && calls.find(({ id }) => id === message.id);
    if (call) unanswered.set(message, call);
  }
  return unanswered;
}

const named = ({ name, input }: ToolRequest): string => `${name} ${input}`;

function callsNote(heading: string, calls: readonly ToolRequest[], tokens: number): string[] {
  if (calls.length === 0) return [];
  const names = [...new Set(calls.map(named))];
  const length = Math.min(fittingLength(names.map(tokensOfText), tokens), MAX_NAMED_CALL);
  return [[heading, ...names.map((call) => shorten(call, length))].join("\n")];
}

/**
 * When a model reads many documents at once, they may not fit. Those beyond the room are read again after the summary:
 * one of their beginnings and ends would pass for the whole.
 */
function withoutUnread(
  messages: readonly Message[],
  calls: ReadonlyMap<Message, ToolRequest>,
  tokens: number,
): Message[] {
  const canRepeat = (message: Message) => {
    const call = calls.get(message);
    return call !== undefined && READING.includes(unwrapCall(call).name);
  };
  // What stays beside the summary: a result that has no room there would never be read.
  const staying = tokensOfAll(messages.filter(({ role }) => role === "user"));
  let room = tokens - tokensOfAll(messages.filter((message) => !canRepeat(message)));
  const before = sinceAnswer(messages).find(({ role, text }) => role === "user" && text.includes(READ_AGAIN));
  const putOff = messages.filter((message) => {
    const call = calls.get(message);
    return call && canRepeat(message) && before?.text.includes(named(call));
  });
  // It may have no room beside the same steps again: unless one of them is read each time, it never ends.
  const first = putOff.find((message) => tokensOf(message) <= room) ?? putOff[0];
  if (first) room -= tokensOf(first);
  return messages.map((message) => {
    if (!canRepeat(message) || message === first) return message;
    const size = tokensOf(message);
    if (size > room && staying + size <= tokens) return { ...message, text: NO_ROOM };
    room -= size;
    return message;
  });
}

/**
 * Fits a conversation into the context window by truncating its messages. An earlier summary is all that is left of the
 * conversation's beginning, and stays whole.
 */
function fitted(messages: readonly Message[], tokens: number): Message[] {
  const all = tokensOfAll(messages);
  if (all <= tokens) return [...messages];
  const [first, ...later] = messages;
  if (first?.role === "user" && first.summary) {
    const { summary, ...said } = first;
    const [text = ""] = summary;
    const size = tokensOfText(text);
    if (first.text.startsWith(text) && size <= tokens * MAX_SUMMARY_SHARE) {
      const words = { ...said, text: first.text.slice(text.length) };
      return fitted([words, ...later], tokens - size).map((message, index) =>
        index === 0 ? { ...message, text: text + message.text } : message,
      );
    }
  }
  const maxTokens = Math.max(Math.floor(tokens / messages.length), 50);
  const rest = messages.filter((message) => tokensOf(message) <= maxTokens);
  const share = (tokens - tokensOfAll(rest)) / Math.max(all - tokensOfAll(rest), 1);
  return messages.map((message) => {
    const size = tokensOf(message);
    return size <= maxTokens
      ? message
      : { ...message, text: shorten(message.text, Math.max(size * share, maxTokens)) };
  });
}

/** What the model has done shows in its calls. */
const withCalls = (message: Message): Message =>
  message.role === "assistant" && message.tools.length > 0
    ? {
        ...message,
        text: [message.text, ...message.tools.map(({ name, input }) => `${name} ${input}`)].join("\n").trim(),
        tools: [],
      }
    : message;

/** Whoever opens one receipt after the other notes no amounts down: a summary that doesn't see them must say so. */
function withoutNewPictures(messages: readonly Message[]): Message[] {
  const news = new Set(sinceAnswer(messages));
  return messages.map((message) =>
    message.role === "user" && news.has(message) && picturesOf(message).length > 0
      ? { ...message, text: `${message.text}\n${REMOVED_PICTURES}`, images: [] }
      : message,
  );
}

interface Source {
  readonly messages: readonly Message[];
  /** On the calls whose results aren't there whole. */
  readonly notes: readonly string[];
}

/** What a summary is made from. What a later answer rests on needn't be whole. */
function sourceWithin(told: readonly Message[], tokens: number, isAnswered: boolean): Source {
  const calls = isAnswered ? new Map<Message, ToolRequest>() : unansweredCalls(told);
  const messages = fitted(withoutUnread(told, calls, tokens).map(withCalls), tokens);
  const changed = told.flatMap((message, index) => {
    const [call, text] = [calls.get(message), messages[index]?.text];
    return call && text !== message.text ? [{ call, isUnread: text === NO_ROOM }] : [];
  });
  const changedCalls = (areUnread: boolean) =>
    changed.flatMap(({ call, isUnread }) => (isUnread === areUnread ? [call] : []));
  const notes = [
    // Only a whole call can be made again, and those that read are short.
    ...callsNote(READ_AGAIN, changedCalls(true), Infinity),
    ...callsNote(READ_IN_PART, changedCalls(false), tokens * NAMED_SHARE),
  ];
  return { messages, notes };
}

/** The calls that read the skills by which the agent has worked, the latest last. */
function skillsIn(messages: readonly Message[], before: readonly string[]): string[] {
  const failed = new Set(
    messages.flatMap((message) =>
      message.role === "tool" && message.text.startsWith("Failed: ") ? [message.id] : [],
    ),
  );
  const read = messages.flatMap((message) => {
    if (message.role === "user") return (message.skills ?? []).map(callFor);
    if (message.role === "tool") return [];
    return message.tools
      .filter((call) => !failed.has(call.id) && unwrapCall(call).name === "skill_read")
      .map((call) => named(unwrapCall(call)));
  });
  return [...new Set([...before, ...read].toReversed())].slice(0, MAX_SKILLS).toReversed();
}

interface Occasion {
  readonly automatic: boolean;
  /** The model has refused the conversation for its length. */
  readonly reactive: boolean;
}

/** Replaces earlier messages with a summary, so that the conversation can continue. False when there are none. */
export async function compact(
  turn: Turn,
  settings: ModelSettings,
  translate: Translate,
  { automatic, reactive }: Occasion,
): Promise<boolean> {
  const { session, signal } = turn;
  const messages = session.conversation.messages.filter((message) => !isRecalled(message));
  const { conversation } = session;
  const { contextTokens } = settings;
  const room = roomFor(conversation, settings);
  const requestRoom = Math.min(contextTokens * REQUEST_SHARE, room * REQUEST_SHARE_OF_ROOM);
  const request = tokensOfText(conversation.wordsUntil(messages).at(-1)?.text ?? "");
  const rest = room - Math.min(request, requestRoom);
  const keptMessages = countKept(
    messages,
    contextTokens,
    Math.min(contextTokens * KEPT_SHARE, rest * KEPT_SHARE_OF_REST),
  );
  if (keptMessages === messages.length) return false;
  const operationId = randomUUID();
  const id = `context-compaction:${operationId}`;
  const before = tokensOfAll(messages);
  turn.update(
    toolCall(id, {
      title: translate("compact"),
      name: "context_compaction",
      kind: "think",
      status: "in_progress",
    }),
  );

  const kept = messages.slice(messages.length - keptMessages);
  let summarized = messages.slice(0, messages.length - keptMessages);
  let omission: Omission | undefined;
  let summary = "";
  let attempts = 0;
  let notes: readonly string[] = [];
  const isAnswered = kept.some(isAnswer);
  const canSee = settings.vision && !session.modelLimits.isBlind;
  try {
    if (!reactive) {
      summary = await summarizeAtEnd(turn, settings);
      if (summary) attempts = 1;
    }
    while (!summary && attempts < ATTEMPTS) {
      // The window may be smaller than the settings say.
      const room = (settings.contextTokens * SOURCE_SHARE) / 2 ** attempts;
      const told = withoutMemory(summarized);
      // Once it has failed, the pictures may be why.
      const images =
        canSee && !isAnswered && !omission && attempts === 0 ? sinceAnswer(told).flatMap(picturesOf) : [];
      const shown = isAnswered || images.length > 0 ? told : withoutNewPictures(told);
      const source = sourceWithin(shown, room, isAnswered);
      notes = source.notes;
      try {
        summary = await summarizeText(turn, settings, source.messages, omission !== undefined, images);
        attempts += 1;
      } catch (failure) {
        const isGuarded = failure instanceof ModelFailure && failure.code === "MODEL_CALL_GUARDED";
        if (!isGuarded || omission?.omitted === "unread") throw failure;
        const { length } = session.conversation.messages;
        omission = { omitted: omission ? "unread" : "news", length };
        const allowed = withOmission(session.conversation.messages, omission);
        const told = allowed.filter((message) => !isRecalled(message));
        summarized = told.slice(0, told.length - keptMessages);
      }
    }
  } catch (failure) {
    const errorCode = signal.aborted ? "TOOL_CANCELLED" : "TOOL_FAILED";
    turn.update(toolUpdate(id, { status: "failed", output: { errorCode } }));
    throw failure;
  }
  const fallback = !summary;
  if (fallback) {
    const all = withoutMemory(summarized);
    const told = (isAnswered ? all : withoutNewPictures(all)).filter((message) => !isRequest(message));
    const source = sourceWithin(told, settings.contextTokens * KEPT_SHARE, isAnswered);
    summary = source.messages.map(toldMessage).join("\n\n");
    notes = source.notes;
  }
  if (omission) session.record("requests.refused", { ...omission });
  const skills = skillsIn(summarized, conversation.skills);
  const words = await retainWords(session, conversation.wordsUntil(summarized), {
    earlier: contextTokens * EARLIER_SHARE,
    current: kept.some(isRequest) ? undefined : requestRoom,
  });
  session.record("conversation.compacted", {
    summary: [
      `${HEADING}\n${summary}`,
      ...notes,
      ...(skills.length > 0 ? [[SKILLS, ...skills].join("\n")] : []),
      ...words.notes,
    ].join("\n\n"),
    retainedHistory: words.retained.map(({ text }) => text),
    retainedDays: words.retained.map(({ day }) => day),
    retainedObservations: [],
    retainedObservationSteps: [],
    keptMessages,
    skills,
    others: othersWords(
      conversation.told,
      kept.map(({ text }) => text),
      contextTokens * EARLIER_SHARE,
      !session.parent,
    ),
  });
  session.knownRunbooks.clear();
  keepShownIn(session, kept);

  turn.update(toolUpdate(id, { status: "completed" }));
  turn.update(
    compactionUpdate({
      operationId,
      beforeUsage: usageOf(settings, before, true),
      afterUsage: usageOf(settings, tokensOfAll(session.conversation.messages), true),
      automatic,
      reactive,
      midTurn: automatic && messages.at(-1)?.role !== "user",
      fallback,
      attempts,
      checkpointOperations: 0,
    }),
  );
  return true;
}
