import { setTimeout as sleep } from "node:timers/promises";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { MessageExecutionRecord } from "@corvane/client-sdk/groupChats/executions.ts";
import {
  ownerScope,
  sameWorkbenchOwner,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { roomConversationId, type StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { createKeyedQueue } from "../../../shared/async/keyedQueue.ts";
import { withoutWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { runWithWorkbenchUsageSource } from "../../workbench/usageSource.ts";
import { codeOf } from "../failures.ts";
import { executionState, isSettledSession, SESSION_NOT_FOUND, type MessageSessions } from "../sessions.ts";
import {
  bindingDigest,
  isActiveBinding,
  placeOf,
  roomDigest,
  roomKey,
  type MessageExecutionBinding,
  type MessageJob,
} from "./binding.ts";
import type { RoomJournal } from "./journal.ts";
import type { RoomWorkbenchSetup } from "./ports.ts";
import type { TurnPublisher } from "./publishing.ts";
import { snapshotSession } from "./snapshots.ts";

const MAX_RETRY_MS = 60_000;
const PUBLIC_CONTEXT = "本轮来源是工作消息。只处理当前发起人的明确要求；回答会发布到当前消息会话。";

/** Begins the turns of each room one after the other, in the order of their messages. */
export class RoomStarts {
  readonly #setup: RoomWorkbenchSetup;
  readonly #journal: RoomJournal;
  readonly #sessions: MessageSessions;
  readonly #publisher: TurnPublisher;
  readonly #inOrder = createKeyedQueue();

  constructor(
    setup: RoomWorkbenchSetup,
    journal: RoomJournal,
    sessions: MessageSessions,
    publisher: TurnPublisher,
  ) {
    this.#setup = setup;
    this.#journal = journal;
    this.#sessions = sessions;
    this.#publisher = publisher;
  }

  /** Settles when the message is in the journal; its turn begins once the room's earlier ones have ended. */
  async accept(job: MessageJob): Promise<void> {
    const { sourceMessageId, executionKey, actorId, revision } = job.execution;
    const { queued, bindings } = this.#journal;
    const isKnown = queued.has(sourceMessageId) || bindings.has(sourceMessageId);
    if (isKnown || executionKey === null || actorId !== job.owner.actorId || revision !== 0) return;
    const name = bindingDigest(placeOf(job));
    queued.set(sourceMessageId, job);
    const written = (async () => {
      if (await this.#setup.files.read("bindings", name)) return false;
      await this.#setup.files.write("queued", name, job);
      return true;
    })();
    this.#enqueue(job, written);
    await written;
  }

  /** Takes up what was left when the application ended or the owner went to another workspace. */
  async resume(given: WorkbenchOwnerScope): Promise<void> {
    const owner = ownerScope(given);
    const { files } = this.#setup;
    const { queued, bindings } = this.#journal;
    const waiting = new Map<string, MessageJob>();
    for (const name of await files.list("queued")) {
      const job = (await files.read("queued", name)) as MessageJob | undefined;
      if (!job || !sameWorkbenchOwner(owner, job.owner) || queued.has(job.execution.sourceMessageId))
        continue;
      if (await this.#hasBegun(name)) await files.remove("queued", name);
      else waiting.set(name, job);
    }
    // Before any new turn begins, so that it isn't taken for theirs.
    for (const name of await files.list("active")) {
      const marker = (await files.read("active", name)) as Pick<MessageExecutionBinding, "owner"> | undefined;
      if (!marker || !sameWorkbenchOwner(owner, marker.owner) || waiting.has(name)) continue;
      const binding = await this.#journal.restore(name);
      if (!binding || queued.has(binding.sourceMessageId)) continue;
      if (isActiveBinding(binding)) this.#publisher.schedule(binding);
      else await files.remove("active", name);
    }
    const inOrder = [...waiting.values()].toSorted(
      (one, other) => one.message.sequence - other.message.sequence,
    );
    for (const job of inOrder) {
      bindings.delete(job.execution.sourceMessageId);
      queued.set(job.execution.sourceMessageId, job);
      this.#enqueue(job, Promise.resolve(true));
    }
  }

  /** Whether the journalled message already stands in its conversation. */
  async #hasBegun(name: string): Promise<boolean> {
    const binding = await this.#journal.restore(name);
    if (!binding) return false;
    if (!isActiveBinding(binding) || binding.failure !== undefined) return true;
    const session = await this.#sessions.find(binding.sessionId);
    return (session?.history.at(-1)?.sequence ?? 0) > binding.fromSequence;
  }

  #enqueue(job: MessageJob, written: Promise<boolean>): void {
    written.catch(() => undefined);
    void this.#inRoom(job, async () => {
      try {
        if (await written) await this.#start(job);
      } catch (failure) {
        // The journal stays, so the next return or restart tries again.
        if (await this.#setup.isCurrent(job.owner).catch(() => false))
          this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
      } finally {
        this.#journal.queued.delete(job.execution.sourceMessageId);
      }
    });
  }

  #inRoom(
    { owner, roomId }: Pick<MessageExecutionBinding, "owner" | "roomId">,
    action: () => Promise<void>,
  ): Promise<void> {
    return withoutWorkbenchAccess(() => this.#inOrder(roomKey(owner, roomId), action));
  }

  isStarting(owner: WorkbenchOwnerScope, roomId: string): boolean {
    return this.#inOrder.isBusy(roomKey(owner, roomId));
  }

  async #openConversation(owner: WorkbenchOwnerScope, roomId: string) {
    const digest = roomDigest(owner, roomId);
    const directory = await this.#setup.files.roomDirectory(digest);
    const bookmark = `work-message:${digest}`;
    this.#setup.directories.approve({ path: directory, bookmark }, owner);
    return { directory, bookmark, sessionId: roomConversationId(digest) };
  }

  async #start(job: MessageJob): Promise<void> {
    const { owner, roomId, execution } = job;
    const { sourceMessageId, executionKey } = execution;
    const { queued, bindings, initializing } = this.#journal;
    const conversation = await this.#openConversation(owner, roomId);
    const { sessionId } = conversation;
    let session = await this.#sessions.find(sessionId);
    while (session && !isSettledSession(session)) {
      await this.#sessions.nextChange(sessionId);
      if (!queued.has(sourceMessageId)) return;
      session = await this.#sessions.find(sessionId);
    }
    if (!queued.has(sourceMessageId)) return;
    const fromSequence = session?.history.at(-1)?.sequence ?? 0;
    if (session) await this.#closePrior(session, fromSequence);
    const binding: MessageExecutionBinding = {
      ...conversation,
      owner: ownerScope(owner),
      roomId,
      sourceMessageId,
      executionKey: executionKey ?? "",
      unasked: execution.unasked === true,
      fromSequence,
      targetIds: [],
      replyActors: {},
      revision: 0,
      state: "starting",
      delivered: {},
    };
    initializing.add(sourceMessageId);
    bindings.set(sourceMessageId, binding);
    try {
      await this.#begin(job, binding, session);
    } catch (failure) {
      if (!(await this.#setup.isCurrent(owner))) {
        // Not the work has failed: the sender is elsewhere, and `resume` looks how far it came.
        bindings.delete(sourceMessageId);
        return;
      }
      binding.failure = codeOf(failure);
      binding.ended = { state: "failed", throughSequence: await this.#lastSequence(binding) };
      await this.#journal.save(binding);
    } finally {
      initializing.delete(sourceMessageId);
    }
    await this.#setup.files.remove("queued", bindingDigest(binding));
    this.#publisher.schedule(binding);
  }

  async #lastSequence({ sessionId, fromSequence }: MessageExecutionBinding): Promise<number> {
    const session = await this.#sessions.find(sessionId).catch(() => undefined);
    return Math.max(fromSequence, session?.history.at(-1)?.sequence ?? 0);
  }

  /** What the earlier message has got so far is its answer, however long its delivery takes. */
  async #closePrior(session: StoredWorkbenchSession, throughSequence: number): Promise<void> {
    for (const binding of this.#journal.activeIn(session.id)) {
      binding.ended ??= { state: executionState(session.state), throughSequence };
      await this.#journal.save(binding);
      this.#publisher.schedule(binding);
    }
  }

  async #begin(
    job: MessageJob,
    binding: MessageExecutionBinding,
    session: StoredWorkbenchSession | undefined,
  ): Promise<void> {
    const { host, resolveModel } = this.#setup;
    const { workspaceId } = job.owner;
    const place = { workspaceId, directory: binding.directory, directoryBookmark: binding.bookmark };
    const saving = this.#journal.save(binding);
    saving.catch(() => undefined);
    const choosing = resolveModel(workspaceId, session?.model).catch(() => undefined);
    const { targetIds, replyActors, ...instruction } = await this.#instruct(job).finally(() => saving);
    Object.assign(binding, { targetIds, replyActors });
    // Only once there is a connection does a failure mean that there is no model.
    const model = (await choosing) ?? (await resolveModel(workspaceId, session?.model));
    const attachmentIds = await this.#sessions.stage(place, job.attachments);
    await this.#journal.save(binding);
    await runWithWorkbenchUsageSource("MESSAGE", () =>
      host.createSession({
        ...place,
        ...(session ? { resumeSessionId: session.id } : { sessionId: binding.sessionId }),
        ...instruction,
        directoryBinding: "project",
        mode: "DEFAULT",
        approvalPolicy: "on-request",
        model,
        attachmentIds,
        trustedContext: PUBLIC_CONTEXT,
      }),
    );
  }

  /** Without a connection the message waits for one. */
  async #instruct(job: MessageJob) {
    for (let delay = 1000; ; delay = Math.min(delay * 2, MAX_RETRY_MS)) {
      try {
        return await this.#setup.transport.instruct(job);
      } catch (failure) {
        const isWaiting = this.#journal.queued.has(job.execution.sourceMessageId);
        if (!isNetworkConnectionFailure(failure) || !isWaiting) throw failure;
        await sleep(delay, undefined, { ref: false });
      }
    }
  }

  /** Ends a message that waits for its turn, also one that a lost desktop had taken. */
  async withdraw(
    owner: WorkbenchOwnerScope,
    roomId: string,
    { sourceMessageId, executionKey, revision }: MessageExecutionRecord,
  ): Promise<void> {
    if (executionKey === null) throw new Error(SESSION_NOT_FOUND);
    await this.#setup.transport.update(owner, roomId, sourceMessageId, {
      executionKey,
      revision: revision + 1,
      state: "cancelled",
      snapshot: "{}",
      replies: [],
    });
    this.#journal.queued.delete(sourceMessageId);
    this.#sessions.wake(roomConversationId(roomDigest(owner, roomId)));
    await this.#setup.files.remove("queued", bindingDigest({ owner, roomId, sourceMessageId }));
  }

  /** Runs a failed turn again. */
  async recover(binding: MessageExecutionBinding): Promise<void> {
    const { owner, roomId, sessionId, sourceMessageId } = binding;
    const { host, resolveModel } = this.#setup;
    if (this.isStarting(owner, roomId)) throw new Error("WORKBENCH_SESSION_RUNNING");
    await this.#inRoom(binding, async () => {
      await this.#publisher.idle(binding);
      const session = await this.#sessions.find(sessionId);
      if (!session || !canRecover(binding, session)) throw new Error(SESSION_NOT_FOUND);
      const model = await resolveModel(owner.workspaceId, session.model);
      const snapshot = { session: { ...snapshotSession(session, "starting", []), state: "starting" } };
      await this.#publisher.send(binding, "starting", JSON.stringify(snapshot));
      binding.ended = undefined;
      binding.failure = undefined;
      binding.snapshotHash = undefined;
      const { initializing } = this.#journal;
      initializing.add(sourceMessageId);
      try {
        await this.#journal.save(binding);
        await runWithWorkbenchUsageSource("MESSAGE", () =>
          host.recover(
            { sessionId, directory: binding.directory, directoryBookmark: binding.bookmark },
            model,
          ),
        );
      } finally {
        initializing.delete(sourceMessageId);
        this.#publisher.schedule(binding);
      }
    });
  }
}

/** Only what has failed, and only while nothing has come after it. */
export const canRecover = (
  { state, lastSequence, fromSequence }: MessageExecutionBinding,
  session: StoredWorkbenchSession | undefined,
): boolean =>
  state === "failed" &&
  session?.state === "failed" &&
  lastSequence === (session.history.at(-1)?.sequence ?? fromSequence);
