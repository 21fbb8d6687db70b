/*
 * Checks a graph against the rules for publishing it and returns the issues as one flat list.
 * Helpers for edges, references, loops and calls return bare findings, and `nodeIssues` and
 * `edgeIssues` add the severity and the place. The ways through the graph are worked out once per
 * validation and handed to the helpers, while what follows from a configuration alone is kept
 * between validations, by object identity.
 */
import { isFilledText, isRecord, isString, isUuidShaped, type ValueRecord } from "../validation/values.ts";
import type { ConfigurationProblem } from "./components/component.ts";
import { findComponent } from "./components/registry.ts";
import { activeFields, validateOrchestrationConfiguration } from "./configuration.ts";
import { missingCallFields } from "./entryInput.ts";
import type { GraphEdge, GraphNode, OrchestrationGraph } from "./graph.ts";
import { graphStructure, type GraphStructure } from "./graphStructure.ts";
import { edgeSourcePort, nodePorts, type NodePorts } from "./ports.ts";
import { portTypesCompatible } from "./portTypes.ts";
import type { OrchestrationCallContract } from "./productRecords.ts";
import { collectUpstreamReferences, type ReferencedOutput } from "./references.ts";

/** Each has its sentence under "orchestration.problem". */
export type GraphProblem =
  | ConfigurationProblem
  | "COMPONENT_UNKNOWN"
  | "GROUP_INVALID"
  | "ENTRY_MISSING"
  | "UNREACHABLE"
  | "CYCLE"
  | "EDGE_NODE_MISSING"
  | "EDGE_REPEATED"
  | "EDGE_CROSSES_LOOP"
  | "SOURCE_PORT_UNKNOWN"
  | "TARGET_PORT_UNKNOWN"
  | "PORT_INCOMPATIBLE"
  | "REFERENCE_UNKNOWN"
  | "REFERENCE_NOT_UPSTREAM"
  | "REFERENCE_OUTPUT_UNKNOWN"
  | "LOOP_BODY_EMPTY"
  | "LOOP_EXIT_INVALID"
  | "JOIN_INPUT_MISSING";

export interface GraphIssue {
  readonly code: GraphProblem;
  readonly severity: "error" | "warning";
  /** Where it shows. Of an edge, the node that it enters; none when it concerns the whole graph. */
  readonly nodeId?: string;
  readonly edgeId?: string | undefined;
  /** The configuration field. */
  readonly path?: string;
  /** Of incompatible ports, what their message names; of a call, the field that it lacks. */
  readonly details?: Readonly<Record<string, string>>;
}

const nameOf = ({ componentKey, config }: GraphNode) =>
  isFilledText(config["label"]) ? config["label"] : (findComponent(componentKey)?.name ?? componentKey);

/**
 * An unknown component has no role, so its node is neither step nor entry and isn't reported as
 * unreachable as well.
 */
const isStep = ({ componentKey }: GraphNode) => findComponent(componentKey)?.role === "step";
const isEntry = ({ componentKey }: GraphNode) => findComponent(componentKey)?.role === "entry";

/** An issue before it is known where it shows. */
type Found = Pick<GraphIssue, "code" | "path" | "details">;
type PortsOf = (node: GraphNode) => NodePorts;

function edgeIssue(edge: GraphEdge, { byId, loopsOf }: GraphStructure, portsOf: PortsOf): Found | undefined {
  const source = byId.get(edge.sourceNodeId);
  const target = byId.get(edge.targetNodeId);
  if (!source || !target) return { code: "EDGE_NODE_MISSING" };
  if (!findComponent(source.componentKey) || !findComponent(target.componentKey)) return undefined;
  const from = edgeSourcePort(portsOf(source), edge);
  if (!from) return { code: "SOURCE_PORT_UNKNOWN" };
  const to = portsOf(target).inputs.find(({ name }) => name === edge.targetPort);
  if (!to) return { code: "TARGET_PORT_UNKNOWN" };
  // Compares the nearest loop on each side; outside all loops both are undefined and match. A loop
  // doesn't stand in its own body, so an edge from it to a node in there crosses too.
  if (loopsOf(source)[0] !== loopsOf(target)[0]) return { code: "EDGE_CROSSES_LOOP" };
  const types = edge.mapping?.["transform"] === "STRING" ? ["str"] : from.types;
  if (portTypesCompatible(types, to.types)) return undefined;
  const details = {
    sourceName: nameOf(source),
    sourcePort: edge.sourcePort,
    sourceType: types.join(", "),
    targetName: nameOf(target),
    targetPort: edge.targetPort,
    targetType: to.types.join(", "),
  };
  return { code: "PORT_INCOMPATIBLE", details };
}

function edgeIssues(
  { edges }: OrchestrationGraph,
  structure: GraphStructure,
  portsOf: PortsOf,
): GraphIssue[] {
  const seen = new Set<string>();
  return edges.flatMap((edge) => {
    const { id, sourceNodeId, sourcePort, targetNodeId, targetPort, mapping } = edge;
    // The edge's id is left out, so two edges between the same ports count as repeated even with
    // different ids. `controlPort` is in because two branches can both leave from "out" and differ
    // only there.
    const connection = JSON.stringify([
      sourceNodeId,
      sourcePort,
      mapping?.["controlPort"],
      targetNodeId,
      targetPort,
    ]);
    // A repeat gets this code alone; a fault that both share is reported at the first of them.
    const issue: Found | undefined = seen.has(connection)
      ? { code: "EDGE_REPEATED" }
      : edgeIssue(edge, structure, portsOf);
    seen.add(connection);
    return issue ? [{ ...issue, severity: "error", nodeId: targetNodeId, edgeId: id }] : [];
  });
}

/** What follows from a configuration alone: of a large graph, an edit changes only one or two of them. */
interface CheckedConfiguration {
  readonly componentKey: string;
  readonly issues: readonly Found[];
  readonly references: readonly { readonly path: string; readonly found: readonly ReferencedOutput[] }[];
  readonly ports: NodePorts;
}
/**
 * Weak keys let an entry go with its configuration. Writing into a stored configuration would
 * leave its old issues, references and ports in use, so a change needs a new object.
 */
const checkedConfigurations = new WeakMap<ValueRecord, CheckedConfiguration>();

function checkedConfiguration(node: GraphNode): CheckedConfiguration {
  const { componentKey, config } = node;
  const known = checkedConfigurations.get(config);
  // The same configuration object can come with another component, so the key is compared too; on
  // a mismatch the result is worked out anew and replaces the entry.
  if (known?.componentKey === componentKey) return known;
  // `nodePorts` gets the whole node, but its result is kept by configuration and component, so it
  // must not depend on the id or group.
  const checked = {
    componentKey,
    issues: validateOrchestrationConfiguration(componentKey, config),
    references: activeFields(componentKey, config).flatMap(({ path, value }) => {
      const found = collectUpstreamReferences(value);
      return found.length > 0 ? [{ path, found }] : [];
    }),
    ports: nodePorts(node),
  };
  checkedConfigurations.set(config, checked);
  return checked;
}

function referenceIssues(node: GraphNode, { byId, upstreamOf }: GraphStructure, portsOf: PortsOf): Found[] {
  // Worked out at the first reference whose source exists and then shared by all fields, which
  // spares nodes without references the walk.
  let upstream: Set<string> | undefined;
  return checkedConfiguration(node).references.flatMap(({ path, found }): Found[] => {
    // The first bad reference ends its field, so a field gives at most one issue, while other
    // fields are still checked.
    for (const reference of found) {
      const source = byId.get(reference.sourceNodeId);
      if (!source) return [{ code: "REFERENCE_UNKNOWN", path }];
      upstream ??= upstreamOf(node);
      if (!upstream.has(source.id)) return [{ code: "REFERENCE_NOT_UPSTREAM", path }];
      const { output } = reference;
      if (output !== undefined && !portsOf(source).outputs.some(({ name }) => name === output))
        return [{ code: "REFERENCE_OUTPUT_UNKNOWN", path }];
    }
    return [];
  });
}

function loopIssues(loop: GraphNode, { bodyOf }: GraphStructure): Found[] {
  const body = bodyOf(loop);
  // The body holds nodes whose nearest loop is this one, so steps inside a nested loop don't count
  // here. Notes alone leave it empty, and then the exit isn't examined.
  if (!body.some(isStep)) return [{ code: "LOOP_BODY_EMPTY" }];
  const exit = loop.config["exit_node_id"];
  const hasExit = body.some(({ id, componentKey }) => id === exit && componentKey === "native.end");
  return isFilledText(exit) && !hasExit ? [{ code: "LOOP_EXIT_INVALID", path: "exit_node_id" }] : [];
}

/** By orchestration, what it asks of the steps that call it. What isn't known isn't missed. */
export type CalledInputs = ReadonlyMap<string, OrchestrationCallContract["inputs"]>;

/** The orchestrations that a graph's steps call. */
export const calledOrchestrations = (nodes: readonly Pick<GraphNode, "componentKey" | "config">[]) =>
  new Set(
    nodes.flatMap(({ componentKey, config: { orchestration_id: id } }) =>
      componentKey === "native.orchestration" && isString(id) && isUuidShaped(id) ? [id] : [],
    ),
  );

function callIssues({ config }: GraphNode, called: CalledInputs): Found[] {
  const { orchestration_id: id, fields = {} } = config;
  const inputs = isString(id) ? called.get(id) : undefined;
  // Others are references to all of them.
  const [missing] = inputs && isRecord(fields) ? missingCallFields(inputs, fields) : [];
  // Names the first missing field only: of two that lack a value, the second shows once the first
  // is filled.
  return missing ? [{ code: "REQUIRED", path: "fields", details: { field: missing.label } }] : [];
}

/** Only agents can call tools, which run where they do. */
const hasTools = ({ id }: GraphNode, { incoming }: GraphStructure) =>
  incoming.get(id)?.some(({ targetPort }) => targetPort === "tools") ?? false;

function nodeIssues(
  node: GraphNode,
  structure: GraphStructure,
  portsOf: PortsOf,
  called: CalledInputs,
): GraphIssue[] {
  const component = findComponent(node.componentKey);
  // `containersOf` gives an empty array for a node in no group, which is truthy; only undefined,
  // for a broken or circular chain, becomes an issue. Configuration is checked only when the
  // component is known.
  const issues: Found[] = [
    ...(component ? [] : [{ code: "COMPONENT_UNKNOWN" } as const]),
    ...(structure.containersOf(node) ? [] : [{ code: "GROUP_INVALID" } as const]),
    ...(component ? checkedConfiguration(node).issues : []),
    ...(component?.role === "step" ? referenceIssues(node, structure, portsOf) : []),
    ...(node.componentKey === "native.loop" ? loopIssues(node, structure) : []),
    ...(node.componentKey === "native.orchestration" ? callIssues(node, called) : []),
    ...(node.componentKey === "native.llm" && hasTools(node, structure)
      ? [{ code: "NOT_SUPPORTED" } as const]
      : []),
    ...(node.componentKey === "native.join" && !structure.incoming.has(node.id)
      ? [{ code: "JOIN_INPUT_MISSING" } as const]
      : []),
  ];
  // The default comes before the spread, so a severity that an issue brings along wins; the node
  // is set last.
  return issues.map((issue) => ({ severity: "error", ...issue, nodeId: node.id }));
}

/** Everything that keeps a graph from being published (errors) or that its author should know (warnings). */
export function validateOrchestrationGraph(
  graph: OrchestrationGraph,
  called: CalledInputs = new Map(),
): GraphIssue[] {
  const structure = graphStructure(graph);
  const portsOf: PortsOf = (node) => checkedConfiguration(node).ports;
  const entries = graph.nodes.filter(isEntry).map(({ id }) => id);
  const reached = structure.downstreamOf(entries);
  // Edges may not enter a loop's body from outside, so the nodes in it are left out here;
  // otherwise they would look unreachable.
  const unreached = graph.nodes.filter(
    (node) => isStep(node) && !reached.has(node.id) && structure.loopsOf(node).length === 0,
  );
  // Without an entry nothing is reached, so the unreachable steps are dropped and ENTRY_MISSING
  // stands for them: a lone end node gives one issue, not two.
  return [
    ...(entries.length > 0 ? [] : [{ code: "ENTRY_MISSING", severity: "error" } as const]),
    ...graph.nodes.flatMap((node) => nodeIssues(node, structure, portsOf, called)),
    ...edgeIssues(graph, structure, portsOf),
    ...Array.from(
      structure.cyclicNodeIds(),
      (nodeId) => ({ code: "CYCLE", severity: "error", nodeId }) as const,
    ),
    ...(entries.length > 0 ? unreached : []).map(
      ({ id }) => ({ code: "UNREACHABLE", severity: "warning", nodeId: id }) as const,
    ),
  ];
}
