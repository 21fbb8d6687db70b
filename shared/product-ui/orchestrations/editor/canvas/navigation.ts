/*
 * Finds the node that an arrow key leads to. Positions are first turned into a cross and a flow
 * axis, so the same rules serve both layout directions. A key along the flow tries connected nodes
 * first; a key across it, or one without a connection, falls back on position.
 */
import type { OrchestrationDefinition, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";

export type ArrowKey = "ArrowUp" | "ArrowDown" | "ArrowLeft" | "ArrowRight";

/** Both axes of the key, as it is seen when the flow runs down. */
const steps = {
  DOWN: { ArrowUp: [0, -1], ArrowDown: [0, 1], ArrowLeft: [-1, 0], ArrowRight: [1, 0] },
  RIGHT: { ArrowLeft: [0, -1], ArrowRight: [0, 1], ArrowUp: [-1, 0], ArrowDown: [1, 0] },
} as const;

/** The next node in the direction of an arrow key: along an edge, or else beside this one. */
export function nodeInDirection(
  { nodes, edges, viewport }: Pick<OrchestrationDefinition, "nodes" | "edges" | "viewport">,
  from: OrchestrationNode,
  key: ArrowKey,
): OrchestrationNode | undefined {
  const direction = viewport.layoutDirection ?? "DOWN";
  // One of the two is always 0. ArrowRight gives [1, 0] when the flow runs down and [0, 1] when it
  // runs right.
  const [across, along] = steps[direction][key];
  const cross = ({ position }: OrchestrationNode) => (direction === "DOWN" ? position.x : position.y);
  const flow = ({ position }: OrchestrationNode) => (direction === "DOWN" ? position.y : position.x);
  // Straight ahead counts more than close by.
  const distance = (node: OrchestrationNode) => {
    const [aside, ahead] = [Math.abs(cross(node) - cross(from)), Math.abs(flow(node) - flow(from))];
    // For a key along the flow, a node 100 ahead and 50 aside counts 200 and loses to one 180
    // straight ahead.
    return across === 0 ? ahead + 2 * aside : aside + 2 * ahead;
  };
  const nearest = (candidates: readonly OrchestrationNode[]) =>
    candidates.toSorted((one, other) => distance(one) - distance(other))[0];
  if (along !== 0) {
    const neighbours = new Set(
      edges.flatMap(({ sourceNodeId, targetNodeId }) => {
        if (along > 0) return sourceNodeId === from.id ? [targetNodeId] : [];
        return targetNodeId === from.id ? [sourceNodeId] : [];
      }),
    );
    const connected = nearest(nodes.filter(({ id }) => neighbours.has(id)));
    if (connected) return connected;
  }
  return nearest(
    nodes.filter((node) => {
      const [aside, ahead] = [cross(node) - cross(from), flow(node) - flow(from)];
      // Admits what lies within 45 degrees of the key's direction; the strict comparison with 0
      // also leaves out `from` itself.
      return across === 0
        ? ahead * along > 0 && Math.abs(aside) <= Math.abs(ahead)
        : aside * across > 0 && Math.abs(ahead) <= Math.abs(aside);
    }),
  );
}
