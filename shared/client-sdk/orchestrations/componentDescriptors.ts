import { isRecord, isString, type ValueRecord } from "../validation/values.ts";
import type { GraphNode, OrchestrationGraph } from "./graph.ts";
import { edgeSourcePort, nodePorts } from "./ports.ts";

export interface DescribedOutput {
  readonly kind: "Output";
  readonly name: string;
  readonly display_name: string;
  readonly types: readonly string[];
  readonly hidden?: boolean;
}

/** What the canvas draws a node from. */
export interface ComponentDescriptor {
  readonly class_name?: string;
  readonly display_name?: string;
  readonly outputs?: readonly DescribedOutput[];
  readonly field_order?: readonly string[];
  readonly definition?: { readonly template?: unknown };
  readonly native_template?: { readonly template?: unknown };
  readonly shows_all_outputs?: boolean;
}

const describeOutput = (name: string, types: readonly string[]): DescribedOutput => ({
  kind: "Output",
  name,
  display_name: name,
  types,
});

interface VisibleOptions {
  readonly includeHidden?: boolean;
  /** They stay, such as those that an edge leaves from. */
  readonly requiredNames?: readonly string[];
}

export function visibleOutputPorts(
  { class_name: className, outputs = [], shows_all_outputs: showsAll }: ComponentDescriptor,
  configuration: ValueRecord,
  { includeHidden = false, requiredNames = [] }: VisibleOptions = {},
): DescribedOutput[] {
  const routesErrors = [configuration["errorMode"], configuration["error_mode"]].includes("branch");
  const isRequired = ({ name }: DescribedOutput) => requiredNames.includes(name);
  const shown = outputs.filter((port) => {
    if (port.name === "status" && className === "CorvaneCallback" && !includeHidden) return false;
    if (port.hidden && !includeHidden && !isRequired(port)) return false;
    return port.name !== "error" || routesErrors || isRequired(port);
  });
  if (showsAll) return shown;
  const selected = shown.find(({ name }) => name === configuration["selectedOutput"]) ?? shown[0];
  return selected ? [selected, ...shown.filter((port) => port !== selected && isRequired(port))] : [];
}

export function languageModelOutputPorts(configuration: ValueRecord): DescribedOutput[] {
  const fields = isRecord(configuration["fields"]) ? configuration["fields"] : {};
  const structured = Object.hasOwn(fields, "structuredOutput")
    ? fields["structuredOutput"]
    : fields["structured_output_enabled"];
  return [
    describeOutput("text", ["str", "Message"]),
    describeOutput("reasoning_content", ["str", "Message"]),
    describeOutput("usage", ["Data", "JSON"]),
    ...(structured === true ? [describeOutput("structured_output", ["Data", "JSON"])] : []),
  ];
}

/** The fields of a form, in the order in which it shows them. */
export function orderedTemplateFields(
  { definition, native_template: native, field_order: order = [] }: ComponentDescriptor,
  given?: unknown,
): ValueRecord[] {
  const template = given ?? definition?.template ?? native?.template;
  const fields = new Map<string, ValueRecord>();
  for (const [key, value] of Object.entries(isRecord(template) ? template : {})) {
    if (!isRecord(value) || value["show"] === false) continue;
    const name = isString(value["name"]) && value["name"] ? value["name"] : key;
    fields.set(name, { ...value, name });
  }
  const first = [...new Set(order)].filter((name) => fields.has(name));
  const others = [...fields.keys()].filter((name) => !first.includes(name));
  return [...first, ...others].flatMap((name) => {
    const field = fields.get(name);
    return field ? [field] : [];
  });
}

/** The edges from a node whose port it no longer has. */
export function disconnectedEdges({ nodes, edges }: OrchestrationGraph, nodeId: string) {
  const node = nodes.find(({ id }) => id === nodeId);
  const ports = node && nodePorts(node);
  return edges.filter((edge) => edge.sourceNodeId === nodeId && ports && !edgeSourcePort(ports, edge));
}

/** A step that begins to decide, or no longer does, keeps its way on: its first branch, such as an approval. */
export function keepWayOn({ edges }: OrchestrationGraph, node: GraphNode, config: ValueRecord) {
  const [before] = nodePorts(node).branches;
  const [after] = nodePorts({ ...node, config }).branches;
  if (!before === !after) return [];
  const [former = "out", sourcePort = "out"] = [before?.name, after?.name];
  return edges.flatMap(({ id: edgeId, sourceNodeId, sourcePort: port, targetPort }) =>
    edgeId !== undefined && sourceNodeId === node.id && port === former
      ? [{ type: "UPDATE_EDGE", edgeId, sourcePort, targetPort } as const]
      : [],
  );
}

export type ConnectionTest = (
  graph: OrchestrationGraph,
  edge: OrchestrationGraph["edges"][number],
) => boolean;

/** Whether a change leaves one of the node's edges without a port, or without types that fit. */
export function changeBreaksNodeConnections(
  before: OrchestrationGraph,
  after: OrchestrationGraph,
  nodeId: string,
  isAllowed: ConnectionTest,
): boolean {
  if (disconnectedEdges(after, nodeId).length > disconnectedEdges(before, nodeId).length) return true;
  const rejected = (graph: OrchestrationGraph) =>
    graph.edges.filter(
      (edge) =>
        (edge.sourceNodeId === nodeId || edge.targetNodeId === nodeId) &&
        !isAllowed({ ...graph, edges: graph.edges.filter((other) => other !== edge) }, edge),
    );
  const known = new Set(rejected(before).map(({ id }) => id));
  return rejected(after).some(({ id }) => !known.has(id));
}
