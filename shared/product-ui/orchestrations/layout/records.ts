import type {
  OrchestrationLayoutDirection,
  OrchestrationPoint,
} from "@corvane/client-sdk/orchestrations/graph.ts";

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Rectangle extends OrchestrationPoint, Size {}

export interface OrchestrationLayoutNode extends Rectangle {
  readonly id: string;
  /** Keeps its place; of a group, also everything in it. */
  readonly frozen: boolean;
  /** No part of the flow: placed beside the graph. */
  readonly decoration: boolean;
  readonly order?: number | undefined;
  /** The first layer that the node may stand in. */
  readonly rankHint?: number | undefined;
  /** Others make room for the node, but it stays where it is. */
  readonly pendingBranch?: boolean | undefined;
  readonly isGroup?: boolean | undefined;
  readonly groupId?: string | undefined;
  /** The flow's direction in the group. */
  readonly layoutDirection?: OrchestrationLayoutDirection | undefined;
  readonly preserveContents?: boolean | undefined;
  readonly fitContents?: boolean | undefined;
  /** Fits as a plain padded box, not centred on what enters it. */
  readonly visualGroup?: boolean | undefined;
  readonly minimumWidth?: number | undefined;
  readonly minimumHeight?: number | undefined;
  readonly contentPadding?: number | undefined;
  readonly contentInsetY?: number | undefined;
  readonly contentEntryIds?: readonly string[] | undefined;
  readonly contentExitIds?: readonly string[] | undefined;
  /** The group as the canvas names it; only edges are routed by it. */
  readonly parentId?: string | undefined;
}

export interface OrchestrationLayoutEdge {
  readonly id: string;
  readonly source: string;
  readonly target: string;
  /** The output port's place among those of the source. */
  readonly sourcePortOrder: number;
  /** "in" when absent. */
  readonly targetPort?: string | undefined;
  readonly minimumGap?: number | undefined;
  /** From the top left corner of the node. */
  readonly sourceAnchor?: OrchestrationPoint | undefined;
  readonly targetAnchor?: OrchestrationPoint | undefined;
  /** "PRIMARY" when absent; anything else is a side branch. */
  readonly branchKind?: string | undefined;
  /** The source's branches stand side by side. */
  readonly alignAllBranches?: boolean | undefined;
  readonly approvalSource?: boolean | undefined;
  readonly controlPort?: string | undefined;
  readonly sharedSourceTrunk?: boolean | undefined;
}

export interface OrchestrationLayoutRequest {
  readonly nodes: readonly OrchestrationLayoutNode[];
  readonly edges: readonly OrchestrationLayoutEdge[];
  readonly scope: "ALL" | "SELECTION" | "INSERTED_SUBGRAPH";
  readonly scopeNodeIds: readonly string[];
  readonly direction: OrchestrationLayoutDirection;
  readonly spacing: { readonly node: number; readonly layer: number; readonly clearance: number };
  /** Comes back in the result, which is dropped when the graph has changed since. */
  readonly graphDigest: string;
}

export type OrchestrationLayoutFailureCode =
  | "CANCELLED"
  | "LIMIT_EXCEEDED"
  | "INVALID_GRAPH"
  | "CYCLE"
  | "CONSTRAINT_CONFLICT"
  | "GROUP_BOUNDS_CONFLICT";

export interface OrchestrationLayoutSuccess {
  readonly ok: true;
  readonly graphDigest: string;
  /** Of the nodes that move. */
  readonly positions: Readonly<Record<string, OrchestrationPoint>>;
  readonly movedNodeIds: readonly string[];
  /** Of the groups that change their size. */
  readonly groupSizes?: Readonly<Record<string, Size>>;
}

export interface OrchestrationLayoutFailure {
  readonly ok: false;
  readonly graphDigest: string;
  readonly code: OrchestrationLayoutFailureCode;
  readonly nodeIds: readonly string[];
}

export type OrchestrationLayoutResult = OrchestrationLayoutSuccess | OrchestrationLayoutFailure;

/** Asked again and again during a layout; true once nobody wants its result any more. */
export type IsCancelled = () => boolean;

/** A stored graph fits, also with the ways between its members that lead out of a group and back. */
export const OrchestrationLayoutLimits = { nodes: 1000, edges: 10_000, coordinate: 1_000_000 } as const;

export const compareLayoutIds = (one: string, other: string): number =>
  one < other ? -1 : one > other ? 1 : 0;

export const compareInEnglish = new Intl.Collator("en").compare;

export const isBoundedCoordinate = (value: number): boolean =>
  Number.isFinite(value) && Math.abs(value) <= OrchestrationLayoutLimits.coordinate;

export const isInBounds = ({ x, y, width, height }: Rectangle): boolean =>
  [x, y, x + width, y + height].every(isBoundedCoordinate);

export const rectanglesConflict = (one: Rectangle, other: Rectangle, clearance: number): boolean =>
  one.x < other.x + other.width + clearance &&
  one.x + one.width + clearance > other.x &&
  one.y < other.y + other.height + clearance &&
  one.y + one.height + clearance > other.y;

/** Which members of a rectangle lie along the flow and which across it. */
export const axesOf = (direction: OrchestrationLayoutDirection) =>
  direction === "DOWN"
    ? ({ flow: "y", cross: "x", flowExtent: "height", crossExtent: "width" } as const)
    : ({ flow: "x", cross: "y", flowExtent: "width", crossExtent: "height" } as const);

export type Axes = ReturnType<typeof axesOf>;

export const pointOn = (axes: Axes, flow: number, cross: number): OrchestrationPoint =>
  axes.flow === "x" ? { x: flow, y: cross } : { x: cross, y: flow };

export const nodeGapOf = ({ spacing }: OrchestrationLayoutRequest): number =>
  Math.max(spacing.node, spacing.clearance);

export const isPrimary = ({ branchKind }: OrchestrationLayoutEdge): boolean =>
  branchKind === undefined || branchKind === "PRIMARY";

export const layoutFailure = (
  { graphDigest }: OrchestrationLayoutRequest,
  code: OrchestrationLayoutFailureCode,
  nodeIds: readonly string[] = [],
): OrchestrationLayoutFailure => ({
  ok: false,
  graphDigest,
  code,
  nodeIds: nodeIds.toSorted(compareLayoutIds),
});

/** Keeps of the positions those that differ from the request's. */
export function layoutSuccess(
  { graphDigest, nodes }: OrchestrationLayoutRequest,
  positions: ReadonlyMap<string, OrchestrationPoint>,
  groupSizes?: Readonly<Record<string, Size>>,
): OrchestrationLayoutSuccess {
  const moved = nodes.flatMap(({ id, x, y }) => {
    const position = positions.get(id);
    return position && (position.x !== x || position.y !== y) ? [[id, position] as const] : [];
  });
  return {
    ok: true,
    graphDigest,
    positions: Object.fromEntries(moved),
    movedNodeIds: moved.map(([id]) => id).sort(compareLayoutIds),
    ...(groupSizes && Object.keys(groupSizes).length > 0 && { groupSizes }),
  };
}

/** The nodes where a result puts them. */
export const placedNodes = <Node extends OrchestrationLayoutNode>(
  nodes: readonly Node[],
  { positions }: OrchestrationLayoutSuccess,
): Node[] =>
  nodes.map((node) => (Object.hasOwn(positions, node.id) ? { ...node, ...positions[node.id] } : node));
