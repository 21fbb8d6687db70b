import type {
  OrchestrationEdge,
  OrchestrationLayoutDirection,
  OrchestrationNode,
  OrchestrationPoint,
  OrchestrationViewport,
} from "./graph.ts";
import type { ValueRecord } from "../validation/values.ts";

/** A node as an edit describes it: its configuration holds real values, never a mask. */
export type OrchestrationNodeDraft = OrchestrationNode;

interface NodeSelection<Type extends string> {
  readonly type: Type;
  readonly nodeIds: readonly string[];
}

/** Every edit of a graph is one or more of these. `applyGraphCommand` in `graphEdits.ts` says what each does. */
export type OrchestrationGraphCommand =
  | { readonly type: "ADD_NODE"; readonly node: OrchestrationNodeDraft }
  | {
      readonly type: "ADD_CONNECTED_NODE";
      readonly node: OrchestrationNodeDraft;
      readonly edge: OrchestrationEdge;
    }
  | { readonly type: "ADD_EDGE"; readonly edge: OrchestrationEdge }
  | {
      readonly type: "UPDATE_EDGE";
      readonly edgeId: string;
      readonly sourcePort: string;
      readonly targetPort: string;
      /** Without one, the edge keeps its own. */
      readonly mapping?: ValueRecord | undefined;
    }
  /** `config` is the whole new configuration. */
  | { readonly type: "UPDATE_NODE"; readonly nodeId: string; readonly config: ValueRecord }
  | {
      readonly type: "REPLACE_NODE_COMPONENT";
      readonly nodeId: string;
      readonly targetComponentKey: string;
    }
  | { readonly type: "DELETE_EDGES"; readonly edgeIds: readonly string[] }
  | NodeSelection<"SELECT_NODES">
  /** Into the caller's copy buffer of this orchestration, which the control plane keeps. */
  | NodeSelection<"COPY_NODES">
  | NodeSelection<"DELETE_NODES">
  | {
      readonly type: "MOVE_NODES";
      readonly positions: Readonly<Record<string, OrchestrationPoint>>;
      readonly layoutDirection?: OrchestrationLayoutDirection | undefined;
    }
  | { readonly type: "SET_VIEWPORT"; readonly viewport: OrchestrationViewport }
  | (NodeSelection<"SNAP_NODES"> & { readonly gridSize: number })
  | (NodeSelection<"GROUP_NODES"> & { readonly label: string; readonly groupId?: string | undefined })
  | { readonly type: "UNGROUP_NODES"; readonly groupIds: readonly string[] }
  | (NodeSelection<"SET_FROZEN"> & { readonly frozen: boolean })
  | (NodeSelection<"SET_MINIMIZED"> & { readonly minimized: boolean })
  | { readonly type: "PASTE_NODES"; readonly offset: OrchestrationPoint }
  | {
      readonly type: "REPLACE_GRAPH";
      readonly nodes: readonly OrchestrationNodeDraft[];
      readonly edges: readonly OrchestrationEdge[];
      readonly viewport: OrchestrationViewport;
    }
  | { readonly type: "UNDO_GRAPH" }
  | { readonly type: "REDO_GRAPH" };

export type GraphCommandType = OrchestrationGraphCommand["type"];
export type GraphCommandOf<Type extends GraphCommandType> = Extract<
  OrchestrationGraphCommand,
  { readonly type: Type }
>;

/** One batch holds at most this many commands. */
export const MAX_BATCH_COMMANDS = 500;
