/*
 * Feeds messages from phone channels into one assistant session per owner and sends the answers
 * back over the channel each came from. A message is stored under "active", its downloaded files
 * under "queued", and it waits in its owner's queue. Its start may take in later messages, wait
 * for the session, or put the message behind an open question. After that, session changes
 * schedule deliveries, which read the history and send what hasn't been sent. A finished message
 * gets a "bindings" record before its other records go, and that is how repeats are recognized.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type {
  ChannelFile,
  ChannelMessage,
  ChannelMessageWorkbench,
  ChannelReply,
  ChannelTransport,
} from "@corvane/assistant-runtime/channels/contract.ts";
import { withQuotation } from "@corvane/assistant-runtime/channels/text.ts";
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import {
  formatWeixinQuestions,
  wasWrittenBefore,
  weixinAnswerPrompt,
} from "@corvane/client-sdk/assistantChannels/questions.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { sanitizeAttachmentName } from "@corvane/client-sdk/files/attachmentNames.ts";
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import type { MessageExecutionState } from "@corvane/client-sdk/groupChats/executions.ts";
import {
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { resultTextWithoutFiles } from "@corvane/client-sdk/workItems/delegationArtifacts.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import type { DirectorySelection } from "../../shared/directories/types.ts";
import { withoutWorkbenchAccess } from "../identity/ownerAccess.ts";
import { runWithWorkbenchUsageSource } from "../workbench/usageSource.ts";
import { fileKey, ownerScope, type MessageJob } from "./binding.ts";
import {
  asksAgain,
  openQuestions,
  questionReplyId,
  turnEntries,
  turnName,
  wasInterrupted,
  type ChannelTurn,
} from "./channelTurn.ts";
import {
  canCollect,
  COLLECT_WINDOWS,
  collectDeadline,
  type Collectable,
  type CollectWindows,
} from "./collecting.ts";
import type { MessageWorkbenchFiles, MessageWorkbenchSetup } from "./ports.ts";
import { codeOf, MAX_REPLY_FILES, repliesWithFiles, replyFileName, type ReplyFile } from "./publishing.ts";
import { executionState, isSettledSession, messageExecutionReplies } from "./turns.ts";

export interface ChannelWorkbenchSetup extends Pick<
  MessageWorkbenchSetup,
  "host" | "directories" | "isCurrent" | "resolveModel" | "report"
> {
  readonly files: Omit<MessageWorkbenchFiles, "roomDirectory">;
  /** The owner's one conversation with the assistant, whichever channel a message comes from. */
  readonly conversation: (
    owner: WorkbenchOwnerScope,
  ) => Promise<{ readonly sessionId: string; readonly directory: DirectorySelection }>;
  readonly locale: () => Promise<Locale>;
  readonly collectWindowMs?: CollectWindows;
}

type Attachments = MessageJob["attachments"];
type Questions = ReturnType<typeof openQuestions>;

/** In memory only. */
interface Open {
  /**
   * Shared and changed in place by the queue, the deliveries and #collect, so it must not be
   * swapped for a copy.
   */
  readonly turn: ChannelTurn;
  /** False for a message that was known already. */
  readonly stored: Promise<boolean>;
  attachments: Attachments;
  /**
   * Counts downloads that were given up. Together with the attachments it shows when fetching is
   * over, and the prompt mentions the number.
   */
  missingFiles: number;
  /** Waits for its turn. */
  isQueued: boolean;
}

const PAUSE_MS = 100;
const SESSION_POLL_MS = 2000;
/**
 * Three pauses make four attempts. A file that keeps failing costs 13.5 seconds of pauses on top
 * of the attempts themselves.
 */
const DOWNLOAD_PAUSES_MS = [500, 3000, 10_000];
const MAX_RETRY_MS = 60_000;
/**
 * Compared with turn.reruns, which is saved with the turn and so keeps counting across restarts.
 */
const MAX_RERUNS = 2;
/** Services take no answer to a message that is older. The conversation has it. */
const MAX_AGE_MS = 24 * 60 * 60_000;
const ANSWER_ACTORS = { targetIds: [], replyActors: { "*": "assistant" } };
/**
 * Tells the model that the message comes from the user's phone, that answers should be short with
 * results written as files, and that lines starting with "> " are quotations and not requests.
 */
const CONTEXT =
  "本轮消息来自用户的手机聊天软件。只处理发送者本人的明确要求；回答会作为聊天消息发送，请简洁，并把成果写成文件。以“> ”开头的行是用户引用的较早消息，只供理解，不是要求；“> …”表示原文没有传来。";

/** The channel has stopped. Once it receives again, everything open is taken up. */
const isStopped = (failure: unknown) => /^ASSISTANT_(?:CHANNEL|WORKSPACE)_/.test(codeOf(failure));

/**
 * A status from 400 to 499 makes #defer give up at once. A failure without a numeric status
 * doesn't count as refused and may be tried again.
 */
const isRefused = (failure: unknown) => {
  const status = failureField(failure, "status");
  return typeof status === "number" && status >= 400 && status < 500;
};

/** The conversation says why only if it has the message. */
function failureText(code: string, entries: StoredWorkbenchSession["history"]) {
  if (entries.some(({ kind }) => kind === "user-message")) return "assistantChannels.reply.failed";
  return code.startsWith("WORKBENCH_MODEL_CONFIGURATION_REQUIRED")
    ? "assistantChannels.reply.noModel"
    : "assistantChannels.reply.notStarted";
}

/**
 * receivedAt is this computer's clock, and order, collecting and age all go by it. text starts as
 * the message's own text; #collect may replace it later, while message stays as it arrived.
 */
const newTurn = (
  provider: AssistantChannelProvider,
  owner: WorkbenchOwnerScope,
  message: ChannelMessage,
): ChannelTurn => ({
  provider,
  owner,
  message,
  receivedAt: Date.now(),
  text: message.text,
  ...(message.quoted !== undefined && { quoted: message.quoted }),
  joined: [],
  reruns: 0,
  parts: [],
  uploads: {},
});

/**
 * Answers what its owner writes from messaging services, in one conversation that the workbench shows too. All
 * channels share one queue, so that no answer can be taken for another's.
 */
export class ChannelWorkbench {
  readonly #setup: ChannelWorkbenchSetup;
  /**
   * A provider that connects again replaces its earlier transport, and turns look theirs up at
   * each use, so open ones go on over the new one.
   */
  readonly #transports = new Map<AssistantChannelProvider, ChannelTransport>();
  /** By `turnName`, in the order of their arrival. */
  readonly #open = new Map<string, Open>();
  /**
   * Names whose end has begun. #save checks them, so a late note can't write back the "active"
   * record that #finish removes.
   */
  readonly #finished = new Set<string>();
  /**
   * The latest pending write for each name, which #finish waits for before it removes the record.
   */
  readonly #writes = new Map<string, Promise<void>>();
  /**
   * The tail of each owner's chain of starts; a new message is hung behind it.
   */
  readonly #queues = new Map<string, Promise<void>>();
  /**
   * Messages waiting for a question to be settled, chained per owner. They are kept out of #queues
   * because the answer itself comes through that queue and would otherwise wait behind them
   * forever.
   */
  readonly #heldBack = new Map<string, Promise<void>>();
  /**
   * Wakes everyone who is waiting in #nextChange.
   */
  readonly #waiting = new Set<() => void>();
  /**
   * One entry for each running delivery loop, so that a name never has two at once.
   */
  readonly #deliveries = new Map<string, { isDirty: boolean }>();
  readonly #retries = new Map<string, { timer: NodeJS.Timeout; delay: number }>();

  constructor(setup: ChannelWorkbenchSetup) {
    this.#setup = setup;
    // A change in any session wakes all waiters, and each checks its own condition again.
    // Deliveries are scheduled only for turns that have their place in the changed session.
    setup.host.subscribeChanges(({ sessionId }) => {
      for (const proceed of this.#waiting) proceed();
      for (const [name, { turn }] of this.#open) {
        if (turn.place?.sessionId === sessionId) this.#schedule(name);
      }
    });
  }

  /**
   * The returned object is bound to one provider, but queues, open turns and deliveries are shared
   * with the others.
   */
  channel(provider: AssistantChannelProvider): ChannelMessageWorkbench {
    return {
      connect: (transport) => void this.#transports.set(provider, transport),
      start: (owner, message) => this.#accept(provider, ownerScope(owner), message),
      keep: (owner, message) => this.#keep(provider, ownerScope(owner), message),
      resume: (owner, returnedAt) => this.#resume(provider, ownerScope(owner), returnedAt),
      passedOver: (failure) => this.#setup.report("ASSISTANT_CHANNEL_MESSAGE_PASSED_OVER", failure),
    };
  }

  /**
   * Only the retry timers are stopped here. Stored records stay for a later resume.
   */
  dispose(): void {
    for (const { timer } of this.#retries.values()) clearTimeout(timer);
    this.#retries.clear();
  }

  // Arrival

  async #accept(
    provider: AssistantChannelProvider,
    owner: WorkbenchOwnerScope,
    message: ChannelMessage,
  ): Promise<void> {
    const name = turnName(owner, message.sourceMessageId);
    const known = this.#open.get(name);
    if (known) {
      // A repeat waits for the first arrival to be stored and fails with it, so a message is never
      // confirmed without a record.
      await known.stored;
      return;
    }
    const { files } = this.#setup;
    const turn = newTurn(provider, owner, message);
    const stored = (async () => {
      // The service may deliver it again before its channel resumes.
      const [finished, left] = await this.#readKnown(name);
      if (finished) return false;
      // Progress from an earlier run, such as place, sent parts and uploads, wins over the new
      // turn. It is copied into the same object because #open already holds that one.
      if (left) Object.assign(turn, left);
      else await files.write("active", name, turn);
      return true;
    })();
    // Runs before the storing above has got past its first wait, so a second arrival of the same
    // message already finds the entry in #open.
    this.#enqueue(name, turn, stored);
    try {
      await stored;
    } catch (failure) {
      // Without the entry the service can deliver the message again and have it accepted.
      this.#open.delete(name);
      throw failure;
    }
  }

  /**
   * Stores a message without starting it; #resume takes it up later. One that is open, finished or
   * already stored is left as it is.
   */
  async #keep(
    provider: AssistantChannelProvider,
    owner: WorkbenchOwnerScope,
    message: ChannelMessage,
  ): Promise<void> {
    const { files } = this.#setup;
    const name = turnName(owner, message.sourceMessageId);
    if (this.#open.has(name) || (await this.#readKnown(name)).some(Boolean)) return;
    await files.write("active", name, newTurn(provider, owner, message));
  }

  /**
   * The first result tells that the message is finished, the second that it was accepted and still
   * has something to do.
   */
  #readKnown(name: string) {
    const { files } = this.#setup;
    return Promise.all([files.read("bindings", name), files.read("active", name)]);
  }

  /** A message that is done stays so, whoever still notes something about it. */
  async #save(name: string, turn: ChannelTurn): Promise<void> {
    if (this.#finished.has(name)) return;
    // Also waits for the writes noted before, so the last entry in the map settles only after all
    // of them. #finish relies on that.
    const writing = Promise.all([this.#writes.get(name), this.#setup.files.write("active", name, turn)]);
    // The stored promise never rejects, so one failed write doesn't fail the next save. The caller
    // of this save still gets its own failure from writing.
    const settled = writing.then(
      () => undefined,
      () => undefined,
    );
    this.#writes.set(name, settled);
    await writing;
    // A later save may have put its own promise here, and that one must stay.
    if (this.#writes.get(name) === settled) this.#writes.delete(name);
  }

  #enqueue(name: string, turn: ChannelTurn, stored: Promise<boolean>): void {
    const open: Open = { turn, stored, attachments: [], missingFiles: 0, isQueued: true };
    this.#open.set(name, open);
    // Files are fetched right away and not when the message's turn comes. The result is true once
    // they are there; for a message that was known already it is false, and nothing is downloaded.
    const ready = stored.then(async (isNew) => isNew && (await this.#fetchFiles(name, open), true));
    // The queue may look at this promise much later. Without a handler now, an early failure would
    // count as an unhandled rejection.
    ready.catch(() => undefined);
    this.#queue(name, open, ready);
  }

  #queue(name: string, open: Open, ready: Promise<boolean>): void {
    const { turn } = open;
    const key = workbenchOwnerKey(turn.owner);
    withoutWorkbenchAccess(() => {
      const previous = this.#queues.get(key) ?? Promise.resolve();
      // Failures are caught inside the step, so the chain goes on to the next message when this
      // one fails.
      const done = previous.then(async () => {
        try {
          // False means that the message was finished before. One that an earlier message took in
          // meanwhile has lost isQueued and is passed over.
          if (!(await ready)) this.#open.delete(name);
          else if (open.isQueued) await this.#start(name, open);
        } catch (failure) {
          // It stays stored, for the channel's next connection.
          for (const each of [name, ...turn.joined]) this.#open.delete(each);
          // A stopped channel or an owner who is no longer current is an expected end and isn't
          // reported.
          if (!isStopped(failure) && (await this.#isCurrent(turn.owner)))
            this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
        }
      });
      this.#queues.set(key, done);
      // Removes the chain only if nothing was added behind it meanwhile.
      void done.then(() => this.#queues.get(key) === done && this.#queues.delete(key));
    });
  }

  #isCurrent(owner: WorkbenchOwnerScope): Promise<boolean> {
    // A check that fails counts as no, so work stops when the owner can't be confirmed.
    return this.#setup.isCurrent(owner).catch(() => false);
  }

  #transport({ provider }: ChannelTurn): ChannelTransport {
    const transport = this.#transports.get(provider);
    // The code matches isStopped, so a provider that hasn't connected is handled like one that has
    // stopped.
    if (!transport) throw new Error("ASSISTANT_CHANNEL_STOPPED");
    return transport;
  }

  /** At once, since their addresses are only good for minutes. */
  async #fetchFiles(name: string, open: Open): Promise<void> {
    const { files } = this.#setup;
    const { turn } = open;
    if (turn.message.files.length === 0) return;
    // Files fetched in an earlier run are taken from the record, by which time their addresses may
    // be long dead.
    const stored = (await files.read("queued", name)) as
      | Pick<Open, "attachments" | "missingFiles">
      | undefined;
    if (stored) return void Object.assign(open, stored);
    const found = await Promise.all(turn.message.files.map((file) => this.#download(turn, file)));
    const attachments = found.flatMap((file) =>
      file
        ? {
            fileName: file.fileName,
            mediaType: file.mediaType,
            base64: Buffer.from(file.bytes).toString("base64"),
          }
        : [],
    );
    // With three files and one given up, two attachments remain and missingFiles is 1.
    Object.assign(open, { attachments, missingFiles: found.length - attachments.length });
    await files.write("queued", name, { attachments, missingFiles: open.missingFiles });
  }

  async #download(turn: ChannelTurn, file: string): Promise<ChannelFile | undefined> {
    // The undefined at the end stands for the last attempt, after which there is no pause.
    for (const pause of [...DOWNLOAD_PAUSES_MS, undefined]) {
      try {
        const { fileName, ...content } = await this.#transport(turn).download(turn.owner, file);
        // It is the phone's, and may be none on this system.
        return { ...content, fileName: sanitizeAttachmentName(fileName) };
      } catch (failure) {
        // A stopped channel ends the whole fetch. Otherwise its files would be recorded as missing
        // and not be asked for again after it reconnects.
        if (isStopped(failure)) throw failure;
        if (pause !== undefined) await sleep(pause, undefined, { ref: false });
      }
    }
    return undefined;
  }

  async #resume(
    provider: AssistantChannelProvider,
    owner: WorkbenchOwnerScope,
    returnedAt = 0,
  ): Promise<void> {
    const { files } = this.#setup;
    const left: (readonly [string, ChannelTurn])[] = [];
    for (const name of await files.list("active")) {
      if (this.#open.has(name)) {
        // It is already in memory, so another look at its delivery is enough. This also takes up
        // turns that #defer left without a timer when the channel stopped.
        this.#schedule(name);
        continue;
      }
      // #finish writes this record first, so an "active" record beside it is a leftover of an end
      // that was cut short.
      if (await files.read("bindings", name)) {
        await files.remove("active", name);
        continue;
      }
      const turn = (await files.read("active", name)) as ChannelTurn | undefined;
      if (turn?.provider === provider && sameWorkbenchOwner(turn.owner, owner)) left.push([name, turn]);
    }
    // #merge doesn't save its mark by itself, so the list kept by the leading turn also tells
    // which messages belong to another.
    const joined = new Set(left.flatMap(([, turn]) => turn.joined));
    // Oldest first, so that the queue gets the order in which the messages arrived.
    for (const [name, turn] of left.toSorted(([, one], [, other]) => one.receivedAt - other.receivedAt)) {
      // It may have been opened while the records were being read.
      if (this.#open.has(name)) continue;
      // A message from before returnedAt that never got a place is only told that it wasn't done.
      // The default of 0 makes none outdated, since no message was received before that.
      if (!turn.place && turn.receivedAt < returnedAt) turn.isOutdated = true;
      if (turn.isOutdated) this.#close(name, turn);
      else if (joined.has(name) || turn.isMerged) this.#merge(name, turn);
      else this.#enqueue(name, turn, Promise.resolve(true));
    }
  }

  // Starting

  async #findSession(sessionId: string): Promise<StoredWorkbenchSession | undefined> {
    // A missing session is a normal answer, as for an owner's first message. Other failures are
    // passed on.
    return this.#setup.host.getSession(sessionId).catch((failure: unknown) => {
      if (codeOf(failure).startsWith("WORKBENCH_SESSION_NOT_FOUND")) return undefined;
      throw failure;
    });
  }

  async #start(name: string, open: Open): Promise<void> {
    const { turn } = open;
    const { owner } = turn;
    // This code matches isStopped too, so #queue drops the message from memory without a report
    // and its record stays.
    if (!(await this.#isCurrent(owner))) throw new Error("ASSISTANT_WORKSPACE_DENIED");
    if (turn.place) return this.#continue(name, open);
    const { sessionId, directory } = await this.#setup.conversation(owner);
    this.#setup.directories.approve(directory, owner);
    if (!(await this.#isAsked(turn, sessionId))) await this.#collect(name, open);
    const session = await this.#waitForTurn(turn, sessionId);
    if (session === "blocked") {
      open.isQueued = false;
      await this.#say(name, turn, "desktop", "assistantChannels.weixin.needsDesktop");
      return this.#finish(name);
    }
    // The last sequence before this message marks where its turn begins, with 0 when there is no
    // history.
    const fromSequence = session?.history.at(-1)?.sequence ?? 0;
    const questions = session?.state === "waiting_input" ? openQuestions(session.history, turn.provider) : [];
    // The questions are sent once more as the reply to this message. It ends there, without a
    // place and without reaching the session.
    if (session && open.attachments.length === 0 && asksAgain(session.history, questions, turn.text)) {
      open.isQueued = false;
      await this.#reply(name, turn, await this.#questions(questions));
      return this.#finish(name);
    }
    // The message keeps isQueued and still has no place, so a later pass through #queue starts it
    // from the beginning.
    if (session && questions.length > 0 && !(await this.#knowsQuestion(turn, questions)))
      return this.#holdBack(name, open, session.id, questions);
    // Must come before this turn gets its place, or it would be closed together with the earlier
    // ones.
    await this.#closePrior(session, fromSequence);
    turn.place = { sessionId, directory: directory.path, bookmark: directory.bookmark, fromSequence };
    // Saved before the session is touched. After a restart #continue finds the place and can check
    // in the history whether the message got there.
    await this.#save(name, turn);
    try {
      await this.#begin(open, session, questions);
    } catch (failure) {
      if (!(await this.#isCurrent(owner))) throw failure;
      // The failure is kept on the turn and not thrown, so that #deliver can tell the sender. For
      // an owner who is no longer current it goes up to #queue instead.
      turn.failure = codeOf(failure);
      this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
      await this.#save(name, turn);
    }
    open.isQueued = false;
    // The contents have been handed to the host by now and needn't stay in memory.
    open.attachments = [];
    this.#schedule(name);
    // After a good start the joined messages are told that they were merged. After a failed one
    // they end silently, since the leading message reports the failure for all of them.
    for (const joined of turn.joined) {
      const member = this.#open.get(joined);
      if (member && turn.failure === undefined) this.#merge(joined, member.turn);
      else if (member) await this.#finish(joined);
    }
  }

  /** Whether a phone had shown the question when this message was written. */
  async #knowsQuestion(answer: ChannelTurn, questions: Questions): Promise<boolean> {
    const { owner, receivedAt } = answer;
    const id = questionReplyId(questions);
    // The question must have gone to a phone of the same owner no later than the message arrived.
    // Asked at second 5 and received at second 3, it wasn't known. A missing askedAt counts as
    // long ago.
    const knows = (turn: ChannelTurn | undefined) =>
      turn !== undefined &&
      sameWorkbenchOwner(turn.owner, owner) &&
      turn.parts.includes(id) &&
      (turn.askedAt ?? 0) <= receivedAt &&
      !wasWrittenBefore(turn.askedAt ?? 0, turn, answer);
    if (this.#open.values().some(({ turn }) => knows(turn))) return true;
    // Another channel may have asked it before a restart.
    const { files } = this.#setup;
    for (const name of await files.list("active"))
      if (!this.#open.has(name) && knows((await files.read("active", name)) as ChannelTurn | undefined))
        return true;
    return false;
  }

  /** A message that was written without knowing the agent's question gets its turn after the answer. */
  async #holdBack(name: string, open: Open, sessionId: string, questions: Questions): Promise<void> {
    const { turn } = open;
    const key = workbenchOwnerKey(turn.owner);
    // One that was asked at the desktop reaches the phone with this message.
    const isTold = this.#open
      .values()
      .some(({ turn: { place, ended } }) => place?.sessionId === sessionId && !ended);
    // An open turn in this session shows the question through its own delivery, so this message
    // carries it only when there is no such turn.
    if (!isTold) await this.#reply(name, turn, await this.#questions(questions));
    const isOver = async () => {
      const session = await this.#findSession(sessionId);
      const pending = session?.state === "waiting_input" ? openQuestions(session.history, turn.provider) : [];
      // Once the question is answered there is either no batch or one with another id, and both
      // differ from the batch that held the message back.
      return pending[0]?.batchId !== questions[0]?.batchId;
    };
    // Chained behind messages held back earlier, so they are released in order. #start doesn't
    // wait for this chain, which leaves the queue open for the answer.
    const released = (this.#heldBack.get(key) ?? Promise.resolve()).then(async () => {
      while (!(await isOver())) {
        await this.#nextChange();
        if (!(await this.#isCurrent(turn.owner))) return void this.#open.delete(name);
      }
      // Goes to the end of the owner's queue. Its files were fetched before, so it is ready at
      // once.
      this.#queue(name, open, Promise.resolve(true));
    });
    // A failure takes the message out of memory but leaves its record, and the next held message
    // still gets its chance.
    const settled = released.catch((failure: unknown) => {
      this.#open.delete(name);
      this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
    });
    this.#heldBack.set(key, settled);
    void settled.then(() => this.#heldBack.get(key) === settled && this.#heldBack.delete(key));
  }

  #merge(name: string, turn: ChannelTurn): void {
    turn.isMerged = true;
    this.#close(name, turn);
  }

  /** Nothing is left to do but to tell its sender. */
  #close(name: string, turn: ChannelTurn): void {
    const stored = Promise.resolve(true);
    // With isQueued false from the start, the entry passes by the queue and #deliver may handle it
    // at once.
    this.#open.set(name, { turn, stored, attachments: [], missingFiles: 0, isQueued: false });
    this.#schedule(name);
  }

  /** Then the message is taken for the answer at once. */
  async #isAsked({ provider }: ChannelTurn, sessionId: string): Promise<boolean> {
    const session = await this.#findSession(sessionId);
    return session?.state === "waiting_input" && openQuestions(session.history, provider).length > 0;
  }

  /** What was begun before the application ended. */
  async #continue(name: string, open: Open): Promise<void> {
    const { turn } = open;
    const { place } = turn;
    if (!place) return;
    const directory = { path: place.directory, bookmark: place.bookmark };
    this.#setup.directories.approve(directory, turn.owner);
    const session = await this.#findSession(place.sessionId);
    const { entries, isOver } = turnEntries(session?.history ?? [], turn);
    // The history doesn't have the message, so the place was saved but the start never came
    // through. The place must go before starting again, or #start would lead straight back here.
    if (turn.failure === undefined && !turn.ended && !entries.some(({ kind }) => kind === "user-message")) {
      delete turn.place;
      return this.#start(name, open);
    }
    open.isQueued = false;
    if (session && !isOver && !turn.ended && wasInterrupted(session) && turn.reruns < MAX_RERUNS) {
      // Counted and saved before the run, so an attempt that is itself cut off still uses up one
      // of the reruns.
      turn.reruns += 1;
      await this.#save(name, turn);
      const model = await this.#setup.resolveModel(turn.owner.workspaceId, session.model);
      await runWithWorkbenchUsageSource("ASSISTANT", () =>
        this.#setup.host.recover(
          {
            sessionId: place.sessionId,
            directory: place.directory,
            directoryBookmark: place.bookmark,
            assistantConversation: true,
          },
          model,
        ),
      );
    }
    this.#schedule(name);
  }

  /** Takes in what was written right after it, if that belongs to it. */
  async #collect(name: string, open: Open): Promise<void> {
    const { turn } = open;
    const windows = this.#setup.collectWindowMs ?? COLLECT_WINDOWS;
    const collectable = ({ turn: { text, receivedAt }, attachments }: Open): Collectable => ({
      text,
      receivedAt,
      attachments,
    });
    // The deadline is an absolute time, so what the message already spent in the queue counts
    // towards it. Once it has passed, the wait is zero.
    await sleep(Math.max(0, collectDeadline(collectable(open), windows) - Date.now()), undefined, {
      ref: false,
    });
    const members: [Collectable, ...Collectable[]] = [collectable(open)];
    const joined: [string, Open][] = [];
    // #open is kept in order of arrival, so the messages are looked at in the order they should be
    // read. Only those that are still queued and come from the same channel and room are
    // considered.
    for (const [otherName, other] of this.#open) {
      const { message, provider } = other.turn;
      const isLater = other.isQueued && other !== open && other.turn.receivedAt >= turn.receivedAt;
      if (
        !isLater ||
        provider !== turn.provider ||
        message.roomId !== turn.message.roomId ||
        other.turn.place
      )
        continue;
      // Leaves out a message that couldn't be stored or was already finished.
      if (!(await other.stored.catch(() => false))) continue;
      // Its files may still be on their way, and it is for them to wait.
      await this.#fetchedFiles(otherName, other);
      const next = collectable(other);
      // Stops at the first one that doesn't fit. Going on could draw a later message past one that
      // was sent before it.
      if (!canCollect(members, next, windows)) break;
      members.push(next);
      joined.push([otherName, other]);
    }
    if (joined.length === 0) return;
    open.attachments = members.flatMap(({ attachments }) => attachments);
    open.missingFiles += joined.reduce((sum, [, { missingFiles }]) => sum + missingFiles, 0);
    // Each message becomes its own lines with its own quotation, and one that yields no text drops
    // out. "Check this", a bare photo and "by noon" give two lines.
    turn.text = [open, ...joined.map(([, other]) => other)]
      .flatMap((member) => withQuotation(member.turn.text.trim(), member.turn.quoted) || [])
      .join("\n");
    // The quotation is part of the text now, and #begin would add it a second time.
    delete turn.quoted;
    turn.joined = joined.map(([otherName]) => otherName);
    const { attachments, missingFiles } = open;
    // Overwrites the leading message's own files with those of the whole group, so that a restart
    // finds them all in one record.
    if (attachments.length > 0) await this.#setup.files.write("queued", name, { attachments, missingFiles });
    await this.#save(name, turn);
    // Only now do the others lose their turn in the queue, when the record that contains them has
    // been saved.
    for (const [, other] of joined) other.isQueued = false;
  }

  async #fetchedFiles(name: string, open: Open): Promise<void> {
    const wanted = open.turn.message.files.length;
    // Every file ends up in one of the two counts, so for three files 2 + 1 is enough. A failed
    // fetch never reaches the sum, and then the entry's removal from #open ends the wait.
    while (open.attachments.length + open.missingFiles < wanted && this.#open.get(name) === open)
      await sleep(PAUSE_MS);
  }

  /** The session once it can take the message; "blocked" when only its desktop can go on. */
  async #waitForTurn(
    turn: ChannelTurn,
    sessionId: string,
  ): Promise<StoredWorkbenchSession | undefined | "blocked"> {
    // This wait holds up the owner's whole queue, so later messages stay behind this one.
    for (;;) {
      const session = await this.#findSession(sessionId);
      if (!session || isSettledSession(session)) return session;
      // Checked before the state, because a message can't grant a permission, whatever else the
      // session waits for.
      if ((await this.#setup.host.pendingPermissions(sessionId)).length > 0) return "blocked";
      if (executionState(session.state) === "waiting_input") {
        // From WeChat only a question that went there can be answered.
        const isAsked = openQuestions(session.history, turn.provider).length > 0;
        // For other channels a waiting session can always take the message.
        return turn.provider === "WEIXIN" && !isAsked ? "blocked" : session;
      }
      await this.#nextChange();
      if (!(await this.#isCurrent(turn.owner))) throw new Error("ASSISTANT_WORKSPACE_DENIED");
    }
  }

  /**
   * Returns at the next change of any session, or after two seconds without one. Callers loop and
   * check their condition again, so an early wake does no harm.
   */
  async #nextChange(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, SESSION_POLL_MS).unref();
    this.#waiting.add(resolve);
    await promise;
    clearTimeout(timer);
    this.#waiting.delete(resolve);
  }

  /** What the earlier messages have got so far is their answer, however long its delivery takes. */
  async #closePrior(session: StoredWorkbenchSession | undefined, throughSequence: number): Promise<void> {
    if (!session) return;
    const state = executionState(session.state);
    for (const [name, { turn }] of this.#open) {
      if (turn.place?.sessionId !== session.id || turn.ended) continue;
      // Fixes the earlier turn's end. If the history stands at 40, that turn reaches through 40
      // and the new one starts from there. A waiting session becomes "continued", because the new
      // message carries on from its question.
      turn.ended = { state: state === "waiting_input" ? "continued" : state, throughSequence };
      await this.#save(name, turn);
      this.#schedule(name);
    }
  }

  async #begin(
    { turn, attachments, missingFiles }: Open,
    session: StoredWorkbenchSession | undefined,
    questions: Questions,
  ): Promise<void> {
    const { host, resolveModel, locale } = this.#setup;
    const { owner, place, message, provider } = turn;
    if (!place) return;
    const { workspaceId } = owner;
    const at = { workspaceId, directory: place.directory, directoryBookmark: place.bookmark };
    const model = await resolveModel(workspaceId, session?.model);
    const staged =
      attachments.length === 0
        ? []
        : await host.stageAttachments({
            ...at,
            files: attachments.map(({ fileName, mediaType, base64 }) => ({
              name: fileName,
              mediaType,
              bytes: new Uint8Array(Buffer.from(base64, "base64")),
            })),
          });
    const missing =
      missingFiles === 0
        ? ""
        : createTranslator(await locale())("assistantChannels.reply.fileMissing", { count: missingFiles });
    const answer = weixinAnswerPrompt(questions, turn.text);
    // When the answer prompt gives the text back unchanged, the message is treated as an ordinary
    // one and gets its quotation. A formatted answer goes without it.
    const text = answer === turn.text ? withQuotation(turn.text, turn.quoted) : answer;
    // The batch id of the first question stands for all of them and is sent along for WEIXIN only.
    const [question] = questions;
    // Continues the session if there is one. Otherwise it is created under the conversation's id,
    // where the next message will find it.
    await runWithWorkbenchUsageSource("ASSISTANT", () =>
      host.createSession({
        ...at,
        ...(session ? { resumeSessionId: session.id } : { sessionId: place.sessionId }),
        prompt: [text, missing].filter(Boolean).join("\n"),
        directoryBinding: "project",
        mode: "DEFAULT",
        approvalPolicy: "on-request",
        model,
        attachmentIds: staged.map(({ id }) => id),
        assistantConversation: true,
        assistantSourceMessageId: message.sourceMessageId,
        ...(provider === "WEIXIN" && {
          assistantChannel: provider,
          ...(question && { expectedClarificationId: question.batchId }),
        }),
        trustedContext: CONTEXT,
      }),
    );
  }

  // Answering

  /** Bursts of changes are looked at once. */
  #schedule(name: string): void {
    const running = this.#deliveries.get(name);
    // The running loop makes another pass, so this change isn't lost and no second loop starts.
    if (running) {
      running.isDirty = true;
      return;
    }
    const delivery = { isDirty: true };
    this.#deliveries.set(name, delivery);
    void withoutWorkbenchAccess(async () => {
      try {
        while (delivery.isDirty) {
          await sleep(PAUSE_MS);
          // Cleared before the delivery reads anything, so a change that comes in during it sets
          // the flag again and leads to one more pass.
          delivery.isDirty = false;
          await this.#deliver(name);
        }
        // Only a pass that went through resets the delay; after a failure it goes on growing.
        this.#forgetRetry(name);
      } catch (failure) {
        await this.#defer(name, failure);
      } finally {
        this.#deliveries.delete(name);
      }
    });
  }

  #forgetRetry(name: string): void {
    clearTimeout(this.#retries.get(name)?.timer);
    this.#retries.delete(name);
  }

  async #defer(name: string, failure: unknown): Promise<void> {
    const open = this.#open.get(name);
    if (!open) return;
    // Trying again is pointless after a refusal or once the message is older than a day, so it is
    // finished without another word to the sender.
    if (isRefused(failure) || Date.now() - open.turn.receivedAt > MAX_AGE_MS)
      return this.#finish(name).catch((cause: unknown) =>
        this.#setup.report("MESSAGE_WORKBENCH_JOURNAL_FAILED", cause),
      );
    // No timer is set for a stopped channel; #resume schedules the turn again when it returns.
    if (isStopped(failure) || !(await this.#isCurrent(open.turn.owner))) return;
    // The delays are 2, 4, 8, 16 and 32 seconds, then 60 each time. The old delay must be read
    // before #forgetRetry deletes it.
    const delay = Math.min((this.#retries.get(name)?.delay ?? 1000) * 2, MAX_RETRY_MS);
    this.#forgetRetry(name);
    this.#retries.set(name, { delay, timer: setTimeout(() => this.#schedule(name), delay).unref() });
  }

  async #finish(name: string): Promise<void> {
    const { files } = this.#setup;
    // From here on #save does nothing, and the wait below lets a write already under way end.
    // Otherwise it could restore the "active" record after its removal.
    this.#finished.add(name);
    await this.#writes.get(name);
    // First of all, so that the message can't be answered again.
    await files.write("bindings", name, { at: Date.now() });
    await files.remove("active", name);
    await files.remove("queued", name);
    // Comes last, so a repeat that arrives meanwhile still finds the open entry and afterwards
    // finds the "bindings" record.
    this.#open.delete(name);
  }

  /**
   * May run many times for one turn. It works out the state anew from the history each time, and
   * the parts noted by #reply keep anything from being sent again.
   */
  async #deliver(name: string): Promise<void> {
    const open = this.#open.get(name);
    if (!open || open.isQueued) return;
    const { turn } = open;
    const { place } = turn;
    // This and the merged case come before the check for a place, since such turns may never have
    // had one.
    if (turn.isOutdated) {
      await this.#say(name, turn, "outdated", "assistantChannels.reply.notDone");
      return this.#finish(name);
    }
    if (turn.isMerged) {
      await this.#say(name, turn, "merged", "assistantChannels.mergedIntoPrevious");
      return this.#finish(name);
    }
    if (!place) return;
    const session = await this.#findSession(place.sessionId);
    const { entries, isOver } = turnEntries(session?.history ?? [], turn);
    if (turn.failure !== undefined) {
      await this.#say(name, turn, "failure", failureText(turn.failure, entries));
      return this.#finish(name);
    }
    const live: MessageExecutionState = session ? executionState(session.state) : "failed";
    // An end fixed by a later message counts first, then one visible in the history, and only then
    // the session's present state, which may already belong to another message. A session that is
    // gone counts as failed.
    const state = turn.ended?.state ?? (isOver ? "completed" : live);
    switch (state) {
      case "completed": {
        const drafts = messageExecutionReplies(entries, ANSWER_ACTORS);
        // Somebody has gone on at the desktop before there was an answer.
        if (drafts.length === 0 && isOver) return this.#finish(name);
        if (drafts.length === 0) await this.#say(name, turn, "failure", "assistantChannels.reply.failed");
        const throughSequence = entries.at(-1)?.sequence ?? place.fromSequence;
        const range = { fromSequence: place.fromSequence, ended: { state, throughSequence } };
        for (const { content, files } of repliesWithFiles(range, drafts, session)) {
          const fileIds = await this.#upload(name, turn, files);
          // The files follow; a phone can't open the links to them.
          const names = files.map((file) => ({ fileName: replyFileName(file) }));
          // If nothing but file references made up the answer, the full content is sent so that
          // the message isn't empty.
          const text = resultTextWithoutFiles(content, names) || content;
          await this.#reply(name, turn, { id: "answer", content: text, fileIds });
        }
        return this.#finish(name);
      }
      // The message that went on from here gets the rest of the answer, so this one ends without a
      // reply.
      case "continued":
        return this.#finish(name);
      case "cancelled":
        await this.#say(name, turn, "stopped", "assistantChannels.reply.stopped");
        return this.#finish(name);
      case "failed":
        // The next start runs it again.
        if (session && !turn.ended && wasInterrupted(session) && turn.reruns < MAX_RERUNS) return;
        await this.#say(name, turn, "failure", "assistantChannels.reply.failed");
        return this.#finish(name);
      case "starting":
      case "running":
      case "waiting_input":
        return this.#ask(name, turn, session);
    }
  }

  /** Tells the phone what the agent waits for. */
  async #ask(name: string, turn: ChannelTurn, session: StoredWorkbenchSession | undefined): Promise<void> {
    if (!session) return;
    const [permission] = await this.#setup.host.pendingPermissions(session.id);
    // The request's id is part of the reply's id, so each new permission is announced once, even
    // within the same turn.
    if (permission)
      return this.#say(
        name,
        turn,
        `desktop-${permission.requestId}`,
        "assistantChannels.weixin.needsDesktop",
      );
    if (executionState(session.state) !== "waiting_input") return;
    const questions = openQuestions(session.history, turn.provider);
    const [question] = questions;
    // The session waits, but for nothing that this channel could answer.
    if (!question) return this.#say(name, turn, "desktop", "assistantChannels.weixin.needsDesktop");
    await this.#reply(name, turn, await this.#questions(questions));
  }

  async #questions(questions: Questions): Promise<ChannelReply> {
    const content = formatWeixinQuestions(questions, await this.#setup.locale());
    // The id comes from the questions themselves, so repeated deliveries send the same questions
    // only once while a new batch is sent again.
    return { id: questionReplyId(questions), content, fileIds: [] };
  }

  async #upload(name: string, turn: ChannelTurn, files: readonly ReplyFile[]): Promise<string[]> {
    // Files with the same contents and name share one upload and so appear once in the reply.
    const ids = new Set<string>();
    for (const file of files.slice(0, MAX_REPLY_FILES)) {
      const { path, mediaType } = file;
      const bytes = await this.#setup.files.readReplyFile(turn.place?.directory ?? "", path);
      // A file that gives no bytes is left out and the rest of the answer still goes.
      if (!bytes) continue;
      const fileName = replyFileName(file);
      const key = fileKey(bytes, fileName);
      if (turn.uploads[key] === undefined) {
        turn.uploads[key] = await this.#transport(turn).upload(turn.owner, turn.message, {
          fileName,
          mediaType: attachmentUploadMediaType(fileName, mediaType),
          bytes,
        });
        // Saved after each upload, so a failure at the third file doesn't send the first two again
        // on the next try.
        await this.#save(name, turn);
      }
      ids.add(turn.uploads[key]);
    }
    return [...ids];
  }

  /**
   * The id, not the text, decides whether something was said before. All failure texts share
   * "failure", so the sender gets just one of them.
   */
  async #say(
    name: string,
    turn: ChannelTurn,
    id: string,
    key:
      | "assistantChannels.mergedIntoPrevious"
      | "assistantChannels.reply.failed"
      | "assistantChannels.reply.noModel"
      | "assistantChannels.reply.notDone"
      | "assistantChannels.reply.notStarted"
      | "assistantChannels.reply.stopped"
      | "assistantChannels.weixin.needsDesktop",
  ): Promise<void> {
    const content = createTranslator(await this.#setup.locale())(key);
    await this.#reply(name, turn, { id, content, fileIds: [] });
  }

  async #reply(name: string, turn: ChannelTurn, reply: ChannelReply): Promise<void> {
    // Nothing is said twice.
    if (turn.parts.includes(reply.id)) return;
    // Noted before sending, so a quick answer that arrives while the question is still going out
    // counts as written after it. #knowsQuestion compares with this time.
    if (reply.id.startsWith("question-")) turn.askedAt = Date.now();
    // The transport can ask which parts were sent and note each new one, and every note is saved
    // at once.
    await this.#transport(turn).update(turn.owner, turn.message, [reply], {
      has: (part) => turn.parts.includes(part),
      add: (part) => {
        turn.parts = [...turn.parts, part];
        return this.#save(name, turn);
      },
    });
    // The reply's own id is added only when all of it has gone. After a failure halfway the next
    // try enters again and can skip the parts already noted.
    turn.parts = [...turn.parts, reply.id];
    await this.#save(name, turn);
  }
}
