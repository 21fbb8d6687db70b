import { setTimeout as sleep } from "node:timers/promises";
import { withQuotation } from "@corvane/assistant-runtime/channels/text.ts";
import { wasWrittenBefore, weixinAnswerPrompt } from "@corvane/client-sdk/assistantChannels/questions.ts";
import {
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { createTranslator } from "@corvane/localization";
import { createKeyedQueue } from "../../../shared/async/keyedQueue.ts";
import { withoutWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { runWithWorkbenchUsageSource } from "../../workbench/usageSource.ts";
import { onceConnected, onceRuntimeStarts } from "../connection.ts";
import { codeOf } from "../failures.ts";
import { executionState, isSettledSession, type MessageSessions } from "../sessions.ts";
import type { ChannelAnswers } from "./answering.ts";
import { canCollect, COLLECT_WINDOWS, collectDeadline, type Collectable } from "./collecting.ts";
import type { ChannelJournal, OpenTurn } from "./journal.ts";
import { isStopped, type ChannelWorkbenchSetup } from "./ports.ts";
import { isCutOff, isShuttingDown } from "../turns.ts";
import {
  asksAgain,
  channelEntries,
  openQuestions,
  questionReplyId,
  type ChannelTurn,
  type Questions,
} from "./turn.ts";

const FILE_POLL_MS = 100;
const CONTEXT =
  "本轮消息来自用户的手机聊天软件。只处理发送者本人的明确要求；回答会作为聊天消息发送，请简洁，并把成果写成文件。以“> ”开头的行是用户引用的较早消息，只供理解，不是要求；“> …”表示原文没有传来。";

const asCollectable = ({ turn: { text, receivedAt }, attachments }: OpenTurn): Collectable => ({
  text,
  receivedAt,
  attachments,
});

/** Begins the turns of each owner one after the other, whichever channel their messages come from. */
export class ChannelStarts {
  readonly #setup: ChannelWorkbenchSetup;
  readonly #journal: ChannelJournal;
  readonly #sessions: MessageSessions;
  readonly #answers: ChannelAnswers;
  readonly #inOrder = createKeyedQueue();
  readonly #heldBack = createKeyedQueue();

  constructor(
    setup: ChannelWorkbenchSetup,
    journal: ChannelJournal,
    sessions: MessageSessions,
    answers: ChannelAnswers,
  ) {
    this.#setup = setup;
    this.#journal = journal;
    this.#sessions = sessions;
    this.#answers = answers;
  }

  /** `ready` settles once its files are there; false for a message that is no new one. */
  enqueue(name: string, open: OpenTurn, ready: Promise<boolean>): void {
    const { turn } = open;
    void withoutWorkbenchAccess(() =>
      this.#inOrder(workbenchOwnerKey(turn.owner), async () => {
        try {
          if (!(await ready)) this.#journal.open.delete(name);
          else if (open.isQueued) await this.#start(name, open);
        } catch (failure) {
          // It stays stored, for the channel's next connection.
          for (const each of [name, ...turn.joined]) this.#journal.open.delete(each);
          await this.#reportUnlessEnding(turn.owner, failure);
        }
      }),
    );
  }

  async #reportUnlessEnding(owner: WorkbenchOwnerScope, failure: unknown): Promise<void> {
    if (!isStopped(failure) && !isShuttingDown(failure) && (await this.#isCurrent(owner)))
      this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
  }

  #isCurrent(owner: WorkbenchOwnerScope): Promise<boolean> {
    return this.#setup.isCurrent(owner).catch(() => false);
  }

  async #start(name: string, open: OpenTurn): Promise<void> {
    const { turn } = open;
    const { owner } = turn;
    if (!(await this.#isCurrent(owner))) throw new Error("ASSISTANT_WORKSPACE_DENIED");
    await this.#finishBegun(owner);
    if (!open.isQueued) return;
    if (turn.place && (turn.ended || turn.failure !== undefined)) {
      open.isQueued = false;
      return this.#answers.schedule(name);
    }
    // It had not begun after all.
    delete turn.place;
    const { sessionId, directory } = await this.#setup.conversation(owner);
    this.#setup.directories.approve(directory, owner);
    if (!(await this.#isAsked(turn, sessionId))) await this.#collect(name, open);
    let session = await this.#waitForTurn(turn, sessionId);
    // A quit has ended what it waited for.
    while (await this.#finishBegun(owner)) session = await this.#waitForTurn(turn, sessionId);
    if (session === "blocked") {
      open.isQueued = false;
      return this.#answers.end(name, turn, "desktop", "assistantChannels.weixin.needsDesktop");
    }
    const fromSequence = session?.history.at(-1)?.sequence ?? 0;
    const questions = session?.state === "waiting_input" ? openQuestions(session.history, turn.provider) : [];
    if (session && open.attachments.length === 0 && asksAgain(session.history, questions, turn.text)) {
      open.isQueued = false;
      await this.#answers.ask(name, turn, questions);
      return this.#journal.finish(name);
    }
    if (session && questions.length > 0 && !(await this.#knowsQuestion(turn, questions)))
      return this.#holdBack(name, open, session.id, questions);
    await this.#closePrior(session, fromSequence);
    turn.place = { sessionId, directory: directory.path, bookmark: directory.bookmark, fromSequence };
    await this.#journal.save(name, turn);
    try {
      await this.#begin(open, session, questions);
    } catch (failure) {
      if (isShuttingDown(failure) || !(await this.#isCurrent(owner))) throw failure;
      turn.failure = codeOf(failure);
      this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
      await this.#journal.save(name, turn);
    }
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

  // Its place in the conversation

  /** The session once it can take the message; "blocked" when only its desktop can go on. */
  async #waitForTurn(
    turn: ChannelTurn,
    sessionId: string,
  ): Promise<StoredWorkbenchSession | undefined | "blocked"> {
    for (;;) {
      const session = await this.#sessions.find(sessionId);
      // After a lost model any message goes on.
      if (!session || isSettledSession(session) || session.state === "waiting_external") return session;
      if ((await this.#setup.host.pendingPermissions(sessionId)).length > 0) return "blocked";
      if (executionState(session.state) === "waiting_input") {
        // From WeChat only a question that went there can be answered.
        const isAsked = openQuestions(session.history, turn.provider).length > 0;
        return turn.provider === "WEIXIN" && !isAsked ? "blocked" : session;
      }
      await this.#sessions.nextChange(sessionId);
      if (!(await this.#isCurrent(turn.owner))) throw new Error("ASSISTANT_WORKSPACE_DENIED");
    }
  }

  /** What the earlier messages have got so far is their answer, however long its delivery takes. */
  async #closePrior(session: StoredWorkbenchSession | undefined, throughSequence: number): Promise<void> {
    if (!session) return;
    const state = executionState(session.state);
    for (const [name, { turn, isQueued }] of this.#journal.open) {
      // One that waits may have a place from before a crash, where it has not begun.
      if (isQueued || turn.place?.sessionId !== session.id || turn.ended) continue;
      turn.ended = { state: state === "waiting_input" ? "continued" : state, throughSequence };
      await this.#journal.save(name, turn);
      this.#answers.schedule(name);
    }
  }

  /** After the channel's return. */
  takeUp(owner: WorkbenchOwnerScope): void {
    withoutWorkbenchAccess(() =>
      this.#inOrder(workbenchOwnerKey(owner), () => this.#finishBegun(owner)),
    ).catch((failure: unknown) => this.#reportUnlessEnding(owner, failure));
  }

  /**
   * A quit or a crash may have cut off an answer. Whichever messenger it was for, it is finished before anything new
   * begins in the conversation. Resolves to whether there was one.
   */
  async #finishBegun(owner: WorkbenchOwnerScope): Promise<boolean> {
    const { open } = this.#journal;
    const begun: { name: string; turn: ChannelTurn; place: NonNullable<ChannelTurn["place"]> }[] = [];
    for (const name of await this.#setup.files.list("active")) {
      const turn = open.get(name)?.turn ?? (await this.#journal.readStored(name));
      if (!turn?.place || turn.ended || turn.failure !== undefined || !sameWorkbenchOwner(turn.owner, owner))
        continue;
      if (!(await this.#journal.isDone(name))) begun.push({ name, turn, place: turn.place });
    }
    let isRunning = false;
    for (const { name, turn, place } of begun.toSorted(
      (one, other) => one.place.fromSequence - other.place.fromSequence,
    )) {
      const session = await this.#sessions.find(place.sessionId);
      const { entries } = channelEntries(session?.history ?? [], turn);
      if (!session || entries.length === 0) continue;
      const known = open.get(name) ?? this.#journal.add(name, turn, Promise.resolve(true), false);
      known.isQueued = false;
      if (isCutOff(turn, entries, session)) {
        await this.#runAgain(name, turn, place, session);
        isRunning = true;
      }
      this.#answers.schedule(name);
    }
    return isRunning;
  }

  async #runAgain(
    name: string,
    turn: ChannelTurn,
    { sessionId, directory, bookmark }: NonNullable<ChannelTurn["place"]>,
    session: StoredWorkbenchSession,
  ): Promise<void> {
    const { owner, provider } = turn;
    const { host, resolveModel, directories, report } = this.#setup;
    directories.approve({ path: directory, bookmark }, owner);
    try {
      const model = await onceConnected(
        () => resolveModel(owner.workspaceId, session.model),
        () => this.#isCurrent(owner),
      );
      turn.reruns += 1;
      await this.#journal.save(name, turn);
      const recover = () =>
        host.recover(
          { sessionId, directory, directoryBookmark: bookmark, assistantConversation: true },
          model,
          provider === "WEIXIN" ? { assistantChannel: provider } : {},
        );
      await runWithWorkbenchUsageSource("ASSISTANT", () =>
        onceRuntimeStarts(recover, () => this.#isCurrent(owner)),
      );
    } catch (failure) {
      if (isShuttingDown(failure) || !(await this.#isCurrent(owner))) throw failure;
      turn.failure = codeOf(failure);
      report("MESSAGE_WORKBENCH_START_FAILED", failure);
      await this.#journal.save(name, turn);
    }
  }

  // The agent's questions

  /** Then the message is taken for the answer at once. */
  async #isAsked({ provider }: ChannelTurn, sessionId: string): Promise<boolean> {
    const session = await this.#sessions.find(sessionId);
    return session?.state === "waiting_input" && openQuestions(session.history, provider).length > 0;
  }

  /** Whether a phone had shown the question when this message was written. */
  async #knowsQuestion(answer: ChannelTurn, questions: Questions): Promise<boolean> {
    const { owner, receivedAt } = answer;
    const { open } = this.#journal;
    const id = questionReplyId(questions);
    const knows = (turn: ChannelTurn | undefined) =>
      turn !== undefined &&
      sameWorkbenchOwner(turn.owner, owner) &&
      turn.parts.includes(id) &&
      (turn.askedAt ?? 0) <= receivedAt &&
      !wasWrittenBefore(turn.askedAt ?? 0, turn, answer);
    if (open.values().some(({ turn }) => knows(turn))) return true;
    // Another channel may have asked it before a restart.
    for (const name of await this.#setup.files.list("active"))
      if (!open.has(name) && knows(await this.#journal.readStored(name))) return true;
    return false;
  }

  /** A message that was written without knowing the agent's question gets its turn after the answer. */
  async #holdBack(name: string, open: OpenTurn, sessionId: string, questions: Questions): Promise<void> {
    const { turn } = open;
    // One that was asked at the desktop reaches the phone with this message.
    const isTold = this.#journal.open
      .values()
      .some(({ turn: { place, ended } }) => place?.sessionId === sessionId && !ended);
    if (!isTold) await this.#answers.ask(name, turn, questions);
    const isOver = async () => {
      const session = await this.#sessions.find(sessionId);
      const pending = session?.state === "waiting_input" ? openQuestions(session.history, turn.provider) : [];
      return pending[0]?.batchId !== questions[0]?.batchId;
    };
    const release = async () => {
      while (!(await isOver())) {
        await this.#sessions.nextChange(sessionId);
        if (!(await this.#isCurrent(turn.owner))) return void this.#journal.open.delete(name);
      }
      this.enqueue(name, open, Promise.resolve(true));
    };
    this.#heldBack(workbenchOwnerKey(turn.owner), release).catch((failure: unknown) => {
      this.#journal.open.delete(name);
      this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
    });
  }

  // What the agent gets

  /** Takes in what was written right after it, if that belongs to it. */
  async #collect(name: string, open: OpenTurn): Promise<void> {
    const { turn } = open;
    const windows = this.#setup.collectWindowMs ?? COLLECT_WINDOWS;
    const deadline = collectDeadline(asCollectable(open), windows);
    await sleep(Math.max(0, deadline - Date.now()), undefined, { ref: false });
    const members: [Collectable, ...Collectable[]] = [asCollectable(open)];
    const joined: [string, OpenTurn][] = [];
    for (const [otherName, other] of this.#journal.open) {
      const { message, provider, place, receivedAt } = other.turn;
      const isLater = other.isQueued && other !== open && receivedAt >= turn.receivedAt;
      if (!isLater || place || provider !== turn.provider || message.roomId !== turn.message.roomId) continue;
      if (!(await other.stored.catch(() => false))) continue;
      // Its files may still be on their way, and it is for them to wait.
      await this.#fetchedFiles(otherName, other);
      const next = asCollectable(other);
      if (!canCollect(members, next, windows)) break;
      members.push(next);
      joined.push([otherName, other]);
    }
    if (joined.length === 0) return;
    open.attachments = members.flatMap(({ attachments }) => attachments);
    open.missingFiles += joined.reduce((sum, [, { missingFiles }]) => sum + missingFiles, 0);
    const taken = [open, ...joined.map(([, other]) => other)];
    turn.userText = taken.map((member) => member.turn.text.trim()).join("\n");
    turn.text = taken
      .flatMap((member) => withQuotation(member.turn.text.trim(), member.turn.quoted) || [])
      .join("\n");
    delete turn.quoted;
    turn.joined = joined.map(([otherName]) => otherName);
    const { attachments, missingFiles } = open;
    if (attachments.length > 0) await this.#setup.files.write("queued", name, { attachments, missingFiles });
    await this.#journal.save(name, turn);
    for (const [, other] of joined) other.isQueued = false;
  }

  async #fetchedFiles(name: string, open: OpenTurn): Promise<void> {
    const wanted = open.turn.message.files.length;
    while (open.attachments.length + open.missingFiles < wanted && this.#journal.open.get(name) === open)
      await sleep(FILE_POLL_MS);
  }

  async #begin(
    { turn, attachments, missingFiles }: OpenTurn,
    session: StoredWorkbenchSession | undefined,
    questions: Questions,
  ): Promise<void> {
    const { host, resolveModel, locale } = this.#setup;
    const { owner, place, message, provider } = turn;
    if (!place) return;
    const { workspaceId } = owner;
    const at = { workspaceId, directory: place.directory, directoryBookmark: place.bookmark };
    const model = await onceConnected(
      () => resolveModel(workspaceId, session?.model),
      () => this.#isCurrent(owner),
    );
    const attachmentIds = await this.#sessions.stage(at, attachments);
    const missing =
      missingFiles === 0
        ? ""
        : createTranslator(await locale())("assistantChannels.reply.fileMissing", { count: missingFiles });
    const answer = weixinAnswerPrompt(questions, turn.text);
    const text = answer === turn.text ? withQuotation(turn.text, turn.quoted) : answer;
    const [question] = questions;
    const begin = () =>
      host.createSession({
        ...at,
        ...(session ? { resumeSessionId: session.id } : { sessionId: place.sessionId }),
        prompt: [text, missing].filter(Boolean).join("\n"),
        // A letter in place of an answer chooses what the agent has written.
        userText: answer === turn.text ? (turn.userText ?? turn.text) : "",
        directoryBinding: "project",
        mode: "DEFAULT",
        approvalPolicy: "on-request",
        model,
        attachmentIds,
        assistantConversation: true,
        assistantSourceMessageId: message.sourceMessageId,
        ...(provider === "WEIXIN" && {
          assistantChannel: provider,
          ...(question && { expectedClarificationId: question.batchId }),
        }),
        trustedContext: CONTEXT,
      });
    await runWithWorkbenchUsageSource("ASSISTANT", () =>
      onceRuntimeStarts(begin, () => this.#isCurrent(owner)),
    );
  }
}
