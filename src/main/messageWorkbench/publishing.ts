/*
 * Turns the changing state of a desktop session into numbered updates for a room. A change enters
 * through schedule, which runs one task per message; the task reads the turn, builds a snapshot,
 * uploads the files of finished answers and then sends state, snapshot and replies together. The
 * binding carries what must outlast one update: the revision, the hash of the last snapshot and
 * the ids of uploaded files. A failure is either final, which marks the binding failed, or leads
 * to a later attempt with a growing delay. The functions at the end decide which files go with
 * which answer and what a snapshot leaves out.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { failureField, failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import type {
  MessageExecutionReply,
  MessageExecutionState,
} from "@corvane/client-sdk/groupChats/executions.ts";
import { MAX_ROOM_MESSAGE_LENGTH } from "@corvane/client-sdk/groupChats/records.ts";
import { isDeliveredCopy } from "@corvane/client-sdk/workbench/outputFiles.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import {
  bindingDigest,
  fileKey,
  isActiveBinding,
  snapshotDigest,
  type MessageExecutionBinding,
} from "./binding.ts";
import type { MessageWorkbenchSetup } from "./ports.ts";
import {
  compactHistory,
  executionState,
  messageExecutionReplies,
  replyAgent,
  turnHistory,
  type ReplyDraft,
} from "./turns.ts";

/**
 * Changes that arrive within this time after the first one share its update.
 */
const PAUSE_MS = 100;
const MAX_RETRY_MS = 60_000;
const MAX_UPDATE_ATTEMPTS = 3;
/**
 * Counts for one answer, not for the whole turn.
 */
export const MAX_REPLY_FILES = 20;

/** What a coordinator says when a message that nobody addressed to it needs no answer. */
export const NO_ANSWER = "NO_ANSWER_NEEDED";

/** A run has ended without an answer. */
export const EXECUTION_FAILED = "WORKBENCH_EXECUTION_FAILED";
/**
 * What was thrown without being an Error has no text to rely on, so it gets the general code.
 */
export const codeOf = (failure: unknown): string =>
  failure instanceof Error ? failureText(failure) : EXECUTION_FAILED;

/** The control plane has refused for good, so that nothing is gained by asking again. */
function isRefused(failure: unknown): boolean {
  // Of the 4xx codes, 401, 408 and 429 can pass with a new sign-in or with time, so they are tried
  // again. 404 is final; 503, or a failure without a numeric status, is not.
  const status = failureField(failure, "status");
  return typeof status === "number" && status >= 400 && status < 500 && ![401, 408, 429].includes(status);
}

/**
 * One reading of the session, so that the state, the answers and the snapshot of an update agree.
 * The session is undefined when it no longer exists.
 */
interface Turn {
  readonly session: StoredWorkbenchSession | undefined;
  readonly history: readonly StructuredHistoryEntry[];
  readonly state: MessageExecutionState;
}

/** Reports each turn to its room: its progress, and its end with the answers exactly once. */
export class TurnPublisher {
  readonly #setup: MessageWorkbenchSetup;
  /**
   * Messages that have changed since their task last began to read them.
   */
  readonly #dirty = new Set<string>();
  /**
   * Bindings whose "active" record this instance has written, so that it isn't written again with
   * each save.
   */
  readonly #marked = new Set<string>();
  /**
   * At most one task runs for a message, which keeps its revisions in order.
   */
  readonly #tasks = new Map<string, Promise<void>>();
  /**
   * Kept until an update succeeds, because the next delay is worked out from the last one.
   */
  readonly #retries = new Map<string, { timer: NodeJS.Timeout | undefined; delay: number }>();

  constructor(setup: MessageWorkbenchSetup) {
    this.#setup = setup;
  }

  async save(binding: MessageExecutionBinding): Promise<void> {
    const { files } = this.#setup;
    const name = bindingDigest(binding);
    const isActive = isActiveBinding(binding);
    if (isActive && !this.#marked.has(name)) {
      // The marker comes before the binding and goes after it. If the program ends in between, a
      // marker may be left over, but no active binding is left without one.
      await files.write("active", name, { owner: binding.owner });
      this.#marked.add(name);
    }
    await files.write("bindings", name, binding);
    if (!isActive) {
      await files.remove("active", name);
      this.#marked.delete(name);
    }
  }

  /** Bursts of changes become one update. */
  schedule(binding: MessageExecutionBinding): void {
    const id = binding.sourceMessageId;
    this.#dirty.add(id);
    if (this.#tasks.has(id)) return;
    const task = this.#run(binding).finally(() => {
      this.#tasks.delete(id);
      // A change can arrive after the loop has looked for the last time, or while a failure is
      // being handled. The task still counted as running then, so only this check picks the change
      // up.
      if (this.#dirty.has(id)) this.schedule(binding);
    });
    this.#tasks.set(id, task);
  }

  /** Settles once nothing is being sent for the message. It never rejects. */
  async idle({ sourceMessageId }: Pick<MessageExecutionBinding, "sourceMessageId">): Promise<void> {
    // A finished task may have started its successor already, hence the loop. An attempt that
    // still waits for its timer isn't waited for.
    while (this.#tasks.has(sourceMessageId)) await this.#tasks.get(sourceMessageId);
  }

  dispose(): void {
    for (const { timer } of this.#retries.values()) clearTimeout(timer);
    this.#retries.clear();
  }

  async #run(binding: MessageExecutionBinding): Promise<void> {
    const id = binding.sourceMessageId;
    try {
      // The mark is removed before the turn is read, so a change during the pause or the sending
      // sets it again and leads to another round.
      while (this.#dirty.delete(id)) {
        await sleep(PAUSE_MS);
        await this.publish(binding);
      }
      // Success makes a waiting attempt needless and lets the delay start from the beginning next
      // time.
      clearTimeout(this.#retries.get(id)?.timer);
      this.#retries.delete(id);
    } catch (failure) {
      // Otherwise the task would start again at once instead of after the delay.
      this.#dirty.delete(id);
      await this.#defer(binding, failure).catch((cause: unknown) =>
        this.#setup.report("MESSAGE_WORKBENCH_JOURNAL_FAILED", cause),
      );
    }
  }

  /** An answer that can't be delivered now is delivered later. */
  async #defer(binding: MessageExecutionBinding, failure: unknown): Promise<void> {
    // When the owner returns, everything that is open is published again.
    if (!(await this.#setup.isCurrent(binding.owner))) return;
    binding.deliveryError = codeOf(failure);
    if (isRefused(failure)) {
      // The room is gone, or its sender has left it: nobody there waits for the answer.
      this.#setup.report("MESSAGE_WORKBENCH_DELIVERY_REFUSED", failure);
      binding.state = "failed";
      await this.save(binding);
      // Its sender couldn't stop it any more.
      if (!binding.ended) await this.#setup.host.stop(binding.sessionId).catch(() => undefined);
      return;
    }
    // Being offline is expected, so it leads to another attempt without a report.
    if (!isNetworkConnectionFailure(failure))
      this.#setup.report("MESSAGE_WORKBENCH_DELIVERY_FAILED", failure);
    await this.save(binding);
    const id = binding.sourceMessageId;
    const previous = this.#retries.get(id);
    clearTimeout(previous?.timer);
    // Starts at 250 ms and doubles: 500, 1000 and so on. The ninth delay would be 64,000 ms and is
    // cut to 60,000.
    const delay = Math.min((previous?.delay ?? 125) * 2, MAX_RETRY_MS);
    // The timer doesn't keep the process alive by itself.
    this.#retries.set(id, { delay, timer: setTimeout(() => this.schedule(binding), delay).unref() });
  }

  async readTurn(binding: MessageExecutionBinding): Promise<Turn> {
    // Only a session that is gone becomes a failed turn. Other failures are thrown, so that a
    // passing fault leads to a later attempt and not to a false end.
    const session = await this.#setup.host.getSession(binding.sessionId).catch((failure: unknown) => {
      if (codeOf(failure).startsWith("WORKBENCH_SESSION_NOT_FOUND")) return undefined;
      throw failure;
    });
    const history = session ? turnHistory(session.history, binding) : [];
    // The binding's own failure comes first, then its recorded end, and only then what the session
    // is doing now.
    const state =
      binding.failure !== undefined || !session
        ? "failed"
        : (binding.ended?.state ?? executionState(session.state));
    return { session, history, state };
  }

  /** Sends what has changed since the last update. */
  async publish(binding: MessageExecutionBinding): Promise<void> {
    if (!isActiveBinding(binding)) return;
    const turn = await this.readTurn(binding);
    const { session, history } = turn;
    const drafts = turn.state === "completed" ? messageExecutionReplies(history, binding) : [];
    // With no drafts at all this also holds, so an unasked turn that completes in silence isn't
    // shown as failed.
    const isQuiet = binding.unasked && drafts.every(({ content }) => content.includes(NO_ANSWER));
    const state = await this.#shownState(binding, turn, drafts.length === 0 && !isQuiet);
    // A completed turn without an answer is shown as failed and needs a reason. A session that
    // failed itself gets no extra entry.
    const failure =
      binding.failure ?? (state === "failed" && turn.state !== "failed" ? EXECUTION_FAILED : undefined);
    // Taken before the history is compacted. If the last entry is 9, an error entry becomes 10;
    // with no entries and a start at 4 it becomes 5.
    const lastSequence = history.at(-1)?.sequence ?? binding.fromSequence;
    const shown = compactHistory(history);
    const entries: readonly StructuredHistoryEntry[] =
      failure === undefined
        ? shown
        : [
            ...shown,
            {
              kind: "error",
              sequence: lastSequence + 1,
              at: session?.updatedAt ?? Date.now(),
              message: failure,
            },
          ];
    const snapshot = JSON.stringify({
      ...(session && { session: snapshotSession(session, state, entries) }),
      ...(failure !== undefined && { error: failure }),
    });
    const hash = snapshotDigest(state, snapshot);
    if (hash === binding.snapshotHash) return;
    // The files have to be uploaded first, because the update names them by id.
    const replies = isQuiet ? [] : await this.#deliver(binding, drafts, session);
    const previous = binding.state;
    await this.send(binding, state, snapshot, replies);
    // The sender has cancelled it elsewhere, which is learned only from the response to this
    // update.
    if (binding.state === "cancelled" && state !== "cancelled" && !binding.ended)
      await this.#setup.host.stop(binding.sessionId);
    // Set only after the update has arrived; set earlier, a failed one would look as if it had
    // been sent.
    binding.snapshotHash = hash;
    binding.lastSequence = lastSequence;
    binding.deliveryError = undefined;
    // After a restart the control plane tells which revision it has.
    if (binding.state !== previous) await this.save(binding);
  }

  async #shownState(
    { sessionId, ended }: MessageExecutionBinding,
    { state }: Turn,
    hasNoAnswer: boolean,
  ): Promise<MessageExecutionState> {
    if (state === "completed" && hasNoAnswer) return "failed";
    // The conversation runs on while it wants a permission, yet its sender has to hear of it.
    const isAsking =
      state === "running" && !ended && (await this.#setup.host.pendingPermissions(sessionId)).length > 0;
    return isAsking ? "waiting_input" : state;
  }

  /** After a lost response the control plane may have more than we know of. */
  async send(
    binding: MessageExecutionBinding,
    state: MessageExecutionState,
    snapshot: string,
    replies: readonly MessageExecutionReply[] = [],
  ): Promise<void> {
    const { owner, roomId, sourceMessageId, executionKey } = binding;
    for (let attempt = 0; attempt < MAX_UPDATE_ATTEMPTS; attempt++) {
      // If 2 is known here but 5 is stored, 3 is sent, 5 comes back and is adopted, and the next
      // attempt sends 6.
      const revision = binding.revision + 1;
      const stored = await this.#setup.transport.update(owner, roomId, sourceMessageId, {
        executionKey,
        revision,
        state,
        snapshot,
        replies,
      });
      binding.revision = stored.revision;
      // What has been answered, or stopped from another desktop, stays so.
      const isFinal = stored.state === "completed" || stored.state === "cancelled";
      if (isFinal || (stored.revision === revision && stored.state === state)) {
        binding.state = stored.state;
        return;
      }
    }
    // The adopted revision stays in the binding, so the deferred attempt continues from there.
    throw new Error("MESSAGE_WORKBENCH_UPDATE_SUPERSEDED");
  }

  async #deliver(
    binding: MessageExecutionBinding,
    drafts: readonly ReplyDraft[],
    session: StoredWorkbenchSession | undefined,
  ): Promise<MessageExecutionReply[]> {
    const replies: MessageExecutionReply[] = [];
    for (const { agentId, content, files } of repliesWithFiles(binding, drafts, session)) {
      const fileIds = new Set<string>();
      for (const file of files) {
        // Counts distinct ids: a file that is gone, or that repeats an earlier one, takes no
        // place.
        if (fileIds.size === MAX_REPLY_FILES) break;
        const id = await this.#upload(binding, file);
        if (id !== undefined) fileIds.add(id);
      }
      // The cut can split a surrogate pair; toWellFormed replaces the lone half, which would not
      // be valid text.
      const text = content.slice(0, MAX_ROOM_MESSAGE_LENGTH).toWellFormed();
      replies.push({ agentId, content: text, fileIds: [...fileIds] });
    }
    return replies;
  }

  async #upload(binding: MessageExecutionBinding, file: ReplyFile): Promise<string | undefined> {
    const { path, mediaType } = file;
    const { files, transport } = this.#setup;
    const fileName = replyFileName(file);
    const bytes = await files.readReplyFile(binding.directory, path);
    if (!bytes) return undefined;
    const key = fileKey(bytes, fileName);
    const known = binding.delivered[key];
    if (known !== undefined) return known;
    const id = await transport.upload(binding.owner, {
      fileName,
      mediaType: attachmentUploadMediaType(fileName, mediaType),
      bytes,
    });
    binding.delivered[key] = id;
    // Saved after each upload, so that a later failure or a restart doesn't upload the same file
    // again.
    await this.save(binding);
    return id;
  }
}

export interface ReplyFile {
  readonly path: string;
  readonly name?: string;
  readonly mediaType?: string;
}

/**
 * "notes/plan.md" gives "plan.md", and both kinds of slash count. A path that ends in a slash
 * leaves nothing, so it becomes "file".
 */
export const replyFileName = ({ path, name }: ReplyFile): string =>
  (name ?? path).split(/[\\/]/).at(-1) || "file";

/** Each answer with the files that go with it. */
export function repliesWithFiles(
  {
    fromSequence,
    ended,
    replyActors = {},
  }: Pick<MessageExecutionBinding, "fromSequence" | "ended"> &
    Partial<Pick<MessageExecutionBinding, "replyActors">>,
  drafts: readonly ReplyDraft[],
  session: Pick<StoredWorkbenchSession, "outputs" | "history"> | undefined,
) {
  const until = ended?.throughSequence ?? Infinity;
  // With a start at 4 and an end at 9, files of entries 5 to 9 belong to the turn. A file without
  // a sequence counts as 0 and stays out when the start is 0 or more.
  const made = (session?.outputs?.files ?? []).filter(
    ({ path, change, historySequence = 0 }) =>
      change !== "deleted" &&
      change !== "moved" &&
      historySequence > fromSequence &&
      historySequence <= until &&
      !isDeliveredCopy(path),
  );
  /** What nobody of them has made goes with the last answer. */
  function giverOf({ historySequence }: (typeof made)[number]) {
    const maker = session?.history.find(({ sequence }) => sequence === historySequence)?.actor;
    const agentId = maker && replyAgent({ replyActors }, maker.id);
    // An unknown maker gives no agent id, which matches no draft, so the file falls to the last
    // one.
    return drafts.find((draft) => draft.agentId === agentId) ?? drafts.at(-1);
  }
  return drafts.map((draft) => {
    const { agentId, content, messages } = draft;
    const attached = messages.flatMap(({ attachments = [] }) =>
      attachments.flatMap(({ path, name, mediaType }): ReplyFile[] =>
        path === undefined ? [] : [{ path, name, mediaType }],
      ),
    );
    // Comparing the drafts themselves gives each made file to a single answer.
    return { agentId, content, files: [...attached, ...made.filter((file) => giverOf(file) === draft)] };
  });
}

/** The conversation as the sender's other desktops show it. */
export const snapshotSession = (
  session: StoredWorkbenchSession,
  state: MessageExecutionState,
  history: readonly StructuredHistoryEntry[],
): StoredWorkbenchSession => {
  const { outputs: _outputs, queuedMessages: _queued, ...rest } = session;
  // Only a failure replaces the session's own state; "waiting_input" travels beside the snapshot,
  // not in it.
  return { ...rest, state: state === "failed" ? "failed" : session.state, history };
};
