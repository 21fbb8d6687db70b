/**
 * Checks a graph of dependent nodes and runs it with limited parallelism. graphProblem has to find
 * nothing before runNodes is called, since nodes in a cycle would just end as blocked. The work
 * itself and the reporting of statuses are left to the caller's callbacks.
 */
export interface GraphNode {
  readonly id: string;
  readonly dependsOn: readonly string[];
}

/** "blocked": something that it depends on has not completed. */
export type NodeStatus = "pending" | "running" | "completed" | "failed" | "blocked" | "cancelled";

/** Why the nodes cannot be run, if so. */
export function graphProblem(nodes: readonly GraphNode[]): string | undefined {
  const ids = new Set(nodes.map(({ id }) => id));
  if (ids.size < nodes.length) return "Two nodes have the same id.";
  const unknown = nodes.flatMap(({ dependsOn }) => dependsOn).find((id) => !ids.has(id));
  if (unknown !== undefined) return `There is no node ${unknown}.`;
  // Takes away nodes that depend on none of those left. Unknown ids must be ruled out before, as
  // they would count as done here.
  while (ids.size > 0) {
    const free = nodes.find(({ id, dependsOn }) => ids.has(id) && !dependsOn.some((other) => ids.has(other)));
    if (!free) return `The dependencies of these nodes form a cycle: ${[...ids].join(", ")}.`;
    ids.delete(free.id);
  }
  return undefined;
}

interface Schedule<Node> {
  readonly maxParallel: number;
  readonly signal: AbortSignal;
  /** Never rejects. */
  readonly run: (node: Node) => Promise<"completed" | "failed" | "cancelled">;
  readonly onStatus: (node: Node, status: NodeStatus) => void;
}

/** Runs each node once all that it depends on has completed, and settles when none is at work. */
export async function runNodes<Node extends GraphNode>(
  nodes: readonly Node[],
  { maxParallel, signal, run, onStatus }: Schedule<Node>,
): Promise<void> {
  const waiting = new Set(nodes);
  const completed = new Set<string>();
  const running = new Set<Promise<void>>();
  do {
    // A race of no promises would never settle, hence the check for the first pass.
    if (running.size > 0) await Promise.race(running);
    for (const node of waiting) {
      // After an abort nothing new starts, but the loop still waits for the nodes at work.
      if (signal.aborted || running.size >= maxParallel) break;
      if (!node.dependsOn.every((id) => completed.has(id))) continue;
      waiting.delete(node);
      onStatus(node, "running");
      const work = run(node).then((status) => {
        running.delete(work);
        if (status === "completed") completed.add(node.id);
        onStatus(node, status);
      });
      running.add(work);
    }
  } while (running.size > 0);
  // Whatever still waits was stopped, or lacks a dependency that completed, directly or further
  // up.
  for (const node of waiting) onStatus(node, signal.aborted ? "cancelled" : "blocked");
}
