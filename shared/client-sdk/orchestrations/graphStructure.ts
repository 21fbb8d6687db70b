import { isString } from "../validation/values.ts";
import { findComponent } from "./components/registry.ts";
import type { GraphEdge, GraphNode, OrchestrationGraph } from "./graph.ts";

const idsBy = (edges: readonly GraphEdge[], key: "sourceNodeId" | "targetNodeId") =>
  Map.groupBy(edges, (edge) => edge[key]);

/** Ways through a graph, for the rules that look further than one node. */
export function graphStructure({ nodes, edges }: OrchestrationGraph) {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const incoming = idsBy(edges, "targetNodeId");
  const outgoing = idsBy(edges, "sourceNodeId");
  const loopsByBody = new Map(
    nodes.flatMap((node) => {
      const body = node.config["body_group_id"];
      return node.componentKey === "native.loop" ? [[isString(body) && body ? body : node.id, node]] : [];
    }),
  );

  /** The containers around a node, the nearest first; undefined when the chain is broken or comes back to itself. */
  function containersOf(node: GraphNode): GraphNode[] | undefined {
    const chain: GraphNode[] = [];
    for (let id = node.groupId; id !== undefined;) {
      const container = byId.get(id);
      if (!container || container === node || chain.includes(container)) return undefined;
      if (!findComponent(container.componentKey)?.isContainer) return undefined;
      chain.push(container);
      id = container.groupId;
    }
    return chain;
  }

  /** The loops that repeat a node, the nearest first. */
  const loopsOf = (node: GraphNode): GraphNode[] =>
    (containersOf(node) ?? []).flatMap(({ id }) => loopsByBody.get(id) ?? []);

  const bodyOf = (loop: GraphNode): GraphNode[] => nodes.filter((node) => loopsOf(node)[0] === loop);

  function reach(from: readonly string[], next: (id: string) => readonly string[]): Set<string> {
    const found = new Set<string>();
    const pending = [...from];
    for (let id = pending.pop(); id !== undefined; id = pending.pop())
      for (const other of next(id)) {
        if (found.has(other)) continue;
        found.add(other);
        pending.push(other);
      }
    return found;
  }

  const sourcesOf = (id: string) => (incoming.get(id) ?? []).map((edge) => edge.sourceNodeId);
  const targetsOf = (id: string) => (outgoing.get(id) ?? []).map((edge) => edge.targetNodeId);

  /** The nodes that have finished when this one runs. For a loop's own fields, that includes its body. */
  const upstreamOf = (node: GraphNode): Set<string> => {
    const loops = loopsOf(node).map(({ id }) => id);
    const body = node.componentKey === "native.loop" ? bodyOf(node).map(({ id }) => id) : [];
    return new Set([...reach([node.id, ...loops], sourcesOf), ...body]);
  };

  const downstreamOf = (ids: readonly string[]): Set<string> => reach(ids, targetsOf);

  /** The nodes on cycles, and those between two cycles: what is left when every loose end is taken off. */
  function cyclicNodeIds(): Set<string> {
    const left = new Set(byId.keys());
    for (const [before, after] of [
      [sourcesOf, targetsOf],
      [targetsOf, sourcesOf],
    ] as const) {
      const counts = new Map(
        [...left].map((id) => [id, before(id).filter((other) => left.has(other)).length]),
      );
      const loose = [...left].filter((id) => counts.get(id) === 0);
      for (let id = loose.pop(); id !== undefined; id = loose.pop()) {
        left.delete(id);
        for (const other of after(id)) {
          const count = (counts.get(other) ?? 0) - 1;
          counts.set(other, count);
          if (count === 0) loose.push(other);
        }
      }
    }
    return left;
  }

  return { byId, incoming, outgoing, containersOf, loopsOf, bodyOf, upstreamOf, downstreamOf, cyclicNodeIds };
}

export type GraphStructure = ReturnType<typeof graphStructure>;
