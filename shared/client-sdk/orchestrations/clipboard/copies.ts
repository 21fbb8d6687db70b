import { withMembers } from "../applyGraphCommand.ts";
import type { OrchestrationDefinition, OrchestrationPoint } from "../graph.ts";
import { copyOfGraph } from "../graphCopies.ts";
import type { OrchestrationGraphCommand } from "../graphCommands.ts";
import {
  componentSchemaIdentity,
  createOrchestrationClipboardPayload,
  type OrchestrationClipboardPayload,
} from "./payload.ts";
import { rememberCopied, rememberedCopy, type OrchestrationClipboardScope } from "./scope.ts";

type Graph = Pick<OrchestrationDefinition, "nodes" | "edges">;

/** Gives the text for the system's clipboard, without secrets; nodes come with all that stands in them. */
export function copyNodes(
  { nodes, edges }: Graph,
  nodeIds: Iterable<string>,
  scope: OrchestrationClipboardScope,
): string {
  const ids = withMembers(nodes, nodeIds);
  const copied = nodes.filter(({ id }) => ids.has(id));
  const { tenantId, workspaceId } = scope;
  const payload = createOrchestrationClipboardPayload({ tenantId, workspaceId }, copied, edges);
  const text = JSON.stringify(payload);
  rememberCopied(scope, { text, graph: { nodes: copied, edges: payload.edges } });
  return text;
}

/** Why a payload can't be pasted here; each has its sentence under "orchestration.clipboard". */
export function clipboardRefusal(
  { source, schemas, nodes }: OrchestrationClipboardPayload,
  { tenantId, workspaceId }: Pick<OrchestrationClipboardScope, "tenantId" | "workspaceId">,
): "scopeDenied" | "unavailable" | undefined {
  if (source.tenantId !== tenantId || source.workspaceId !== workspaceId) return "scopeDenied";
  const isAvailable = nodes.every(({ componentKey }) => {
    const identity = componentSchemaIdentity(componentKey);
    return (
      identity !== undefined && Object.hasOwn(schemas, componentKey) && schemas[componentKey] === identity
    );
  });
  return isAvailable ? undefined : "unavailable";
}

/** The payload's nodes, with their secrets where they were copied in this page. */
export const originalsOf = (
  payload: OrchestrationClipboardPayload,
  text: string,
  scope: OrchestrationClipboardScope,
): Graph => {
  const copied = rememberedCopy(scope);
  return copied?.text === text ? copied.graph : payload;
};

/** The edits that add copies of the nodes, as one step; the copies' top left corner comes to the place. */
export function pasteNodes(
  copied: Graph,
  target: Pick<Graph, "nodes">,
  place: OrchestrationPoint,
): { readonly nodeIds: readonly string[]; readonly commands: readonly OrchestrationGraphCommand[] } {
  const { nodes, edges } = copyOfGraph(copied);
  const left = Math.min(...nodes.map(({ position }) => position.x));
  const top = Math.min(...nodes.map(({ position }) => position.y));
  const own = new Set(nodes.map(({ id }) => id));
  const groups = new Set([...own, ...target.nodes.map(({ id }) => id)]);
  const drafts = nodes.map(({ groupId, position, ...node }) => ({
    ...node,
    position: { x: Math.round(position.x - left + place.x), y: Math.round(position.y - top + place.y) },
    // Into another graph, nodes come without the group that stayed behind.
    ...(groupId !== undefined && groups.has(groupId) && { groupId }),
  }));
  return {
    nodeIds: drafts.flatMap(({ id, groupId }) => (groupId !== undefined && own.has(groupId) ? [] : [id])),
    commands: [
      ...drafts.map((node) => ({ type: "ADD_NODE", node }) as const),
      ...edges.map((edge) => ({ type: "ADD_EDGE", edge }) as const),
    ],
  };
}
