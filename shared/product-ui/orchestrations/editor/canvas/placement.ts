import { withMembers } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type {
  OrchestrationDefinition,
  OrchestrationEdge,
  OrchestrationNode,
  OrchestrationPoint,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import {
  CROSS_SPACING,
  defaultNodeSize,
  FLOW_SPACING,
  isContainer,
  NODE_SIZE,
  overlaps,
  type MeasuredSizes,
  type Size,
} from "./geometry.ts";

type Graph = Pick<OrchestrationDefinition, "nodes" | "edges">;

/** What comes after a node, up to but not through `stopId`. What stands in a container comes after it. */
export function collectDownstreamNodeIds(
  { nodes, edges }: Graph,
  startId: string,
  stopId: string,
): Set<string> {
  const bySource = Map.groupBy(edges, ({ sourceNodeId }) => sourceNodeId);
  const byGroup = Map.groupBy(nodes, ({ groupId }) => groupId);
  const containers = new Set(nodes.filter(isContainer).map(({ id }) => id));
  const reached = new Set(startId === stopId ? [] : [startId]);
  // A set's iteration also visits what is added meanwhile.
  for (const id of reached) {
    const successors = (bySource.get(id) ?? []).map(({ targetNodeId }) => targetNodeId);
    const members = containers.has(id) ? (byGroup.get(id) ?? []).map((member) => member.id) : [];
    for (const next of [...successors, ...members]) if (next !== stopId) reached.add(next);
  }
  return reached;
}

/** A loop's last step makes no sense without its loop. */
const isBoundToGroup = (node: OrchestrationNode, byId: ReadonlyMap<string, OrchestrationNode>) =>
  node.groupId !== undefined && byId.get(node.groupId)?.config["exit_node_id"] === node.id;

/** The selected nodes with what stands in them, and the edges among them. */
export function selectNodesForCopy(
  nodes: readonly OrchestrationNode[],
  edges: readonly OrchestrationEdge[],
  selectedIds: Iterable<string>,
): { nodes: OrchestrationNode[]; edges: OrchestrationEdge[] } {
  const selected = new Set(selectedIds);
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const free = [...selected].filter((id) => {
    const node = byId.get(id);
    return node && (selected.has(node.groupId ?? "") || !isBoundToGroup(node, byId));
  });
  const copied = withMembers(nodes, free);
  return {
    nodes: nodes.filter(({ id }) => copied.has(id)),
    edges: edges.filter(
      ({ sourceNodeId, targetNodeId }) => copied.has(sourceNodeId) && copied.has(targetNodeId),
    ),
  };
}

const STEP = 24;
const MOST_STEPS = 40;

/** The wanted position, or the nearest at which a new node covers no other. Open frames are no obstacle. */
export function findFreePositionNear(
  { nodes }: Pick<Graph, "nodes">,
  { x, y }: OrchestrationPoint,
  { width, height }: Size,
  sizes: MeasuredSizes = {},
): OrchestrationPoint {
  const others = nodes
    .filter((node) => !isContainer(node) || node.minimized)
    .map((node) => ({ ...node.position, ...(sizes[node.id] ?? defaultNodeSize(node)) }));
  const isFree = (position: OrchestrationPoint) => {
    const place = {
      x: position.x - STEP / 2,
      y: position.y - STEP / 2,
      width: width + STEP,
      height: height + STEP,
    };
    return !others.some((other) => overlaps(place, other));
  };
  for (let steps = 0; steps <= MOST_STEPS; steps += 1)
    for (const [right, down] of [
      [0, 1],
      [1, 0],
      [-1, 0],
      [1, 1],
      [-1, 1],
      [0, -1],
    ] as const) {
      const position = { x: x + right * steps * STEP, y: y + down * steps * STEP };
      if (isFree(position)) return position;
    }
  // Beside everything there is always room.
  return { x: Math.max(...others.map((other) => other.x + other.width)) + CROSS_SPACING, y };
}

/** Straight after the anchor if there is room, else at the nearest free place beside it. */
export function findFreePositionAfterNode(
  { nodes }: Graph,
  anchor: OrchestrationNode,
  direction: string,
  size: Size = NODE_SIZE,
  sizes: MeasuredSizes = {},
  distance?: number,
): OrchestrationPoint {
  const isDown = direction === "DOWN";
  const sizeOf = (node: OrchestrationNode) => sizes[node.id] ?? defaultNodeSize(node);
  const extent = sizeOf(anchor);
  const along = distance ?? (isDown ? extent.height : extent.width) + FLOW_SPACING;
  const step = (isDown ? size.width : size.height) + CROSS_SPACING;
  const { x, y } = anchor.position;
  const candidate = (steps: number) =>
    isDown ? { x: x + steps * step, y: y + along } : { x: x + along, y: y + steps * step };
  // A frame around the place is no obstacle.
  const around = new Set<string | undefined>();
  const byId = new Map(nodes.map((node) => [node.id, node]));
  for (let id = anchor.groupId; id !== undefined && !around.has(id); id = byId.get(id)?.groupId)
    around.add(id);
  const others = nodes
    .filter((node) => node !== anchor && node.id !== anchor.id && !around.has(node.id))
    .map((node) => ({ ...node.position, ...sizeOf(node) }));
  const isFree = (position: OrchestrationPoint) =>
    !others.some((other) => overlaps({ ...position, ...size }, other));
  const first = candidate(0);
  if (isFree(first)) return first;
  for (let steps = 1; steps <= others.length + 1; steps += 1)
    for (const position of [candidate(steps), candidate(-steps)]) if (isFree(position)) return position;
  return first;
}
