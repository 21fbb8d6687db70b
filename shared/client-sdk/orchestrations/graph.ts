import { isFilledText, type ValueRecord } from "../validation/values.ts";

export const MAX_GRAPH_NODES = 500;
export const MAX_GRAPH_EDGES = 2000;

export interface OrchestrationPoint {
  readonly x: number;
  readonly y: number;
}

export type OrchestrationLayoutDirection = "DOWN" | "RIGHT";

export interface OrchestrationViewport extends OrchestrationPoint {
  readonly zoom: number;
  readonly layoutDirection?: OrchestrationLayoutDirection | undefined;
}

export interface OrchestrationNode {
  readonly id: string;
  readonly componentKey: string;
  readonly position: OrchestrationPoint;
  readonly config: ValueRecord;
  /** The group or loop that the node stands in. */
  readonly groupId?: string | undefined;
  readonly frozen: boolean;
  readonly minimized: boolean;
}

export interface OrchestrationEdge {
  readonly id: string;
  readonly sourceNodeId: string;
  readonly sourcePort: string;
  readonly targetNodeId: string;
  readonly targetPort: string;
  readonly mapping?: ValueRecord | undefined;
}

export interface OrchestrationDefinition {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  /** Each write names the version that it was made on. */
  readonly version: number;
  readonly nodes: readonly OrchestrationNode[];
  readonly edges: readonly OrchestrationEdge[];
  readonly selectedNodeIds: readonly string[];
  readonly viewport: OrchestrationViewport;
  /** Steps of the reader's own that are the latest in the history, which is common to all. */
  readonly undoCount: number;
  readonly redoCount: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** What the rules of a graph read of its nodes and edges. */
export type GraphNode = Pick<OrchestrationNode, "id" | "componentKey" | "config" | "groupId">;
export type GraphEdge = Omit<OrchestrationEdge, "id"> & { readonly id?: string };
export interface OrchestrationGraph {
  readonly nodes: readonly GraphNode[];
  readonly edges: readonly GraphEdge[];
}

/** The orchestration that the node calls, unless that depends on the run. */
export function calledOrchestration({
  componentKey,
  config,
}: Pick<GraphNode, "componentKey" | "config">): string | undefined {
  const id = config["orchestration_id"];
  return componentKey === "native.orchestration" && isFilledText(id) && !id.includes("{{") ? id : undefined;
}
