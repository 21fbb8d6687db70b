/*
 * Journals accepted messages, takes up leftover ones after a restart, and starts them one at a
 * time for each owner and room in a shared agent session. A start waits until the session has
 * settled, closes the earlier bindings at the current history sequence, then fetches its
 * instructions and prompts the host. From then on host changes and a heartbeat make the publisher
 * report the turn, while `views` and `control` reach it through the same binding. Memory and the
 * `queued`, `bindings` and `active` files describe the same messages, so the order in which they
 * are written and removed matters.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import {
  isSettledExecution,
  parseGroupChatObserverExecution,
  type MessageExecutionRecord,
} from "@corvane/client-sdk/groupChats/executions.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isRecord, isString, parseJson, present } from "@corvane/client-sdk/validation/values.ts";
import { roomConversationId, type StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { MessageExecutionCommand, MessageExecutionView } from "../../shared/groupChats/executions.ts";
import { withoutWorkbenchAccess } from "../identity/ownerAccess.ts";
import { parseStoredWorkbenchSession } from "../workbench/sessions/workbenchSession.ts";
import { runWithWorkbenchUsageSource } from "../workbench/usageSource.ts";
import {
  bindingDigest,
  isActiveBinding,
  ownerScope,
  placeOf,
  roomDigest,
  roomKey,
  type MessageExecutionBinding,
  type MessageJob,
} from "./binding.ts";
import type { MessageWorkbenchSetup } from "./ports.ts";
import { codeOf, EXECUTION_FAILED, snapshotSession, TurnPublisher } from "./publishing.ts";
import { compactHistory, executionState, executionView, isSettledSession } from "./turns.ts";

const MAX_ANSWER_LENGTH = 20_000;
const SESSION_POLL_MS = 2000;
/**
 * Half an hour between reports of turns that are still active.
 */
const HEARTBEAT_MS = 30 * 60_000;
const MAX_RETRY_MS = 60_000;
const MAX_SNAPSHOTS_KEPT = 32;
const SESSION_NOT_FOUND = "WORKBENCH_SESSION_NOT_FOUND";
/**
 * Tells the agent that the turn comes from a work message, that it should handle just what the
 * current sender explicitly asks, and that its answer is published to that conversation.
 */
const PUBLIC_CONTEXT = "本轮来源是工作消息。只处理当前发起人的明确要求；回答会发布到当前消息会话。";

type Command = Exclude<MessageExecutionCommand, { readonly action: "list" }>;

/**
 * Runs what messages ask of workers as turns of one local conversation for each room. A message is in a
 * journal from before its sender hears that it was sent until its answer has been delivered, so that a
 * restart, a lost connection or another workspace only delays the answer.
 */
export class DesktopMessageWorkbench {
  readonly #setup: MessageWorkbenchSetup;
  readonly #publisher: TurnPublisher;
  /**
   * By source message id. Finished bindings stay here too, so whoever wants the running ones has
   * to filter with `isActiveBinding`.
   */
  readonly #bindings = new Map<string, MessageExecutionBinding>();
  /**
   * Messages whose start has not finished, by source message id. Being in here is also their
   * permission to start: `#withdraw` removes the entry, and a waiting `#start` gives up when it
   * finds it gone.
   */
  readonly #queued = new Map<string, MessageJob>();
  /**
   * Messages whose turn is being started or recovered. Session changes are not published for them,
   * since the session may still show the state before their own prompt.
   */
  readonly #initializing = new Set<string>();
  /** The last start or recovery of each room. */
  readonly #starts = new Map<string, Promise<void>>();
  /**
   * Wakes the start that waits for a session to settle, by session id.
   */
  readonly #waiting = new Map<string, () => void>();
  readonly #heartbeat: NodeJS.Timeout;
  /**
   * Reads by actor, message and revision, the least recently used first. Promises are kept rather
   * than results, so that views opened at the same time share one read.
   */
  readonly #snapshots = new Map<string, Promise<MessageExecutionRecord>>();

  constructor(setup: MessageWorkbenchSetup) {
    this.#setup = setup;
    this.#publisher = new TurnPublisher(setup);
    setup.host.subscribeChanges(({ sessionId }) => this.#changed(sessionId));
    setup.host.subscribeHistoryDeltas(({ sessionId }) => this.#changed(sessionId));
    this.#heartbeat = setInterval(() => this.#reportAll(), HEARTBEAT_MS).unref();
  }

  /** Settles when the message is in the journal; its turn begins once the room's earlier ones have ended. */
  async accept(job: MessageJob): Promise<void> {
    const { sourceMessageId, executionKey, actorId, revision } = job.execution;
    const isKnown = this.#queued.has(sourceMessageId) || this.#bindings.has(sourceMessageId);
    // Silently ignores a message that is already known here, has no key, belongs to another actor,
    // or has had its revision raised above 0.
    if (isKnown || executionKey === null || actorId !== job.owner.actorId || revision !== 0) return;
    const name = bindingDigest(placeOf(job));
    // Set before the first await, so that a second call with the same message is turned away above
    // while the journal is still being written.
    this.#queued.set(sourceMessageId, job);
    const written = (async () => {
      // A binding on disk means that the message was taken up before, so it is neither journalled
      // nor started again.
      if (await this.#setup.files.read("bindings", name)) return false;
      await this.#setup.files.write("queued", name, job);
      return true;
    })();
    // Queued in the room before the write has finished. The order of the turns therefore follows
    // the calls, not whichever file happens to be written first.
    this.#enqueue(job, written);
    await written;
  }

  /** Takes up what was left when the application ended or the owner went to another workspace. */
  async resume(given: WorkbenchOwnerScope): Promise<void> {
    const owner = ownerScope(given);
    const { files } = this.#setup;
    const waiting = new Map<string, MessageJob>();
    for (const name of await files.list("queued")) {
      const job = (await files.read("queued", name)) as MessageJob | undefined;
      if (!job || !sameWorkbenchOwner(owner, job.owner) || this.#queued.has(job.execution.sourceMessageId))
        continue;
      // Both files exist if the application ended after the binding was saved but before the
      // journal entry was removed. The conversation decides: a message that already stands in it
      // must not be sent twice.
      if (await this.#hasBegun(name)) await files.remove("queued", name);
      else waiting.set(name, job);
    }
    // Before any new turn begins, so that it isn't taken for theirs.
    for (const name of await files.list("active")) {
      const marker = (await files.read("active", name)) as Pick<MessageExecutionBinding, "owner"> | undefined;
      // Messages in `waiting` start afresh below, so their old binding must not be published as a
      // running turn.
      if (!marker || !sameWorkbenchOwner(owner, marker.owner) || waiting.has(name)) continue;
      const binding = await this.#restore(name);
      if (!binding || this.#queued.has(binding.sourceMessageId)) continue;
      if (isActiveBinding(binding)) this.#publisher.schedule(binding);
      else await files.remove("active", name);
    }
    // The order of the file list says nothing about the order of the messages, so they are sorted
    // by their sequence before they join their rooms.
    const inOrder = [...waiting.values()].toSorted(
      (one, other) => one.message.sequence - other.message.sequence,
    );
    for (const job of inOrder) {
      // `#hasBegun` may have loaded the binding of the unfinished attempt. Left in place, it would
      // still count as active, and `#closePrior` would end it as an earlier turn of its own
      // message.
      this.#bindings.delete(job.execution.sourceMessageId);
      this.#queued.set(job.execution.sourceMessageId, job);
      this.#enqueue(job, Promise.resolve(true));
    }
  }

  dispose(): void {
    clearInterval(this.#heartbeat);
    this.#publisher.dispose();
  }

  // Starting

  #enqueue(job: MessageJob, written: Promise<boolean>): void {
    const { sourceMessageId } = job.execution;
    // The room may reach this promise much later. Without a handler now, a failed write would
    // count as an unhandled rejection; the action below still sees the failure.
    written.catch(() => undefined);
    void this.#inRoom(job.owner, job.roomId, async () => {
      try {
        if (await written) await this.#start(job);
      } catch (failure) {
        // The journal stays, so the next return or restart tries again.
        if (await this.#setup.isCurrent(job.owner).catch(() => false))
          this.#setup.report("MESSAGE_WORKBENCH_START_FAILED", failure);
      } finally {
        this.#queued.delete(sourceMessageId);
      }
    });
  }

  /** One after the other, in the order of the calls and whatever became of the one before. */
  #inRoom<Result>(
    owner: WorkbenchOwnerScope,
    roomId: string,
    action: () => Promise<Result>,
  ): Promise<Result> {
    // Each action is chained to the one before. `settled` swallows its outcome, so a failed start
    // doesn't keep the next one from running.
    const key = roomKey(owner, roomId);
    const previous = this.#starts.get(key) ?? Promise.resolve();
    const result = withoutWorkbenchAccess(() => previous.then(action));
    const settled = result.then(
      () => undefined,
      () => undefined,
    );
    this.#starts.set(key, settled);
    // Removes the entry only if nothing has been chained since. An entry therefore means that a
    // start or recovery is pending or running, which is what `#isRecoverable` and `#recover` look
    // for.
    void settled.then(() => this.#starts.get(key) === settled && this.#starts.delete(key));
    return result;
  }

  /**
   * Directory, bookmark and session id all follow from one digest of owner and room, so later
   * messages of the room find the same conversation without a stored link to it.
   */
  async #openConversation(owner: WorkbenchOwnerScope, roomId: string) {
    const digest = roomDigest(owner, roomId);
    const directory = await this.#setup.files.roomDirectory(digest);
    const bookmark = `work-message:${digest}`;
    this.#setup.directories.approve({ path: directory, bookmark }, owner);
    return { directory, bookmark, sessionId: roomConversationId(digest) };
  }

  /**
   * Only a missing session becomes undefined. Any other failure is thrown on, since a session that
   * merely could not be read would otherwise be taken for a new conversation.
   */
  async #findSession(sessionId: string): Promise<StoredWorkbenchSession | undefined> {
    return this.#setup.host.getSession(sessionId).catch((failure: unknown) => {
      if (codeOf(failure).startsWith(SESSION_NOT_FOUND)) return undefined;
      throw failure;
    });
  }

  /** Whether the journalled message already stands in its conversation. */
  async #hasBegun(name: string): Promise<boolean> {
    // A binding alone proves little, as it is saved before the prompt is sent. With `fromSequence`
    // 12, a history that ends at 12 lacks the message and it is started again; one that ends at 13
    // has gone on, so it isn't. A finished or failed binding counts as begun in any case.
    const binding = await this.#restore(name);
    if (!binding) return false;
    if (!isActiveBinding(binding) || binding.failure !== undefined) return true;
    const session = await this.#findSession(binding.sessionId);
    return (session?.history.at(-1)?.sequence ?? 0) > binding.fromSequence;
  }

  async #start(job: MessageJob): Promise<void> {
    const { owner, roomId, execution } = job;
    const { sourceMessageId, executionKey } = execution;
    const conversation = await this.#openConversation(owner, roomId);
    const { sessionId } = conversation;
    let session = await this.#findSession(sessionId);
    // The session is read anew after each wake-up, because a change or a timeout doesn't mean that
    // it has settled. The queue is checked first, as the message may have been withdrawn
    // meanwhile.
    while (session && !isSettledSession(session)) {
      await this.#nextChange(sessionId);
      if (!this.#queued.has(sourceMessageId)) return;
      session = await this.#findSession(sessionId);
    }
    if (!this.#queued.has(sourceMessageId)) return;
    // The boundary between the turns: if the history ends at 9, the earlier turn is closed through
    // 9 and this one counts what comes after it. A new conversation starts from 0.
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
    // Set before the binding becomes visible, so that neither a session change nor the heartbeat
    // publishes it half started.
    this.#initializing.add(sourceMessageId);
    this.#bindings.set(sourceMessageId, binding);
    try {
      await this.#begin(job, binding, session);
    } catch (failure) {
      if (!(await this.#setup.isCurrent(owner))) {
        // Not the work has failed: the sender is elsewhere, and `resume` looks how far it came.
        this.#bindings.delete(sourceMessageId);
        return;
      }
      // The failure is saved as an ended turn, so it is published below like any other result
      // instead of being lost with the journal entry.
      binding.failure = codeOf(failure);
      binding.ended = { state: "failed", throughSequence: await this.#lastSequence(binding) };
      await this.#publisher.save(binding);
    } finally {
      this.#initializing.delete(sourceMessageId);
    }
    // Only removed now that the binding has been saved. The other way round, an application that
    // ended in between would leave no trace of the message.
    await this.#setup.files.remove("queued", bindingDigest(binding));
    this.#publisher.schedule(binding);
  }

  async #lastSequence({ sessionId, fromSequence }: MessageExecutionBinding): Promise<number> {
    const session = await this.#findSession(sessionId).catch(() => undefined);
    // Never below `fromSequence`, so a session that is missing or can't be read gives an empty
    // turn, not one that ends before it began.
    return Math.max(fromSequence, session?.history.at(-1)?.sequence ?? 0);
  }

  /** What the earlier message has got so far is its answer, however long its delivery takes. */
  async #closePrior(session: StoredWorkbenchSession, throughSequence: number): Promise<void> {
    for (const binding of this.#activeBindings(session.id)) {
      // An end that was set earlier stays. Moving it would add the entries of later turns to this
      // answer.
      binding.ended ??= { state: executionState(session.state), throughSequence };
      await this.#publisher.save(binding);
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
    // Saving, choosing a model and fetching the instructions run side by side. The empty handler
    // covers the time until `finally` waits for the save; if that fails, `finally` makes the whole
    // start fail.
    const saving = this.#publisher.save(binding);
    saving.catch(() => undefined);
    // A failure here is put aside, as it may just be a missing connection. The model is asked for
    // again once the instructions have arrived, and then a failure counts.
    const choosing = resolveModel(workspaceId, session?.model).catch(() => undefined);
    const { prompt, targetIds, replyActors } = await this.#instruct(job).finally(() => saving);
    Object.assign(binding, { targetIds, replyActors });
    // Only once there is a connection does a failure mean that there is no model.
    const model = (await choosing) ?? (await resolveModel(workspaceId, session?.model));
    const staged =
      job.attachments.length === 0
        ? []
        : await host.stageAttachments({
            ...place,
            files: job.attachments.map(({ fileName, mediaType, base64 }) => ({
              name: fileName,
              mediaType,
              bytes: new Uint8Array(Buffer.from(base64, "base64")),
            })),
          });
    // The first save had empty `targetIds` and `replyActors`. They must be on disk before the
    // prompt goes out, because a restart during the run restores the binding from there.
    await this.#publisher.save(binding);
    await runWithWorkbenchUsageSource("MESSAGE", () =>
      host.createSession({
        ...place,
        ...(session ? { resumeSessionId: session.id } : { sessionId: binding.sessionId }),
        prompt,
        directoryBinding: "project",
        mode: "DEFAULT",
        approvalPolicy: "on-request",
        model,
        attachmentIds: staged.map(({ id }) => id),
        trustedContext: PUBLIC_CONTEXT,
      }),
    );
  }

  /** Without a connection the message waits for one. */
  async #instruct(job: MessageJob) {
    // Waits 1, 2, 4, 8, 16 and 32 s, then 60 s each time. Other failures are thrown at once, as is
    // a lost connection once the message has left the queue.
    for (let delay = 1000; ; delay = Math.min(delay * 2, MAX_RETRY_MS)) {
      try {
        return await this.#setup.transport.instruct(job);
      } catch (failure) {
        if (!isNetworkConnectionFailure(failure) || !this.#queued.has(job.execution.sourceMessageId))
          throw failure;
        await sleep(delay, undefined, { ref: false });
      }
    }
  }

  // Following

  #activeBindings(sessionId: string): MessageExecutionBinding[] {
    return [...this.#bindings.values()].filter(
      (binding) => binding.sessionId === sessionId && isActiveBinding(binding),
    );
  }

  #changed(sessionId: string): void {
    this.#waiting.get(sessionId)?.();
    for (const binding of this.#activeBindings(sessionId)) {
      // A turn with `ended` set is left out: its range is closed, and what changes in the session
      // now belongs to a later one.
      if (!binding.ended && !this.#initializing.has(binding.sourceMessageId))
        this.#publisher.schedule(binding);
    }
  }

  /** A run that is silent for long would be taken for one whose desktop is gone. */
  #reportAll(): void {
    for (const binding of this.#bindings.values()) {
      // Ended turns are included here, unlike in `#changed`, as long as their binding is active.
      if (!isActiveBinding(binding) || this.#initializing.has(binding.sourceMessageId)) continue;
      binding.snapshotHash = undefined;
      this.#publisher.schedule(binding);
    }
  }

  /**
   * Resolves on the next change or after two seconds. The timeout also covers a change that came
   * between reading the session and registering here. One resolver for each session is enough,
   * since the starts of a room run one after the other.
   */
  async #nextChange(sessionId: string): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, SESSION_POLL_MS).unref();
    this.#waiting.set(sessionId, resolve);
    await promise;
    clearTimeout(timer);
    this.#waiting.delete(sessionId);
  }

  async #restore(name: string): Promise<MessageExecutionBinding | undefined> {
    const stored = (await this.#setup.files.read("bindings", name)) as MessageExecutionBinding | undefined;
    if (!stored) return undefined;
    // The object in memory wins over the file: it may be further on, and a second copy would let
    // two states of one turn drift apart.
    const known = this.#bindings.get(stored.sourceMessageId);
    if (known) return known;
    this.#bindings.set(stored.sourceMessageId, stored);
    this.#approve(stored);
    return stored;
  }

  #approve({ owner, directory: path, bookmark }: MessageExecutionBinding): void {
    this.#setup.directories.approve({ path, bookmark }, owner);
  }

  // Showing

  /** Costs nothing for the finished ones, of which there may be hundreds. */
  async views(
    owner: WorkbenchOwnerScope,
    roomId: string,
    records: readonly MessageExecutionRecord[],
  ): Promise<readonly MessageExecutionView[]> {
    // Only the conversation's last turn can be run again.
    const latestOwn = records.find(({ actorId }) => actorId === owner.actorId);
    return Promise.all(
      records.map(async (record, index) => {
        const base = executionView(record);
        // Those under way come first, in the order of their messages.
        const isQueued =
          record.state === "starting" &&
          record.revision === 0 &&
          records
            .slice(0, index)
            .some(({ actorId, state }) => actorId === record.actorId && !isSettledExecution(state));
        if (isQueued) return { ...base, isQueued };
        // Its start is still pending on this desktop, so that is shown whatever state the record
        // has.
        if (record.actorId === owner.actorId && this.#queued.has(record.sourceMessageId))
          return { ...base, state: "starting" };
        if (!isSettledExecution(record.state)) return this.#liveView(owner, roomId, record);
        const mayRecover = record === latestOwn && record.state === "failed";
        return mayRecover ? { ...base, recoverable: await this.#isRecoverable(owner, roomId, record) } : base;
      }),
    );
  }

  async #liveView(
    owner: WorkbenchOwnerScope,
    roomId: string,
    record: MessageExecutionRecord,
  ): Promise<MessageExecutionView> {
    const { sourceMessageId, actorId } = record;
    const base = executionView(record);
    const binding = actorId === owner.actorId ? await this.#find(owner, roomId, sourceMessageId) : undefined;
    // At revision 0 nothing has been published, so there is no snapshot to read yet.
    if (!binding) return record.revision === 0 ? base : this.#snapshotView(owner, roomId, record);
    // The session may still show the earlier turn, or the failed state that a recovery is about to
    // leave.
    if (this.#initializing.has(sourceMessageId)) return { ...base, state: "starting" };
    const turn = await this.#publisher.readTurn(binding);
    if (!turn.session) return base;
    // After the end, open permission requests of the session would be those of a later turn.
    const permissions = binding.ended ? [] : await this.#setup.host.pendingPermissions(binding.sessionId);
    // Looking at a turn also makes up for a missed change: the session has settled, but the
    // binding has not been ended yet.
    if (!binding.ended && isSettledSession(turn.session)) this.#publisher.schedule(binding);
    return present({
      ...base,
      session: snapshotSession(turn.session, turn.state, []),
      history: compactHistory(turn.history),
      deliveryError: binding.deliveryError,
      permissions,
    });
  }

  /** A finished run, or one on another desktop. Its snapshot is read once for each revision. */
  async #snapshotView(
    owner: WorkbenchOwnerScope,
    roomId: string,
    record: MessageExecutionRecord,
  ): Promise<MessageExecutionView> {
    const { sourceMessageId, revision } = record;
    // The revision is part of the key, so a newer one is read afresh while an older one simply
    // ages out.
    const key = `${owner.actorId}:${sourceMessageId}:${revision}`;
    const reading = this.#snapshots.get(key) ?? this.#setup.transport.read(owner, roomId, sourceMessageId);
    // Deleting and setting the key again moves it to the end of the map, which keeps insertion
    // order. The first key is then the one unused for longest, and goes when a 33rd is added.
    this.#snapshots.delete(key);
    this.#snapshots.set(key, reading);
    const [oldest] = this.#snapshots.keys();
    if (this.#snapshots.size > MAX_SNAPSHOTS_KEPT && oldest !== undefined) this.#snapshots.delete(oldest);
    const { snapshot } = await reading.catch((failure: unknown) => {
      // A failed read must not stay, or each later view of this revision would get the same
      // failure.
      this.#snapshots.delete(key);
      throw failure;
    });
    const base = executionView(record);
    // Other members get just what the observer parser takes from the snapshot, not the session and
    // its history.
    if (record.actorId !== owner.actorId)
      return present({ ...base, observerExecution: parseGroupChatObserverExecution(snapshot) });
    return present({ ...base, ...readSnapshot(snapshot) });
  }

  async #isRecoverable(
    owner: WorkbenchOwnerScope,
    roomId: string,
    { sourceMessageId }: Pick<MessageExecutionRecord, "sourceMessageId">,
  ): Promise<boolean> {
    // A start or recovery in the room is about to change the conversation, so the failed turn may
    // soon not be its last.
    if (this.#starts.has(roomKey(owner, roomId))) return false;
    const binding = await this.#find(owner, roomId, sourceMessageId);
    if (binding?.state !== "failed") return false;
    const session = await this.#findSession(binding.sessionId).catch(() => undefined);
    const last = session?.history.at(-1)?.sequence ?? binding.fromSequence;
    // Recovery continues the end of the conversation. If the binding stopped at 14 and the history
    // now ends at 16, something else has followed and the turn can't be run again.
    return session?.state === "failed" && binding.lastSequence === last;
  }

  // Steering

  async #find(owner: WorkbenchOwnerScope, roomId: string, sourceMessageId: string) {
    const binding =
      this.#bindings.get(sourceMessageId) ??
      (await this.#restore(bindingDigest({ owner, roomId, sourceMessageId })));
    // The map is searched by message id alone, so room and owner are compared here before the
    // binding is handed out.
    if (binding && (binding.roomId !== roomId || !sameWorkbenchOwner(ownerScope(owner), binding.owner)))
      throw new Error("WORKBENCH_RESUME_SCOPE_DENIED");
    return binding;
  }

  /** The record is one of the owner's own. */
  async control(
    owner: WorkbenchOwnerScope,
    roomId: string,
    record: MessageExecutionRecord,
    command: Command,
  ): Promise<Readonly<Record<string, unknown>>> {
    const { host } = this.#setup;
    const { sourceMessageId } = record;
    if (command.action === "show") return { execution: await this.#snapshotView(owner, roomId, record) };
    const binding = await this.#find(owner, roomId, sourceMessageId);
    // Without a binding, or while the message is still queued, `host.stop` could hit the run of an
    // earlier message in the same session. The message itself is withdrawn instead.
    if (command.action === "stop" && (!binding || this.#queued.has(sourceMessageId)))
      return this.#withdraw(owner, roomId, record);
    if (!binding) throw new Error(SESSION_NOT_FOUND);
    this.#approve(binding);
    const { sessionId } = binding;
    const place = {
      workspaceId: owner.workspaceId,
      directory: binding.directory,
      directoryBookmark: binding.bookmark,
    };
    // Guards what acts on the session's current run. Once `ended` is set the conversation has
    // moved on, and a stop or an answer would reach another message's turn. Files can be
    // previewed, saved and opened without it, so that works for finished turns too.
    const requireActive = () => {
      if (!isActiveBinding(binding) || binding.ended) throw new Error(SESSION_NOT_FOUND);
    };
    const published = () => {
      if (isActiveBinding(binding)) this.#publisher.schedule(binding);
      return {};
    };
    switch (command.action) {
      case "recover":
        await this.#recover(binding);
        return {};
      case "stop":
        requireActive();
        await host.stop(sessionId);
        return published();
      case "permission":
        requireActive();
        await host.resolvePermission({
          sessionId,
          requestId: command.requestId,
          optionId: command.optionId,
        });
        return published();
      case "answer": {
        requireActive();
        // Exactly 20,000 characters still pass; an answer of blanks does not.
        if (command.text.trim() === "" || command.text.length > MAX_ANSWER_LENGTH)
          throw new Error("WORKBENCH_PROMPT_INVALID");
        const { state } = await host.getSession(sessionId);
        // Anywhere but at a question, the text would enter the session as a new prompt outside the
        // order of the room.
        if (executionState(state) !== "waiting_input") throw new Error("WORKBENCH_SESSION_BUSY");
        await runWithWorkbenchUsageSource("MESSAGE", () =>
          host.createSession({
            ...place,
            resumeSessionId: sessionId,
            prompt: command.text,
            attachmentIds: command.attachmentIds ?? [],
            mode: "DEFAULT",
            approvalPolicy: "on-request",
          }),
        );
        return published();
      }
      case "pickAttachments":
        requireActive();
        return { attachments: await host.pickAttachments(place) };
      case "stageAttachments":
        requireActive();
        return { attachments: await host.stageAttachments({ ...place, files: command.files }) };
      case "preview":
        return { preview: await host.previewResource({ ...place, path: command.path }) };
      case "save":
        return { saved: await host.saveResource({ ...place, path: command.path }) };
      case "open":
        await host.openResource({ ...place, path: command.path });
        return published();
    }
  }

  /** Ends a message that waits for its turn, also one that a lost desktop had taken. */
  async #withdraw(
    owner: WorkbenchOwnerScope,
    roomId: string,
    { sourceMessageId, executionKey, revision }: MessageExecutionRecord,
  ): Promise<Readonly<Record<string, never>>> {
    if (executionKey === null) throw new Error(SESSION_NOT_FOUND);
    // The cancellation is reported first, one revision up, so 0 becomes 1. If that fails, queue
    // and journal are untouched and the message keeps its turn.
    await this.#setup.transport.update(owner, roomId, sourceMessageId, {
      executionKey,
      revision: revision + 1,
      state: "cancelled",
      snapshot: "{}",
      replies: [],
    });
    // The entry has to go before the wake-up, as the woken start looks for it. The journal file
    // goes too, or `resume` would bring the message back.
    this.#queued.delete(sourceMessageId);
    this.#waiting.get(roomConversationId(roomDigest(owner, roomId)))?.();
    await this.#setup.files.remove("queued", bindingDigest({ owner, roomId, sourceMessageId }));
    return {};
  }

  async #recover(binding: MessageExecutionBinding): Promise<void> {
    const { owner, roomId, sessionId, sourceMessageId } = binding;
    const { host, resolveModel } = this.#setup;
    if (this.#starts.has(roomKey(owner, roomId))) throw new Error("WORKBENCH_SESSION_RUNNING");
    await this.#inRoom(owner, roomId, async () => {
      // Lets a delivery under way finish first, since the checks below rely on the state and last
      // sequence of the binding.
      await this.#publisher.idle(binding);
      const session = await this.#findSession(sessionId);
      const last = session?.history.at(-1)?.sequence ?? binding.fromSequence;
      // The same conditions as in `#isRecoverable`, checked again inside the room's queue, because
      // the conversation may have changed since the view was shown.
      if (
        !session ||
        binding.state !== "failed" ||
        session.state !== "failed" ||
        binding.lastSequence !== last
      )
        throw new Error(SESSION_NOT_FOUND);
      const model = await resolveModel(owner.workspaceId, session.model);
      const snapshot = { session: { ...snapshotSession(session, "starting", []), state: "starting" } };
      // Model and report come before the old end and failure are cleared. If either step throws,
      // the binding still has both.
      await this.#publisher.send(binding, "starting", JSON.stringify(snapshot));
      binding.ended = undefined;
      binding.failure = undefined;
      binding.snapshotHash = undefined;
      this.#initializing.add(sourceMessageId);
      try {
        await this.#publisher.save(binding);
        await runWithWorkbenchUsageSource("MESSAGE", () =>
          host.recover(
            { sessionId, directory: binding.directory, directoryBookmark: binding.bookmark },
            model,
          ),
        );
      } finally {
        // Also after a failed recovery, and in this order: publishing starts again only once the
        // message no longer counts as initializing.
        this.#initializing.delete(sourceMessageId);
        this.#publisher.schedule(binding);
      }
    });
  }
}

function readSnapshot(text: string): Pick<MessageExecutionView, "session" | "history" | "failure"> {
  const snapshot = parseJson(text);
  if (!isRecord(snapshot)) return {};
  const { error, session: stored } = snapshot;
  // The general code says no more than the failed state does, so it isn't passed on as a failure
  // text.
  const failure = isString(error) && error !== EXECUTION_FAILED ? error : undefined;
  try {
    // A withdrawn message has the snapshot `{}` and ends here, without session or failure.
    if (stored === undefined) return { failure };
    const { history, ...session } = parseStoredWorkbenchSession(stored);
    // Drops the error entry that repeats the failure, which would otherwise appear twice. Without
    // a failure text, all entries stay.
    const steps = history.filter((entry) => entry.kind !== "error" || entry.message !== failure);
    return { session: { ...session, history: [] }, history: steps, failure };
  } catch {
    // A session that can't be parsed costs the history, but its failure is still shown.
    return { failure };
  }
}
