import { MAX_MESSAGE_LENGTH } from "@corvane/assistant-runtime/channels/text.ts";
import {
  cardQuestion,
  formatCardQuestion,
  plainCardAnswer,
  readCardAnswer,
  refusesFirst,
} from "@corvane/client-sdk/assistantChannels/cardQuestions.ts";
import { approvalCard } from "@corvane/client-sdk/executions/approvalCard.ts";
import { pagesIn } from "@corvane/client-sdk/text/namedAddresses.ts";
import { createTranslator } from "@corvane/localization";
import { pendingApproval } from "../../executions/approvals.ts";
import { decideOwnApproval, leaveStepOut } from "../../executions/ownDecisions.ts";
import { stepFilesFor } from "../../executions/stepFiles.ts";
import { ALLOWING_MESSAGE_PREFIX } from "../conversation.ts";
import type { MessageJournal, StoredMessage } from "./journal.ts";
import type { CloudWorkbenchSetup } from "./ports.ts";

/** What the cloud's agent has to be allowed, as a question in the chat. */
export interface CardQuestion {
  readonly approvalId: string;
  readonly question: string;
  /** What its button says, which is also an answer. */
  readonly act: string;
  /** Their values are what a phone could answer. */
  readonly options: readonly { readonly label: string; readonly value: string }[];
  /** For the phone; nothing where no message holds all of it. */
  readonly text: string;
  /** The pages that a yes opens, also for later messages. */
  readonly pages: readonly string[];
}

/** Steps for which the cloud's agent needs a permission: on phones they are asked for in the chat. */
export class CardQuestions {
  readonly #setup: CloudWorkbenchSetup;
  readonly #journal: MessageJournal;

  constructor(setup: CloudWorkbenchSetup, journal: MessageJournal) {
    this.#setup = setup;
    this.#journal = journal;
  }

  /** Undefined when the message's agent waits for nothing of the kind, or for an administrator. */
  find(stored: StoredMessage): CardQuestion | undefined {
    const { plane, localeOf } = this.#setup;
    const approval = pendingApproval(plane, stored.attemptId ?? "");
    if (!approval || approval.reviewedBy) return undefined;
    const { approvalId, action, target } = approval;
    const locale = localeOf(stored);
    const t = createTranslator(locale);
    const files = stepFilesFor(plane, approval, stored.actorId);
    const card = approvalCard({ ...approval, files }, t, locale);
    const whole = formatCardQuestion(card, locale);
    const { question, options } = cardQuestion(card, locale);
    return {
      approvalId,
      question,
      act: card.act,
      options: options.map(({ label }, index) => ({ label, value: index === 0 ? "yes" : "no" })),
      text: whole.length > MAX_MESSAGE_LENGTH ? "" : whole,
      pages: action === "web_fetch" ? pagesIn(target) : [],
    };
  }

  /**
   * A message that says more than no gets its own turn, once the agent has gone on without the step. What says neither yes
   * nor no has the question asked again.
   */
  answer(asked: StoredMessage, card: CardQuestion, next: StoredMessage): void {
    const isSameChat = next.message.roomId === asked.message.roomId;
    const isShown = asked.reply?.sentAt !== undefined && isSameChat;
    const answer = isShown ? plainCardAnswer(next.message, card.text, card.act) : undefined;
    const isNo = isShown && refusesFirst(next.message, card.text, card.act);
    const asks = `${card.approvalId}:${next.id}`;
    this.#setup.plane.transaction(() => {
      // A question that a service doesn't take even as the answer to this message can't be asked.
      if (isSameChat && !answer && !isNo && asked.reply?.asks !== asks) {
        const again = { text: card.text, fileIds: [], asks, waiting: next.id };
        return this.#journal.keepReply(asked, "ASKING", again);
      }
      // Services take answers only to recent messages.
      if (answer) this.#journal.handOver(asked, next);
      this.decide(answer ? next : asked, card, answer);
    });
  }

  /** The conversation keeps what was allowed, also for the agent of its next turns. */
  decide(
    message: StoredMessage,
    card: CardQuestion,
    answer: "allow" | "refuse" | undefined,
    reason?: string,
  ): ReturnType<CloudWorkbenchSetup["append"]> {
    const isAllowed = answer === "allow";
    const userText = isAllowed ? card.pages.join("\n") : "";
    const said = card.options.find(({ value }) => readCardAnswer(value) === answer)?.label ?? reason;
    const text = [said, userText].filter(Boolean).join("\n");
    const messageId = isAllowed ? ALLOWING_MESSAGE_PREFIX + card.approvalId : undefined;
    this.#journal.setState(message, "RUNNING");
    const session = this.#setup.append(
      message,
      text ? [{ kind: "user-message", messageId, text, userText }] : [],
      "running",
    );
    const decision = isAllowed
      ? ({ status: "APPROVED", scope: "ONCE" } as const)
      : ({ status: "DENIED", reason } as const);
    decideOwnApproval(this.#setup.plane, message, card.approvalId, decision);
    return session;
  }

  /** No message holds all of it. */
  refuseUnreadable(stored: StoredMessage): void {
    const { plane, localeOf } = this.#setup;
    plane.transaction(() => {
      this.#journal.setState(stored, "RUNNING");
      const reason = createTranslator(localeOf(stored))("executionStatus.stepTooLong");
      leaveStepOut(plane, stored.attemptId ?? "", reason);
    });
  }

  /**
   * While an administrator is to decide. An "OK" only says that the member knows. Anything else gets its own turn, once the
   * agent has gone on without the step.
   */
  goOnWithoutReview(asked: StoredMessage, next: StoredMessage): void {
    const { plane } = this.#setup;
    plane.transaction(() => {
      if (plainCardAnswer(next.message, asked.reply?.text) === "allow")
        return this.#journal.setState(next, "DONE");
      this.#journal.setState(asked, "RUNNING");
      leaveStepOut(plane, asked.attemptId ?? "");
    });
  }
}
