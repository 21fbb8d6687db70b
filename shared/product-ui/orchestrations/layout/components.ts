interface Link {
  readonly source: string;
  readonly target: string;
}

/** The parts of a graph that no edge connects, each in the order in which it grows from its first node. */
export function connectedComponents<Node extends { readonly id: string }>(
  nodes: readonly Node[],
  edges: readonly Link[],
): Node[][] {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const neighbours = new Map<string, string[]>(nodes.map(({ id }) => [id, []]));
  for (const { source, target } of edges) {
    if (!byId.has(source) || !byId.has(target)) continue;
    known(neighbours.get(source)).push(target);
    known(neighbours.get(target)).push(source);
  }
  const left = new Set(byId.keys());
  return nodes.flatMap(({ id }) => {
    if (!left.has(id)) return [];
    const members = new Set([id]);
    for (const member of members) {
      left.delete(member);
      for (const neighbour of known(neighbours.get(member))) members.add(neighbour);
    }
    return [Array.from(members, (member) => known(byId.get(member)))];
  });
}
import { known } from "./known.ts";
