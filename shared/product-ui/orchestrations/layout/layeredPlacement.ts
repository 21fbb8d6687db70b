/*
 * Turns ranked nodes into coordinates, one layer after another along the flow. Layers are built
 * and ordered first, and in a full layout cross positions are computed before the placing loop
 * reads them. Within a layer a cursor runs across the flow, while a growing list of obstacles
 * keeps nodes apart. Placement ends at the first node that cannot be placed, and the failure names
 * it.
 */
import type { OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import { computeCrossPositions } from "./crossPositions.ts";
import { known } from "./known.ts";
import { computeLayerGap } from "./layerGap.ts";
import {
  createLayers,
  orderLayerByPortConstraints,
  orderLayersByBarycentre,
  type LayerItem,
} from "./layers.ts";
import type { LayoutRanking } from "./ranking.ts";
import {
  axesOf,
  compareLayoutIds,
  isInBounds,
  layoutFailure,
  layoutSuccess,
  nodeGapOf,
  pointOn,
  rectanglesConflict,
  type IsCancelled,
  type OrchestrationLayoutRequest,
  type OrchestrationLayoutResult,
  type Rectangle,
} from "./records.ts";

/**
 * Places the nodes in layers along the flow. When all may move, each stands in the middle of what it is connected
 * to; otherwise the movable ones are packed around the rest.
 */
export function placeInLayers(
  request: OrchestrationLayoutRequest,
  ranking: LayoutRanking,
  isCancelled: IsCancelled,
): OrchestrationLayoutResult {
  const { workNodes, ranks } = ranking;
  const axes = axesOf(request.direction);
  const { clearance } = request.spacing;
  const gap = nodeGapOf(request);
  const scope = request.scope === "ALL" ? undefined : new Set(request.scopeNodeIds);
  const movable = new Set(
    workNodes.filter(({ id, frozen }) => !frozen && (!scope || scope.has(id))).map(({ id }) => id),
  );
  // One frozen or unselected node is enough to make this false. Long edges then stay unsplit and
  // the computed cross positions are not used.
  const isFull = !scope && movable.size === workNodes.length;

  const layers = createLayers(request, ranking, axes.crossExtent, isFull);
  orderLayersByBarycentre(layers, request.edges);
  if (isFull) {
    orderLayerByPortConstraints(layers, isCancelled);
    if (!computeCrossPositions(request, ranking, layers, isCancelled))
      return layoutFailure(request, "CANCELLED");
  }

  // Filtering makes a new array, so the rectangles pushed below never reach the request.
  const obstacles: Rectangle[] = request.nodes
    .filter(({ id }) => !movable.has(id))
    .sort((one, other) => compareLayoutIds(one.id, other.id));
  const positions = new Map<string, OrchestrationPoint>();
  const centres = new Map<LayerItem, number>();
  const startOf = (axis: "x" | "y") =>
    workNodes.length > 0 ? Math.min(...workNodes.map((node) => node[axis])) : 0;
  const crossStart = startOf(axes.cross);
  let flowCursor = startOf(axes.flow);

  for (const [rank, layer] of layers.entries()) {
    let cursor = crossStart;
    for (const item of layer) {
      if (isCancelled()) return layoutFailure(request, "CANCELLED");
      const { node, extent } = item;
      // The computed position may push an item further on but never back over the one before it.
      if (isFull) cursor = Math.max(cursor, item.position);
      if (!node) {
        // A passing edge takes up room like a node, and its centre is kept for the layers after
        // this one.
        centres.set(item, cursor + extent / 2);
        cursor += extent + gap;
        continue;
      }
      if (!movable.has(node.id)) continue;
      // Passing points stand in an earlier layer, so their centres are known by now. With a centre
      // at 120 and an extent of 40, the node starts at 100 or later and does not bend the edge
      // back.
      for (const { source } of item.incoming)
        if (!source.node) cursor = Math.max(cursor, known(centres.get(source)) - extent / 2);

      const { width, height } = node;
      const candidate = () => ({ ...pointOn(axes, flowCursor, cursor), width, height });
      let place = candidate();
      const inTheWay = () => obstacles.filter((obstacle) => rectanglesConflict(place, obstacle, clearance));
      let conflicts = inTheWay();
      // Each try jumps behind the furthest obstacle in the way. With a clearance of 20, a 40 high
      // node locked at 10 sends the cursor to 10 + 40 + 20 = 70. The bound on tries ends the
      // search if conflicts remain.
      for (let tries = 0; conflicts.length > 0 && tries <= obstacles.length; tries += 1) {
        cursor = Math.max(
          ...conflicts.map((obstacle) => obstacle[axes.cross] + obstacle[axes.crossExtent] + clearance),
        );
        place = candidate();
        conflicts = inTheWay();
      }
      if (!isInBounds(place) || conflicts.length > 0)
        return layoutFailure(request, "CONSTRAINT_CONFLICT", [node.id]);
      obstacles.push(place);
      positions.set(node.id, { x: place.x, y: place.y });
      cursor += extent + gap;
    }
    // The deepest node decides where the next layer starts; passing edges count as 0.
    const deepest = Math.max(0, ...layer.map(({ node }) => node?.[axes.flowExtent] ?? 0));
    flowCursor += deepest + computeLayerGap(request, ranks, rank);
  }
  return layoutSuccess(request, positions);
}
