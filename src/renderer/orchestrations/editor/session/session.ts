import {
  MAX_BATCH_COMMANDS,
  type OrchestrationGraphCommand,
} from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { withGraphChanges, withItems } from "@corvane/client-sdk/orchestrations/graphChanges.ts";
import type { OrchestrationDefinition, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { GraphBatchResult } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { createStore, type Store } from "@corvane/product-ui/data/store.ts";
import { replaceEqualDeep } from "@tanstack/react-query";
import type { GraphDrafts } from "./draftStore.ts";
import { classifyFailure } from "./failures.ts";
import {
  isHistoryCommand,
  OrchestrationGraphTransactionQueue,
  type GraphQueueStatus,
  type GraphTransaction,
  type QueuedCommand,
} from "./queue.ts";
import { changedNodeIds, rebaseEdits, withEdits, type ContestedField } from "./rebase.ts";

/** What somebody else has done to the graph while it was open here. */
export interface ColleagueChange {
  /** An actor id, where it is known. */
  readonly changedBy: string | undefined;
  readonly nodeIds: readonly string[];
  readonly contested: readonly ContestedField[];
  /** They deleted what the user was editing. */
  readonly deletedNodes: readonly OrchestrationNode[];
}

export interface RefusedEdits {
  readonly commands: readonly QueuedCommand[];
  readonly failure: unknown;
}

export interface GraphSessionState {
  /** With every edit made here, sent or not. Unchanged nodes and edges stay the same objects. */
  readonly definition: OrchestrationDefinition;
  readonly status: GraphQueueStatus;
  /** An undo or redo is on its way: the canvas takes no edits until its result is there. */
  readonly isHistoryPending: boolean;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  readonly colleagueChange: ColleagueChange | undefined;
  readonly refused: RefusedEdits | undefined;
}

export interface LatestDefinition {
  readonly definition: OrchestrationDefinition;
  readonly changedBy?: string | undefined;
}

export interface GraphSessionPorts {
  readonly send: (batch: GraphTransaction) => Promise<GraphBatchResult>;
  readonly loadLatest: () => Promise<LatestDefinition>;
  readonly drafts?: GraphDrafts | undefined;
}

/** Items that equal their former self stay it, wherever they stand, so that only what changed is drawn again. */
function reuse<Item extends { readonly id: string }>(
  former: readonly Item[],
  next: readonly Item[],
): readonly Item[] {
  if (former === next) return former;
  const known = new Map(former.map((item) => [item.id, item]));
  const reused = next.map((item) => {
    const before = known.get(item.id);
    return before === undefined || before === item ? item : replaceEqualDeep(before, item);
  });
  const isSame = reused.length === former.length && reused.every((item, index) => item === former[index]);
  return isSame ? former : reused;
}

/** One orchestration that is open for editing: what the control plane has, and what has been edited since. */
export class GraphSession {
  readonly store: Store<GraphSessionState>;
  readonly queue: OrchestrationGraphTransactionQueue;
  readonly #ports: GraphSessionPorts;
  /** The definition at the queue's accepted version. */
  #base: OrchestrationDefinition;

  constructor(definition: OrchestrationDefinition, ports: GraphSessionPorts) {
    this.#ports = ports;
    this.#base = definition;
    const draft = ports.drafts?.load();
    // The edits were made on these, which may have changed since.
    const formerNodes = draft?.baseNodes;
    if (formerNodes && draft.acceptedVersion !== definition.version)
      this.#base = { ...definition, nodes: withItems(definition.nodes, formerNodes, []) };
    this.store = createStore<GraphSessionState>({
      definition,
      status: "idle",
      isHistoryPending: false,
      canUndo: false,
      canRedo: false,
      colleagueChange: undefined,
      refused: undefined,
    });
    this.queue = new OrchestrationGraphTransactionQueue({
      version: definition.version,
      draft,
      draftStore: ports.drafts && {
        ...ports.drafts,
        save: (saved) => ports.drafts?.save({ ...saved, baseNodes: this.#baseNodesOf(this.queue.unsent) }),
      },
      send: ports.send,
      classify: classifyFailure,
      onAccepted: (result, batch) => this.#accept(result, batch),
      rebase: (commands) => this.#rebase(commands),
      onRefused: (commands, failure) => {
        if (!commands.some(isHistoryCommand)) this.store.set({ refused: { commands, failure } });
        this.#show();
      },
      onStatusChange: (status) => {
        this.store.set({ status });
        // What is unsent may have been rebased.
        if (status === "saving" || status === "idle") this.#show();
      },
    });
    this.#show();
  }

  get definition(): OrchestrationDefinition {
    return this.store.get().definition;
  }

  /** Several commands are one step of the undo history. */
  edit(...commands: readonly OrchestrationGraphCommand[]): void {
    const [first] = commands;
    if (!first || this.store.get().isHistoryPending) return;
    const edited = withEdits(this.definition, commands);
    if (commands.length === 1) this.queue.enqueue(first);
    else if (commands.length <= MAX_BATCH_COMMANDS) this.queue.enqueueAtomicEdit(commands);
    else {
      // Too much for one step otherwise.
      const { nodes, edges, viewport } = edited;
      this.queue.enqueue({ type: "REPLACE_GRAPH", nodes, edges, viewport });
    }
    this.#set(edited);
  }

  /** The result of an auto-layout: one undo brings the old picture back. */
  applyLayout(commands: readonly OrchestrationGraphCommand[]): void {
    if (this.store.get().isHistoryPending || commands.length === 0) return;
    this.queue.enqueueLayoutCommands(commands);
    this.#set(withEdits(this.definition, commands));
  }

  undo(): void {
    if (this.store.get().canUndo) this.#travel("UNDO_GRAPH");
  }

  redo(): void {
    this.#travel("REDO_GRAPH");
  }

  /** Writes past the queue, such as a rename, raise the version: nothing may be under way meanwhile. */
  async writeBeside<Result>(write: () => Promise<Result>): Promise<Result> {
    await this.queue.flush();
    try {
      return await write();
    } finally {
      await this.refresh({ isOwn: true });
    }
  }

  /** A failure leaves everything as it is; the next write would notice a newer version too. */
  async refresh({ isOwn = false } = {}): Promise<void> {
    const latest = await this.#ports.loadLatest().catch(() => undefined);
    if (latest) this.receive(latest, isOwn);
  }

  /** A definition that was loaded anew. With unsent edits, their next batch brings both together. */
  receive({ definition, changedBy }: LatestDefinition, isOwn = false): void {
    if (this.queue.hasPendingChanges || definition.version < this.queue.acceptedVersion) return;
    const nodeIds = isOwn ? new Set<string>() : changedNodeIds(this.#base, definition);
    const isNewer = definition.version > this.queue.acceptedVersion;
    this.queue.adoptVersion(definition.version);
    this.#base = definition;
    if (isNewer && nodeIds.size > 0) this.#tell({ changedBy, nodeIds: [...nodeIds] });
    this.#show();
  }

  dismissColleagueChange(): void {
    this.store.set({ colleagueChange: undefined });
  }

  retryRefused(): void {
    const { refused } = this.store.get();
    this.dismissRefused();
    if (refused) this.edit(...refused.commands);
  }

  dismissRefused(): void {
    this.store.set({ refused: undefined });
  }

  #travel(type: "UNDO_GRAPH" | "REDO_GRAPH"): void {
    if (this.store.get().isHistoryPending) return;
    this.queue.enqueue({ type });
    this.#show();
  }

  #baseNodesOf(commands: readonly QueuedCommand[]): readonly OrchestrationNode[] {
    const ids = new Set(
      commands.flatMap((command) => (command.type === "UPDATE_NODE" ? [command.nodeId] : [])),
    );
    return this.#base.nodes.filter(({ id }) => ids.has(id));
  }

  #accept({ changes, ...counts }: GraphBatchResult, batch: GraphTransaction): void {
    const changed = changes ? withGraphChanges(this.#base, changes) : withEdits(this.#base, batch.commands);
    this.#base = { ...changed, ...counts };
    this.#show();
    if (!changes) void this.refresh({ isOwn: true });
  }

  async #rebase(commands: readonly QueuedCommand[]) {
    const { definition, changedBy } = await this.#ports.loadLatest();
    const rebased = rebaseEdits(commands, this.#base, definition);
    const nodeIds = [...changedNodeIds(this.#base, definition)];
    this.#base = definition;
    this.#tell({ changedBy, nodeIds, ...rebased });
    return { version: definition.version, commands: rebased.commands };
  }

  /** Adds to what the user hasn't read yet. */
  #tell({
    changedBy,
    nodeIds,
    contested = [],
    deletedNodes = [],
  }: Pick<ColleagueChange, "changedBy" | "nodeIds"> & Partial<ColleagueChange>): void {
    const { colleagueChange: unread } = this.store.get();
    this.store.set({
      colleagueChange: {
        changedBy,
        nodeIds: [...new Set([...(unread?.nodeIds ?? []), ...nodeIds])],
        contested: [...(unread?.contested ?? []), ...contested],
        deletedNodes: [...(unread?.deletedNodes ?? []), ...deletedNodes],
      },
    });
  }

  #show(): void {
    this.#set(withEdits(this.#base, this.queue.unsent));
  }

  #set(next: OrchestrationDefinition): void {
    const former = this.definition;
    const definition = {
      ...next,
      nodes: reuse(former.nodes, next.nodes),
      edges: reuse(former.edges, next.edges),
    };
    const hasUnsentEdits = this.queue.unsent.some((command) => !isHistoryCommand(command));
    this.store.set({
      definition,
      isHistoryPending: this.queue.isHistoryPending,
      canUndo: this.#base.undoCount > 0 || hasUnsentEdits,
      canRedo: this.#base.redoCount > 0 && !hasUnsentEdits,
    });
  }
}
