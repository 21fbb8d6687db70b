import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { OrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import {
  MAX_GRAPH_EDGES,
  MAX_GRAPH_NODES,
  type OrchestrationDefinition,
  type OrchestrationNode,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import { withGraphChanges } from "@corvane/client-sdk/orchestrations/graphChanges.ts";
import {
  MAX_BATCH_COMMANDS,
  type OrchestrationGraphCommand,
} from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import type { GraphBatchResult } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { ownValue, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { replaceEqualDeep } from "@tanstack/react-query";
import { createStore, type Store } from "../../../data/store.ts";
import { isEqual, isStill, type ContestedField, type EditsBase } from "./difference.ts";
import { classifyFailure } from "./failures.ts";
import { divideConfiguration } from "./heldSettings.ts";
import {
  isHistoryCommand,
  OrchestrationGraphTransactionQueue,
  type GraphDraft,
  type GraphQueueStatus,
  type GraphTransaction,
  queuedCommands,
  type QueuedCommand,
} from "./queue.ts";
import { baseOfEdits, changedNodeIds, rebaseEdits, withBase, withEdits } from "./rebase.ts";
import type { EditsStorage } from "./storedEdits.ts";

/** What somebody else has done to the graph while it was open here. */
export interface ColleagueChange {
  /** An actor id, where it is known. */
  readonly changedBy: string | undefined;
  readonly nodeIds: readonly string[];
  readonly contested: readonly ContestedField[];
  /** They deleted what the user was editing. */
  readonly deletedNodes: readonly OrchestrationNode[];
}

/** Sent whole, such a graph would be refused as malformed, which tells its user nothing. */
const isTooLarge = (command: OrchestrationGraphCommand): boolean =>
  command.type === "REPLACE_GRAPH" &&
  (command.nodes.length > MAX_GRAPH_NODES || command.edges.length > MAX_GRAPH_EDGES);
const code = "ORCHESTRATION_GRAPH_TOO_LARGE";
const tooLarge = new OrchestrationApiError({ code, message: code, status: 422 });

export interface RefusedEdits {
  readonly commands: readonly QueuedCommand[];
  readonly failure: unknown;
  /** The graph before the edits. */
  readonly base?: EditsBase;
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
  readonly refused: readonly RefusedEdits[];
  /** The nodes with settings that can't be saved as they are. */
  readonly heldNodeIds: readonly string[];
  /** Edits that couldn't be saved, and that their user has put aside. */
  readonly archived: readonly GraphDraft[];
}

export interface LatestDefinition {
  readonly definition: OrchestrationDefinition;
  readonly changedBy?: string | undefined;
}

export interface GraphSessionPorts {
  readonly send: (batch: GraphTransaction) => Promise<GraphBatchResult>;
  readonly loadLatest: () => Promise<LatestDefinition>;
  readonly storage?: EditsStorage | undefined;
}

/** For this long after the last key, nobody else's value replaces a setting under its user's hands. */
const TYPING_MS = 2000;

interface OwnValue {
  readonly nodeId: string;
  readonly field: string;
  readonly value: unknown;
  readonly setAt: number;
}

interface ReplacedValue extends OwnValue {
  readonly theirs: unknown;
}

const fieldKey = ({ nodeId, field }: Pick<OwnValue, "nodeId" | "field">) => JSON.stringify([nodeId, field]);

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

const commandsOf = ({ retryBatch, transaction, commands }: GraphDraft): readonly QueuedCommand[] => [
  ...(retryBatch ? queuedCommands(retryBatch) : []),
  ...(transaction ? queuedCommands(transaction) : []),
  ...commands,
];

/** One orchestration that is open for editing: what the control plane has, and what has been edited since. */
export class GraphSession {
  readonly store: Store<GraphSessionState>;
  readonly queue: OrchestrationGraphTransactionQueue;
  readonly #ports: GraphSessionPorts;
  /** The definition at the queue's accepted version. */
  #base: OrchestrationDefinition;
  /** With the unsent edits. What is shown has the held settings, too. */
  #graph: OrchestrationDefinition;
  #draft: GraphDraft | undefined;
  #held: ReadonlyMap<string, ValueRecord>;
  /** The settings that were last changed here. */
  readonly #own = new Map<string, OwnValue>();
  /** Steps that were undone before they were sent. */
  #withdrawn: readonly (readonly QueuedCommand[])[] = [];
  /** Somebody else's latest edits wait until the user has stopped typing. */
  #isBehind = false;

  constructor(definition: OrchestrationDefinition, ports: GraphSessionPorts) {
    this.#ports = ports;
    const { draft, held = [], refused = [], archived = [], colleagueChange } = ports.storage?.stored ?? {};
    this.#draft = draft;
    this.#held = new Map(held);
    // The edits were made on what was there then.
    const isOlder = draft?.base && draft.acceptedVersion !== definition.version;
    this.#base = isOlder ? withBase(definition, draft.base) : definition;
    this.#graph = this.#base;
    this.store = createStore<GraphSessionState>({
      definition,
      status: "idle",
      isHistoryPending: false,
      canUndo: false,
      canRedo: false,
      colleagueChange,
      refused,
      heldNodeIds: [],
      archived,
    });
    this.queue = new OrchestrationGraphTransactionQueue({
      version: definition.version,
      draft,
      draftStore: ports.storage && {
        save: (saved) => this.#keepDraft(saved),
        clear: () => this.#keepDraft(undefined),
        archive: (put) => this.#keep({ archived: [...this.store.get().archived, this.#withBase(put)] }),
      },
      send: (batch) => (batch.commands.some(isTooLarge) ? Promise.reject(tooLarge) : ports.send(batch)),
      classify: classifyFailure,
      onAccepted: (result, batch) => this.#accept(result, batch),
      loadPresent: async () => {
        const latest = await ports.loadLatest();
        return (commands) => this.#rebase(commands, latest);
      },
      onRefused: (commands, failure) => {
        if (!commands.some(isHistoryCommand))
          this.#keep({
            refused: [
              ...this.store.get().refused,
              { commands, failure, base: baseOfEdits(commands, this.#base) },
            ],
          });
        this.#show();
      },
      onStatusChange: (status) => {
        this.store.set({ status });
        // What is unsent may have been rebased.
        if (status !== "dirty") this.#show();
      },
    });
    this.#remember(withEdits(this.#base, this.queue.unsent));
    this.#show();
    if (colleagueChange) this.#review(colleagueChange);
  }

  get definition(): OrchestrationDefinition {
    return this.store.get().definition;
  }

  /** Several commands are one step of the undo history. */
  edit(...commands: readonly OrchestrationGraphCommand[]): void {
    if (commands.length === 0 || this.store.get().isHistoryPending) return;
    this.#withdrawn = [];
    this.#enqueue(this.#sendable(commands));
  }

  /** The result of an auto-layout: one undo brings the old picture back. */
  applyLayout(commands: readonly OrchestrationGraphCommand[]): void {
    if (this.store.get().isHistoryPending || commands.length === 0) return;
    this.#withdrawn = [];
    this.queue.enqueueLayoutCommands(commands);
    this.#set(withEdits(this.#graph, commands));
  }

  undo(): void {
    const { canUndo, isHistoryPending } = this.store.get();
    if (!canUndo || isHistoryPending) return;
    if (!this.queue.isUnreachable) return this.#travel("UNDO_GRAPH");
    const step = this.queue.withdrawStep();
    if (step.length > 0) this.#withdrawn = [...this.#withdrawn, step];
    this.#show();
  }

  redo(): void {
    const { isHistoryPending } = this.store.get();
    const step = this.#withdrawn.at(-1);
    if (isHistoryPending) return;
    if (!step) return this.#travel("REDO_GRAPH");
    this.#withdrawn = this.#withdrawn.slice(0, -1);
    this.#enqueue(step);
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

  /** After news of a version; without one, anything may have been missed. */
  async catchUp(version = Infinity): Promise<void> {
    const { queue } = this;
    // The response to a batch that is on its way may say as much.
    if (version > queue.acceptedVersion) await queue.settled();
    if (version > queue.acceptedVersion) await this.refresh();
  }

  /** A definition that was loaded anew. With unsent edits, their next batch brings both together. */
  receive({ definition, changedBy }: LatestDefinition, isOwn = false): void {
    if (this.queue.hasPendingChanges || definition.version < this.queue.acceptedVersion) return;
    // A key comes back sealed, which would empty its field.
    const replaced = this.#replacedIn(definition).filter(
      ({ value, theirs }) => !isOwn || isStill(value, theirs),
    );
    if (replaced.some(({ setAt }) => Date.now() - setAt < TYPING_MS)) {
      if (!this.#isBehind)
        setTimeout(() => {
          this.#isBehind = false;
          void this.refresh();
        }, TYPING_MS);
      this.#isBehind = true;
      return;
    }
    const nodeIds = isOwn ? new Set<string>() : changedNodeIds(this.#base, definition);
    const isNewer = definition.version > this.queue.acceptedVersion;
    this.queue.adoptVersion(definition.version);
    if (isNewer && nodeIds.size > 0)
      this.#tell({
        changedBy,
        nodeIds: [...nodeIds],
        contested: this.#lost(replaced),
        deletedNodes: this.#heldNodesMissingIn(definition),
      });
    this.#base = definition;
    this.#show();
  }

  dismissColleagueChange(): void {
    this.#keep({ colleagueChange: undefined });
  }

  retryRefused(): void {
    const { refused, isHistoryPending } = this.store.get();
    if (isHistoryPending) return;
    this.dismissRefused();
    for (const { commands, base } of refused) this.#makeAgain(commands, base);
  }

  dismissRefused(): void {
    this.#keep({ refused: [] });
  }

  /** Back to what the graph has. */
  giveUpHeld(): void {
    this.#held = new Map();
    this.#keep({});
    this.#show();
  }

  /** Shows the graph without the edits that can't be saved any more. */
  putAside(): void {
    this.queue.archiveAndDiscard();
    this.#show();
  }

  bringBackArchived(): void {
    const { archived, isHistoryPending } = this.store.get();
    if (isHistoryPending) return;
    this.dismissArchived();
    for (const draft of archived)
      this.#makeAgain(
        commandsOf(draft).filter((command) => !isHistoryCommand(command)),
        draft.base,
      );
  }

  dismissArchived(): void {
    this.#keep({ archived: [] });
  }

  /** What has become of the graph since stays. */
  #makeAgain(commands: readonly QueuedCommand[], base: EditsBase | undefined): void {
    const before = base ? withBase(this.#graph, base) : this.#graph;
    const rebased = rebaseEdits(commands, before, this.#graph);
    this.edit(...rebased.commands);
    if (rebased.contested.length + rebased.deletedNodes.length > 0)
      this.#tell({ changedBy: undefined, nodeIds: [], ...rebased });
  }

  #travel(type: "UNDO_GRAPH" | "REDO_GRAPH"): void {
    this.queue.enqueue({ type });
    this.#show();
  }

  #enqueue(commands: readonly OrchestrationGraphCommand[]): void {
    const [first] = commands;
    const edited = withEdits(this.#graph, commands);
    this.#remember(edited);
    if (commands.length > MAX_BATCH_COMMANDS) {
      // Too much for one step otherwise.
      const { nodes, edges, viewport } = edited;
      this.queue.enqueue({ type: "REPLACE_GRAPH", nodes, edges, viewport });
    } else if (commands.length > 1) this.queue.enqueueAtomicEdit(commands);
    else if (first) this.queue.enqueue(first);
    this.#set(edited);
  }

  /** The commands without the settings that none can carry. Those stay here, and on screen. */
  #sendable(commands: readonly OrchestrationGraphCommand[]): readonly OrchestrationGraphCommand[] {
    const held = new Map(this.#held);
    const divide = (nodeId: string, config: ValueRecord): ValueRecord => {
      const present = this.#graph.nodes.find(({ id }) => id === nodeId)?.config ?? {};
      const { sent, held: rest } = divideConfiguration(config, present);
      if (rest) held.set(nodeId, rest);
      else held.delete(nodeId);
      return sent;
    };
    const sendable = commands.flatMap((command): OrchestrationGraphCommand[] => {
      if (command.type === "ADD_NODE" || command.type === "ADD_CONNECTED_NODE") {
        const { node } = command;
        return [{ ...command, node: { ...node, config: divide(node.id, node.config) } }];
      }
      if (command.type !== "UPDATE_NODE") return [command];
      const config = divide(command.nodeId, command.config);
      const present = this.#graph.nodes.find(({ id }) => id === command.nodeId)?.config;
      return held.has(command.nodeId) && isEqual(present, config) ? [] : [{ ...command, config }];
    });
    if (held.size > 0 || this.#held.size > 0) {
      this.#held = held;
      this.#keep({});
    }
    return sendable;
  }

  #remember(edited: OrchestrationDefinition): void {
    const former = new Map(this.#graph.nodes.map((node) => [node.id, node]));
    const setAt = Date.now();
    for (const { id: nodeId, config } of edited.nodes) {
      const before = former.get(nodeId)?.config;
      if (!before || before === config) continue;
      for (const [field, value] of Object.entries(config))
        if (!isEqual(ownValue(before, field), value)) {
          const own = { nodeId, field, value, setAt };
          this.#own.set(fieldKey(own), own);
        }
    }
  }

  /** Since the page was left, somebody may have replaced what its user had kept. */
  #review(change: ColleagueChange): void {
    const contested = change.contested.map((setting): ContestedField => {
      const { nodeId, field, mine, isMine } = setting;
      const present = this.#graph.nodes.find(({ id }) => id === nodeId);
      if (!isMine || !present || this.#own.has(fieldKey(setting))) return setting;
      const theirs = ownValue(present.config, field);
      if (!isEqual(theirs, mine)) return { ...setting, theirs, isMine: false };
      this.#own.set(fieldKey(setting), { nodeId, field, value: mine, setAt: 0 });
      return setting;
    });
    this.store.set({ colleagueChange: { ...change, contested } });
  }

  /** The user's own values that the graph still had, and that are other ones in `latest`. */
  #replacedIn({ nodes }: Pick<OrchestrationDefinition, "nodes">): readonly ReplacedValue[] {
    const [present, latest] = [this.#graph.nodes, nodes].map(
      (list) => new Map(list.map(({ id, config }) => [id, config])),
    );
    return [...this.#own.values()].flatMap((own) => {
      const { nodeId, field, value } = own;
      const [mine, other] = [present?.get(nodeId), latest?.get(nodeId)];
      if (!mine || !other || !isEqual(ownValue(mine, field), value)) return [];
      const theirs = ownValue(other, field);
      return isEqual(theirs, value) ? [] : [{ ...own, theirs }];
    });
  }

  #lost(replaced: readonly ReplacedValue[]): readonly ContestedField[] {
    return replaced.flatMap((own) => {
      const { nodeId, field, value: mine, theirs } = own;
      this.#own.delete(fieldKey(own));
      return isStill(mine, theirs) ? [] : [{ nodeId, field, mine, theirs, isMine: false }];
    });
  }

  #heldNodesMissingIn({ nodes }: Pick<OrchestrationDefinition, "nodes">): readonly OrchestrationNode[] {
    const left = new Set(nodes.map(({ id }) => id));
    return this.definition.nodes.filter(({ id }) => this.#held.has(id) && !left.has(id));
  }

  #withBase(draft: GraphDraft): GraphDraft {
    return { ...draft, base: baseOfEdits(commandsOf(draft), this.#base) };
  }

  #keepDraft(draft: GraphDraft | undefined): void {
    if (!draft && !this.#draft) return;
    this.#draft = draft && this.#withBase(draft);
    this.#keep({});
  }

  /** Changes what the user has to know, and stores it with the edits until that is settled. */
  #keep(change: Partial<Pick<GraphSessionState, "colleagueChange" | "refused" | "archived">>): void {
    this.store.set(change);
    const { storage } = this.#ports;
    if (!storage) return;
    const { colleagueChange, refused, archived } = this.store.get();
    const isUnsettled =
      colleagueChange && colleagueChange.contested.length + colleagueChange.deletedNodes.length > 0;
    const draft = this.#draft;
    const isSettled = !draft && !isUnsettled && refused.length + archived.length + this.#held.size === 0;
    storage.keep(
      isSettled
        ? undefined
        : {
            ...(draft && { draft }),
            ...(isUnsettled && { colleagueChange: this.#withLatest(colleagueChange) }),
            held: [...this.#held],
            refused: refused.map(({ failure, ...edits }) => ({
              ...edits,
              failure: { message: failureText(failure) },
            })),
            archived,
          },
    );
  }

  /** With what its user has written since in place of what it was then. */
  #withLatest({ contested, ...change }: ColleagueChange): ColleagueChange {
    return {
      ...change,
      contested: contested.map((field) => {
        const own = field.isMine && this.#own.get(fieldKey(field));
        return own ? { ...field, mine: own.value } : field;
      }),
    };
  }

  #accept({ changes, ...counts }: GraphBatchResult, batch: GraphTransaction): void {
    const changed = changes ? withGraphChanges(this.#base, changes) : withEdits(this.#base, batch.commands);
    this.#base = { ...changed, ...counts };
    this.#show();
    if (!changes) void this.refresh({ isOwn: true });
  }

  #rebase(commands: readonly QueuedCommand[], { definition, changedBy }: LatestDefinition) {
    const rebased = rebaseEdits(commands, this.#base, definition);
    const merged = withEdits(definition, rebased.commands);
    this.#tell({
      changedBy,
      nodeIds: [...changedNodeIds(this.#base, definition)],
      contested: [...rebased.contested, ...this.#lost(this.#replacedIn(merged))],
      deletedNodes: [...rebased.deletedNodes, ...this.#heldNodesMissingIn(definition)],
    });
    this.#base = definition;
    return { version: definition.version, commands: rebased.commands };
  }

  /** Adds to what the user hasn't read yet. */
  #tell({ changedBy, nodeIds, contested, deletedNodes }: ColleagueChange): void {
    const { colleagueChange: unread } = this.store.get();
    const fields = [...(unread?.contested ?? []), ...contested];
    this.#keep({
      colleagueChange: {
        changedBy,
        nodeIds: [...new Set([...(unread?.nodeIds ?? []), ...nodeIds])],
        // Of each, what holds now.
        contested: [...new Map(fields.map((field) => [fieldKey(field), field])).values()],
        deletedNodes: [...(unread?.deletedNodes ?? []), ...deletedNodes],
      },
    });
  }

  #show(): void {
    this.#set(withEdits(this.#base, this.queue.unsent));
  }

  #set(next: OrchestrationDefinition): void {
    const nodes = reuse(this.#graph.nodes, next.nodes);
    this.#graph = { ...next, nodes, edges: reuse(this.#graph.edges, next.edges) };
    const heldNodeIds = nodes.flatMap(({ id }) => (this.#held.has(id) ? [id] : []));
    const shown =
      heldNodeIds.length === 0
        ? nodes
        : nodes.map((node) => ({ ...node, config: { ...node.config, ...this.#held.get(node.id) } }));
    const { unsent, isUnreachable, isHistoryPending, pending } = this.queue;
    const hasUnsentEdits = unsent.some((command) => !isHistoryCommand(command));
    this.store.set({
      definition: { ...this.#graph, nodes: reuse(this.definition.nodes, shown) },
      heldNodeIds,
      isHistoryPending,
      // Without a connection, an undo that needs the control plane would close the canvas.
      canUndo: isUnreachable ? pending.length > 0 : this.#base.undoCount > 0 || hasUnsentEdits,
      canRedo: this.#withdrawn.length > 0 || (this.#base.redoCount > 0 && !hasUnsentEdits && !isUnreachable),
    });
  }
}
