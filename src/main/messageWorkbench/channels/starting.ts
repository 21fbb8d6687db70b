import { setTimeout as sleep } from "node:timers/promises";
import { collect, joinMessages, readByAgent } from "@corvane/assistant-runtime/channels/collecting.ts";
import { isStopped } from "@corvane/assistant-runtime/channels/receivedFiles.ts";
import { wasWrittenBefore } from "@corvane/client-sdk/assistantChannels/questions.ts";
import { hasOnlyFiles } from "@corvane/client-sdk/files/missingFile.ts";
import {
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { asksToStop, corrects, stopsFirst } from "@corvane/client-sdk/workbench/followups.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { createTranslator } from "@corvane/localization";
import { createKeyedQueue } from "../../../shared/async/keyedQueue.ts";
import { withoutWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { codeOf } from "../failures.ts";
import { executionState, isSettledSession, type MessageSessions } from "../sessions.ts";
import { MessageStarts, type BegunTurn, type TurnRequest } from "../starting.ts";
import type { ChannelAnswers } from "./answering.ts";
import type { CardQuestion, CardQuestions } from "./cardQuestions.ts";
import type { ChannelJournal, OpenTurn } from "./journal.ts";
import type { ChannelWorkbenchSetup } from "./ports.ts";
import {
  asksAgain,
  channelEntries,
  openQuestions,
  questionReplyId,
  turnName,
  type ChannelTurn,
  type Questions,
} from "./turn.ts";

const POLL_MS = 100;
/** A turn holds the messages' files in memory. */
const MAX_COLLECTED = 5;
const MAX_COLLECTED_BYTES = 20 * 1024 * 1024;
const CONTEXT =
  "本轮消息来自用户的手机聊天软件。只处理发送者本人的明确要求；回答会作为聊天消息发送，请简洁，并把成果写成文件。随回答发到手机的只有你在本轮新建或修改的文件，只提到或链接的已有文件不会发出：用户要已有的文件时，先把它复制到工作文件夹的 sent-to-phone 下一个以当前时间命名的新文件夹中，文件名不变；那里的只是发出过的副本，内容以原文件为准。提醒和自动化的结果只出现在用户的电脑上，不会发到手机：用户要设置时，请说明这一点。你提问时，选项按顺序以 A、B、C… 显示，用户可能只回复字母。用户提到的数字员工若不在你的名单里，就告诉用户：在消息中写“@姓名”即可找到对方。以“> ”开头的行是用户引用的较早消息，只供理解，不是要求；“> …”表示原文没有传来。文件可能晚于提到它的消息送达：用户说的若是一份你还没有收到的新文件，就说明尚未收到，不要拿以前的文件代替。若消息只是答复你之前的许可请求，而那一步已经处理，就不要再做一次。";
/** What people send at once, such as a phone's nine pictures, may take several turns. */
const MORE_WAITS =
  "发送者随后又发来了消息或文件，你答完这一条就会收到。眼前的可能只是一部分：若属于同一件事，就在回答里写明这次只包括了哪些，其余随后处理。";
const GOES_ON =
  "发送者发出这条消息时还没有看到你的上一条回答，两条可能是同一件事：“这些”等说法也可能包括前面发来的文件，合计、汇总、比较时要一并算上。";

/** On a phone, nobody sees an answer before its end, and only the last one of a turn arrives. */
const COMES_MEANWHILE =
  "你还在处理发送者的上一条消息时，又收到了这一条。你为上一条写的内容，发送者一个字也没有看到，只会收到你最后的回答。这一条若更正或补充上一条，就照此完成；若是另一件事，两件都要做完。最后的回答要独立完整：从头写出两条消息的全部结果，不要只写新的或剩下的部分。";

const asSent = ({ turn: { text, message, receivedAt } }: OpenTurn) => ({
  text,
  files: message.files,
  receivedAt,
});

const sizeOf = ({ attachments }: OpenTurn): number =>
  attachments.reduce((sum, { base64 }) => sum + Math.floor((base64.length * 3) / 4), 0);

/**
 * Collects the messages that belong together, and finds out whether they answer the agent's question. All channels of an
 * owner share one conversation.
 */
export class ChannelStarts {
  readonly #setup: ChannelWorkbenchSetup;
  readonly #journal: ChannelJournal;
  readonly #sessions: MessageSessions;
  readonly #cards: CardQuestions;
  readonly #answers: ChannelAnswers;
  readonly #turns: MessageStarts<ChannelTurn>;
  readonly #heldBack = createKeyedQueue();

  constructor(
    setup: ChannelWorkbenchSetup,
    journal: ChannelJournal,
    sessions: MessageSessions,
    cards: CardQuestions,
    answers: ChannelAnswers,
  ) {
    this.#setup = setup;
    this.#journal = journal;
    this.#sessions = sessions;
    this.#cards = cards;
    this.#answers = answers;
    this.#turns = new MessageStarts(setup, sessions, {
      usageSource: "ASSISTANT",
      begun: (ownerKey) => this.#begun(ownerKey),
      save: (turn) => journal.save(nameOf(turn), turn),
      publish: (turn) => answers.schedule(nameOf(turn)),
      equipment: ({ provider, message, receivedAt }) => ({
        ...(provider === "WEIXIN" && { assistantChannel: provider }),
        writtenAt: message.sentAt ?? receivedAt,
      }),
    });
  }

  /**
   * `ready` settles once its files are there; false for a message that is no new one. What was written to a question is
   * no correction (`isHeldBack`): its "No" was for that step, and the rest is answered by itself.
   */
  enqueue(name: string, open: OpenTurn, ready: Promise<boolean>, isHeldBack = false): void {
    const { turn } = open;
    const seenCard = this.#cards.latestBefore(turn);
    if (seenCard !== undefined) turn.seenCard = seenCard;
    // Not in its turn, which comes once all is done.
    const known = ready.then(async (isNew) => {
      const orders = this.#writtenBefore(open).map(([, earlier]) => earlier.turn.message.text);
      const { text, quoted } = turn;
      const said = { text, quoted, files: turn.message.files };
      const saysMore = stopsFirst(said, orders);
      if (isNew && (saysMore || asksToStop(said, orders))) await this.#tryToStop(name, open, saysMore);
      else if (isNew && !isHeldBack && said.files.length === 0 && corrects(text))
        await this.#tryToCorrect(name, open);
      return isNew;
    });
    known.catch(() => undefined);
    void this.#turns.inOrder(workbenchOwnerKey(turn.owner), async () => {
      try {
        if (!(await known)) this.#journal.open.delete(name);
        else if (open.isQueued) await this.#start(name, open);
      } catch (failure) {
        // It stays stored, for the channel's next connection.
        for (const each of [name, ...turn.joined]) this.#journal.open.delete(each);
        await this.#reportUnlessEnding(turn.owner, failure);
      }
    });
  }

  /** What its sender has written before it, and isn't done with. */
  #writtenBefore(open: OpenTurn): [name: string, open: OpenTurn][] {
    const all = [...this.#journal.open];
    const place = all.findIndex(([, each]) => each === open);
    return all
      .slice(0, Math.max(0, place))
      .filter(([, { turn }]) => sameWorkbenchOwner(turn.owner, open.turn.owner));
  }

  #tryToStop(name: string, open: OpenTurn, saysMore: boolean): Promise<void> {
    const { owner } = open.turn;
    // Otherwise the agent reads it in its turn.
    return withoutWorkbenchAccess(() => this.#stop(name, open, saysMore)).catch((failure: unknown) =>
      this.#reportUnlessEnding(owner, failure),
    );
  }

  /** Ends what the conversation works on, and what was written before and waits for that, unless it answers a question. */
  async #stop(name: string, open: OpenTurn, saysMore: boolean): Promise<void> {
    const { turn } = open;
    if (!(await this.#setup.isCurrent(turn.owner))) return;
    const { sessionId } = await this.#setup.conversation(turn.owner);
    const session = await this.#sessions.find(sessionId);
    if (session && (await this.#answersQuestion(turn, session))) return;
    const isAtWork = session !== undefined && !isSettledSession(session);
    const earlier = this.#writtenBefore(open);
    if (!isAtWork && !earlier.some(([, each]) => each.isQueued)) return;
    for (const [earlierName, each] of earlier) {
      each.turn.isStopped = true;
      await this.#journal.save(earlierName, each.turn);
    }
    this.#sessions.wake(sessionId);
    if (isAtWork) await this.#stopSession(sessionId);
    // The agent answers the rest in its turn.
    if (saysMore) return;
    turn.hasStopped = true;
    await this.#journal.save(name, turn);
    open.isQueued = false;
    this.#answers.schedule(name);
  }

  #tryToCorrect(name: string, open: OpenTurn): Promise<void> {
    const { owner } = open.turn;
    return withoutWorkbenchAccess(() => this.#correct(name, open)).catch((failure: unknown) => {
      // The turn has just come to its end, or is at something else: then the message gets its own.
      if (!/^WORKBENCH_SESSION_(?:NOT_)?RUNNING/.test(codeOf(failure)))
        return this.#reportUnlessEnding(owner, failure);
    });
  }

  /** Gives a correction to the agent while it works on what its sender has written last in that chat. */
  async #correct(name: string, open: OpenTurn): Promise<void> {
    const { turn } = open;
    const [, corrected] = this.#writtenBefore(open).findLast(([, each]) => !each.turn.isMerged) ?? [];
    if (!corrected || corrected.isQueued) return;
    const { place, ended, failure, provider, message } = corrected.turn;
    const isSameChat = provider === turn.provider && message.roomId === turn.message.roomId;
    if (!place || ended || failure !== undefined || !isSameChat) return;
    if (!(await this.#setup.isCurrent(turn.owner))) return;
    const session = await this.#sessions.find(place.sessionId);
    // What is to be redacted is so only on its way to a turn of its own.
    if (!session || executionState(session.state) !== "running" || session.desensitizationEnabled) return;
    // Somebody may have gone on at the desktop, and it may have been written before its sender was asked.
    if (channelEntries(session.history, corrected.turn).isOver || (await this.#cards.find(session))) return;
    const { text: prompt, userText } = readByAgent(turn);
    const trustedContext = [CONTEXT, COMES_MEANWHILE].join("\n\n");
    await this.#turns.addToRunning(session, { turn, place }, { prompt, userText, trustedContext });
    open.isQueued = false;
    turn.isMerged = true;
    await this.#journal.save(name, turn);
    this.#answers.schedule(name);
  }

  async #stopSession(sessionId: string): Promise<void> {
    await this.#setup.host.stop(sessionId).catch((failure: unknown) => {
      // It has just come to its end.
      if (!codeOf(failure).startsWith("WORKBENCH_SESSION_NOT_RUNNING")) throw failure;
    });
  }

  /** Whether the conversation waits for an answer, and the message's sender knew that. */
  async #answersQuestion(turn: ChannelTurn, session: StoredWorkbenchSession): Promise<boolean> {
    const card = await this.#cards.find(session);
    if (!card && session.state !== "waiting_input") return false;
    // The question may just be on its way.
    for (const [name, { turn: asker }] of this.#journal.open)
      if (asker.place?.sessionId === session.id && !asker.ended) await this.#answers.idle(name);
    if (card) return this.#cards.isDecidedBy(turn, card);
    const questions = openQuestions(session.history, turn.provider);
    return questions.length > 0 && this.#knowsQuestion(turn, questions);
  }

  async #reportUnlessEnding(owner: WorkbenchOwnerScope, failure: unknown): Promise<void> {
    if (!isStopped(failure)) await this.#turns.reportUnlessEnding(owner, failure);
  }

  async #start(name: string, open: OpenTurn): Promise<void> {
    const { turn } = open;
    const { owner } = turn;
    if (!(await this.#setup.isCurrent(owner))) throw new Error("ASSISTANT_WORKSPACE_DENIED");
    const conversation = workbenchOwnerKey(owner);
    await this.#turns.finishBegun(conversation);
    if (!open.isQueued) return;
    if (turn.place && (turn.ended || turn.failure !== undefined)) {
      open.isQueued = false;
      return this.#answers.schedule(name);
    }
    // It had not begun after all.
    delete turn.place;
    if (turn.isStopped) return this.#finish(name, open);
    const { sessionId, directory } = await this.#setup.conversation(owner);
    const asked = await this.#findQuestion(turn, sessionId);
    if (this.#cards.isLateYes(turn, asked)) return this.#finish(name, open);
    if (asked === undefined || (await this.#answersWithFiles(open, sessionId)))
      await this.#collect(name, open);
    const message = {
      conversation,
      sessionId,
      sourceMessageId: turn.message.sourceMessageId,
      isAwaited: async () => !turn.isStopped && (await this.#setup.isCurrent(owner)),
      takesNow: (session: StoredWorkbenchSession) => this.#takesNow(session),
    };
    const session = await this.#turns.waitForTurn(message);
    if (turn.isStopped) return this.#finish(name, open);
    if (session === "asked") return this.#answerCard(name, open, sessionId);
    if (session === "withdrawn") throw new Error("ASSISTANT_WORKSPACE_DENIED");
    const questions = session?.state === "waiting_input" ? openQuestions(session.history, turn.provider) : [];
    if (session && open.attachments.length === 0 && asksAgain(session.history, questions, turn.text)) {
      open.isQueued = false;
      await this.#answers.ask(name, turn, questions, session);
      return this.#journal.finish(name);
    }
    if (session && questions.length > 0 && !(await this.#knowsQuestion(turn, questions)))
      return this.#waitForAnswer(name, open, session, questions);
    const fromSequence = session?.history.at(-1)?.sequence ?? 0;
    const asking = questions.length > 0 ? (await this.#begun(conversation)).at(-1)?.turn.place : undefined;
    const filesFrom = asking?.filesFrom ?? asking?.fromSequence;
    const place = {
      sessionId,
      directory: directory.path,
      bookmark: directory.bookmark,
      fromSequence,
      ...(filesFrom !== undefined && { filesFrom }),
    };
    if (turn.isStopped) return this.#finish(name, open);
    turn.place = place;
    await this.#turns.begin(message, session, { turn, place }, () =>
      this.#instruct(open, questions, session),
    );
    if (turn.isStopped && turn.failure === undefined) await this.#stopSession(sessionId);
    open.isQueued = false;
    open.attachments = [];
    this.#answers.schedule(name);
    for (const joined of turn.joined) {
      const member = this.#journal.open.get(joined);
      if (!member) continue;
      if (turn.failure !== undefined) {
        await this.#journal.finish(joined);
        continue;
      }
      member.turn.isMerged = true;
      this.#answers.close(joined, member.turn);
    }
  }

  /** Nothing is left to be said about it, or about what it has taken in. */
  async #finish(name: string, open: OpenTurn): Promise<void> {
    open.isQueued = false;
    for (const each of [...open.turn.joined, name]) await this.#journal.finish(each);
  }

  // Its place in the conversation

  async #takesNow(session: StoredWorkbenchSession): Promise<boolean | "asked"> {
    if (await this.#cards.find(session)) return "asked";
    return executionState(session.state) === "waiting_input";
  }

  /** After the channel's return. */
  takeUp(owner: WorkbenchOwnerScope): void {
    const conversation = workbenchOwnerKey(owner);
    this.#turns
      .inOrder(conversation, () => this.#turns.finishBegun(conversation))
      .catch((failure: unknown) => this.#reportUnlessEnding(owner, failure));
  }

  /** Whichever messenger they came from, also one that isn't connected. */
  async #begun(ownerKey: string): Promise<BegunTurn<ChannelTurn>[]> {
    const { open } = this.#journal;
    const begun: BegunTurn<ChannelTurn>[] = [];
    for (const name of await this.#setup.files.list("active")) {
      const turn = open.get(name)?.turn ?? (await this.#journal.readStored(name));
      if (!turn?.place || turn.ended || turn.failure !== undefined) continue;
      if (workbenchOwnerKey(turn.owner) !== ownerKey || (await this.#journal.isDone(name))) continue;
      const session = await this.#sessions.find(turn.place.sessionId);
      const { entries } = channelEntries(session?.history ?? [], turn);
      if (!session || entries.length === 0) continue;
      const known = open.get(name) ?? this.#journal.add(name, turn, Promise.resolve(true), false);
      known.isQueued = false;
      begun.push({ turn: known.turn, place: turn.place, session, entries });
    }
    return begun.toSorted((one, other) => one.place.fromSequence - other.place.fromSequence);
  }

  // What it may answer

  async #findCard(sessionId: string): Promise<CardQuestion | undefined> {
    const session = await this.#sessions.find(sessionId);
    return session && this.#cards.find(session);
  }

  /** The id with which phones were asked what the conversation waits for. Its answer is taken at once. */
  async #findQuestion({ provider }: ChannelTurn, sessionId: string): Promise<string | undefined> {
    const session = await this.#sessions.find(sessionId);
    const card = session && (await this.#cards.find(session));
    if (card || session?.state !== "waiting_input") return card?.id;
    const questions = openQuestions(session.history, provider);
    return questions.length > 0 ? questionReplyId(questions) : undefined;
  }

  /** A message that was written without knowing the host's question neither allows nor refuses anything. */
  async #answerCard(name: string, open: OpenTurn, sessionId: string): Promise<void> {
    const { turn } = open;
    const card = await this.#findCard(sessionId);
    let isAsked = !card || this.#cards.isAskedIn(turn, card);
    if (card && this.#cards.isDecidedBy(turn, card)) {
      const answer = await this.#cards.answer(card, turn);
      if (card.isForDesktop && answer === "allow") {
        open.isQueued = false;
        return this.#answers.end(name, turn, "desktop", "assistantChannels.weixin.needsDesktop");
      }
      if (card.isForDesktop) {
        turn.hasGoneOn = true;
        await this.#answers.tellUndone(name, turn, card);
      }
      if (answer && answer !== "instead") return this.#finish(name, open);
      isAsked = answer !== undefined;
    }
    if (card && !isAsked)
      await this.#answers.askCard(name, turn, card).catch((failure: unknown) => {
        if (isStopped(failure)) throw failure;
        // The message waits for the answer all the same.
        this.#setup.report("MESSAGE_WORKBENCH_QUESTION_FAILED", failure);
      });
    this.#holdBack(name, open, sessionId, card?.id);
  }

  /** Whether a phone had shown the question when this message was written. */
  async #knowsQuestion(answer: ChannelTurn, questions: Questions): Promise<boolean> {
    const { owner, receivedAt } = answer;
    const { open } = this.#journal;
    const id = questionReplyId(questions);
    const knows = (turn: ChannelTurn | undefined) =>
      turn !== undefined &&
      sameWorkbenchOwner(turn.owner, owner) &&
      // Whoever reads it may answer before its service has confirmed all of it.
      turn.parts.some((part) => part === id || part.startsWith(`${id}:`)) &&
      (turn.askedAt ?? 0) <= receivedAt &&
      !wasWrittenBefore(turn.askedAt ?? 0, turn, answer);
    if (open.values().some(({ turn }) => knows(turn))) return true;
    // Another channel may have asked it before a restart.
    for (const name of await this.#setup.files.list("active"))
      if (!open.has(name) && knows(await this.#journal.readStored(name))) return true;
    return false;
  }

  /** Asked for their receipts, people send a picture of each. */
  async #answersWithFiles(open: OpenTurn, sessionId: string): Promise<boolean> {
    const { turn } = open;
    if (!hasOnlyFiles(asSent(open)) || (await this.#findCard(sessionId))) return false;
    const session = await this.#sessions.find(sessionId);
    return this.#knowsQuestion(turn, openQuestions(session?.history ?? [], turn.provider));
  }

  /** A message that was written without knowing the agent's question gets its turn after the answer. */
  async #waitForAnswer(
    name: string,
    open: OpenTurn,
    session: StoredWorkbenchSession,
    questions: Questions,
  ): Promise<void> {
    // One that was asked at the desktop reaches the phone with this message.
    const isTold = this.#journal.open
      .values()
      .some(({ turn: { place, ended } }) => place?.sessionId === session.id && !ended);
    if (!isTold) await this.#answers.ask(name, open.turn, questions, session);
    this.#holdBack(name, open, session.id, questionReplyId(questions));
  }

  /** Until the question is over, and after those that have waited for that already. */
  #holdBack(name: string, open: OpenTurn, sessionId: string, question: string | undefined): void {
    const { turn } = open;
    const release = async () => {
      while (question && (await this.#findQuestion(turn, sessionId)) === question) {
        await this.#sessions.nextChange(sessionId);
        if (!(await this.#setup.isCurrent(turn.owner))) return void this.#journal.open.delete(name);
      }
      this.enqueue(name, open, Promise.resolve(true), true);
    };
    this.#heldBack(workbenchOwnerKey(turn.owner), release).catch((failure: unknown) => {
      this.#journal.open.delete(name);
      this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
    });
  }

  // What the agent gets

  /** What waits behind it in its chat. */
  async *#waitingBehind(open: OpenTurn): AsyncGenerator<[string, OpenTurn]> {
    const { provider, message, receivedAt } = open.turn;
    for (const [name, other] of this.#journal.open) {
      const { turn } = other;
      const isLater = other.isQueued && other !== open && turn.receivedAt >= receivedAt;
      if (!isLater || turn.place || turn.provider !== provider || turn.message.roomId !== message.roomId)
        continue;
      if (await other.stored.catch(() => false)) yield [name, other];
    }
  }

  /** What was written right after it and belongs to it, once no more may follow. */
  async #findBelonging(open: OpenTurn): Promise<[string, OpenTurn][]> {
    while (!open.turn.isStopped) {
      const behind: [string, OpenTurn][] = [];
      for await (const waiting of this.#waitingBehind(open)) {
        // It may answer that one.
        if (this.#cards.latestBefore(waiting[1].turn) !== undefined) break;
        behind.push(waiting);
      }
      const { joined, until } = collect(
        asSent(open),
        behind.map(([, other]) => asSent(other)),
        { windows: this.#setup.collectWindowMs, most: MAX_COLLECTED },
      );
      const remaining = until - Date.now();
      if (remaining <= 0) return behind.slice(0, joined);
      await sleep(Math.min(remaining, POLL_MS), undefined, { ref: false });
    }
    return [];
  }

  async #collect(name: string, open: OpenTurn): Promise<void> {
    const { turn } = open;
    const joined: [string, OpenTurn][] = [];
    let size = sizeOf(open);
    for (const [otherName, other] of await this.#findBelonging(open)) {
      // Its files may still be on their way, and it is for them to wait.
      await this.#fetchedFiles(otherName, other);
      size += sizeOf(other);
      if (size > MAX_COLLECTED_BYTES) break;
      joined.push([otherName, other]);
    }
    if (joined.length === 0) return;
    const members = [open, ...joined.map(([, other]) => other)];
    open.attachments = members.flatMap(({ attachments }) => attachments);
    open.missingFiles = members.reduce((sum, { missingFiles }) => sum + missingFiles, 0);
    Object.assign(turn, joinMessages(members.map((member) => member.turn)));
    turn.joined = joined.map(([otherName]) => otherName);
    const { attachments, missingFiles } = open;
    if (attachments.length > 0) await this.#setup.files.write("queued", name, { attachments, missingFiles });
    await this.#journal.save(name, turn);
    for (const [, other] of joined) other.isQueued = false;
  }

  async #fetchedFiles(name: string, open: OpenTurn): Promise<void> {
    const wanted = open.turn.message.files.length;
    while (open.attachments.length + open.missingFiles < wanted && this.#journal.open.get(name) === open)
      await sleep(POLL_MS);
  }

  /** The answer to a part of what was sent at once would pass for the answer to all. */
  async #partNotes(open: OpenTurn, history: StoredWorkbenchSession["history"] = []): Promise<string[]> {
    const hasFiles = open.attachments.length > 0;
    let isPart = false;
    for await (const [, { turn }] of this.#waitingBehind(open))
      isPart ||= hasFiles || turn.message.files.length > 0;
    const before = history.findLast((entry) => entry.kind === "user-message");
    const goesOn =
      (history.at(-1)?.at ?? 0) > open.turn.receivedAt && (hasFiles || before?.attachments?.length);
    return [...(isPart ? [MORE_WAITS] : []), ...(goesOn ? [GOES_ON] : [])];
  }

  async #instruct(
    open: OpenTurn,
    questions: Questions,
    session: StoredWorkbenchSession | undefined,
  ): Promise<TurnRequest> {
    const { turn, attachments, missingFiles } = open;
    const missing =
      missingFiles === 0
        ? ""
        : createTranslator(await this.#setup.locale())("assistantChannels.reply.fileMissing", {
            count: missingFiles,
          });
    const { text, userText } = readByAgent(turn, questions);
    const [question] = questions;
    return {
      prompt: [text, missing].filter(Boolean).join("\n"),
      userText,
      ...(turn.provider === "WEIXIN" && question && { expectedClarificationId: question.batchId }),
      trustedContext: [CONTEXT, ...(await this.#partNotes(open, session?.history))].join("\n\n"),
      attach: (place) => this.#sessions.stage(place, attachments),
    };
  }
}

const nameOf = ({ owner, message }: ChannelTurn): string => turnName(owner, message.sourceMessageId);
