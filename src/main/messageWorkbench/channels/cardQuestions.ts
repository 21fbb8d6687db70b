import { MAX_MESSAGE_LENGTH } from "@corvane/assistant-runtime/channels/text.ts";
import {
  formatCardQuestion,
  quotesQuestion,
  readCardAnswer,
} from "@corvane/client-sdk/assistantChannels/cardQuestions.ts";
import { wasWrittenBefore } from "@corvane/client-sdk/assistantChannels/questions.ts";
import type { ActionCard } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import { toolCallName } from "@corvane/client-sdk/toolCalls/names.ts";
import { toolCallCard } from "@corvane/client-sdk/toolCalls/toolCallCard.ts";
import type { WorkbenchPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import { codeOf } from "../failures.ts";
import type { ChannelJournal } from "./journal.ts";
import type { ChannelWorkbenchSetup } from "./ports.ts";
import { channelEntries, type ChannelTurn } from "./turn.ts";

export interface CardQuestion {
  /** Of the reply that asks it. */
  readonly id: string;
  readonly text: string;
  readonly request: WorkbenchPermissionRequest;
  /** The chat whose message has led to it. */
  readonly roomId: string;
}

const CARD = "card-";
const IS_OVER = /^WORKBENCH_(?:PERMISSION_NOT_FOUND|SESSION_NOT_RUNNING)/;

type Conversation = Pick<StoredWorkbenchSession, "id" | "state" | "history">;

/** What a message says if it says nothing but yes or no, and to nothing but this question. */
function plainAnswer({ text, message, quoted }: ChannelTurn, question = "") {
  const isOther = message.files.length > 0 || (quoted !== undefined && !quotesQuestion(quoted, question));
  return isOther ? undefined : readCardAnswer(text);
}

/** Whether the agent may open pages. */
const pagesCard = ({ toolCall }: WorkbenchPermissionRequest, locale: Locale): ActionCard | undefined =>
  toolCallName(toolCall) === "web_fetch"
    ? toolCallCard(toolCall, createTranslator(locale), locale)
    : undefined;

/**
 * The host's own questions, which show as cards at the desktop, and those about pages: on phones they are asked in the
 * chat. Other permissions, and what is too long for one message, wait for the desktop.
 */
export class CardQuestions {
  readonly #setup: Pick<ChannelWorkbenchSetup, "host" | "locale">;
  readonly #journal: ChannelJournal;

  constructor(setup: Pick<ChannelWorkbenchSetup, "host" | "locale">, journal: ChannelJournal) {
    this.#setup = setup;
    this.#journal = journal;
  }

  /** What the conversation waits for, if a phone's message has led to it: the desktop's own are answered there. */
  async find({ id, state, history }: Conversation): Promise<CardQuestion | undefined> {
    // Beside a question of the agent, nobody could tell which of the two an "A" is for.
    if (state === "waiting_input") return undefined;
    const [request] = await this.#setup.host.pendingPermissions(id);
    if (!request) return undefined;
    const locale = await this.#setup.locale();
    const card = request.card ?? pagesCard(request, locale);
    if (!card) return undefined;
    const asker = this.#turns().find((turn) => {
      if (turn.place?.sessionId !== id || turn.ended || turn.failure !== undefined) return false;
      const { entries, isOver } = channelEntries(history, turn);
      return entries.length > 0 && !isOver;
    });
    const text = formatCardQuestion(card, locale);
    if (!asker || text.length > MAX_MESSAGE_LENGTH) return undefined;
    return { id: CARD + request.requestId, text, request, roomId: asker.message.roomId };
  }

  /** Whether it reaches the message's sender anyway, in the same chat. */
  isAskedIn({ message }: ChannelTurn, { id, roomId }: CardQuestion): boolean {
    const isTold = (turn: ChannelTurn) =>
      turn.message.roomId === message.roomId && turn.cards?.some((card) => card.id === id);
    return message.roomId === roomId || this.#turns().some(isTold);
  }

  /** The latest question that the message's sender had in this chat when writing it. */
  latestBefore(answer: ChannelTurn): string | undefined {
    if (answer.seenCard !== undefined) return answer.seenCard;
    const known = this.#turns().flatMap((turn) =>
      turn.message.roomId === answer.message.roomId && !turn.parts.some((part) => part.startsWith("answer"))
        ? (turn.cards ?? []).filter(
            ({ at }) => at <= answer.receivedAt && !wasWrittenBefore(at, turn, answer),
          )
        : [],
    );
    return known.toSorted((one, other) => one.at - other.at).at(-1)?.id;
  }

  /** Whether it answers a question that is over, as after a click at the desktop or a restart. */
  isLateYes(answer: ChannelTurn, openQuestion: string | undefined): boolean {
    if ((openQuestion && !openQuestion.startsWith(CARD)) || plainAnswer(answer) !== "allow") return false;
    const answered = this.latestBefore(answer);
    return answered !== undefined && answered !== openQuestion;
  }

  /** Only a plain yes allows it. Resolves to whether the message says nothing else than yes or no. */
  async answer({ text, request }: CardQuestion, message: ChannelTurn): Promise<boolean> {
    const answer = plainAnswer(message, text);
    const { sessionId, requestId, options } = request;
    const kind = answer === "allow" ? "allow_once" : "reject_once";
    const optionId = options.find((option) => option.kind === kind)?.id ?? "";
    try {
      await this.#setup.host.resolvePermission({ sessionId, requestId, optionId });
    } catch (failure) {
      // It was answered at the desktop, or nobody waits for it any more.
      if (!IS_OVER.test(codeOf(failure))) throw failure;
    }
    return answer !== undefined;
  }

  #turns(): readonly ChannelTurn[] {
    return Array.from(this.#journal.open.values(), ({ turn }) => turn);
  }
}
