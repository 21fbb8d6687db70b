/*
 * Translates the fields of a submitted canvas form into one graph command. A table maps form names
 * to builders; canvasCommand looks the name up, runs the builder and returns the command without
 * applying it. Builders read through the form field helpers, so a missing required field throws
 * before there is a command. Ids for new nodes, edges and groups are made here, which means that
 * building from the same form twice gives different ids.
 */
import type { OrchestrationNode, OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import {
  allValues,
  flagField,
  jsonRecordField,
  numberField,
  optionalText,
  requiredText,
} from "./formFields.ts";

const GRID_SIZE = 24;
/** How far a copy stands from its original. */
export const COPY_OFFSET: OrchestrationPoint = { x: 40, y: 40 };
/**
 * Goes with the edge of a node that is added already connected. The plain add-edge form sends no
 * mapping at all.
 */
const EMPTY_MAPPING = { kind: "FIELD", sourcePath: "", targetPath: "", expression: "", transform: "NONE" };

const newNode = (form: FormData, position: OrchestrationPoint): OrchestrationNode => ({
  id: crypto.randomUUID(),
  componentKey: requiredText(form, "componentKey"),
  position,
  config: {},
  frozen: false,
  minimized: false,
});

/**
 * A coordinate that is absent, blank or not a number becomes 0.
 */
const pointIn = (form: FormData): OrchestrationPoint => ({
  x: numberField(form, "x"),
  y: numberField(form, "y"),
});

/**
 * The form repeats the nodeId key once per node. Blank entries are dropped, and a form without the
 * key gives an empty list, not an error.
 */
const nodeIds = (form: FormData) => allValues(form, "nodeId");

/** Without a place, new nodes fill rows of three. */
function addNode(form: FormData): OrchestrationGraphCommand {
  // The index counts from 0 and is 0 when absent. Index 4 falls in column 4 % 3 = 1 and row
  // floor(4 / 3) = 1, so x is 80 + 380 = 460 and y is 80 + 180 = 260. x and y fall back
  // separately, so a form may give just one of them.
  const index = numberField(form, "nodeIndex");
  const position = {
    x: numberField(form, "x", 80 + (index % 3) * 380),
    y: numberField(form, "y", 80 + Math.floor(index / 3) * 180),
  };
  return { type: "ADD_NODE", node: newNode(form, position) };
}

function addConnectedNode(form: FormData): OrchestrationGraphCommand {
  // The node is made first because the edge must point at its fresh id. In this form, nodeId names
  // the existing node that the edge starts from.
  const node = newNode(form, pointIn(form));
  const edge = {
    id: crypto.randomUUID(),
    sourceNodeId: requiredText(form, "nodeId"),
    sourcePort: requiredText(form, "sourcePort"),
    targetNodeId: node.id,
    targetPort: requiredText(form, "targetPort"),
    mapping: EMPTY_MAPPING,
  };
  // Node and edge travel in a single command, so the caller has no state in between where the node
  // stands unconnected.
  return { type: "ADD_CONNECTED_NODE", node, edge };
}

/** What each form of the canvas does to the graph. */
const canvasCommands = {
  "add-node": addNode,
  "add-connected-node": addConnectedNode,
  "add-edge": (form) => ({
    type: "ADD_EDGE",
    edge: {
      id: crypto.randomUUID(),
      sourceNodeId: requiredText(form, "nodeId"),
      sourcePort: optionalText(form, "sourcePort") || "out",
      targetNodeId: requiredText(form, "targetNodeId"),
      targetPort: optionalText(form, "targetPort") || "in",
    },
  }),
  "update-edge": (form) => ({
    type: "UPDATE_EDGE",
    edgeId: requiredText(form, "edgeId"),
    sourcePort: requiredText(form, "sourcePort"),
    targetPort: requiredText(form, "targetPort"),
    ...(form.has("mapping") && { mapping: jsonRecordField(form, "mapping") }),
  }),
  "update-node": (form) => ({
    type: "UPDATE_NODE",
    nodeId: requiredText(form, "nodeId"),
    config: jsonRecordField(form, "config"),
  }),
  "replace-node-component": (form) => ({
    type: "REPLACE_NODE_COMPONENT",
    nodeId: requiredText(form, "nodeId"),
    targetComponentKey: requiredText(form, "targetComponentKey"),
  }),
  "delete-edge": (form) => ({ type: "DELETE_EDGES", edgeIds: [requiredText(form, "edgeId")] }),
  "move-node": (form) => ({
    type: "MOVE_NODES",
    positions: { [requiredText(form, "nodeId")]: pointIn(form) },
  }),
  "set-viewport": (form) => ({
    type: "SET_VIEWPORT",
    viewport: { ...pointIn(form), zoom: numberField(form, "zoom", 1) },
  }),
  // Undo and redo read nothing from the form; which step they concern is left to whoever applies
  // the command.
  undo: () => ({ type: "UNDO_GRAPH" }),
  redo: () => ({ type: "REDO_GRAPH" }),
  "paste-nodes": () => ({ type: "PASTE_NODES", offset: COPY_OFFSET }),
  "delete-node": (form) => ({ type: "DELETE_NODES", nodeIds: [requiredText(form, "nodeId")] }),
  "delete-nodes": (form) => ({ type: "DELETE_NODES", nodeIds: nodeIds(form) }),
  "select-nodes": (form) => ({ type: "SELECT_NODES", nodeIds: nodeIds(form) }),
  "snap-nodes": (form) => ({ type: "SNAP_NODES", nodeIds: nodeIds(form), gridSize: GRID_SIZE }),
  "group-nodes": (form) => ({
    type: "GROUP_NODES",
    nodeIds: nodeIds(form),
    label: optionalText(form, "label") || "Group",
    groupId: crypto.randomUUID(),
  }),
  "ungroup-nodes": (form) => ({ type: "UNGROUP_NODES", groupIds: nodeIds(form) }),
  "copy-nodes": (form) => ({ type: "COPY_NODES", nodeIds: nodeIds(form) }),
  "set-frozen": (form) => ({
    type: "SET_FROZEN",
    nodeIds: [requiredText(form, "nodeId")],
    frozen: flagField(form, "value"),
  }),
  "set-minimized": (form) => ({
    type: "SET_MINIMIZED",
    nodeIds: [requiredText(form, "nodeId")],
    minimized: flagField(form, "value"),
  }),
} satisfies Record<string, (form: FormData) => OrchestrationGraphCommand>;

/**
 * Derived from the table's keys. The table uses satisfies instead of a type annotation so that
 * these literal names survive.
 */
export type CanvasCommandName = keyof typeof canvasCommands;

/**
 * Checks own keys only: with the in operator, inherited names such as "constructor" would pass and
 * then be called as builders.
 */
export const isCanvasCommand = (name: string): name is CanvasCommandName =>
  Object.hasOwn(canvasCommands, name);

/**
 * Throws for a name outside the table. Callers that also handle other forms have to ask
 * isCanvasCommand first, as submitGraphForm does.
 */
export function canvasCommand(name: string, form: FormData): OrchestrationGraphCommand {
  if (!isCanvasCommand(name)) throw new Error("DESKTOP_ORCHESTRATION_COMMAND_UNSUPPORTED");
  return canvasCommands[name](form);
}
