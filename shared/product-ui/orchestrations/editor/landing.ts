import { pasteNodes } from "@corvane/client-sdk/orchestrations/clipboard/copies.ts";
import type {
  OrchestrationDefinition,
  OrchestrationPoint,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import { useReactFlow } from "@xyflow/react";
import { useRef, type PointerEvent } from "react";
import { boundsOf, defaultNodeSize, isContainer, overlaps, type MeasuredSizes } from "./canvas/geometry.ts";
import { findFreePositionNear } from "./canvas/placement.ts";
import { useEditor } from "./context.ts";

type Graph = Pick<OrchestrationDefinition, "nodes" | "edges">;

const OFFSET = 36;
/** Below each copy that stands by itself: it says that nothing leads there. */
const NOTICE_HEIGHT = 30;

/** Where copies come to stand: free, and around the pointer if there is one, or else beside their originals. */
export function placeCopies(
  copied: Graph,
  target: Graph,
  sizes: MeasuredSizes,
  pointer?: OrchestrationPoint,
): ReturnType<typeof pasteNodes> {
  const rectangle = (node: Graph["nodes"][number]) => ({
    ...node.position,
    ...(sizes[node.id] ?? defaultNodeSize(node)),
  });
  const bounds = boundsOf(copied.nodes.map(rectangle));
  const { x = 0, y = 0, width = 0 } = bounds ?? {};
  const height = (bounds?.height ?? 0) + NOTICE_HEIGHT;
  const wanted = pointer
    ? { x: pointer.x - width / 2, y: pointer.y - height / 2 }
    : { x: x + OFFSET, y: y + OFFSET };
  const place = findFreePositionNear(target, wanted, { width, height }, sizes);
  // Only a group that stands there takes them in.
  const around = target.nodes.filter(
    (node) => isContainer(node) && !node.minimized && overlaps(rectangle(node), { ...place, width, height }),
  );
  return pasteNodes(copied, { nodes: around }, place);
}

/** Puts copies on the canvas, selected and in sight. */
export function useLanding(onLanded: (nodeIds: readonly string[]) => void) {
  const { session, canvas } = useEditor();
  const { screenToFlowPosition } = useReactFlow();
  const pointer = useRef<OrchestrationPoint>(undefined);
  return {
    land(copied: Graph): void {
      const at = pointer.current && screenToFlowPosition(pointer.current);
      const { nodeIds, commands } = placeCopies(copied, session.definition, canvas.sizes, at);
      session.edit(...commands);
      canvas.select(nodeIds);
      onLanded(nodeIds);
    },
    pointerEvents: {
      onPointerMove({ clientX, clientY, target }: PointerEvent) {
        const isOnCanvas = target instanceof Element && target.closest(".react-flow__renderer");
        pointer.current = isOnCanvas ? { x: clientX, y: clientY } : undefined;
      },
      onPointerLeave: () => void (pointer.current = undefined),
    },
  };
}

export type Landing = ReturnType<typeof useLanding>;
