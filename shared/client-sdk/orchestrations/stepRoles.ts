import type { ValueRecord } from "../validation/values.ts";
import { effectiveConfiguration } from "./configuration.ts";
import type { GraphNode, OrchestrationGraph } from "./graph.ts";

/** They answer whoever has asked. What others find is for the flow itself, unless an output gives it. */
export const ANSWERING: readonly string[] = [
  "native.llm",
  "native.ai-worker",
  "native.digital-employee",
  "native.squad",
  "native.member",
  "native.orchestration",
];

/** They only decide: what came to them goes on to the next step. Whoever does a task gives their answer instead. */
export const DECIDING: readonly string[] = ["native.condition", "native.join"];

export const isApproval = ({ config }: { readonly config: ValueRecord }) =>
  config["task_kind"] === "APPROVAL";

export const approves = ({ componentKey, config }: GraphNode): boolean =>
  componentKey === "native.member" && isApproval({ config: effectiveConfiguration(componentKey, config) });

const decides = (node: GraphNode): boolean => DECIDING.includes(node.componentKey) || approves(node);

/** The steps whose work comes to another one, past those that only decide on it. */
export function workBefore({ nodes, edges }: OrchestrationGraph, id: string): GraphNode[] {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const found = new Set<GraphNode>();
  const passing = new Set([id]);
  for (const next of passing)
    for (const { sourceNodeId, targetNodeId } of edges) {
      const source = targetNodeId === next ? byId.get(sourceNodeId) : undefined;
      if (source && decides(source)) passing.add(source.id);
      else if (source) found.add(source);
    }
  return [...found];
}
