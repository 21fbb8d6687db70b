import type { OrchestrationEdge, OrchestrationNode } from "./graph.ts";

interface Part {
  readonly nodes: readonly OrchestrationNode[];
  readonly edges: readonly OrchestrationEdge[];
}

const ANY_UUID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/gi;

/** A copy with ids of its own. What refers to a node that is copied too, refers to its copy then. */
export function copyOfGraph({ nodes, edges }: Part, newId: () => string = () => crypto.randomUUID()): Part {
  const ids = new Map([...nodes, ...edges].map(({ id }) => [id.toLowerCase(), newId()]));
  const text = JSON.stringify({ nodes, edges });
  return JSON.parse(text.replace(ANY_UUID, (id) => ids.get(id.toLowerCase()) ?? id)) as Part;
}
