/*
 * Drives each member's phone messages from the journal to the agent and back. Channels add
 * messages and wake a pass; changes of an execution come in through follow, which updates the
 * journal and wakes another. A pass first sends what the phones have yet to read, then looks for a
 * stop, an answer to an open question or a new turn, and leaves whatever has to wait to a retry
 * timer. Passes of one member run one after another, and the journal holds the progress, so a pass
 * that ends early can be repeated.
 */
import { collect } from "@corvane/assistant-runtime/channels/collecting.ts";
import type {
  ChannelMessage,
  ChannelMessageWorkbench,
  ChannelTransport,
} from "@corvane/assistant-runtime/channels/contract.ts";
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import { wasWrittenBefore } from "@corvane/client-sdk/assistantChannels/questions.ts";
import { isTerminalExecutionState, type ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { hasOnlyFiles } from "@corvane/client-sdk/files/missingFile.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { endsWork } from "@corvane/client-sdk/workbench/followups.ts";
import type { Locale } from "@corvane/localization";
import { isReviewed } from "../../executions/approvals.ts";
import { executionQueue } from "../../executions/services.ts";
import type { ControlPlane } from "../../module.ts";
import { hasSandbox } from "../../workspaces/sandbox.ts";
import { appendToConversation, isConversationBusy } from "../conversation.ts";
import { PhoneAnswers, RETRY_MS } from "./answers.ts";
import { CardQuestions } from "./cardQuestions.ts";
import { MessageFiles } from "./files.ts";
import { MessageJournal, type StoredMessage } from "./journal.ts";
import type { CloudWorkbenchSetup } from "./ports.ts";
import { AgentQuestions } from "./questions.ts";
import { ASSISTANT_SOURCE, MessageTurns } from "./turns.ts";

const asSent = ({ message: { text, files }, receivedAt }: StoredMessage) => ({ text, files, receivedAt });

/**
 * One key for passes and retries; transports add the provider, as a member may write through
 * several.
 */
const ownerKey = ({ workspaceId, actorId }: WorkbenchOwnerScope) => `${workspaceId}/${actorId}`;

/**
 * Has the sandbox's agent answer what members write to channels that the cloud hosts. Whenever something happens, one
 * pass through the member's open messages does whatever is next for them.
 */
export class CloudMessageWorkbench {
  readonly #plane: ControlPlane;
  readonly #journal: MessageJournal;
  readonly #files: MessageFiles;
  readonly #turns: MessageTurns;
  readonly #cards: CardQuestions;
  readonly #questions: AgentQuestions;
  readonly #answers: PhoneAnswers;
  readonly #transports = new Map<string, ChannelTransport>();
  /**
   * The last pass in line for each member, not necessarily the one at work.
   */
  readonly #running = new Map<string, Promise<void>>();
  readonly #retries = new Map<string, { readonly timer: NodeJS.Timeout; readonly at: number }>();
  #isClosed = false;

  constructor(
    plane: ControlPlane,
    localeOf: (owner: WorkbenchOwnerScope, provider: AssistantChannelProvider) => Locale,
  ) {
    const setup: CloudWorkbenchSetup = {
      plane,
      localeOf: (message) => localeOf(message, message.provider),
      // Nothing is found after closing, which makes downloads under way give up without storing an
      // outcome.
      findTransport: (message) =>
        this.#isClosed ? undefined : this.#transports.get(`${ownerKey(message)}/${message.provider}`),
      append: (message, entries, state) =>
        appendToConversation(plane, message, setup.localeOf(message), entries, state),
    };
    const journal = new MessageJournal(plane);
    const cards = new CardQuestions(setup, journal);
    this.#plane = plane;
    this.#journal = journal;
    this.#files = new MessageFiles(setup, journal);
    this.#turns = new MessageTurns(setup, journal);
    this.#cards = cards;
    this.#questions = new AgentQuestions(setup, journal, cards);
    this.#answers = new PhoneAnswers(setup, journal);
  }

  channel(member: WorkbenchOwnerScope, provider: AssistantChannelProvider): ChannelMessageWorkbench {
    const keep = async (owner: WorkbenchOwnerScope, message: ChannelMessage) =>
      this.#journal.add(owner, provider, message);
    return {
      // Connecting again replaces the member's earlier transport for this provider.
      connect: (transport) => void this.#transports.set(`${ownerKey(member)}/${provider}`, transport),
      keep,
      // Stored before the pass is woken, since the pass sees nothing but the journal. keep alone
      // stores without waking one.
      start: async (owner, message) => {
        await keep(owner, message);
        this.#takeUp(owner);
      },
      resume: async (owner) => this.#takeUp(owner),
      passedOver: (failure) =>
        console.error("[control-plane] A message to the assistant was passed over.", failure),
    };
  }

  async close(): Promise<void> {
    // Set first, so that passes still running can't line up new ones or set timers while they are
    // awaited.
    this.#isClosed = true;
    for (const { timer } of this.#retries.values()) clearTimeout(timer);
    await Promise.all(this.#running.values());
  }

  /** The member goes on with the conversation at a desktop, or has stopped the work there. */
  stop(owner: WorkbenchOwnerScope): void {
    const queue = this.#plane.service(executionQueue);
    // Queued messages are left alone. The journal isn't touched here either; follow does that when
    // the executions change.
    for (const { state, attemptId } of this.#journal.open(owner))
      if (attemptId !== null && (state === "RUNNING" || state === "ASKING" || state === "ASKED"))
        queue.cancel(attemptId, "ASSISTANT_STOPPED_ON_DESKTOP");
  }

  /** The member has answered in the workbench. */
  answerHere(...answer: Parameters<AgentQuestions["answerHere"]>): ReturnType<AgentQuestions["answerHere"]> {
    return this.#questions.answerHere(...answer);
  }

  /** Runs in the transaction that changes the execution. */
  follow(execution: ExecutionRecord): void {
    if (execution.source.type !== ASSISTANT_SOURCE) return;
    // Finds nothing once the message is DONE or ANSWERED, so late changes of an execution have no
    // effect.
    const stored = this.#journal.findAsker(execution.id);
    if (!stored) return;
    if (isTerminalExecutionState(execution.state)) this.#answers.keep(stored, execution);
    else if (execution.state.startsWith("AWAITING_")) this.#questions.ask(stored);
    else if (stored.state === "RUNNING") return;
    else this.#questions.settle(stored);
    // Put off until the surrounding transaction is over, so that the pass reads what was stored
    // and sends nothing from within it.
    setImmediate(() => this.#advance(stored));
  }

  #takeUp(owner: WorkbenchOwnerScope): void {
    if (this.#isClosed) return;
    // Starts the downloads without waiting for them. The pass that needs the files later joins the
    // same promise through MessageFiles.of.
    for (const each of this.#journal.open(owner))
      if (each.state === "QUEUED" && each.message.files.length > 0) void this.#files.receive(each);
    this.#advance(owner);
  }

  /** One pass at a time for each member, and one more when something happens meanwhile. */
  #advance(owner: WorkbenchOwnerScope): void {
    if (this.#isClosed) return;
    const key = ownerKey(owner);
    // This pass does what the timer was set for; a new one is set if something still has to wait.
    clearTimeout(this.#retries.get(key)?.timer);
    this.#retries.delete(key);
    // Chained to the last pass. Two at once could both take the same queued message and start two
    // executions for it.
    const pass = (this.#running.get(key) ?? Promise.resolve())
      .then(() => this.#work(owner))
      .catch((failure: unknown) => {
        console.error("[control-plane] A message to the assistant waits.", failure);
        this.#retry(owner);
      });
    this.#running.set(key, pass);
    // Removed only while it is still the last. If B has lined up behind A, the end of A must leave
    // B's entry, or a third pass would start beside B.
    void pass.then(() => this.#running.get(key) === pass && this.#running.delete(key));
  }

  #retry(owner: WorkbenchOwnerScope, delay = RETRY_MS): void {
    const key = ownerKey(owner);
    const known = this.#retries.get(key);
    const at = Date.now() + delay;
    // The earlier time wins: with a retry due in 2 seconds, one in 5 is dropped, while one in 1
    // replaces it.
    if (this.#isClosed || (known && known.at <= at)) return;
    clearTimeout(known?.timer);
    this.#retries.set(key, { at, timer: setTimeout(() => this.#advance(owner), delay) });
  }

  async #work(owner: WorkbenchOwnerScope): Promise<void> {
    await this.#tellPhones(owner);
    // Read after the phones were told, because a question counts as ASKED only when it has reached
    // the phone.
    const open = this.#journal.open(owner);
    const asked = open.find(({ state }) => state === "ASKED");
    const card = asked && this.#cards.find(asked);
    // Without a question, or without a time of sending, this is 0 and holds nothing back. With
    // sentAt 5000, a message received at 4900 has to wait, and one at 5100 goes on to the other
    // checks. A waiting id of 12 holds back 12 and those before it.
    const askedAt = asked?.reply?.sentAt ?? 0;
    // What was written before the question reached the phone can't answer it, and waits for the answer.
    const queued = open.filter(
      (each) =>
        each.state === "QUEUED" &&
        each.receivedAt >= askedAt &&
        each.id > (asked?.reply?.waiting ?? 0) &&
        !(asked && wasWrittenBefore(askedAt, asked, each)),
    );
    const [next] = queued;
    const orders = open.map(({ message }) => message.text);
    // Searched among all open messages, also those held back above, and judged by the texts that
    // came before it. For the third message, these are the first two.
    const stop = open.find(
      ({ state, message }, place) => state === "QUEUED" && endsWork(message, orders.slice(0, place)),
    );
    // It may be the answer to what the phone was asked.
    if (stop && !(asked && queued.includes(stop)) && this.#turns.stopFor(stop, open))
      return this.#advance(owner);
    // An execution at work needs no timer: its next change comes through follow and wakes a pass.
    if (!next || this.#isClosed || open.some(({ state }) => state === "RUNNING" || state === "ASKING"))
      return;
    // Nothing here reports when these change, so the pass is tried again later, with the messages
    // still queued.
    if (isConversationBusy(this.#plane, owner) || !hasSandbox(this.#plane, owner.workspaceId))
      return this.#retry(owner);
    if (asked && card) {
      // A card takes one message. The others stay queued for the pass that follows.
      this.#cards.answer(asked, card, next);
      return this.#advance(owner);
    }
    if (asked && isReviewed(this.#plane, asked.attemptId ?? "")) {
      this.#cards.goOnWithoutReview(asked, next);
      return this.#advance(owner);
    }
    const { members, waitMs } = this.#collect([next, ...queued.slice(1)], asked !== undefined);
    // Nothing is marked yet, so the next pass collects anew and includes what has arrived by then.
    if (waitMs > 0) return this.#retry(owner, waitMs);
    // Usually joins downloads that #takeUp has begun. The messages stay QUEUED meanwhile, so
    // closing here loses none of them.
    const inputs = await this.#files.of(members);
    // The next start fetches what was still on its way.
    if (this.#isClosed) return;
    // An answer goes on with the asked message's execution; otherwise a new one is enqueued.
    if (asked) this.#questions.answer(asked, members, inputs);
    else this.#turns.begin(members, inputs);
  }

  /** What goes along with the first message, and how long that still waits for more. */
  #collect([first, ...later]: readonly [StoredMessage, ...StoredMessage[]], isAnswer: boolean) {
    // Asked for their receipts, people send a picture of each. What they answer in words is taken at once.
    if (isAnswer && !hasOnlyFiles(first.message)) return { members: [first] as const, waitMs: 0 };
    // Messages from another service or room are never joined, even when they were written at the
    // same moment.
    const near = later.filter(
      ({ provider, message }) => provider === first.provider && message.roomId === first.message.roomId,
    );
    // joined counts from the front of near: with three near and joined 2, the group has three
    // members. With until at 10000 and the clock at 8500, 1500 ms remain; a result of zero or less
    // means that it can begin.
    const { joined, until } = collect(asSent(first), near.map(asSent));
    return { members: [first, ...near.slice(0, joined)] as const, waitMs: until - this.#plane.now() };
  }

  async #tellPhones(owner: WorkbenchOwnerScope): Promise<void> {
    // Awaited one by one, so replies set out in the order of their messages.
    for (const message of this.#journal.open(owner)) {
      const { state } = message;
      if (state !== "ANSWERED" && state !== "ASKING") continue;
      // The empty text is the mark that AgentQuestions.ask left for a card to be refused, so it
      // must not go out as a reply.
      if (state === "ASKING" && this.#cards.find(message)?.text === "") {
        this.#cards.refuseUnreadable(message);
        continue;
      }
      const pause = await this.#answers.deliver(message);
      // The loop goes on to the other messages, and #retry keeps the shortest pause.
      if (pause !== undefined) this.#retry(owner, pause);
    }
  }
}
