import { isString, type ValueRecord } from "../validation/values.ts";
import type { BranchPort, InputPort, OutputPort } from "./components/component.ts";
import { findComponent } from "./components/registry.ts";
import { effectiveConfiguration, holds } from "./configuration.ts";
import type { GraphEdge, GraphNode } from "./graph.ts";
import type { OrchestrationValueSchema } from "./valueSchemas.ts";

type PortNode = Pick<GraphNode, "componentKey" | "config">;

export interface NodePorts {
  readonly inputs: readonly InputPort[];
  /** What later nodes can refer to. */
  readonly outputs: readonly OutputPort[];
  /** Not empty when the node decides which way the run goes on. */
  readonly branches: readonly BranchPort[];
}

const EMPTY: NodePorts = { inputs: [], outputs: [], branches: [] };

/** What a node has under its configuration; nothing for an unknown component. */
export function nodePorts({ componentKey, config }: PortNode): NodePorts {
  const component = findComponent(componentKey);
  if (!component) return EMPTY;
  const effective = effectiveConfiguration(componentKey, config);
  return {
    inputs: component.inputs,
    outputs: component.outputs.filter(({ when }) => holds(when, effective)),
    branches: component.branches?.(effective) ?? [],
  };
}

/** The shape of what an output holds. Joins and loops derive more from the graph. */
export function declaredOutputSchema(node: PortNode, port: string): OrchestrationValueSchema {
  const schema = nodePorts(node).outputs.find(({ name }) => name === port)?.schema ?? { type: "any" };
  return typeof schema === "function"
    ? schema(effectiveConfiguration(node.componentKey, node.config))
    : schema;
}

const controlPort = (mapping: ValueRecord | undefined) =>
  isString(mapping?.["controlPort"]) ? mapping["controlPort"] : undefined;

/** The outcome of its source node on which a run follows the edge: a branch, "error" or "completed". */
export function edgeOutcome(
  { branches }: Pick<NodePorts, "branches">,
  { sourcePort, mapping }: Pick<GraphEdge, "sourcePort" | "mapping">,
): string {
  if (sourcePort === "error") return "error";
  return branches.length > 0 ? (controlPort(mapping) ?? sourcePort) : "completed";
}

/** The port that an edge leaves from; undefined when the node doesn't have it (any more). */
export function edgeSourcePort(
  { outputs, branches }: NodePorts,
  edge: Pick<GraphEdge, "sourcePort" | "mapping">,
): InputPort | undefined {
  const output = outputs.find(({ name }) => name === edge.sourcePort);
  const outcome = edgeOutcome({ branches }, edge);
  if (branches.length === 0 || outcome === "error") return output;
  return branches.some(({ name }) => name === outcome) ? (output ?? { name: outcome, types: [] }) : undefined;
}
