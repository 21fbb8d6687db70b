/*
 * Carries a waiting execution's question to the member and the answer back. The question is stored
 * as the reply of the message being worked on, from where it goes to the phone, and those put
 * through #ask also appear in the conversation. An answer from the phone moves the execution on to
 * the message that holds it, while a clarification given in the workbench leaves it with the
 * message that was asked. For clarifications, the journal changes before the execution queue gets
 * the answer, within one transaction.
 */
import { readByAgent } from "@corvane/assistant-runtime/channels/collecting.ts";
import { readCardAnswer } from "@corvane/client-sdk/assistantChannels/cardQuestions.ts";
import { formatWeixinQuestions } from "@corvane/client-sdk/assistantChannels/questions.ts";
import type { HumanRequestRecord } from "@corvane/client-sdk/executions/records.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { createTranslator } from "@corvane/localization";
import { pendingApproval } from "../../executions/approvals.ts";
import { listHumanRequests } from "../../executions/humanRequests.ts";
import { executionQueue, type HumanAnswer } from "../../executions/services.ts";
import { isConversationBusy } from "../conversation.ts";
import type { CardQuestions } from "./cardQuestions.ts";
import { attachmentsOf, type MessageInputs } from "./files.ts";
import type { MessageJournal, StoredMessage } from "./journal.ts";
import type { CloudWorkbenchSetup } from "./ports.ts";
import { askingOf, saidIn, sentIn } from "./turns.ts";

interface ClarificationAnswer {
  readonly prompt: string;
  readonly userText: string;
  readonly fileIds: readonly string[];
}

/** What the agent wants to know, on the phone and beside it in the conversation, where the member can answer as well. */
export class AgentQuestions {
  readonly #setup: CloudWorkbenchSetup;
  readonly #journal: MessageJournal;
  readonly #cards: CardQuestions;

  constructor(setup: CloudWorkbenchSetup, journal: MessageJournal, cards: CardQuestions) {
    this.#setup = setup;
    this.#journal = journal;
    this.#cards = cards;
  }

  /**
   * Takes the last pending request of the execution; requests that are settled already don't
   * count.
   */
  #find({ attemptId }: StoredMessage): HumanRequestRecord | undefined {
    return listHumanRequests(this.#setup.plane, attemptId ?? "").findLast(
      ({ status }) => status === "PENDING",
    );
  }

  /** The message's execution waits for somebody. */
  ask(stored: StoredMessage): void {
    const { plane, localeOf } = this.#setup;
    // A card goes first, then a step under review, then a question of the agent itself. The first
    // one found is put, and the rest is skipped.
    const card = this.#cards.find(stored);
    // Refused as soon as this change of state is stored.
    if (card?.text === "") return this.#journal.keepReply(stored, "ASKING", { text: "", fileIds: [] });
    if (card) {
      const { approvalId: id, question, options, text } = card;
      const input = { questions: [{ question, options, allowCustom: false }] };
      return this.#ask(stored, text, { id, title: question, input });
    }
    const executionId = stored.attemptId ?? "";
    const reviewed = pendingApproval(plane, executionId);
    if (reviewed) {
      // Goes to the phone alone: unlike what is put through #ask, it adds nothing to the
      // conversation.
      const text = createTranslator(localeOf(stored))("assistantChannels.reply.needsAdministrator");
      return this.#journal.keepReply(stored, "ASKING", { text, fileIds: [], asks: reviewed.approvalId });
    }
    const request = this.#find(stored);
    // Without a pending request the message stays as it is, so no empty question sets out.
    if (!request) return;
    const { requestId: id, prompt, questions } = request;
    const text = questions.length > 0 ? formatWeixinQuestions(questions, localeOf(stored)) : prompt;
    const before = plane.service(executionQueue).saidBeforeQuestion(executionId);
    this.#ask(stored, text, { id, title: prompt || text, input: { questions } }, before);
  }

  #ask(
    stored: StoredMessage,
    text: string,
    asked: { readonly id: string; readonly title: string; readonly input: unknown },
    before = "",
  ): void {
    // The id of the request becomes the reply's key, which tells a second question of the same
    // message from the first.
    this.#journal.keepReply(stored, "ASKING", { text, before, fileIds: [], asks: asked.id });
    const toolCall = {
      ...asked,
      name: "request_user_input",
      kind: "other",
      status: "completed",
      awaitingUserInput: true,
    } as const;
    // Left out of the conversation when it is empty, but the stored reply holds it either way.
    const said = { kind: "agent-message", messagePhase: "commentary", text: before } as const;
    this.#setup.append(
      stored,
      [...(before ? [said] : []), { kind: "tool", toolCall } as const],
      "waiting_input",
    );
  }

  /** Somebody has answered elsewhere. */
  settle(stored: StoredMessage): void {
    this.#journal.setState(stored, "RUNNING");
    // The empty list adds no entry and just reports the state.
    if (!isConversationBusy(this.#setup.plane, stored)) this.#setup.append(stored, [], "running");
  }

  answer(
    asked: StoredMessage,
    members: readonly [StoredMessage, ...StoredMessage[]],
    { fileIds, notes }: MessageInputs,
  ): void {
    const { plane, append } = this.#setup;
    const next = askingOf(members);
    // Read while the request is still pending, because #find no longer sees it once it is settled.
    const { text: said, userText } = readByAgent(saidIn(members), this.#find(asked)?.questions);
    const text = [said, ...notes].filter(Boolean).join("\n");
    plane.transaction(() => {
      // Has to come before handOver, which sets next to RUNNING again. The other way round, this
      // loop would end the very message that the agent's reply belongs to.
      for (const member of members) this.#journal.setState(member, "DONE");
      this.#journal.handOver(asked, next);
      const attachments = attachmentsOf(plane, fileIds);
      append(next, [{ ...sentIn(next), text, userText, attachments }], "running");
      // Last, since an answered execution changes and follow then looks for its message: it has to
      // find next, already RUNNING, and leaves it alone. Before the handover it would find the
      // asked one and settle that.
      this.#goOn(asked, { response: text, userText }, fileIds);
    });
  }

  #goOn({ attemptId }: StoredMessage, answer: HumanAnswer, fileIds: readonly string[]): void {
    const { plane } = this.#setup;
    // The files become inputs before the answer lets the execution go on. OR IGNORE passes over a
    // row that would break a uniqueness rule.
    for (const fileId of fileIds)
      plane.sql.run`INSERT OR IGNORE INTO execution_inputs VALUES (${attemptId}, ${fileId})`;
    plane.service(executionQueue).answer(attemptId ?? "", answer);
  }

  /** The member has answered in the workbench. Undefined when no phone was asked this. */
  answerHere(
    owner: WorkbenchOwnerScope,
    requestId: string,
    { prompt: text, userText, fileIds }: ClarificationAnswer,
  ): { readonly id: string; readonly updatedAt: number } | undefined {
    const { plane, append } = this.#setup;
    return plane.transaction(() => {
      const waiting = this.#journal
        .open(owner)
        .filter(({ state }) => state === "ASKING" || state === "ASKED");
      const answer = readCardAnswer(text);
      // Cards are matched by their approval id. When the text can't be read as a decision, it goes
      // along itself instead.
      for (const each of waiting) {
        const card = this.#cards.find(each);
        if (card?.approvalId === requestId)
          return this.#cards.decide(each, card, answer, answer ? undefined : text);
      }
      const asked = waiting.find(({ attemptId }) =>
        listHumanRequests(plane, attemptId ?? "").some(
          (request) => request.requestId === requestId && request.status === "PENDING",
        ),
      );
      if (!asked) return undefined;
      // There is no later message to hand over to, so the asked one goes on and gets the agent's
      // reply.
      this.#journal.setState(asked, "RUNNING");
      const attachments = attachmentsOf(plane, fileIds);
      const session = append(asked, [{ kind: "user-message", text, userText, attachments }], "running");
      this.#goOn(asked, { response: text, userText }, fileIds);
      return session;
    });
  }
}
