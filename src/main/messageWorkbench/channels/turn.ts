import { createHash } from "node:crypto";
import type { ChannelMessage } from "@corvane/assistant-runtime/channels/contract.ts";
import { readCardAnswer } from "@corvane/client-sdk/assistantChannels/cardQuestions.ts";
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { MessageExecutionState } from "@corvane/client-sdk/groupChats/executions.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import {
  attachWorkbenchClarificationContexts,
  pendingWeixinQuestions,
  workbenchClarificationRounds,
} from "@corvane/client-sdk/workbench/clarifications.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { turnEntries } from "../turns.ts";

type History = readonly StructuredHistoryEntry[];

/** A message of a messaging channel, from its arrival until its answer has reached the phone. */
export interface ChannelTurn {
  readonly provider: AssistantChannelProvider;
  readonly owner: WorkbenchOwnerScope;
  readonly message: ChannelMessage;
  readonly receivedAt: number;
  /** With what has been added to it. */
  text: string;
  /** What its sender has typed of it. */
  userText: string;
  /** What the text refers to. */
  quoted?: string;
  /** The messages that this one has taken in. */
  joined: readonly string[];
  /** An earlier message has taken it in, and its sender still has to hear so. */
  isMerged?: true;
  /** It waited while another host ran the channel, and won't be done any more. */
  isOutdated?: true;
  /** Its sender has written "Stop!", which is answered in its place. */
  isStopped?: true;
  /** It was such a "Stop!". */
  hasStopped?: true;
  /** Where it is answered, once its turn has begun. */
  place?: {
    readonly sessionId: string;
    readonly directory: string;
    readonly bookmark: string;
    readonly fromSequence: number;
    /** Of an answer to the agent's question: what was made before that hasn't reached the phone either. */
    readonly filesFrom?: number;
  };
  /** Set when the conversation goes on though the answer has not been delivered yet. */
  ended?: { readonly state: MessageExecutionState; readonly throughSequence: number };
  /** The turn could not begin. */
  failure?: string;
  /** How often it was run again after the application had ended. */
  reruns: number;
  /** What has reached the phone. */
  parts: readonly string[];
  /** When it was told the agent's question. */
  askedAt?: number;
  /** The host's own questions that have reached the phone, by their replies' ids. */
  cards?: readonly { readonly id: string; readonly at: number; readonly act?: string }[];
  /** The latest of these in its chat when it was written. It may wait until nothing else tells. */
  seenCard?: string;
  /** It has left a step undone that only the desktop could allow, as it does with whatever else the same turn wants. */
  hasGoneOn?: true;
  /** Files as the service knows them, by their content and name. */
  readonly uploads: Record<string, string>;
}

export const newTurn = (
  provider: AssistantChannelProvider,
  owner: WorkbenchOwnerScope,
  message: ChannelMessage,
): ChannelTurn => ({
  provider,
  owner,
  message,
  receivedAt: Date.now(),
  text: message.text,
  userText: message.text,
  ...(message.quoted !== undefined && { quoted: message.quoted }),
  joined: [],
  reruns: 0,
  parts: [],
  uploads: {},
});

export const turnName = (owner: WorkbenchOwnerScope, sourceMessageId: string): string =>
  createHash("sha256")
    .update(JSON.stringify([owner.tenantId, owner.workspaceId, owner.actorId, sourceMessageId]))
    .digest("hex");

/** The conversation is also continued in the workbench and from other phones. */
export const channelEntries = (history: History, { message, place, ended }: ChannelTurn) =>
  turnEntries(
    history,
    { sourceMessageId: message.sourceMessageId, fromSequence: place?.fromSequence ?? Infinity, ended },
    false,
  );

/**
 * Somebody who sends the same order again has not seen what it was answered with. Two questions may well get the same
 * answer, though, and whoever has agreed to something may agree to what is asked about it.
 */
export function asksAgain(history: History, [question]: Questions, text: string): boolean {
  if (!question || readCardAnswer(text)) return false;
  const before = history.filter(({ sequence }) => sequence < question.sequence);
  const asked = attachWorkbenchClarificationContexts(before).findLast(({ kind }) => kind === "user-message");
  return (
    asked?.kind === "user-message" &&
    asked.clarificationContext === undefined &&
    asked.text.trim() === text.trim()
  );
}

export const questionReplyId = ([question]: Questions): string => `question-${question?.batchId}`;

export type Questions = ReturnType<typeof openQuestions>;

/** What the agent wants to know before it goes on. */
export function openQuestions(history: History, provider: AssistantChannelProvider) {
  if (provider === "WEIXIN") return pendingWeixinQuestions(history);
  const rounds = workbenchClarificationRounds(history);
  const last = rounds.at(-1);
  return !last || last.answerText !== undefined
    ? []
    : rounds.filter(({ batchId }) => batchId === last.batchId);
}
