import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type {
  MessageExecutionReply,
  MessageExecutionState,
} from "@corvane/client-sdk/groupChats/executions.ts";
import { MAX_ROOM_MESSAGE_LENGTH } from "@corvane/client-sdk/groupChats/records.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { Deliveries } from "../deliveries.ts";
import { codeOf, EXECUTION_FAILED, REPLY_REJECTED } from "../failures.ts";
import {
  isNoAnswer,
  messageExecutionReplies,
  repliesWithFiles,
  uploadReply,
  type ReplyDraft,
} from "../replies.ts";
import { executionState, type MessageSessions } from "../sessions.ts";
import { isCutOff } from "../turns.ts";
import { isActiveBinding, snapshotDigest, type MessageExecutionBinding } from "./binding.ts";
import type { RoomJournal } from "./journal.ts";
import type { RoomWorkbenchSetup } from "./ports.ts";
import { isLeaders, withoutRejected } from "./replyChecks.ts";
import { compactHistory, snapshotSession, turnHistory } from "./snapshots.ts";

const MAX_UPDATE_ATTEMPTS = 3;
const FIRST_RETRY_MS = 250;

/** The control plane has refused for good, so that nothing is gained by asking again. */
function isRefused(failure: unknown): boolean {
  const status = failureField(failure, "status");
  return typeof status === "number" && status >= 400 && status < 500 && ![401, 408, 429].includes(status);
}

interface Turn {
  readonly session: StoredWorkbenchSession | undefined;
  readonly history: readonly StructuredHistoryEntry[];
  readonly state: MessageExecutionState;
  /** It will be run again. */
  readonly isCutOff: boolean;
}

/** Reports each turn to its room: its progress, and its end with the answers exactly once. */
export class TurnPublisher {
  readonly #setup: RoomWorkbenchSetup;
  readonly #journal: RoomJournal;
  readonly #sessions: MessageSessions;
  readonly #deliveries: Deliveries<MessageExecutionBinding>;

  constructor(setup: RoomWorkbenchSetup, journal: RoomJournal, sessions: MessageSessions) {
    this.#setup = setup;
    this.#journal = journal;
    this.#sessions = sessions;
    this.#deliveries = new Deliveries({
      nameOf: ({ sourceMessageId }) => sourceMessageId,
      // The others in the room wait for it, wherever its sender is.
      deliver: (binding) => setup.asOwner(binding.owner, () => this.#publish(binding)),
      onFailure: (binding, failure) => this.#mayRepeat(binding, failure),
      firstRetryMs: FIRST_RETRY_MS,
      report: setup.report,
    });
  }

  schedule(binding: MessageExecutionBinding): void {
    this.#deliveries.schedule(binding);
  }

  /** There is a connection again. */
  hasten(binding: MessageExecutionBinding): void {
    this.#deliveries.hasten(binding);
  }

  /** Settles once nothing is being sent for the message. It never rejects. */
  idle({ sourceMessageId }: Pick<MessageExecutionBinding, "sourceMessageId">): Promise<void> {
    return this.#deliveries.idle(sourceMessageId);
  }

  dispose(): void {
    this.#deliveries.dispose();
  }

  /** An answer that can't be delivered now is delivered later. */
  async #mayRepeat(binding: MessageExecutionBinding, failure: unknown): Promise<boolean> {
    // When the owner returns, everything that is open is published again. Elsewhere, they may lose the connection, too.
    const isLost = isNetworkConnectionFailure(failure);
    if (!isLost && !(await this.#setup.isCurrent(binding.owner))) return false;
    binding.deliveryError = codeOf(failure);
    if (isRefused(failure)) {
      // The room is gone, or its sender has left it: nobody there waits for the answer.
      this.#setup.report("MESSAGE_WORKBENCH_DELIVERY_REFUSED", failure);
      binding.state = "failed";
      await this.#journal.save(binding);
      // Its sender couldn't stop it any more.
      if (!binding.ended) await this.#setup.host.stop(binding.sessionId).catch(() => undefined);
      return false;
    }
    if (!isLost) this.#setup.report("MESSAGE_WORKBENCH_DELIVERY_FAILED", failure);
    await this.#journal.save(binding);
    return true;
  }

  async readTurn(binding: MessageExecutionBinding): Promise<Turn> {
    const session = await this.#sessions.find(binding.sessionId);
    const history = session ? turnHistory(session.history, binding) : [];
    const state =
      binding.failure !== undefined || !session
        ? "failed"
        : (binding.ended?.state ?? executionState(session.state));
    return { session, history, state, isCutOff: !!session && isCutOff(binding, history, session) };
  }

  /** Sends what has changed since the last update. */
  async #publish(binding: MessageExecutionBinding): Promise<void> {
    if (!isActiveBinding(binding)) return;
    const turn = await this.readTurn(binding);
    const { session, history } = turn;
    if (turn.isCutOff || (await this.#journal.isWaiting(binding, history))) return;
    const given = turn.state === "completed" ? messageExecutionReplies(history, binding) : [];
    const drafts = await withoutRejected(this.#setup, binding, given, history);
    const isQuiet = given.length === 0 && (binding.unasked || history.some(isNoAnswer));
    const state = await this.#shownState(binding, turn, drafts.length === 0 && !isQuiet);
    const noAnswer = drafts === given ? EXECUTION_FAILED : REPLY_REJECTED;
    const failure = binding.failure ?? (state === "failed" && turn.state !== "failed" ? noAnswer : undefined);
    const lastSequence = history.at(-1)?.sequence ?? binding.fromSequence;
    // What might be read in a digital employee's name is nowhere read before.
    const isOpen = !binding.employeeIds?.length || (turn.state === "completed" && drafts === given);
    const shown = compactHistory(isOpen ? history : history.filter((entry) => !isLeaders(entry)));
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
    const replies = await this.#upload(binding, drafts, session);
    const previous = binding.state;
    await this.send(binding, state, snapshot, replies);
    if (binding.state === "cancelled" && state !== "cancelled" && !binding.ended)
      await this.#setup.host.stop(binding.sessionId);
    binding.snapshotHash = hash;
    binding.lastSequence = lastSequence;
    binding.deliveryError = undefined;
    // After a restart the control plane tells which revision it has.
    if (binding.state !== previous) await this.#journal.save(binding);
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
    throw new Error("MESSAGE_WORKBENCH_UPDATE_SUPERSEDED");
  }

  async #upload(
    binding: MessageExecutionBinding,
    drafts: readonly ReplyDraft[],
    session: StoredWorkbenchSession | undefined,
  ): Promise<MessageExecutionReply[]> {
    const { files: storage, transport } = this.#setup;
    const replies: MessageExecutionReply[] = [];
    const reader = { maximum: MAX_ROOM_MESSAGE_LENGTH, locale: await this.#setup.locale() };
    for (const { agentId, ...reply } of repliesWithFiles(binding, drafts, session)) {
      const uploaded = await uploadReply(reply, reader, {
        read: (path) => storage.readReplyFile(binding.directory, path),
        upload: (file) => transport.upload(binding.owner, file),
        uploaded: binding.delivered,
        save: () => this.#journal.save(binding),
      });
      replies.push({ agentId, ...uploaded });
    }
    return replies;
  }
}
