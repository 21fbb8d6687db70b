import { sanitizeAttachmentName } from "@corvane/client-sdk/files/attachmentNames.ts";
import type { MessageExecutionRecord } from "@corvane/client-sdk/groupChats/executions.ts";
import type { RoomAttachment } from "@corvane/client-sdk/groupChats/records.ts";
import {
  ownerScope,
  sameWorkbenchOwner,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import { roomConversationId, type StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { createKeyedQueue } from "../../../shared/async/keyedQueue.ts";
import { withoutWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { runWithWorkbenchUsageSource } from "../../workbench/usageSource.ts";
import type { WorkbenchDirectoryRequest } from "../../../shared/workbench/inputs.ts";
import { onceConnected, onceRuntimeStarts } from "../connection.ts";
import { codeOf } from "../failures.ts";
import type { JournalKind } from "../ports.ts";
import { executionState, isSettledSession, SESSION_NOT_FOUND, type MessageSessions } from "../sessions.ts";
import { isCutOff, isShuttingDown } from "../turns.ts";
import {
  bindingDigest,
  isActiveBinding,
  placeOf,
  roomDigest,
  roomKey,
  teamOf,
  type MessageExecutionBinding,
  type MessageJob,
} from "./binding.ts";
import type { RoomJournal } from "./journal.ts";
import type { RoomWorkbenchSetup } from "./ports.ts";
import type { TurnPublisher } from "./publishing.ts";
import { snapshotSession, turnHistory } from "./snapshots.ts";

const PUBLIC_CONTEXT = "本轮来源是工作消息。只处理当前发起人的明确要求；回答会发布到当前消息会话。";

/** Nothing goes on with such a turn, which an older version has left. */
const LOST_MODEL = "waiting_external";

/** Begins the turns of each room one after the other, in the order of their messages. */
export class RoomStarts {
  readonly #setup: RoomWorkbenchSetup;
  readonly #journal: RoomJournal;
  readonly #sessions: MessageSessions;
  readonly #publisher: TurnPublisher;
  readonly #inOrder = createKeyedQueue();
  /** By owner: what was left, and each new message after that. */
  readonly #taking = createKeyedQueue();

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
      if (!(await this.#setup.files.read("bindings", name)))
        await this.#setup.files.write("queued", name, job);
    })();
    written.catch(() => undefined);
    void this.#taking(workbenchOwnerKey(job.owner), async () => {
      await this.#takeUp(job.owner, false);
      this.#enqueue(job, written);
    });
    await written;
  }

  /** Takes up what was left when the application ended or the owner went to another workspace. */
  resume(owner: WorkbenchOwnerScope): Promise<void> {
    return this.#taking(workbenchOwnerKey(owner), () => this.#takeUp(ownerScope(owner), true));
  }

  /** Enqueues what the journal has, the turns that had begun first. Never rejects: new messages wait for it. */
  async #takeUp(owner: WorkbenchOwnerScope, isBack: boolean): Promise<void> {
    const { queued } = this.#journal;
    const jobs = (await this.#readOwn<MessageJob>("queued", owner)).filter(
      ({ value }) => !queued.has(value.execution.sourceMessageId),
    );
    const waiting = new Set(jobs.map(({ name }) => name));
    for (const { name } of await this.#readOwn("active", owner)) {
      const binding = await this.#journal.restore(name).catch(() => undefined);
      if (!binding || waiting.has(name) || queued.has(binding.sourceMessageId)) continue;
      if (!isActiveBinding(binding)) {
        await this.#setup.files.remove("active", name).catch(() => undefined);
        continue;
      }
      if (isBack) this.#publisher.hasten(binding);
      void this.#inRoom(binding, () => this.#finishBegun(binding.sessionId)).catch((failure: unknown) =>
        this.#reportUnlessEnding(owner, failure),
      );
    }
    for (const { value: job } of jobs.toSorted(
      (one, other) => one.value.message.sequence - other.value.message.sequence,
    )) {
      queued.set(job.execution.sourceMessageId, job);
      this.#enqueue(job, Promise.resolve());
    }
  }

  /** A record that can't be read holds up no others. */
  async #readOwn<Record extends Pick<MessageExecutionBinding, "owner">>(
    kind: JournalKind,
    owner: WorkbenchOwnerScope,
  ) {
    const { files, report } = this.#setup;
    const found: { readonly name: string; readonly value: Record }[] = [];
    try {
      for (const name of await files.list(kind)) {
        const value = (await files.read(kind, name).catch((failure: unknown) => {
          report("MESSAGE_WORKBENCH_JOURNAL_FAILED", failure);
        })) as Record | undefined;
        if (value && sameWorkbenchOwner(owner, value.owner)) found.push({ name, value });
      }
    } catch (failure) {
      report("MESSAGE_WORKBENCH_JOURNAL_FAILED", failure);
    }
    return found;
  }

  /**
   * A quit or a crash may have cut off an answer. It is finished before anything new begins in the room. Resolves to
   * whether there was one.
   */
  async #finishBegun(sessionId: string): Promise<boolean> {
    const session = await this.#sessions.find(sessionId);
    const binding = this.#journal
      .activeIn(sessionId)
      .find((each) => session && isCutOff(each, turnHistory(session.history, each), session));
    if (!session || !binding) return false;
    const { owner } = binding;
    try {
      const model = await onceConnected(
        () => this.#setup.resolveModel(owner.workspaceId, session.model),
        () => isActiveBinding(binding) && this.#setup.isCurrent(owner),
      );
      binding.reruns = (binding.reruns ?? 0) + 1;
      await this.#runAgain(binding, model);
    } catch (failure) {
      await this.#fail(binding, failure);
    }
    return true;
  }

  /** Throws if not the work has failed: its sender is elsewhere or the application ends, and it is for their return. */
  async #fail(binding: MessageExecutionBinding, failure: unknown): Promise<void> {
    if (isShuttingDown(failure) || !(await this.#setup.isCurrent(binding.owner))) throw failure;
    this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
    binding.failure = codeOf(failure);
    binding.ended = { state: "failed", throughSequence: await this.#lastSequence(binding) };
    await this.#journal.save(binding);
    this.#publisher.schedule(binding);
  }

  async #reportUnlessEnding(owner: WorkbenchOwnerScope, failure: unknown): Promise<void> {
    if (!isShuttingDown(failure) && (await this.#setup.isCurrent(owner).catch(() => false)))
      this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
  }

  #enqueue(job: MessageJob, written: Promise<void>): void {
    void this.#inRoom(job, async () => {
      try {
        await written;
        await this.#start(job);
      } catch (failure) {
        // The journal stays, so the next return or restart tries again.
        await this.#reportUnlessEnding(job.owner, failure);
      } finally {
        this.#journal.queued.delete(job.execution.sourceMessageId);
      }
    });
  }

  #inRoom<Result>(
    { owner, roomId }: Pick<MessageExecutionBinding, "owner" | "roomId">,
    action: () => Promise<Result>,
  ): Promise<Result> {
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
    const name = bindingDigest(placeOf(job));
    const earlier = await this.#journal.restore(name);
    let session = await this.#sessions.find(sessionId);
    if (earlier && hasBegun(earlier, session)) {
      await this.#setup.files.remove("queued", name);
      await this.#finishBegun(sessionId);
      return this.#publisher.schedule(earlier);
    }
    while (
      (session && !isSettledSession(session) && session.state !== LOST_MODEL) ||
      (await this.#finishBegun(sessionId))
    ) {
      await this.#sessions.nextChange(sessionId);
      if (!queued.has(sourceMessageId)) return;
      session = await this.#sessions.find(sessionId);
    }
    if (!queued.has(sourceMessageId)) return;
    const fromSequence = session?.history.at(-1)?.sequence ?? 0;
    if (session) await this.#closePrior(session, fromSequence);
    // One object for each message, as its publisher may hold the one from before a crash.
    const binding: MessageExecutionBinding = Object.assign(earlier ?? {}, {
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
      state: "starting" as const,
      delivered: {},
      ended: undefined,
      snapshotHash: undefined,
    });
    initializing.add(sourceMessageId);
    bindings.set(sourceMessageId, binding);
    try {
      await this.#begin(job, binding, session);
    } catch (failure) {
      await this.#fail(binding, failure).catch((cause: unknown) => {
        bindings.delete(sourceMessageId);
        throw cause;
      });
    } finally {
      initializing.delete(sourceMessageId);
    }
    await this.#setup.files.remove("queued", name);
    this.#publisher.schedule(binding);
  }

  async #lastSequence({ sessionId, fromSequence }: MessageExecutionBinding): Promise<number> {
    const session = await this.#sessions.find(sessionId).catch(() => undefined);
    return Math.max(fromSequence, session?.history.at(-1)?.sequence ?? 0);
  }

  /** What the earlier message has got so far is its answer, however long its delivery takes. */
  async #closePrior(session: StoredWorkbenchSession, throughSequence: number): Promise<void> {
    for (const binding of this.#journal.activeIn(session.id)) {
      if (await this.#journal.isWaiting(binding, turnHistory(session.history, binding))) continue;
      const state = session.state === LOST_MODEL ? "failed" : executionState(session.state);
      binding.ended ??= { state, throughSequence };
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
    const { transport } = this.#setup;
    const { targetIds, replyActors, files, ...instruction } = await this.#onceConnected(job, () =>
      transport.instruct(job),
    ).finally(() => saving);
    Object.assign(binding, { targetIds, replyActors, routedTargets: instruction.routedTargets });
    // Only once there is a connection does a failure mean that there is no model.
    const model = (await choosing) ?? (await resolveModel(workspaceId, session?.model));
    const attachmentIds = [
      ...(await this.#sessions.stage(place, job.attachments)),
      ...(await this.#attachShared(job, place, files, session)),
    ];
    await this.#journal.save(binding);
    const begin = () =>
      host.createSession({
        ...place,
        ...(session ? { resumeSessionId: session.id } : { sessionId: binding.sessionId }),
        ...instruction,
        directoryBinding: "project",
        mode: "DEFAULT",
        approvalPolicy: "on-request",
        model,
        attachmentIds,
        assistantSourceMessageId: binding.sourceMessageId,
        trustedContext: PUBLIC_CONTEXT,
      });
    await runWithWorkbenchUsageSource("MESSAGE", () =>
      onceRuntimeStarts(begin, () => this.#journal.queued.has(binding.sourceMessageId)),
    );
  }

  /** Without a connection the message waits for one, unless it is withdrawn. */
  #onceConnected<Result>(
    { execution }: Pick<MessageJob, "execution">,
    action: () => Promise<Result>,
  ): Promise<Result> {
    return onceConnected(action, () => this.#journal.queued.has(execution.sourceMessageId));
  }

  /** What others have sent. The room's folder keeps each file once, however often it is asked about. */
  async #attachShared(
    job: MessageJob,
    place: WorkbenchDirectoryRequest,
    files: readonly RoomAttachment[],
    session: StoredWorkbenchSession | undefined,
  ): Promise<string[]> {
    const { host, transport, isCurrent, report } = this.#setup;
    const known = new Map(session?.history.flatMap(attachmentPaths));
    const stored = files.flatMap((file) => known.get(sharedPath(file)) ?? []);
    const missing =
      stored.length > 0 ? await host.missingAttachments({ ...place, attachmentIds: stored }) : [];
    const ids: string[] = [];
    for (const file of files) {
      const relativePath = sharedPath(file);
      const id = known.get(relativePath);
      if (id !== undefined && !missing.includes(id)) {
        ids.push(id);
        continue;
      }
      try {
        const { fileName: name, ...content } = await this.#onceConnected(job, () =>
          transport.download(job.owner, file),
        );
        const staged = await host.stageAttachments({ ...place, files: [{ ...content, name, relativePath }] });
        ids.push(...staged.map((each) => each.id));
      } catch (failure) {
        if (!(await isCurrent(job.owner))) throw failure;
        // It may be gone, and the agent knows its name.
        report("MESSAGE_WORKBENCH_FILE_MISSING", failure);
      }
    }
    return ids;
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
    const binding = await this.#journal.find(owner, roomId, sourceMessageId);
    if (binding && !this.#journal.initializing.has(sourceMessageId)) {
      binding.state = "cancelled";
      await this.#journal.save(binding);
    }
    await this.#setup.files.remove("queued", bindingDigest({ owner, roomId, sourceMessageId }));
  }

  /** Runs a failed turn again. */
  async recover(binding: MessageExecutionBinding): Promise<void> {
    const { owner, roomId, sessionId } = binding;
    const { resolveModel } = this.#setup;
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
      binding.reruns = 0;
      await this.#runAgain(binding, model);
    });
  }

  async #runAgain(binding: MessageExecutionBinding, model: WorkbenchModelSelection): Promise<void> {
    const { sessionId, sourceMessageId, directory, bookmark: directoryBookmark } = binding;
    const { initializing } = this.#journal;
    initializing.add(sourceMessageId);
    try {
      await this.#journal.save(binding);
      this.#journal.approve(binding);
      const recover = () =>
        this.#setup.host.recover({ sessionId, directory, directoryBookmark }, model, {
          routedTargets: teamOf(binding),
        });
      await runWithWorkbenchUsageSource("MESSAGE", () =>
        onceRuntimeStarts(recover, () => this.#setup.isCurrent(binding.owner)),
      );
    } finally {
      initializing.delete(sourceMessageId);
      this.#publisher.schedule(binding);
    }
  }
}

/** Whether a message that was left in the queue stands in the conversation already. */
const hasBegun = (binding: MessageExecutionBinding, session: StoredWorkbenchSession | undefined): boolean =>
  !isActiveBinding(binding) ||
  binding.failure !== undefined ||
  (session !== undefined && turnHistory(session.history, binding).length > 0);

const sharedPath = ({ id, fileName }: RoomAttachment): string => `${id}/${sanitizeAttachmentName(fileName)}`;

const attachmentPaths = (entry: StructuredHistoryEntry): (readonly [path: string, id: string])[] =>
  entry.kind === "user-message"
    ? (entry.attachments ?? []).flatMap(({ id, relativePath }) =>
        relativePath === undefined ? [] : [[relativePath, id] as const],
      )
    : [];

/** Only what has failed, and only while nothing has come after it. */
export const canRecover = (
  { state, lastSequence, fromSequence }: MessageExecutionBinding,
  session: StoredWorkbenchSession | undefined,
): boolean =>
  state === "failed" &&
  session?.state === "failed" &&
  lastSequence === (session.history.at(-1)?.sequence ?? fromSequence);
