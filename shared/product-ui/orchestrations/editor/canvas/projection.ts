/*
 * Turns the nodes and edges of an orchestration definition into the objects that the canvas draws.
 * A node takes its drawn type from its component key and state, and carries a descriptor of its
 * component; an edge takes its handles from its ports and mapping. Two module-level caches spare
 * repeated work: descriptors are kept by component key, ports by the identity of the configuration
 * object. Both hand out shared objects, so callers must treat the results as read-only.
 */
import type { OrchestrationComponent } from "@corvane/client-sdk/orchestrations/components/component.ts";
import {
  findComponent,
  findComponentSchema,
} from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type {
  OrchestrationDefinition,
  OrchestrationEdge,
  OrchestrationNode,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import { edgeOutcome, nodePorts, type NodePorts } from "@corvane/client-sdk/orchestrations/ports.ts";
import { isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { isContainer } from "./geometry.ts";

export type CanvasNodeType = "step" | "container" | "note";

/** What a canvas node carries of its component, in the terms of flow files. */
export interface FlowComponentDescriptor {
  readonly provider: "corvane";
  readonly category: string;
  readonly class_name: string;
  readonly runtime: OrchestrationComponent["role"];
  readonly display_name: string;
  readonly description: string;
  readonly source: "native";
  readonly native_category: string;
  readonly native_template: ValueRecord;
  readonly definition: ValueRecord;
  readonly base_classes: readonly string[];
  readonly output_types: readonly string[];
  readonly field_order: readonly string[];
  readonly inputs: readonly ValueRecord[];
  readonly outputs: readonly ValueRecord[];
}

/**
 * Drops a leading "native." and joins the hyphenated words with capitals: "native.ai-worker" gives
 * "AiWorker", and so the class name "CorvaneAiWorker".
 */
const pascal = (key: string) =>
  key
    .replace(/^native\./, "")
    .split("-")
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join("");

const describe = (component: OrchestrationComponent): FlowComponentDescriptor => {
  // A component without a schema, or a schema without fields, gets an empty template and an empty
  // field order.
  const { fields = {} } = findComponentSchema(component.key) ?? {};
  const types = [...new Set(component.outputs.flatMap((output) => output.types))];
  // The key is spread first, so a field that has its own `name` keeps it.
  const template = Object.fromEntries(
    Object.entries(fields).map(([name, field]) => [name, { name, ...field }]),
  );
  // `base_classes` and `output_types` are the same array, and `native_template` and `definition`
  // hold the same template object: a change to one would show in the other.
  return {
    provider: "corvane",
    category: component.category,
    class_name: `Corvane${pascal(component.key)}`,
    runtime: component.role,
    display_name: component.name,
    description: component.description,
    source: "native",
    native_category: component.category,
    native_template: { template },
    definition: { template },
    base_classes: types,
    output_types: types,
    field_order: Object.keys(fields),
    inputs: component.inputs.map(({ name, types: accepted }) => ({ name, types: accepted })),
    outputs: component.outputs.map(({ name, types: given, hidden }) => ({
      kind: "Output",
      name,
      display_name: name,
      types: given,
      ...(hidden && { hidden }),
    })),
  };
};

const descriptors = new Map<string, FlowComponentDescriptor | undefined>();

export function flowComponentDescriptor(componentKey: string): FlowComponentDescriptor | undefined {
  // Asks with `has`, because an unknown key is stored as undefined; testing the value would look
  // such a key up again on every call.
  if (!descriptors.has(componentKey)) {
    const component = findComponent(componentKey);
    descriptors.set(componentKey, component && describe(component));
  }
  return descriptors.get(componentKey);
}

const canvasNodeType = (node: OrchestrationNode): CanvasNodeType => {
  if (node.componentKey === "native.note") return "note";
  // A minimized container is drawn as a plain step, so it needs no frame.
  return isContainer(node) && !node.minimized ? "container" : "step";
};

export function toCanvasNode(node: OrchestrationNode) {
  const { id, componentKey, position, config, groupId, frozen, minimized } = node;
  const type = canvasNodeType(node);
  const component = flowComponentDescriptor(componentKey);
  // In `data.config` the settings are spread first, so that `frozen`, `minimized` and
  // `component_key` win over settings of the same name. `fields` and `businessConfig` still hold
  // the untouched configuration.
  return {
    id,
    type,
    position,
    data: {
      nodeType: type,
      nodeRefId: id,
      serverId: id,
      businessConfig: config,
      config: {
        ...config,
        frozen,
        minimized,
        component_key: componentKey,
        ...(groupId !== undefined && { group_id: groupId }),
        ...(component && { component }),
        fields: config,
      },
    },
  };
}

const controlPortOf = ({ mapping }: OrchestrationEdge) =>
  isString(mapping?.["controlPort"]) ? mapping["controlPort"] : undefined;

/**
 * Stands in for a source that isn't in the graph. Being one shared object, its `config` also works
 * as a cache key, so its ports are worked out once.
 */
const NO_NODE = { componentKey: "", config: {} };

const portsByConfig = new WeakMap<object, NodePorts>();

/** Kept for as long as the configuration stays the same object. */
export function cachedPorts(node: Pick<OrchestrationNode, "componentKey" | "config">): NodePorts {
  // The component key isn't part of the cache key. A changed configuration has to come as a new
  // object, since one changed in place would keep its former ports.
  const known = portsByConfig.get(node.config);
  if (known) return known;
  const ports = nodePorts(node);
  portsByConfig.set(node.config, ports);
  return ports;
}

/** An edge leaves a condition by its branch, and everything else by its output. */
export function toCanvasEdges({ nodes, edges }: Pick<OrchestrationDefinition, "nodes" | "edges">) {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  return edges.map((edge) => {
    const { id, sourceNodeId: source, targetNodeId: target, sourcePort, targetPort } = edge;
    const sourceNode = byId.get(source) ?? NO_NODE;
    const sourcePorts = cachedPorts(sourceNode);
    const isCondition = sourceNode.componentKey === "native.condition";
    // A condition's edge without a textual `controlPort` in its mapping falls back to its source
    // port.
    return {
      id,
      source,
      target,
      sourceHandle: isCondition ? (controlPortOf(edge) ?? sourcePort) : sourcePort,
      targetHandle: targetPort,
      data: { controlPort: edgeOutcome(sourcePorts, edge) },
    };
  });
}
