import {
  MAX_BATCH_COMMANDS,
  type OrchestrationGraphCommand,
} from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import type { GraphBatch, GraphBatchResult } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import type { EditsBase } from "./difference.ts";

/** Commands of one atomic edit share a `clientHistoryGroup`, which never leaves the page. */
export type QueuedCommand = OrchestrationGraphCommand & { readonly clientHistoryGroup?: string };

export type GraphTransaction = GraphBatch;

export interface GraphDraft {
  readonly acceptedVersion: number;
  readonly commands: readonly QueuedCommand[];
  readonly updatedAt: string;
  /** The graph before the edits. */
  readonly base?: EditsBase;
  /** Perhaps applied already: it is sent again under its own id. */
  readonly retryBatch?: GraphTransaction;
  readonly transaction?: GraphTransaction;
}

export interface GraphDraftStore {
  readonly save: (draft: GraphDraft) => void;
  readonly clear: () => void;
  readonly archive?: (draft: GraphDraft) => void;
}

/**
 * "waiting": there is no connection, and the queue tries again by itself. "blocked": nothing can be saved any more,
 * since the orchestration or the right to edit it is gone.
 */
export type GraphQueueStatus = "idle" | "dirty" | "saving" | "waiting" | "blocked";

/** "refused": never applicable. "conflict": made on an older version. */
export type SendFailure = "unreachable" | "blocked" | "conflict" | "refused";

export interface GraphQueueOptions {
  readonly version: number;
  readonly draft?: GraphDraft | undefined;
  readonly draftStore?: GraphDraftStore | undefined;
  readonly send: (batch: GraphTransaction) => Promise<GraphBatchResult>;
  readonly classify: (failure: unknown) => SendFailure;
  readonly onAccepted?: (result: GraphBatchResult, batch: GraphTransaction) => void;
  /**
   * Loads the present version. The result brings onto it whatever is unsent by then; a failure leaves that for the next
   * attempt.
   */
  readonly loadPresent: () => Promise<
    (commands: readonly QueuedCommand[]) => {
      readonly version: number;
      readonly commands: readonly QueuedCommand[];
    }
  >;
  /** These commands, and only these, can't be saved. */
  readonly onRefused?: (commands: readonly QueuedCommand[], failure: unknown) => void;
  readonly onStatusChange?: (status: GraphQueueStatus) => void;
}

/** Edits made within this time travel together. */
const SEND_DELAY_MS = 250;
/** Colleagues save in between, which takes them several round trips. */
const TYPING_DELAY_MS = 1000;
const RETRY_DELAYS_MS = [1000, 2000, 4000, 8000];
const MAX_RETRY_DELAY_MS = 15_000;

export const isHistoryCommand = ({ type }: OrchestrationGraphCommand): boolean =>
  type === "UNDO_GRAPH" || type === "REDO_GRAPH";

const isInvalid = (commands: readonly OrchestrationGraphCommand[]) =>
  commands.length === 0 || commands.length > MAX_BATCH_COMMANDS || commands.some(isHistoryCommand);

const sameKeys = (one: object, other: object) =>
  Object.keys(one).toSorted().join() === Object.keys(other).toSorted().join();

/** One command for two that follow each other, where nobody would want to undo them apart. */
function merged(before: QueuedCommand | undefined, next: QueuedCommand): QueuedCommand | undefined {
  if (!before || before.clientHistoryGroup !== undefined) return undefined;
  if (next.type === "UPDATE_NODE")
    return before.type === "UPDATE_NODE" && before.nodeId === next.nodeId ? next : undefined;
  if (next.type === "MOVE_NODES")
    return before.type === "MOVE_NODES" && sameKeys(before.positions, next.positions)
      ? { ...before, ...next }
      : undefined;
  const isView = next.type === "SET_VIEWPORT" || next.type === "SELECT_NODES";
  return isView && before.type === next.type ? next : undefined;
}

/** The commands of a batch as they were queued. */
export const queuedCommands = ({
  commandId,
  commands,
  atomicHistory,
}: GraphTransaction): readonly QueuedCommand[] =>
  atomicHistory ? commands.map((command) => ({ ...command, clientHistoryGroup: commandId })) : commands;

const isTyping = ({ type, clientHistoryGroup }: QueuedCommand) =>
  type === "UPDATE_NODE" && clientHistoryGroup === undefined;

const withoutGroup = ({ clientHistoryGroup: _group, ...command }: QueuedCommand): OrchestrationGraphCommand =>
  command;

/** Whether a later command would find nothing to change, since these have added no node. */
function dependsOn(refused: readonly OrchestrationGraphCommand[]) {
  const missing = new Set(refused.flatMap((command) => ("node" in command ? [command.node.id] : [])));
  return (command: OrchestrationGraphCommand): boolean =>
    (command.type === "UPDATE_NODE" && missing.has(command.nodeId)) ||
    (command.type === "ADD_EDGE" &&
      (missing.has(command.edge.sourceNodeId) || missing.has(command.edge.targetNodeId)));
}

/**
 * The edits of one open orchestration that the control plane hasn't accepted yet. They are sent in their order, one
 * batch at a time, and each is applied once, however often a connection breaks.
 */
export class OrchestrationGraphTransactionQueue {
  pending: readonly QueuedCommand[] = [];
  inFlightBatch: GraphTransaction | undefined;
  retryBatch: GraphTransaction | undefined;
  transaction: GraphTransaction | undefined;
  acceptedVersion: number;
  layoutUndo: { readonly id: string; readonly after: string } | undefined;
  /** What the clipboard could redo; a new edit makes it meaningless. */
  clipboardRedo: readonly unknown[] = [];
  readonly #options: GraphQueueOptions;
  #sending: Promise<void> | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #delayMs = 0;
  #failedAttempts = 0;
  #isPaused = false;
  /** Somebody waits until all is sent, also what is being typed. */
  #isFlushing = false;
  /** Below the maximum while the one command of a refused batch is being looked for. */
  #batchSize = MAX_BATCH_COMMANDS;

  constructor(options: GraphQueueOptions) {
    const { draft, version } = options;
    this.#options = options;
    this.acceptedVersion = draft?.acceptedVersion ?? version;
    if (!draft) return;
    this.pending = draft.commands;
    this.retryBatch = draft.retryBatch;
    this.transaction = draft.transaction;
    if (this.hasPendingChanges) this.#schedule(0);
  }

  get inFlight(): boolean {
    return this.inFlightBatch !== undefined;
  }

  get inFlightCommands(): readonly OrchestrationGraphCommand[] {
    return this.inFlightBatch?.commands ?? [];
  }

  get version(): number {
    return this.acceptedVersion;
  }

  get hasPendingChanges(): boolean {
    return this.pending.length > 0 || this.#hasBatch || this.transaction !== undefined;
  }

  /** Everything that the control plane may not have applied yet, in order. */
  get unsent(): readonly QueuedCommand[] {
    const batch = this.inFlightBatch ?? this.retryBatch;
    return [...(batch?.commands ?? []), ...(this.transaction?.commands ?? []), ...this.pending];
  }

  /** An undo or redo is on its way, or waits for the edits before it. */
  get isHistoryPending(): boolean {
    return this.unsent.some(isHistoryCommand);
  }

  /** The last attempt has found no connection. */
  get isUnreachable(): boolean {
    return this.#failedAttempts > 0;
  }

  get undoableLayoutTransactionId(): string | undefined {
    if (this.#hasBatch) return undefined;
    const { layoutUndo, transaction, pending } = this;
    if (layoutUndo && JSON.stringify(pending) === layoutUndo.after) return layoutUndo.id;
    const isLayout = pending.length === 0 && transaction?.commands.every(({ type }) => type === "MOVE_NODES");
    return isLayout ? transaction?.commandId : undefined;
  }

  get #hasBatch(): boolean {
    return this.inFlight || this.retryBatch !== undefined;
  }

  get #isHistoryInFlight(): boolean {
    return this.inFlightCommands.some(isHistoryCommand);
  }

  enqueue(command: OrchestrationGraphCommand): void {
    this.layoutUndo = undefined;
    if (this.#isHistoryInFlight) return;
    if (isHistoryCommand(command)) {
      this.#enqueueHistory(command);
      return;
    }
    this.clipboardRedo = [];
    this.#dropLoneHistory();
    const compacted = merged(this.pending.at(-1), command);
    this.pending = compacted ? this.pending.with(-1, compacted) : [...this.pending, command];
    if (command.type === "REPLACE_GRAPH") this.retryBatch = undefined;
    this.#changed();
  }

  enqueueAtomicEdit(commands: readonly OrchestrationGraphCommand[]): void {
    if (isInvalid(commands)) throw new Error("ORCHESTRATION_TRANSACTION_INVALID");
    if (this.#isHistoryInFlight) throw new Error("ORCHESTRATION_TRANSACTION_BASE_CONFLICT");
    const clientHistoryGroup = crypto.randomUUID();
    this.layoutUndo = undefined;
    this.clipboardRedo = [];
    this.pending = [
      ...this.pending,
      ...commands.map((command) => ({ ...structuredClone(command), clientHistoryGroup })),
    ];
    this.#changed();
  }

  enqueueLayoutCommands(commands: readonly OrchestrationGraphCommand[]): void {
    if (commands.length === 0 || commands.some(({ type }) => type !== "MOVE_NODES" && type !== "UPDATE_NODE"))
      throw new Error("ORCHESTRATION_LAYOUT_COMMAND_INVALID");
    if (this.#isHistoryInFlight) return;
    this.#dropLoneHistory();
    this.enqueueAtomicEdit(commands);
    this.layoutUndo = { id: crypto.randomUUID(), after: JSON.stringify(this.pending) };
  }

  enqueueTransaction(transaction: GraphTransaction): void {
    if (this.hasPendingChanges || transaction.expectedVersion !== this.acceptedVersion)
      throw new Error("ORCHESTRATION_TRANSACTION_BASE_CONFLICT");
    if (!transaction.commandId || isInvalid(transaction.commands))
      throw new Error("ORCHESTRATION_TRANSACTION_INVALID");
    this.transaction = { ...structuredClone(transaction), atomicHistory: true };
    this.#changed();
  }

  /** Undoes the last auto-layout, or withdraws a transaction that hasn't been sent. */
  undoPendingTransaction(id: string): boolean {
    const { layoutUndo } = this;
    if (layoutUndo?.id === id) {
      if (this.#hasBatch || JSON.stringify(this.pending) !== layoutUndo.after) return false;
      this.layoutUndo = undefined;
      this.#enqueueHistory({ type: "UNDO_GRAPH" });
      return true;
    }
    if (this.#hasBatch || this.pending.length > 0 || this.transaction?.commandId !== id) return false;
    this.transaction = undefined;
    this.persist();
    this.#report("idle");
    return true;
  }

  persist(): void {
    const { draftStore } = this.#options;
    if (this.hasPendingChanges) draftStore?.save(this.#draft(this.retryBatch ?? this.inFlightBatch));
    else draftStore?.clear();
  }

  archiveAndDiscard(): boolean {
    if (this.inFlight) return false;
    if (this.hasPendingChanges) {
      const archive = this.#options.draftStore?.archive;
      if (!archive) return false;
      archive(this.#draft(this.retryBatch));
    }
    return this.discard();
  }

  discard(): boolean {
    if (this.inFlight) return false;
    clearTimeout(this.#timer);
    this.pending = [];
    this.retryBatch = undefined;
    this.transaction = undefined;
    this.layoutUndo = undefined;
    this.#changed();
    return true;
  }

  /** Takes back the latest step while nothing of it has been sent. */
  withdrawStep(): readonly QueuedCommand[] {
    const last = this.pending.at(-1);
    if (!last || isHistoryCommand(last)) return [];
    const { clientHistoryGroup: group } = last;
    const isOther = (command: QueuedCommand) => command.clientHistoryGroup !== group;
    const start = group === undefined ? this.pending.length - 1 : this.pending.findLastIndex(isOther) + 1;
    const step = this.pending.slice(start);
    this.pending = this.pending.slice(0, start);
    this.layoutUndo = undefined;
    this.#changed();
    return step.map(withoutGroup);
  }

  /** After a write past the queue, or a colleague's, that the page has loaded. */
  adoptVersion(version: number): void {
    if (!this.hasPendingChanges) this.acceptedVersion = version;
  }

  /** Completes when the unsent work has been applied or has failed. */
  async flush(): Promise<void> {
    this.#isFlushing = !this.#isPaused;
    while (this.#isFlushing) await this.#send();
  }

  /** Completes when what is on its way has been answered. */
  async settled(): Promise<void> {
    await this.#sending;
  }

  /** Sends nothing more, as after the account has been left. */
  pause(): void {
    this.#isPaused = true;
    this.#isFlushing = false;
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  resume(): void {
    this.#isPaused = false;
    if (this.hasPendingChanges) this.#schedule(0);
  }

  #draft(retryBatch: GraphTransaction | undefined): GraphDraft {
    const { acceptedVersion, pending: commands, transaction } = this;
    return {
      acceptedVersion,
      commands,
      updatedAt: new Date().toISOString(),
      ...(retryBatch && { retryBatch }),
      ...(transaction && { transaction }),
    };
  }

  #report(status: GraphQueueStatus): void {
    this.#options.onStatusChange?.(status);
  }

  #changed(): void {
    this.persist();
    this.#report(this.hasPendingChanges ? "dirty" : "idle");
    if (this.hasPendingChanges) this.#schedule(this.#sendDelayMs);
  }

  get #sendDelayMs(): number {
    return !this.#hasBatch && !this.transaction && this.pending.every(isTyping)
      ? TYPING_DELAY_MS
      : SEND_DELAY_MS;
  }

  #send(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#sending ??= this.#sendAll().finally(() => {
      this.#sending = undefined;
    });
    return this.#sending;
  }

  /** Doesn't put off what is already planned, so that steady typing is saved too. */
  #schedule(delayMs: number): void {
    if (this.#sending || this.#isPaused) return;
    const isForTyping = this.#delayMs === TYPING_DELAY_MS && !this.isUnreachable;
    if (this.#timer === undefined || (isForTyping && delayMs < TYPING_DELAY_MS)) this.#sendIn(delayMs);
  }

  #sendIn(delayMs: number): void {
    clearTimeout(this.#timer);
    this.#delayMs = delayMs;
    if (!this.#isPaused) this.#timer = setTimeout(() => void this.#send(), delayMs);
  }

  #dropLoneHistory(): void {
    const [first, ...rest] = this.pending;
    if (first && rest.length === 0 && isHistoryCommand(first)) this.pending = [];
  }

  #enqueueHistory(command: OrchestrationGraphCommand): void {
    this.pending = [...this.pending, command];
    this.#changed();
    void this.flush();
  }

  /** The next commands that may travel together: an atomic edit, an undo, or single edits up to the next of these. */
  #takeBatch(): GraphTransaction | undefined {
    if (this.transaction) {
      const { transaction } = this;
      this.transaction = undefined;
      return transaction;
    }
    const [first] = this.pending;
    if (!first) return undefined;
    const { clientHistoryGroup: group } = first;
    const belongs = (command: QueuedCommand, index: number) =>
      index === 0 ||
      (command.clientHistoryGroup === group && !isHistoryCommand(command) && !isHistoryCommand(first));
    const end = this.pending.findIndex((command, index) => !belongs(command, index));
    const possible = end < 0 ? this.pending.length : end;
    const count = group === undefined ? Math.min(possible, this.#batchSize) : possible;
    const commands = this.pending.slice(0, count).map(withoutGroup);
    this.pending = this.pending.slice(count);
    return {
      expectedVersion: this.acceptedVersion,
      commandId: crypto.randomUUID(),
      commands,
      atomicHistory: group !== undefined,
    };
  }

  async #sendAll(): Promise<void> {
    for (;;) {
      if (this.#isPaused) return;
      const batch = this.retryBatch ?? this.#takeBatch();
      if (!batch) break;
      this.retryBatch = undefined;
      this.inFlightBatch = batch;
      this.persist();
      this.#report("saving");
      try {
        const result = await this.#options.send(batch);
        this.inFlightBatch = undefined;
        this.#failedAttempts = 0;
        this.acceptedVersion = result.version;
        this.#options.onAccepted?.(result, batch);
        if (this.#isTypingOn) {
          this.#sendLater();
          return;
        }
      } catch (failure) {
        this.inFlightBatch = undefined;
        if (await this.#recover(batch, failure)) continue;
        this.#isFlushing = false;
        return;
      }
    }
    this.#isFlushing = false;
    this.persist();
    this.#report("idle");
  }

  /** Whether to go on with the next batch. */
  async #recover(batch: GraphTransaction, failure: unknown): Promise<boolean> {
    switch (this.#options.classify(failure)) {
      case "unreachable":
        // Perhaps only the response was lost.
        this.retryBatch = batch;
        return this.#wait();
      case "blocked":
        this.retryBatch = batch;
        this.persist();
        this.#report("blocked");
        return false;
      case "conflict":
        this.#putBack(batch);
        return this.#rebase();
      case "refused":
        this.#narrow(batch, failure);
        return true;
    }
  }

  get #isTypingOn(): boolean {
    if (this.#isFlushing || this.pending.length === 0 || this.#batchSize < MAX_BATCH_COMMANDS) return false;
    return this.#sendDelayMs === TYPING_DELAY_MS;
  }

  #sendLater(): void {
    this.persist();
    this.#report("dirty");
    this.#sendIn(TYPING_DELAY_MS);
  }

  #wait(): false {
    const delayMs = RETRY_DELAYS_MS[this.#failedAttempts] ?? MAX_RETRY_DELAY_MS;
    this.#failedAttempts += 1;
    this.persist();
    this.#report("waiting");
    this.#sendIn(delayMs);
    return false;
  }

  #putBack(batch: GraphTransaction): void {
    this.pending = [...queuedCommands(batch), ...this.pending];
    this.persist();
  }

  async #rebase(): Promise<boolean> {
    try {
      const bringOver = await this.#options.loadPresent();
      // Also what has been edited meanwhile: it was made on the old version, too.
      const { version, commands } = bringOver(this.pending);
      this.acceptedVersion = version;
      this.pending = commands;
      return true;
    } catch {
      return this.#wait();
    }
  }

  /** Finds the one command that can't be saved, so that it keeps nothing else from being saved. */
  #narrow(batch: GraphTransaction, failure: unknown): void {
    if (batch.atomicHistory || batch.commands.length === 1) {
      this.#batchSize = MAX_BATCH_COMMANDS;
      const isDependent = dependsOn(batch.commands);
      const dependent = this.pending.filter(isDependent).map(withoutGroup);
      this.pending = this.pending.filter((command) => !isDependent(command));
      this.#options.onRefused?.([...queuedCommands(batch), ...dependent], failure);
      return;
    }
    this.#batchSize = Math.ceil(batch.commands.length / 2);
    this.#putBack(batch);
  }
}
