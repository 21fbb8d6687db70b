import type { OrchestrationEventSubscriber } from "@corvane/client-sdk/orchestrations/events.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type {
  DebugRunPolicy,
  OrchestrationNodeRun,
  OrchestrationRunDebugView,
  OrchestrationRunEventPage,
} from "@corvane/client-sdk/orchestrations/runRecords.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { replaceEqualDeep } from "@tanstack/react-query";
import { createStore } from "../../data/store.ts";
import { subscribeDesktopRunEvents } from "./eventPolling.ts";

type ConfiguredNode = Pick<OrchestrationNode, "id" | "config">;

export interface RunMonitorState {
  readonly runId: string | undefined;
  /** Undefined until it has loaded. */
  readonly view: OrchestrationRunDebugView | undefined;
  /** Unchanged ones stay the same objects, so that only what has changed is drawn again. */
  readonly nodes: ReadonlyMap<string, OrchestrationNodeRun>;
  readonly edgeIds: ReadonlySet<string>;
  /** By node: the settings that the run was started with, if it was started here. */
  readonly configurations: ReadonlyMap<string, ValueRecord>;
  readonly failure: unknown;
  /** For debug runs: where they stop, and what takes the place of running a node. */
  readonly breakpoints: ReadonlySet<string>;
  /** By node: the breakpoint stops only while this expression holds. */
  readonly conditions: Readonly<Record<string, string>>;
  readonly mockOutputs: Readonly<Record<string, unknown>>;
}

/** The breakpoints as a debug run takes them. */
export function debugStops({ breakpoints, conditions }: Pick<RunMonitorState, "breakpoints" | "conditions">) {
  const conditional = [...breakpoints].flatMap((nodeId) => {
    const expression = conditions[nodeId]?.trim();
    return expression ? [{ nodeId, expression }] : [];
  });
  const bound = new Set(conditional.map(({ nodeId }) => nodeId));
  return {
    breakBeforeNodeIds: [...breakpoints].filter((id) => !bound.has(id)),
    conditionalBreakpoints: conditional,
  };
}

export interface RunMonitorPorts {
  /** The very same object while nothing has changed. A first read may be shared with other views. */
  readonly load: (runId: string, isFirst: boolean) => Promise<OrchestrationRunDebugView>;
  readonly subscribe: OrchestrationEventSubscriber;
  readonly loadEvents: (runId: string, afterSequence: number) => Promise<OrchestrationRunEventPage>;
  readonly configure: (
    runId: string,
    policy: DebugRunPolicy & { readonly expectedRevision: number },
  ) => Promise<unknown>;
}

const NO_CONFIGURATIONS: ReadonlyMap<string, ValueRecord> = new Map();
const NO_NODES: ReadonlyMap<string, OrchestrationNodeRun> = new Map();
const NO_IDS: ReadonlySet<string> = new Set();

/** Follows one run of an orchestration, for everything on screen that shows it. */
export class RunMonitor {
  readonly store = createStore<RunMonitorState>({
    runId: undefined,
    view: undefined,
    nodes: NO_NODES,
    edgeIds: NO_IDS,
    configurations: NO_CONFIGURATIONS,
    failure: undefined,
    breakpoints: NO_IDS,
    conditions: {},
    mockOutputs: {},
  });
  readonly #ports: RunMonitorPorts;
  #unfollow: (() => void) | undefined;
  #isWatched = true;
  /** As it came, which keeps it known to the cache behind `load`. */
  #loaded: OrchestrationRunDebugView | undefined;
  #isLoading = false;
  #isStale = false;
  #configured: Promise<unknown> = Promise.resolve();

  constructor(ports: RunMonitorPorts) {
    this.#ports = ports;
  }

  follow(runId: string, startedWith?: readonly ConfiguredNode[]): void {
    const isOther = runId !== this.store.get().runId;
    if (isOther) this.leave();
    const configurations = new Map(startedWith?.map(({ id, config }) => [id, config]));
    if (isOther || startedWith) this.store.set({ runId, configurations });
    if (isOther) this.#subscribe(runId);
    void this.refresh();
  }

  /** What the run goes on with when its graph is set so by now: what is done stays as it was. */
  goingOnWith(nodes: readonly ConfiguredNode[]): readonly ConfiguredNode[] {
    const { configurations, nodes: known } = this.store.get();
    return nodes.map(({ id, config }) => {
      const isDone = known.get(id)?.status === "COMPLETED";
      return { id, config: (isDone && configurations.get(id)) || config };
    });
  }

  /** Keeps the run current until the result is called, any number of times. What it shows stays. */
  watch(): () => void {
    const { runId } = this.store.get();
    const isBack = !this.#isWatched;
    this.#isWatched = true;
    if (isBack && runId !== undefined) {
      this.#subscribe(runId);
      void this.refresh();
    }
    return () => {
      this.#isWatched = false;
      this.#unsubscribe();
    };
  }

  leave(): void {
    this.#unsubscribe();
    this.store.set({
      runId: undefined,
      view: undefined,
      nodes: NO_NODES,
      edgeIds: NO_IDS,
      configurations: NO_CONFIGURATIONS,
      failure: undefined,
    });
  }

  /** One read at a time; what changes during it leads to another. */
  async refresh(): Promise<void> {
    this.#isStale = true;
    if (this.#isLoading) return;
    this.#isLoading = true;
    while (this.#isStale) {
      this.#isStale = false;
      const { runId, view } = this.store.get();
      if (runId === undefined) break;
      try {
        const loaded = await this.#ports.load(runId, view === undefined);
        if (this.store.get().runId !== runId) this.#isStale = true;
        else if (loaded !== this.#loaded || !view) this.#show(loaded);
      } catch (failure) {
        if (this.store.get().runId === runId) this.store.set({ failure });
        else this.#isStale = true;
      }
    }
    this.#isLoading = false;
  }

  toggleBreakpoint(nodeId: string): void {
    const breakpoints = new Set(this.store.get().breakpoints);
    if (!breakpoints.delete(nodeId)) breakpoints.add(nodeId);
    this.#configure({ breakpoints });
  }

  setCondition(nodeId: string, expression: string): void {
    this.#configure({ conditions: { ...this.store.get().conditions, [nodeId]: expression } });
  }

  /** Without outputs, the node runs again by itself. */
  setMockOutputs(nodeId: string, outputs: unknown): void {
    const { [nodeId]: _former, ...others } = this.store.get().mockOutputs;
    this.#configure({ mockOutputs: outputs === undefined ? others : { ...others, [nodeId]: outputs } });
  }

  #configure(change: Partial<Pick<RunMonitorState, "breakpoints" | "conditions" | "mockOutputs">>): void {
    this.store.set(change);
    this.#configured = this.#configured.then(async () => {
      const { runId, view, breakpoints, conditions, mockOutputs } = this.store.get();
      if (!runId || !view?.debugPolicy || isFinishedRunStatus(view.run.status)) return;
      const { revision: expectedRevision, ...policy } = view.debugPolicy;
      await this.#ports
        .configure(runId, {
          ...policy,
          ...debugStops({ breakpoints, conditions }),
          mockOutputs: { ...mockOutputs },
          expectedRevision,
        })
        .catch(() => undefined);
      await this.refresh();
    });
  }

  #unsubscribe(): void {
    this.#unfollow?.();
    this.#unfollow = undefined;
  }

  #subscribe(runId: string): void {
    if (this.#unfollow || !this.#isWatched) return;
    let stopPolling: (() => void) | undefined;
    const endPolling = () => {
      stopPolling?.();
      stopPolling = undefined;
    };
    const unsubscribe = this.#ports.subscribe(
      { type: "orchestration_run", id: runId },
      () => {
        endPolling();
        void this.refresh();
      },
      () => {
        stopPolling ??= subscribeDesktopRunEvents(
          (afterSequence) => this.#ports.loadEvents(runId, afterSequence),
          () => void this.refresh(),
        );
      },
    );
    this.#unfollow = () => {
      endPolling();
      unsubscribe();
    };
  }

  #show(loaded: OrchestrationRunDebugView): void {
    this.#loaded = loaded;
    const { view: former, nodes: known } = this.store.get();
    const view = former ? replaceEqualDeep(former, loaded) : loaded;
    const nodes = new Map(
      view.nodes.map((node) => {
        const before = known.get(node.nodeId);
        return [node.nodeId, before ? replaceEqualDeep(before, node) : node];
      }),
    );
    const edgeIds = new Set(view.run.checkpoint.traversedEdgeIds);
    this.store.set({ view, nodes, edgeIds, failure: undefined });
    // Nothing of it changes any more, unless it is tried again.
    if (isFinishedRunStatus(view.run.status)) this.#unsubscribe();
    else this.#subscribe(view.run.id);
  }
}

/** Whether the node has been set up differently since the run; its name makes no difference. */
export function hasOutdatedResult(
  { configurations }: Pick<RunMonitorState, "configurations">,
  { id, config }: ConfiguredNode,
): boolean {
  const former = configurations.get(id);
  if (!former || former === config) return false;
  return replaceEqualDeep<ValueRecord>(former, { ...config, label: former["label"] }) !== former;
}

/** What a node that runs alone refers to: what earlier nodes gave last, or what stands in for them. */
export const knownOutputs = (
  { nodes, mockOutputs }: RunMonitorState,
  nodeIds: readonly string[],
): ValueRecord =>
  Object.fromEntries(
    nodeIds.flatMap((id) => {
      const outputs = mockOutputs[id] ?? nodes.get(id)?.outputs;
      return outputs === undefined ? [] : [[id, outputs]];
    }),
  );
