/*
 * Defines what the worker conversations need from their surroundings and turns loaded records into
 * what the shared chat timeline displays. The screen object arrives through a React context and
 * carries the requests, the outbox and the subscriptions. `workerPage` takes one loaded page,
 * finds its worker, converts each message with `chatMessage` and works out where the unread ones
 * begin. These conversions keep no state, so the same page, viewer and language give the same
 * result.
 */
import type {
  ConversationMessage,
  ConversationWorker,
  DirectChatPageData,
  PendingAnswer,
} from "@corvane/client-sdk/conversations/records.ts";
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import type { Translate } from "@corvane/localization";
import { createContext, use } from "react";
import type { directChatRequests } from "../../../../src/shared/directChat/requests.ts";
import type { InWorkspace } from "../../../../src/shared/ipc/contract.ts";
import type { Outbox } from "../composer/outbox.ts";
import type { ChatPage } from "../timeline/chatTimeline.ts";
import type { ChatMessage } from "../types.ts";

export type AnswerStep = Pick<PendingAnswer["progress"][number], "sequence" | "content">;

/** Of an answer that is being written. */
export interface AnswerListener {
  readonly onMessages: (messages: readonly ExecutionMessage[]) => void;
  /** What the agent does now, in a few words. */
  readonly onStep: (step: AnswerStep) => void;
  /** Something was missed. */
  readonly onGap: () => void;
}

export interface WorkersScreen {
  readonly api: InWorkspace<typeof directChatRequests>;
  readonly outbox: Outbox;
  /**
   * Undefined closes the open conversation and leaves none chosen.
   */
  readonly openConversation: (conversationId: string | undefined) => void;
  /** Until the returned function is called. */
  readonly followConversations: (onChange: () => void) => () => void;
  readonly followAnswer: (attemptId: string, listener: AnswerListener) => () => void;
}

/**
 * Has no default, so that `useWorkersScreen` can tell a missing provider and throw at once instead
 * of failing later at some call.
 */
const WorkersScreenContext = createContext<WorkersScreen | undefined>(undefined);

export const WorkersScreenProvider = WorkersScreenContext.Provider;

export function useWorkersScreen(): WorkersScreen {
  const screen = use(WorkersScreenContext);
  if (!screen) throw new Error("WORKERS_SCREEN_MISSING");
  return screen;
}

/**
 * Undefined without an active session and also when its worker is not among the agents, so callers
 * need a fallback for the name.
 */
export const workerOf = ({ agents, activeSession }: DirectChatPageData): ConversationWorker | undefined =>
  agents.find(({ id }) => id === activeSession?.target.workerId);

const PROBLEMS = { FAILED: "chat.answer.failed", CANCELLED: "chat.answer.cancelled" } as const;

function chatMessage(
  message: ConversationMessage,
  viewer: { readonly id: string; readonly name: string; readonly avatarObjectId?: string | undefined },
  worker: Pick<ConversationWorker, "id" | "name" | "workerKind" | "avatarObjectId">,
  t: Translate,
): ChatMessage {
  const { id, role, text, state, sequence, context, attachments, createdAt, failureReason } = message;
  const isOwn = role === "USER";
  const sender = isOwn ? viewer : worker;
  // Tells a cancelled answer with some text from one without. Cancelled after "The sum is" reads
  // as incomplete, cancelled with no text as cancelled. A failed answer reads as failed whether it
  // has text or not.
  const hasBegun = state === "CANCELLED" && text !== "";
  const problem =
    !isOwn && (state === "FAILED" || state === "CANCELLED")
      ? t(hasBegun ? "chat.answer.incomplete" : PROBLEMS[state])
      : undefined;
  return {
    id,
    sequence,
    createdAt,
    attachments,
    content: text,
    mentions: [],
    contexts: context,
    senderId: sender.id,
    senderName: sender.name,
    senderType: isOwn ? "MEMBER" : "AGENT",
    senderAvatarType: isOwn ? "MEMBER" : worker.workerKind,
    senderAvatarObjectId: sender.avatarObjectId,
    unfolded: !isOwn,
    problem: problem && [problem, failureReason].filter(Boolean).join(" "),
  };
}

export function workerPage(
  data: DirectChatPageData,
  viewer: Parameters<typeof chatMessage>[1],
  t: Translate,
): ChatPage<DirectChatPageData> {
  const { activeSession, messages, nextBeforeSequence } = data;
  const unreadCount = activeSession?.unreadCount ?? 0;
  const answers = messages.filter(({ role }) => role === "ASSISTANT");
  // Counts back over the answers alone, which must be in order from old to new. With answers 4, 6
  // and 9 and two unread, `at(-2)` gives 6. With five unread the step is limited to the three
  // loaded, which gives 4, while the count stays 5. With none unread `at(-0)` is the first answer,
  // hence the check for `unreadCount > 0` below.
  const firstUnread = answers.at(-Math.min(unreadCount, answers.length));
  // Old messages must keep a sender when the worker is no longer listed, so the conversation title
  // serves as its name.
  const worker = workerOf(data) ?? {
    id: activeSession?.target.workerId ?? "",
    name: activeSession?.title ?? "",
    workerKind: "AGENT" as const,
    avatarObjectId: undefined,
  };
  return {
    view: data,
    messages: messages.map((message) => chatMessage(message, viewer, worker, t)),
    hasMoreBefore: nextBeforeSequence !== undefined,
    latestSequence: Math.max(activeSession?.latestMessage?.sequence ?? 0, data.latestSequence),
    unread:
      unreadCount > 0 && firstUnread
        ? { firstSequence: firstUnread.sequence, count: unreadCount }
        : undefined,
  };
}
