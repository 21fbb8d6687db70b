/*
 * Turns untyped payload values into graph commands and their parts: nodes, edges, points and
 * viewports. A command's type picks a row of commandFields, whose keys say which fields belong to
 * it and whose readers check them. The readers build new objects from the fields they know, so
 * anything else in a node, an edge or a command is left behind. Larger readers call the smaller
 * ones, and a refusal anywhere inside ends the whole command.
 */
import type {
  GraphCommandType,
  OrchestrationGraphCommand,
  OrchestrationNodeDraft,
} from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import {
  MAX_GRAPH_EDGES,
  MAX_GRAPH_NODES,
  type OrchestrationEdge,
  type OrchestrationViewport,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import { boundedJsonRecord } from "@corvane/client-sdk/validation/boundedJson.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  readBoolean,
  readField,
  readFiniteNumber,
  readNonNegativeInteger,
  readOneOf,
  readRecord,
  readString,
  readStringArrayAllowEmpty,
  refusePayload,
} from "../ipc/payload.ts";
import { assertOrchestrationGraphFields } from "./graphFields.ts";

/**
 * Shared by new nodes and UPDATE_NODE, so that a configuration accepted when a node is added is
 * not too deep when it is updated.
 */
const CONFIGURATION_DEPTH = 32;
const MAX_MOVED_NODES = 500;

/**
 * Wraps the bare value in a record, because readOneOf looks its value up by key.
 */
export const readOrchestrationLayoutDirection = (value: unknown) =>
  readOneOf({ value }, "value", ["DOWN", "RIGHT"]);

export function readOrchestrationStringArray(payload: unknown, key: string): string[] {
  const texts = readStringArrayAllowEmpty(payload, key, 500);
  // Each text needs 1 to 200 characters. One empty text refuses the whole list.
  return texts.every(({ length }) => length >= 1 && length <= 200) ? texts : refusePayload();
}

export function readOrchestrationPoint(value: unknown): { readonly x: number; readonly y: number } {
  const record = readRecord(value);
  assertOrchestrationGraphFields(record, ["x", "y"]);
  return { x: readFiniteNumber(record, "x"), y: readFiniteNumber(record, "y") };
}

/**
 * Without maxDepth, as for an edge's mapping, the depth is left to boundedJsonRecord.
 */
export const readJsonRecord = (payload: unknown, key: string, maxDepth?: number): ValueRecord =>
  boundedJsonRecord(readField(payload, key), "IPC_PAYLOAD_INVALID", { maxDepth });

/**
 * True even for a key whose value is undefined, so such a key reaches its reader instead of
 * counting as absent. Senders have to leave the key out.
 */
const hasKey = (record: ValueRecord, key: string) => Object.hasOwn(record, key);

export function readOrchestrationViewport(value: unknown): OrchestrationViewport {
  const record = readRecord(value);
  assertOrchestrationGraphFields(record, ["x", "y", "zoom"]);
  return {
    x: readFiniteNumber(record, "x"),
    y: readFiniteNumber(record, "y"),
    zoom: readFiniteNumber(record, "zoom"),
    ...(hasKey(record, "layoutDirection") && {
      layoutDirection: readOrchestrationLayoutDirection(record["layoutDirection"]),
    }),
  };
}

export function readOrchestrationNodeDraft(value: unknown): OrchestrationNodeDraft {
  const record = readRecord(value);
  assertOrchestrationGraphFields(record, ["id", "componentKey", "position", "config"]);
  // Null and undefined both mean no group here, and the result then has no groupId key. Any other
  // value must be readable as a string.
  const groupId = record["groupId"] ?? undefined;
  // Absent frozen and minimized become false, so a draft that was read has both flags set.
  return {
    id: readString(record, "id"),
    componentKey: readString(record, "componentKey"),
    position: readOrchestrationPoint(record["position"]),
    config: readJsonRecord(record, "config", CONFIGURATION_DEPTH),
    ...(groupId !== undefined && { groupId: readString(record, "groupId") }),
    frozen: hasKey(record, "frozen") && readBoolean(record, "frozen"),
    minimized: hasKey(record, "minimized") && readBoolean(record, "minimized"),
  };
}

const edgeTexts = ["id", "sourceNodeId", "sourcePort", "targetNodeId", "targetPort"] as const;

export function readOrchestrationEdge(value: unknown): OrchestrationEdge {
  const record = readRecord(value);
  assertOrchestrationGraphFields(record, edgeTexts);
  const texts = Object.fromEntries(edgeTexts.map((key) => [key, readString(record, key)]));
  return {
    ...(texts as Record<(typeof edgeTexts)[number], string>),
    ...(hasKey(record, "mapping") && { mapping: readJsonRecord(record, "mapping") }),
  };
}

function readPositions(payload: unknown, key: string): ValueRecord {
  const positions = Object.entries(readRecord(readField(payload, key)));
  // Checked before any point is read: 500 moved nodes pass, 501 are refused.
  if (positions.length > MAX_MOVED_NODES) refusePayload();
  return Object.fromEntries(positions.map(([id, point]) => [id, readOrchestrationPoint(point)]));
}

/**
 * Takes the record and the key, not the value, so that payload readers such as readString fit the
 * table as they are. The helpers each and listOf adapt readers that take a bare value.
 */
type FieldReader = (record: ValueRecord, key: string) => unknown;

const each =
  (read: (value: unknown) => unknown): FieldReader =>
  (record, key) =>
    read(record[key]);

const listOf =
  (read: (value: unknown) => unknown, max: number): FieldReader =>
  (record, key) => {
    const items = record[key];
    // The length is tested first, so an oversized list is refused without reading its items.
    return Array.isArray(items) && items.length <= max ? items.map((item) => read(item)) : refusePayload();
  };

const node = each(readOrchestrationNodeDraft);
const edge = each(readOrchestrationEdge);
const viewport = each(readOrchestrationViewport);
const ids = readOrchestrationStringArray;
const selection = { nodeIds: ids };

/**
 * Every command type needs a row, or this doesn't compile. A field listed here is required unless
 * optionalFields names it, and an empty row, as for UNDO_GRAPH, means that only the type is kept.
 */
const commandFields: Readonly<Record<GraphCommandType, Readonly<Record<string, FieldReader>>>> = {
  ADD_NODE: { node },
  ADD_CONNECTED_NODE: { node, edge },
  ADD_EDGE: { edge },
  UPDATE_EDGE: {
    edgeId: readString,
    sourcePort: readString,
    targetPort: readString,
    mapping: (record, key) => readJsonRecord(record, key),
  },
  UPDATE_NODE: {
    nodeId: readString,
    config: (record, key) => readJsonRecord(record, key, CONFIGURATION_DEPTH),
  },
  REPLACE_NODE_COMPONENT: { nodeId: readString, targetComponentKey: readString },
  DELETE_EDGES: { edgeIds: ids },
  SELECT_NODES: selection,
  COPY_NODES: selection,
  DELETE_NODES: selection,
  MOVE_NODES: { positions: readPositions, layoutDirection: each(readOrchestrationLayoutDirection) },
  SET_VIEWPORT: { viewport },
  SNAP_NODES: { ...selection, gridSize: readNonNegativeInteger },
  GROUP_NODES: { ...selection, label: readString, groupId: readString },
  UNGROUP_NODES: { groupIds: ids },
  SET_FROZEN: { ...selection, frozen: readBoolean },
  SET_MINIMIZED: { ...selection, minimized: readBoolean },
  PASTE_NODES: { offset: each(readOrchestrationPoint) },
  REPLACE_GRAPH: {
    nodes: listOf(readOrchestrationNodeDraft, MAX_GRAPH_NODES),
    edges: listOf(readOrchestrationEdge, MAX_GRAPH_EDGES),
    viewport,
  },
  UNDO_GRAPH: {},
  REDO_GRAPH: {},
};

/**
 * These names hold for all commands at once. At present mapping belongs to UPDATE_EDGE,
 * layoutDirection to MOVE_NODES and groupId to GROUP_NODES, so a new command that requires one of
 * them can't reuse its name.
 */
const optionalFields = ["mapping", "layoutDirection", "groupId"];

/** `index` is the command's position in its batch, which an error message names. */
export function readOrchestrationGraphCommand(value: unknown, index?: number): OrchestrationGraphCommand {
  const record = readRecord(value);
  const type = readString(record, "type") as GraphCommandType;
  // The cast above proves nothing until this test. Looking at own keys only keeps inherited names
  // such as "toString" from passing as commands.
  if (!Object.hasOwn(commandFields, type)) return refusePayload();
  // Drops optional fields that are absent and keeps required ones for the assertion below.
  // GROUP_NODES without a groupId leaves nodeIds and label, and label stays in the list even when
  // it is missing.
  const fields = Object.entries(commandFields[type]).filter(
    ([key]) => hasKey(record, key) || !optionalFields.includes(key),
  );
  // Compares the index with undefined, because the first command of a batch has index 0 and must
  // still be named.
  const context =
    type === "REPLACE_GRAPH"
      ? { commandType: type, ...(index !== undefined && { commandIndex: index }) }
      : {};
  assertOrchestrationGraphFields(
    record,
    fields.map(([key]) => key),
    context,
  );
  return {
    type,
    ...Object.fromEntries(fields.map(([key, read]) => [key, read(record, key)])),
  } as OrchestrationGraphCommand;
}
