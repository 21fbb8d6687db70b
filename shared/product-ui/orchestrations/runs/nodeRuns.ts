import { nodeOutcome } from "@corvane/client-sdk/orchestrations/nodeOutcomes.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type {
  OrchestrationNodeRun,
  OrchestrationRunDebugView,
} from "@corvane/client-sdk/orchestrations/runRecords.ts";
import {
  isRecord,
  isString,
  parseGivenJson,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import { runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { nodeTimelineStatusText } from "./texts.ts";

const TONES = {
  RUNNING: "active",
  DISPATCHED: "active",
  RETRY_WAIT: "waiting",
  WAITING: "waiting",
  PAUSED: "waiting",
  COMPLETED: "done",
  SUCCEEDED: "done",
  FAILED: "failed",
  TIMED_OUT: "timed_out",
  CANCELLED: "cancelled",
  REJECTED: "rejected",
  SKIPPED: "skipped",
} as const;

export type NodeTone = (typeof TONES)[keyof typeof TONES] | "muted";

export interface NodeRunTone {
  readonly tone: NodeTone;
  readonly waitingFor?: "input" | "approval";
}

const FINISHED: readonly string[] = ["done", "rejected", "failed", "timed_out", "cancelled", "skipped"];

const toneOf = (status: string): NodeTone =>
  Object.hasOwn(TONES, status) ? TONES[status as keyof typeof TONES] : "muted";

/** How the turns of a step in a loop stand, such as "Done 2 · Skipped 1". */
export const roundsText = ({ rounds }: Pick<OrchestrationNodeRun, "rounds">, t: Translate): string =>
  Object.entries(rounds ?? {})
    .map(([outcome, count]) => `${nodeTimelineStatusText(toneOf(outcome), t)} ${count}`)
    .join(" · ");

/** How a node stands in a run, and what it waits for from a person. */
export function nodeRunTone(
  node: (Parameters<typeof nodeOutcome>[0] & Pick<OrchestrationNodeRun, "outputs">) | undefined,
  runStatus: string,
): NodeRunTone {
  if (!node) return { tone: "muted" };
  const tone = toneOf(nodeOutcome(node).toUpperCase());
  // Agents report the state of their execution.
  const { status: state, pending_input_request_id: question } = node.outputs;
  if (FINISHED.includes(tone) || isFinishedRunStatus(runStatus)) return { tone };
  if (state === "AWAITING_INPUT" || isString(question)) return { tone: "waiting", waitingFor: "input" };
  return state === "AWAITING_APPROVAL" ? { tone: "waiting", waitingFor: "approval" } : { tone };
}

/** The viewer sees how the steps stand, but not what they took and gave. */
export const isHiddenRun = ({ nodes }: Pick<OrchestrationRunDebugView, "nodes">): boolean =>
  nodes.some(({ isHidden }) => isHidden);

/** The steps that wait for a model which is busy or out of reach. */
export const stepsWithoutModel = ({ run, nodes }: Pick<OrchestrationRunDebugView, "run" | "nodes">) =>
  isFinishedRunStatus(run.status)
    ? []
    : nodes.filter(
        ({ status, outputs }) =>
          (status === "RUNNING" || status === "WAITING") && outputs["waits_for_model"] === true,
      );

const COUNTERS = {
  COMPLETED: "completed",
  SUCCEEDED: "completed",
  FAILED: "failed",
  SKIPPED: "skipped",
  RUNNING: "running",
  DISPATCHED: "running",
  PENDING: "waiting",
  READY: "waiting",
  RETRY_WAIT: "waiting",
  WAITING: "waiting",
  PAUSED: "waiting",
  CANCELLED: "cancelled",
  TIMED_OUT: "timedOut",
} as const;

export type NodeRunStatusCounts = Readonly<
  Record<(typeof COUNTERS)[keyof typeof COUNTERS] | "unknown", number>
>;

export function countNodeRunStatuses(nodes: readonly { readonly status: string }[]): NodeRunStatusCounts {
  const counts = {
    completed: 0,
    failed: 0,
    skipped: 0,
    running: 0,
    waiting: 0,
    cancelled: 0,
    timedOut: 0,
    unknown: 0,
  };
  for (const { status } of nodes)
    counts[Object.hasOwn(COUNTERS, status) ? COUNTERS[status as keyof typeof COUNTERS] : "unknown"] += 1;
  return counts;
}

const ASKS_MODEL = ["native.ai-worker", "native.digital-employee", "native.llm"];

/** Each failed step with why it failed, and whether the settings of models may be to blame. */
export function failedStepReasons(
  { nodes, run: { errorMessage: runFailure } }: Pick<OrchestrationRunDebugView, "nodes" | "run">,
  t: Translate,
) {
  const failed = nodes.filter(({ status }) => status === "FAILED");
  return failed.map(({ nodeId, componentKey, errorMessage, outputs }) => {
    const failure = errorMessage?.trim() || (failed.length === 1 ? runFailure : undefined);
    return {
      nodeId,
      reason: runFailureText(failure, t, outputs),
      modelHelp: ASKS_MODEL.includes(componentKey),
    };
  });
}

const HIDDEN_FIELDS: Readonly<Record<string, readonly string[]>> = {
  "native.ai-worker": ["status", "task_id", "agent_id"],
  "native.digital-employee": ["status", "task_id", "employee_id"],
  "native.squad": ["status", "task_id", "squad_id", "leader_agent_id"],
  "native.member": ["status", "task_id", "member_id", "tasks"],
  "native.orchestration": ["status", "run_id"],
};

/** What the page says in words. */
const MARKS = ["pending_input_request_id", "is_partial", "waits_for_model"];

/** The outputs that people look for first. */
const PRIMARY_FIELDS = ["out", "text", "result", "data"];

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** The body that a server sent, apart from what only helps to find a fault. */
export function shapeHttpRequestResult(
  output: unknown,
  componentKey: string,
): { readonly output: unknown; readonly diagnostics?: ValueRecord } {
  if (componentKey !== "native.http-request" || !isRecord(output)) return { output };
  const given = "body" in output ? output["body"] : output["out"];
  const body = isString(given) ? (parseGivenJson(given) ?? given) : given;
  const rest = Object.entries(output).filter(
    ([name, value]) =>
      name !== "actual_request" &&
      name !== "body" &&
      !(name === "out" && (isSame(value, given) || isSame(value, body))),
  );
  return { output: body, ...(rest.length > 0 && { diagnostics: Object.fromEntries(rest) }) };
}

/** What a node gave, as people read it: its main value, and the rest. */
export function presentOutputs(
  outputs: ValueRecord,
  componentKey: string,
): { readonly primary: unknown; readonly technical: ValueRecord } {
  const { output, diagnostics } = shapeHttpRequestResult(outputs, componentKey);
  if (componentKey === "native.http-request") return { primary: output, technical: diagnostics ?? {} };
  const name = PRIMARY_FIELDS.find((field) => Object.hasOwn(outputs, field));
  const primary = name === undefined ? undefined : outputs[name];
  return { primary, technical: technicalOutputFields(outputs, componentKey, primary) };
}

function technicalOutputFields(outputs: ValueRecord, componentKey: string, primary: unknown): ValueRecord {
  const hidden = Object.hasOwn(HIDDEN_FIELDS, componentKey) ? HIDDEN_FIELDS[componentKey] : [];
  return Object.fromEntries(
    Object.entries(outputs).filter(
      ([name, value]) => !hidden?.includes(name) && !MARKS.includes(name) && !isSame(value, primary),
    ),
  );
}
