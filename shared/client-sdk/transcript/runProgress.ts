import { isOneOf, isRecord, isString, type ValueRecord } from "../validation/values.ts";

interface RunEvent {
  readonly payload: Readonly<ValueRecord>;
}

export interface GoalEvidence {
  readonly cycle?: number;
  readonly criterionId: string;
  readonly status: "passed" | "failed" | "blocked";
  readonly summary: string;
  readonly observedAt?: string;
}

export interface GoalCycle {
  readonly cycle: number;
  readonly phase: string;
  readonly passed: number;
  readonly total: number;
}

const isInteger = (value: unknown): value is number => Number.isSafeInteger(value);

function reportedRecords(event: RunEvent, field: string): ValueRecord[] {
  const history = event.payload["eventHistory"];
  return (Array.isArray(history) ? (history as unknown[]) : [event])
    .map((item) => (isRecord(item) && isRecord(item["payload"]) ? item["payload"][field] : undefined))
    .filter(isRecord);
}

export const readGoalEvidence = (event: RunEvent): GoalEvidence[] =>
  reportedRecords(event, "evidence").flatMap(({ cycle, criterionId, status, summary, observedAt }) =>
    isString(criterionId) && isOneOf(status, ["passed", "failed", "blocked"]) && isString(summary)
      ? [
          {
            ...(isInteger(cycle) && { cycle }),
            criterionId,
            status,
            summary,
            ...(isString(observedAt) && { observedAt }),
          },
        ]
      : [],
  );

/** Newest first. */
export function readGoalCycles(
  event: RunEvent,
  total: number,
  evidence: readonly GoalEvidence[],
): GoalCycle[] {
  const phases = new Map<number, string>();
  for (const { cycle, phase } of reportedRecords(event, "state")) {
    if (isInteger(cycle) && isString(phase)) phases.set(cycle, phase);
  }
  const passedIn = (cycle: number) =>
    new Set(
      evidence
        .filter((each) => each.cycle === cycle && each.status === "passed")
        .map(({ criterionId }) => criterionId),
    ).size;
  return [...phases]
    .map(([cycle, phase]) => ({ cycle, phase, passed: passedIn(cycle), total }))
    .toSorted((one, other) => other.cycle - one.cycle);
}

interface Graph<Node> {
  readonly nodes: readonly Node[];
  readonly edges: readonly { readonly from: string; readonly to: string }[];
}

/** One column for each depth. */
export function layeredGraphLayout<Node extends { readonly id: string }>({
  nodes,
  edges,
}: Graph<Node>): (Node & { x: number; y: number })[] {
  const incoming = Map.groupBy(edges, ({ to }) => to);
  const depths = new Map<string, number>();
  const depthOf = (id: string): number => {
    const known = depths.get(id);
    if (known !== undefined) return known;
    // A cycle that leads back here ends at depth 0.
    depths.set(id, 0);
    const depth = Math.max(0, ...(incoming.get(id) ?? []).map(({ from }) => depthOf(from) + 1));
    depths.set(id, depth);
    return depth;
  };
  const counts = new Map<number, number>();
  return nodes.map((node) => {
    const depth = depthOf(node.id);
    const row = counts.get(depth) ?? 0;
    counts.set(depth, row + 1);
    return { ...node, x: 36 + 302 * depth, y: 48 + 148 * row };
  });
}
