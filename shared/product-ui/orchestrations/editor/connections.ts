import type {
  InputPort,
  OrchestrationComponent,
} from "@corvane/client-sdk/orchestrations/components/component.ts";
import {
  findComponent,
  newNodeConfiguration,
} from "@corvane/client-sdk/orchestrations/components/registry.ts";
import type {
  OrchestrationDefinition,
  OrchestrationEdge,
  OrchestrationNode,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import { graphStructure } from "@corvane/client-sdk/orchestrations/graphStructure.ts";
import type { GraphProblem } from "@corvane/client-sdk/orchestrations/graphValidation.ts";
import { edgeOutcome, nodePorts, type NodePorts } from "@corvane/client-sdk/orchestrations/ports.ts";
import { portTypesCompatible } from "@corvane/client-sdk/orchestrations/portTypes.ts";

type Graph = Pick<OrchestrationDefinition, "nodes" | "edges">;
type PortNode = Pick<OrchestrationNode, "componentKey" | "config">;

/** A point from which an edge can be drawn: a branch of a node that decides, else an output. */
export interface SourcePort {
  readonly name: string;
  readonly kind: "output" | "branch" | "error";
}

export type Connection = Pick<
  OrchestrationEdge,
  "sourceNodeId" | "sourcePort" | "targetNodeId" | "targetPort"
>;

/** The ways on from a node, the usual one first. */
export function sourcePorts(ports: NodePorts): SourcePort[] {
  const branches = ports.branches.map(({ name }) => ({ name, kind: "branch" }) as const);
  const [main] = ports.outputs.filter(({ name }) => name !== "error");
  const usual = branches.length > 0 || !main ? branches : [{ name: main.name, kind: "output" } as const];
  const hasError = ports.outputs.some(({ name }) => name === "error");
  return [...usual, ...(hasError ? [{ name: "error", kind: "error" } as const] : [])];
}

const typesFrom = (ports: NodePorts, name: string) =>
  ports.branches.some((branch) => branch.name === name)
    ? []
    : (ports.outputs.find((output) => output.name === name)?.types ?? []);

const accepting = (inputs: readonly InputPort[], types: readonly string[]) =>
  inputs.find((input) => portTypesCompatible(types, input.types));

/** The input at which an edge from the port arrives; undefined when the node takes nothing of the kind. */
export const matchingInput = (source: PortNode, sourcePort: string, target: PortNode): string | undefined =>
  accepting(nodePorts(target).inputs, typesFrom(nodePorts(source), sourcePort))?.name;

/** The output that a node offers to an input; undefined when it has none of the kind. */
export function matchingOutput(source: PortNode, target: PortNode, targetPort: string): string | undefined {
  const ports = nodePorts(source);
  const input = nodePorts(target).inputs.find(({ name }) => name === targetPort);
  return (
    input &&
    sourcePorts(ports).find(({ name }) => portTypesCompatible(typesFrom(ports, name), input.types))?.name
  );
}

/** Why two nodes can't be connected so; undefined when they can. */
export function connectionProblem(
  graph: Graph,
  connection: Connection,
  structure = graphStructure(graph),
): GraphProblem | undefined {
  const { sourceNodeId, sourcePort, targetNodeId, targetPort } = connection;
  if (sourceNodeId === targetNodeId) return "CYCLE";
  const source = structure.byId.get(sourceNodeId);
  const target = structure.byId.get(targetNodeId);
  if (!source || !target) return "EDGE_NODE_MISSING";
  const input = nodePorts(target).inputs.find(({ name }) => name === targetPort);
  if (!input) return "TARGET_PORT_UNKNOWN";
  if (structure.loopsOf(source)[0] !== structure.loopsOf(target)[0]) return "EDGE_CROSSES_LOOP";
  const isRepeated = (structure.outgoing.get(sourceNodeId) ?? []).some(
    (edge) =>
      edge.targetNodeId === targetNodeId && edge.targetPort === targetPort && edge.sourcePort === sourcePort,
  );
  if (isRepeated) return "EDGE_REPEATED";
  if (structure.downstreamOf([targetNodeId]).has(sourceNodeId)) return "CYCLE";
  return portTypesCompatible(typesFrom(nodePorts(source), sourcePort), input.types)
    ? undefined
    : "PORT_INCOMPATIBLE";
}

/** Every edge that could still be drawn from the node, by its ways on. */
export function connectionsFrom(graph: Graph, node: OrchestrationNode): Connection[] {
  const structure = graphStructure(graph);
  return sourcePorts(nodePorts(node)).flatMap(({ name: sourcePort }) =>
    graph.nodes.flatMap((target): Connection[] => {
      const targetPort = matchingInput(node, sourcePort, target);
      if (targetPort === undefined) return [];
      const connection = { sourceNodeId: node.id, sourcePort, targetNodeId: target.id, targetPort };
      return connectionProblem(graph, connection, structure) ? [] : [connection];
    }),
  );
}

/** What a new node is to be connected to. */
export interface OpenEnd {
  readonly node: OrchestrationNode;
  readonly port: string;
  /** "after": the new node comes next. */
  readonly side: "after" | "before";
}

const asNode = ({ key }: OrchestrationComponent): PortNode => ({
  componentKey: key,
  config: newNodeConfiguration(key),
});

const takesTools = (node: PortNode, port: string) =>
  nodePorts(node).inputs.some(({ name, types }) => name === port && types.includes("Tool"));

/** The ends between which a node on the edge stands. */
export function endsOfEdge({ nodes }: Graph, edge: OrchestrationEdge): OpenEnd[] {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const source = byId.get(edge.sourceNodeId);
  const target = byId.get(edge.targetNodeId);
  return source && target
    ? [
        { node: source, port: edge.sourcePort, side: "after" },
        { node: target, port: edge.targetPort, side: "before" },
      ]
    : [];
}

/** The edge by which the flow goes on from there; undefined where it ends, or already goes on in several ways. */
export function onlyWayOn(
  { nodes, edges }: Graph,
  { node, port, side }: OpenEnd,
): OrchestrationEdge | undefined {
  if (side === "before") return undefined;
  const ports = nodePorts(node);
  const outcome = edgeOutcome(ports, { sourcePort: port });
  const [edge, another] = edges.filter(
    (each) => each.sourceNodeId === node.id && edgeOutcome(ports, each) === outcome,
  );
  const target = nodes.find(({ id }) => id === edge?.targetNodeId);
  return edge && target && !another && !takesTools(target, edge.targetPort) ? edge : undefined;
}

/** Whether a new node of the component could be connected there. */
export function componentFits(component: OrchestrationComponent, end: OpenEnd): boolean {
  const added = asNode(component);
  // An output of any type could go there, but only tools are of use.
  if (end.side === "before" && takesTools(end.node, end.port))
    return nodePorts(added).outputs.some(({ types }) => types.includes("Tool"));
  return end.side === "after"
    ? matchingInput(end.node, end.port, added) !== undefined
    : matchingOutput(added, end.node, end.port) !== undefined;
}

export const isEntry = ({ componentKey }: Pick<OrchestrationNode, "componentKey">): boolean =>
  findComponent(componentKey)?.role === "entry";
