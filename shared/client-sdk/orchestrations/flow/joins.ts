/*
 * Decides whether a join can run and plans how to mend the edges that lead into it. The plan
 * compares each such edge with the ports that its source and the join have now, and yields two
 * things: items to show, and commands that would change the graph. Nothing is changed here. A
 * caller can plan again with the user's choices added, which turns pending items into commands.
 */
import { isOneOf } from "../../validation/values.ts";
import { hasJoinPolicyConflict, JOIN_POLICIES } from "../components/flow/join.ts";
import type { GraphNode, OrchestrationGraph } from "../graph.ts";
import { portTypesCompatible } from "../portTypes.ts";
import { edgeSourcePort, nodePorts } from "../ports.ts";
import { joinPolicy } from "./schemas.ts";

export function orchestrationJoinPolicyValid({ nodes, edges }: OrchestrationGraph, join: GraphNode): boolean {
  // A join without incoming edges is invalid; the length has to be checked on its own, since
  // `every` holds for an empty list.
  const incoming = edges.filter(({ targetNodeId }) => targetNodeId === join.id);
  const ids = new Set(nodes.map(({ id }) => id));
  return (
    isOneOf(joinPolicy(join), JOIN_POLICIES) &&
    !hasJoinPolicyConflict(join.config) &&
    incoming.length > 0 &&
    incoming.every(({ sourceNodeId }) => ids.has(sourceNodeId))
  );
}

export type JoinRepairStatus = "pending" | "matched" | "changed";

/** An edge into a join that no run would follow, or that arrives where the join has no port. */
export interface JoinRepairItem {
  readonly edgeId: string;
  readonly sourceNodeId: string;
  /** "pending" until a port has been chosen. */
  readonly status: JoinRepairStatus;
  /**
   * Names of the source's outlets that fit the join. It can be empty, and the item is then pending
   * unless a choice was passed.
   */
  readonly ports: readonly string[];
}

type JoinRepairCommand =
  | {
      readonly type: "UPDATE_EDGE";
      readonly edgeId: string;
      readonly sourcePort: string;
      readonly targetPort: string;
    }
  | { readonly type: "DELETE_EDGES"; readonly edgeIds: readonly string[] };

/** How a join's incoming edges can be mended; `choices` holds the ports that the user picked, by edge. */
export function planJoinRepair(
  { nodes, edges }: OrchestrationGraph,
  joinId: string,
  choices: ReadonlyMap<string, string>,
): { readonly items: readonly JoinRepairItem[]; readonly commands: readonly JoinRepairCommand[] } {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const join = byId.get(joinId);
  // Edges are led to the join's first input. An unknown join, or one without inputs, gives an
  // empty plan.
  const target = join && nodePorts(join).inputs[0];
  if (!target) return { items: [], commands: [] };
  const orphans: string[] = [];
  const items: JoinRepairItem[] = [];
  const updates: JoinRepairCommand[] = [];
  for (const edge of edges) {
    // Commands address edges by id, so an edge without one can't be mended.
    if (edge.targetNodeId !== joinId || edge.id === undefined) continue;
    const source = byId.get(edge.sourceNodeId);
    // With its source gone an edge has no port to move to. It gets no item and goes into the one
    // deletion at the end.
    if (!source) {
      orphans.push(edge.id);
      continue;
    }
    const ports = nodePorts(source);
    const current = edgeSourcePort(ports, edge);
    const isTargetValid = edge.targetPort === target.name;
    if (current && isTargetValid) continue;
    // A node with branches offers those instead of its outputs. Ports that state no types fit any
    // join.
    const offered = (
      ports.branches.length > 0 ? ports.branches : ports.outputs.filter((port) => !port.hidden)
    )
      .filter((port) => !("types" in port) || portTypesCompatible(port.types, target.types))
      .map(({ name }) => name);
    // The user's choice wins. Next comes the edge's own port if that still exists and just the
    // target was wrong, then a sole offered port. With two offers, such as "true" and "false",
    // nothing is guessed.
    const chosen =
      choices.get(edge.id) ?? (current ? edge.sourcePort : offered.length === 1 ? offered[0] : undefined);
    const status = chosen === undefined ? "pending" : choices.has(edge.id) ? "changed" : "matched";
    items.push({ edgeId: edge.id, sourceNodeId: source.id, status, ports: offered });
    if (chosen !== undefined)
      updates.push({ type: "UPDATE_EDGE", edgeId: edge.id, sourcePort: chosen, targetPort: target.name });
  }
  const deletion: JoinRepairCommand[] =
    orphans.length > 0 ? [{ type: "DELETE_EDGES", edgeIds: orphans }] : [];
  return { items, commands: [...updates, ...deletion] };
}
