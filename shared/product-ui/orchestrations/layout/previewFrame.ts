/*
 * Computes the zoom, offset and frame size with which a read-only flow is shown, from the bounding
 * box of its nodes. A node's measured size counts before its declared one, and that before a
 * default.
 */
import type { OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { Size } from "./records.ts";

interface PreviewNode {
  readonly position: OrchestrationPoint;
  readonly width?: number | undefined;
  readonly height?: number | undefined;
  readonly measured?: Partial<Size> | undefined;
}

/** Where a flow's origin lies in its frame, and how large both are. */
export interface PreviewFrame extends OrchestrationPoint, Size {
  readonly zoom: number;
}

const MARGIN = 48;
const NODE_HEIGHT = 160;
/** Below its last node, before scaling. */
const FOOT = 32;

/** Frames a flow that is only looked at: centred, and neither tiny nor large. */
export function fitFlowPreviewViewport(
  nodes: readonly PreviewNode[],
  nodeWidth: number,
  availableWidth?: number,
): PreviewFrame {
  // Without nodes the minima and maxima below would be infinite.
  if (nodes.length === 0)
    return { x: MARGIN, y: MARGIN, width: nodeWidth + 2 * MARGIN, height: 208, zoom: 1 };
  const left = Math.min(...nodes.map(({ position }) => position.x));
  const top = Math.min(...nodes.map(({ position }) => position.y));
  const right = Math.max(
    ...nodes.map(({ position, measured, width }) => position.x + (measured?.width ?? width ?? nodeWidth)),
  );
  const bottom = Math.max(
    ...nodes.map(
      ({ position, measured, height }) => position.y + (measured?.height ?? height ?? NODE_HEIGHT),
    ),
  );
  // Held between 0.7 and 0.75 once a width is given. A 2000 wide flow in 800 would need 0.352 but
  // gets 0.7, so its frame becomes 1496 wide, more than is available.
  const zoom =
    availableWidth === undefined
      ? 1
      : Math.min(0.75, Math.max(0.7, (availableWidth - 2 * MARGIN) / (right - left)));
  const contentWidth = (right - left) * zoom + 2 * MARGIN;
  const width = Math.max(contentWidth, availableWidth ?? 0);
  // Spare width is split evenly: nodes from 100 to 500 in 800 at 0.75 give x = 175 and stand from
  // 250 to 550.
  return {
    x: MARGIN + (width - contentWidth) / 2 - left * zoom,
    y: MARGIN - top * zoom,
    width,
    height: Math.max((bottom - top + FOOT) * zoom + 2 * MARGIN, availableWidth === undefined ? 208 : 176),
    zoom,
  };
}
