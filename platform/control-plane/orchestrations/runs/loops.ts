import type { GraphNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { graphStructure } from "@corvane/client-sdk/orchestrations/graphStructure.ts";
import { loopSequentialFeature } from "@corvane/client-sdk/orchestrations/flow/loops.ts";
import { loopResultMapping } from "@corvane/client-sdk/orchestrations/flow/schemas.ts";
import { looksLikeJson } from "@corvane/client-sdk/text/embeddedJson.ts";
import {
  isFilledText,
  isRecord,
  isString,
  recordsIn,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization";
import { findFile } from "../../files/fileStore.ts";
import { isApproval, NodeFailure, type NodeContext } from "./component.ts";
import { fileIdsIn } from "./components/files.ts";
import { isNothing } from "./components/instructions.ts";
import { nodeContext, referenceReader, type Frame } from "./context.ts";
import type { LiveRun } from "./liveRun.ts";
import { lastAnswers } from "./outputs.ts";
import { listIn } from "@corvane/client-sdk/orchestrations/saidData.ts";
import type { RunPlan } from "./plan.ts";
import { saveTurn, type NodeState, type TurnState } from "./store.ts";
import { evaluate, resolveValue } from "./values.ts";

/** Worked out in each turn. */
export const LOOP_RAW_FIELDS = ["exit_expression", "state_mapping", "result_mapping"];
const FINAL = ["COMPLETED", "FAILED", "CANCELLED"];

interface Progress {
  readonly frame: Frame;
  readonly loop: GraphNode;
  /** Absent for a loop that runs until its condition holds. */
  readonly items: readonly unknown[] | undefined;
  readonly inputs: unknown;
  readonly results: unknown[];
  /** Of those who have approved what a turn gives. */
  readonly comments: unknown[];
  /** When each open turn began. */
  readonly starts: Map<number, string>;
  state: ValueRecord;
  next: number;
  isOver: boolean;
  /** When the next turn may begin, while that is what the loop waits for. */
  dueAt: number | undefined;
  endedAt: number;
}

const withoutBraces = (text: string) => text.replace(/^\s*\{\{([^{}]*)\}\}\s*$/, "$1");

function listOf({ config, settings, read }: NodeContext): unknown {
  const [given, setting] = [config["collection"], settings["collection"]];
  const isReference = isString(given) && isString(setting) && setting.includes("{{");
  const value = isReference ? evaluate(withoutBraces(setting), read) : given;
  return listIn(value);
}

/**
 * Where several steps end a turn beside each other, what each of them answers. Later steps still find data in it, and
 * the files and values that a called flow gives.
 */
function answeredBeside(plan: RunPlan, states: readonly NodeState[]): unknown {
  const last = lastAnswers(plan.graph, states);
  if (last.length < 2) return undefined;
  const texts = [...new Set(last.map(([, { text }]) => text).filter(isFilledText))];
  const text = texts
    .map((each) => (texts.length > 1 && looksLikeJson(each) ? `\`\`\`json\n${each}\n\`\`\`` : each))
    .join("\n\n");
  const ids = last.map(([id]) => id);
  const data = states
    .flatMap(({ nodeId, outputs }) => (ids.includes(nodeId) ? outputs["out"] : []))
    .filter(isRecord);
  if (data.length === 0) return text;
  const files = data.flatMap(({ files: own }) => (Array.isArray(own) ? (own as unknown[]) : []));
  return Object.assign({}, ...data, { text, files });
}

/** Whether the next step gets the last turn's result alone. */
const givesLast = ({ result_mode: mode, loop_mode: loopMode }: ValueRecord): boolean =>
  mode === "LAST" || (mode === "AUTO" && loopMode === "CONDITION");

/**
 * What a turn gives that ends with somebody's answer: their files, too, and what they have approved. Among others, that
 * says what they remark on it. By itself, it may go out as it is.
 */
function answeredBy(
  live: LiveRun,
  frame: Frame,
  { nodeId, attempt, outcome, outputs }: NodeState,
  isAlone: boolean,
): unknown {
  const { out, files, text: told } = outputs;
  const node = live.plan.byId.get(nodeId);
  if (node?.componentKey !== "native.member") return out;
  const attached = recordsIn(files);
  const withFiles = (text: unknown, all: readonly unknown[]) =>
    all.length > 0 ? { text, files: all } : text;
  if (!isApproval({ config: live.plan.settingsOf(node) })) return withFiles(out, attached);
  if (outcome !== "approved") {
    const isDecision = graphStructure(live.plan.graph).downstreamOf([nodeId]).size === 0;
    const rejected = createTranslator(live.run.locale)("orchestration.timeline.rejected");
    return isDecision ? [rejected, out].filter(isFilledText).join(": ") : out;
  }
  const { input, arrivals, textFor } = nodeContext(live, frame, node, attempt, undefined);
  if (isNothing(input)) return withFiles(out, attached);
  const hasRemarks = !isAlone && (isFilledText(out) || arrivals.some(({ remarks }) => remarks.length > 0));
  const approved = [input].flat().filter((each) => fileIdsIn(each).some((id) => findFile(live.plane, id)));
  const all = [...approved, ...attached];
  if (!hasRemarks && all.length === 0) return input;
  return withFiles(hasRemarks && isFilledText(told) ? told : textFor("people", input), all);
}

/** Of several who decide beside each other, one can refuse. */
function givenBy(live: LiveRun, frame: Frame, states: readonly NodeState[], isAlone: boolean): unknown {
  const { plan } = live;
  const ends = lastAnswers(plan.graph, states).map(([id]) => id);
  const approvals = ends.filter((id) => {
    const node = plan.byId.get(id);
    return node && isApproval({ config: plan.settingsOf(node) });
  });
  const areAll = approvals.length === ends.length;
  const refused = states.find(({ nodeId, outcome }) => approvals.includes(nodeId) && outcome === "rejected");
  const last = (areAll ? refused : undefined) ?? states.findLast(({ status }) => status === "COMPLETED");
  return (!areAll && answeredBeside(plan, states)) || (last && answeredBy(live, frame, last, isAlone));
}

const keyOf = ({ nodeId, attempt }: Pick<NodeState, "nodeId" | "attempt">) => `${nodeId}:${attempt}`;
const numberIn = (settings: ValueRecord, field: string, otherwise: number) =>
  Number.isFinite(Number(settings[field] ?? Number.NaN)) ? Number(settings[field]) : otherwise;

/** The turns of a run's loops. */
export class LoopTurns {
  readonly #live: LiveRun;
  readonly #progress = new Map<string, Progress>();

  constructor(live: LiveRun) {
    this.#live = live;
  }

  get nextDueAt(): number {
    return Math.min(...this.#progress.values().map(({ dueAt = Infinity }) => dueAt), Infinity);
  }

  begin(frame: Frame, state: NodeState, context: NodeContext): void {
    const { settings, input } = context;
    const isCollection = settings["loop_mode"] !== "CONDITION";
    const items = isCollection ? listOf(context) : undefined;
    if (isCollection && !Array.isArray(items))
      throw new NodeFailure("ORCHESTRATION_NODE_CONFIGURATION_INVALID", "collection");
    if (Array.isArray(items) && items.length > this.#maxTurns(settings))
      throw new NodeFailure("ORCHESTRATION_LOOP_LIMIT_REACHED");
    const wait = { items, inputs: input, state: context.config["initial_state"] };
    const { collection: _items, ...inputs } = state.inputs;
    this.#live.save(frame, {
      ...state,
      inputs: { ...inputs, ...(isCollection && { collection: items }) },
      wait,
    });
    this.#add(frame, context.node, { ...state, wait });
  }

  #maxTurns(settings: ValueRecord): number {
    return Math.min(numberIn(settings, "max_iterations", 1000), this.#live.policy.maxLoopIterations);
  }

  #add(frame: Frame, loop: GraphNode, state: NodeState): Progress {
    const { items, inputs, state: initial } = state.wait ?? {};
    const progress: Progress = {
      frame,
      loop,
      items: Array.isArray(items) ? items : undefined,
      inputs,
      results: [],
      comments: [],
      starts: new Map(),
      state: isRecord(initial) ? initial : {},
      next: 0,
      isOver: false,
      dueAt: undefined,
      endedAt: 0,
    };
    this.#progress.set(keyOf(state), progress);
    return progress;
  }

  /** Returns the turns that were under way. */
  restore(frame: Frame, state: NodeState, turns: readonly TurnState[]): Frame[] {
    const loop = this.#live.plan.byId.get(state.nodeId);
    if (!loop) return [];
    const progress = this.#add(frame, loop, state);
    const open: Frame[] = [];
    for (const turn of turns.toSorted((one, other) => one.iteration - other.iteration)) {
      const { iteration, content, endedAt } = turn;
      progress.next = iteration + 1;
      if (FINAL.includes(turn.status)) {
        progress.results[iteration] = content["result"];
        if (isRecord(content["state"])) progress.state = content["state"];
        progress.comments[iteration] = content["comment"];
        progress.isOver ||= content["isLast"] === true;
        progress.endedAt = Date.parse(endedAt ?? "") || 0;
      } else {
        progress.starts.set(iteration, turn.startedAt);
        open.push(this.#openFrame(progress, state, iteration));
      }
    }
    return open;
  }

  #openFrame(progress: Progress, state: NodeState, iteration: number): Frame {
    const { items, inputs, frame: parent, loop } = progress;
    const variables = { item: items?.[iteration], index: iteration, inputs, state: progress.state };
    const turn = { loop, attempt: state.attempt, iteration, parent, variables };
    const frame = { key: `${keyOf(state)}:${iteration}`, states: new Map(), turn };
    this.#live.frames.set(frame.key, frame);
    return frame;
  }

  /** Starts the turns that may run now, and ends loops that have none left. Returns whether it did anything. */
  openTurns(frame: Frame): boolean {
    for (const state of frame.states.values()) {
      const progress = this.#progress.get(keyOf(state));
      if (progress && state.status === "RUNNING" && this.#openNext(progress, state)) return true;
    }
    return false;
  }

  #openNext(progress: Progress, state: NodeState): boolean {
    const { loop, items, frame } = progress;
    const settings = this.#live.plan.settingsOf(loop);
    const running = [...this.#live.frames.values()].filter(
      ({ turn }) => turn?.loop.id === loop.id && turn.attempt === state.attempt,
    ).length;
    const isSequential = loopSequentialFeature(settings) !== undefined;
    if (running >= (isSequential ? 1 : numberIn(settings, "parallelism", 1))) return false;
    if (progress.isOver || (items && progress.next >= items.length)) {
      if (running > 0) return false;
      this.#end(progress, state);
      return true;
    }
    if (progress.next >= this.#maxTurns(settings)) {
      this.#live.fail(frame, loop, state, new NodeFailure("ORCHESTRATION_LOOP_LIMIT_REACHED"));
      if (!this.#live.isFinished) this.#progress.delete(keyOf(state));
      return true;
    }
    const { plane, run } = this.#live;
    const dueAt = progress.endedAt + numberIn(settings, "interval_seconds", 0) * 1000;
    if (progress.next > 0 && dueAt > plane.now()) {
      progress.dueAt = dueAt;
      return false;
    }
    progress.dueAt = undefined;
    const iteration = progress.next;
    progress.next += 1;
    this.#openFrame(progress, state, iteration);
    const startedAt = new Date(plane.now()).toISOString();
    progress.starts.set(iteration, startedAt);
    const { nodeId, attempt } = state;
    saveTurn(plane, run.id, { nodeId, attempt, iteration, status: "RUNNING", startedAt, content: {} });
    return true;
  }

  #end({ loop, frame, results, comments }: Progress, state: NodeState): void {
    const settings = this.#live.plan.settingsOf(loop);
    const last = results.at(-1) ?? null;
    const comment = givesLast(settings) && comments[results.length - 1];
    const outputs = {
      out: givesLast(settings) ? last : results,
      items: results,
      last,
      ...(isFilledText(comment) && { comment }),
    };
    this.#progress.delete(keyOf(state));
    try {
      this.#live.complete(frame, state, { outputs, omissions: [] });
    } catch (failure) {
      this.#live.fail(frame, loop, state, failure);
    }
  }

  endTurn(frame: Frame): void {
    const { turn } = frame;
    const state = turn?.parent.states.get(turn.loop.id);
    const progress = state && this.#progress.get(keyOf(state));
    if (!turn || !state || !progress) return void this.#live.frames.delete(frame.key);
    const { plan, plane, run } = this.#live;
    try {
      const settings = plan.settingsOf(turn.loop);
      const reader = (variables: ValueRecord) =>
        referenceReader(this.#live, frame, progress.inputs, variables);
      const mapping = loopResultMapping(turn.loop, plan.graph);
      // A run that has waited knows its steps in no order.
      const states = plan.steps(turn.loop.id).flatMap(({ id }) => frame.states.get(id) ?? []);
      const lastNode = states.findLast(({ status }) => status === "COMPLETED");
      const result =
        mapping === undefined
          ? (lastNode?.outputs["out"] ?? null)
          : resolveValue(mapping, reader(turn.variables));
      const read = reader({ ...turn.variables, result });
      const given =
        (mapping === undefined && givenBy(this.#live, frame, states, givesLast(settings))) || result;
      const changes = resolveValue(settings["state_mapping"], read);
      const next = { ...progress.state, ...(isRecord(changes) && changes) };
      const exit = settings["exit_expression"];
      const isLast =
        isFilledText(exit) &&
        Boolean(evaluate(withoutBraces(exit), reader({ ...turn.variables, result, state: next })));
      const comment = lastNode?.outcome === "approved" ? lastNode.outputs["comment"] : undefined;
      progress.state = next;
      progress.results[turn.iteration] = given;
      progress.comments[turn.iteration] = comment;
      progress.isOver ||= isLast;
      progress.endedAt = plane.now();
      const endedAt = new Date(progress.endedAt).toISOString();
      saveTurn(plane, run.id, {
        nodeId: turn.loop.id,
        attempt: turn.attempt,
        iteration: turn.iteration,
        status: "COMPLETED",
        startedAt: progress.starts.get(turn.iteration) ?? endedAt,
        endedAt,
        content: { result: given, state: next, isLast, comment },
      });
      progress.starts.delete(turn.iteration);
      this.#live.frames.delete(frame.key);
    } catch (failure) {
      this.abandon(state);
      this.#live.fail(turn.parent, turn.loop, state, failure);
    }
  }

  /** Stops all that the loop still does. */
  abandon(state: NodeState): void {
    this.#progress.delete(keyOf(state));
    for (const frame of this.#live.frames.values()) {
      const { turn } = frame;
      if (turn?.loop.id !== state.nodeId || turn.attempt !== state.attempt) continue;
      for (const inner of frame.states.values()) {
        if (this.#progress.has(keyOf(inner))) this.abandon(inner);
        if (["RUNNING", "WAITING", "PAUSED"].includes(inner.status)) this.#live.cancelNode(frame, inner);
      }
      const time = new Date(this.#live.plane.now()).toISOString();
      saveTurn(this.#live.plane, this.#live.run.id, {
        nodeId: state.nodeId,
        attempt: turn.attempt,
        iteration: turn.iteration,
        status: "CANCELLED",
        startedAt: time,
        endedAt: time,
        content: {},
      });
      this.#live.frames.delete(frame.key);
    }
  }
}
