import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";

/** From one node to the next, across the flow and along it. */
const ACROSS = 300;
const ALONG = 130;

const isNear = (one: OrchestrationPoint, other: OrchestrationPoint) =>
  Math.abs(one.x - other.x) < ACROSS - 40 && Math.abs(one.y - other.y) < ALONG - 40;

/**
 * Places for new nodes after those that they follow, branches side by side. What then follows a new node moves out of
 * its way. The editor's layout does it better, but only knows what it has drawn.
 */
export function placeNodes(
  { nodes, edges, viewport }: Pick<EditableGraph, "nodes" | "edges" | "viewport">,
  addedIds: ReadonlySet<string>,
): Record<string, OrchestrationPoint> {
  const isRight = viewport.layoutDirection === "RIGHT";
  /** Everything is placed as if the flow ran down. */
  const turn = ({ x, y }: OrchestrationPoint): OrchestrationPoint =>
    isRight ? { x: y * 2, y: x / 2 } : { x, y };
  const turnBack = ({ x, y }: OrchestrationPoint): OrchestrationPoint =>
    isRight ? { x: Math.round(y * 2), y: Math.round(x / 2) } : { x: Math.round(x), y: Math.round(y) };

  const placed = new Map(
    nodes.filter(({ id }) => !addedIds.has(id)).map(({ id, position }) => [id, turn(position)] as const),
  );
  const before = Map.groupBy(edges, ({ targetNodeId }) => targetNodeId);
  const after = Map.groupBy(edges, ({ sourceNodeId }) => sourceNodeId);
  const changed: Record<string, OrchestrationPoint> = {};
  const put = (id: string, place: OrchestrationPoint) => {
    placed.set(id, place);
    changed[id] = turnBack(place);
  };

  const waiting = new Set(nodes.filter(({ id }) => addedIds.has(id)));
  const bottom = Math.max(-ALONG, ...placed.values().map(({ y }) => y));
  while (waiting.size > 0) {
    // A cycle has no first node.
    const next =
      [...waiting].find((node) =>
        (before.get(node.id) ?? []).every(({ sourceNodeId }) => placed.has(sourceNodeId)),
      ) ?? [...waiting][0];
    if (!next) break;
    waiting.delete(next);
    const container = next.groupId === undefined ? undefined : placed.get(next.groupId);
    const sources = (before.get(next.id) ?? []).flatMap(({ sourceNodeId }) => {
      const place = placed.get(sourceNodeId);
      return place ? [{ id: sourceNodeId, ...place }] : [];
    });
    let place: OrchestrationPoint = container
      ? { x: container.x + 24, y: container.y + 64 }
      : { x: 0, y: bottom + ALONG };
    const [first] = sources;
    if (first) {
      const siblings = sources.length === 1 ? (after.get(first.id) ?? []) : [];
      const index = siblings.findIndex(({ targetNodeId }) => targetNodeId === next.id);
      const offset = siblings.length > 1 ? (index - (siblings.length - 1) / 2) * ACROSS : 0;
      const top = Math.min(...sources.map(({ y }) => y));
      const highest = sources.filter(({ y }) => y === top);
      // A branch without steps leads straight down to where the others join it.
      const middle = highest.reduce((sum, { x }) => sum + x, 0) / highest.length;
      place = { x: middle + offset, y: Math.max(...sources.map(({ y }) => y)) + ALONG };
    }
    // Inserted between two nodes, it takes the place of the second.
    const followers = (after.get(next.id) ?? []).map(({ targetNodeId }) => targetNodeId);
    const isInWay = (id: string) => !addedIds.has(id) && followers.includes(id);
    const others = () => [...placed].filter(([id]) => !isInWay(id));
    while (others().some(([, other]) => isNear(place, other))) place = { ...place, x: place.x + ACROSS };
    put(next.id, place);
  }

  const pushed = new Set(addedIds);
  for (const id of pushed) {
    const from = placed.get(id);
    for (const { targetNodeId } of after.get(id) ?? []) {
      const target = placed.get(targetNodeId);
      if (!from || !target || addedIds.has(targetNodeId) || target.y >= from.y + ALONG) continue;
      put(targetNodeId, { ...target, y: from.y + ALONG });
      // Each is pushed once, so that a cycle ends.
      pushed.add(targetNodeId);
    }
  }
  return changed;
}
