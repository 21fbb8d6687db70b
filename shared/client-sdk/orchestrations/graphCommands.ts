/*
 * Describes the edits of a graph as one union whose members are told apart by `type`, and limits
 * how many fit in a batch. Everything except MAX_BATCH_COMMANDS is a type and leaves nothing at
 * run time. Code that switches on `type` gets the matching payload, so a new kind of edit starts
 * as a new member here.
 */
import type { ValueRecord } from "../validation/values.ts";
import type {
  OrchestrationEdge,
  OrchestrationLayoutDirection,
  OrchestrationNode,
  OrchestrationPoint,
  OrchestrationViewport,
} from "./graph.ts";

/**
 * A draft is a whole node, so whoever makes the command already chooses its id, position and
 * flags.
 */
export type OrchestrationNodeDraft = OrchestrationNode;

/** Each edit of a graph. Editor and control plane apply it with `applyGraphCommand`. */
export type OrchestrationGraphCommand =
  | { readonly type: "ADD_NODE"; readonly node: OrchestrationNodeDraft }
  | {
      readonly type: "ADD_CONNECTED_NODE";
      readonly node: OrchestrationNodeDraft;
      readonly edge: OrchestrationEdge;
    }
  | { readonly type: "ADD_EDGE"; readonly edge: OrchestrationEdge }
  | {
      /**
       * Names ports and mapping but no nodes: this command can't say that an edge should join
       * other nodes.
       */
      readonly type: "UPDATE_EDGE";
      readonly edgeId: string;
      readonly sourcePort: string;
      readonly targetPort: string;
      readonly mapping?: ValueRecord;
    }
  | { readonly type: "UPDATE_NODE"; readonly nodeId: string; readonly config: ValueRecord }
  | {
      readonly type: "REPLACE_NODE_COMPONENT";
      readonly nodeId: string;
      readonly targetComponentKey: string;
    }
  | { readonly type: "DELETE_EDGES"; readonly edgeIds: readonly string[] }
  | {
      /**
       * COPY_NODES lists node ids, while PASTE_NODES below brings just an offset, so what to paste
       * has to be remembered between the two.
       */
      readonly type: "SELECT_NODES" | "COPY_NODES" | "DELETE_NODES";
      readonly nodeIds: readonly string[];
    }
  | {
      readonly type: "MOVE_NODES";
      readonly positions: Readonly<Record<string, OrchestrationPoint>>;
      readonly layoutDirection?: OrchestrationLayoutDirection;
    }
  | { readonly type: "SET_VIEWPORT"; readonly viewport: OrchestrationViewport }
  | { readonly type: "SNAP_NODES"; readonly nodeIds: readonly string[]; readonly gridSize: number }
  | {
      readonly type: "GROUP_NODES";
      readonly nodeIds: readonly string[];
      readonly label: string;
      /** The new group's. */
      readonly groupId?: string;
    }
  | { readonly type: "UNGROUP_NODES"; readonly groupIds: readonly string[] }
  | { readonly type: "SET_FROZEN"; readonly nodeIds: readonly string[]; readonly frozen: boolean }
  | { readonly type: "SET_MINIMIZED"; readonly nodeIds: readonly string[]; readonly minimized: boolean }
  | { readonly type: "PASTE_NODES"; readonly offset: OrchestrationPoint }
  | {
      readonly type: "REPLACE_GRAPH";
      readonly nodes: readonly OrchestrationNodeDraft[];
      readonly edges: readonly OrchestrationEdge[];
      readonly viewport: OrchestrationViewport;
    }
  | { readonly type: "UNDO_GRAPH" }
  | { readonly type: "REDO_GRAPH" };

/**
 * Taken from the union, so it follows when a member is added or removed.
 */
export type GraphCommandType = OrchestrationGraphCommand["type"];

/** One batch holds at most this many commands. */
export const MAX_BATCH_COMMANDS = 500;
