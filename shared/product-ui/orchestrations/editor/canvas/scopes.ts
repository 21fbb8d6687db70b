import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { enclosingGroups } from "./groups.ts";

const keyOf = (pathText: string) => `subflow:${encodeURIComponent(pathText)}`;

/** Names an open preview by the nodes that lead to it, the outermost first. */
export const subflowPreviewId = (path: readonly string[]): string => keyOf(JSON.stringify(path));

interface ScopeContext {
  readonly ownerId: string;
  readonly sourceNode: Pick<OrchestrationNode, "id" | "groupId">;
  /** The calling nodes around the source node, the outermost first. */
  readonly path: readonly string[];
  readonly sourceDefinition: { readonly nodes: readonly Pick<OrchestrationNode, "id" | "groupId">[] };
}

/** What belongs neither to the owner, nor to a group around the node, nor to what is open inside it. */
export function excludeOwnScopeEntries<Value>(
  { ownerId, sourceNode, path, sourceDefinition }: ScopeContext,
  entries: ReadonlyMap<string, Value>,
): Map<string, Value> {
  const byId = new Map(sourceDefinition.nodes.map((node) => [node.id, node]));
  const groups = enclosingGroups(sourceNode, byId).map(({ id }) => subflowPreviewId([...path, id]));
  const own = new Set([ownerId, ...groups]);
  const inside = keyOf(`${JSON.stringify([...path, sourceNode.id]).slice(0, -1)},`);
  return new Map([...entries].filter(([key]) => !own.has(key) && !key.startsWith(inside)));
}
