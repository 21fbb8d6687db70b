import * as z from "zod/mini";
import { boundedJsonRecord } from "../validation/boundedJson.ts";
import { parse, withCode, type Schema } from "../validation/parse.ts";
import { boundedString, compact, integer, list, parsedBy, uniqueBy, uuid } from "../validation/schemas.ts";
import { isRecord, isString } from "../validation/values.ts";
import type { GraphCommandType, OrchestrationGraphCommand, OrchestrationNodeDraft } from "./graphCommands.ts";
import { MAX_GRAPH_EDGES, MAX_GRAPH_NODES, type OrchestrationPoint } from "./graph.ts";
import {
  absentIfNull,
  componentKey,
  CONFIGURATION_DEPTH,
  edgesEndAtNodes,
  edgeSchema,
  idList,
  jsonRecord,
  layoutDirection,
  ORCHESTRATION_RESPONSE_INVALID,
  pointSchema,
  viewportSchema,
} from "./recordRules.ts";

export const COMMAND_INVALID = "DESKTOP_ORCHESTRATION_COMMAND_INVALID";
const MAX_MOVED_NODES = 500;

const configuration = withCode(
  parsedBy((value) => boundedJsonRecord(value, COMMAND_INVALID, { maxDepth: CONFIGURATION_DEPTH })),
  COMMAND_INVALID,
);

const draftSchema: Schema<OrchestrationNodeDraft> = /* @__PURE__ */ z.lazy(() =>
  compact(
    z.object({
      id: uuid,
      componentKey,
      position: pointSchema,
      config: configuration,
      groupId: absentIfNull(uuid),
      frozen: z.boolean(),
      minimized: z.boolean(),
    }),
  ),
);

const positions: Schema<Record<string, OrchestrationPoint>> = /* @__PURE__ */ z.lazy(() =>
  z.pipe(
    withCode(
      z.custom<Record<string, unknown>>(
        (value) => isRecord(value) && Object.keys(value).length <= MAX_MOVED_NODES,
      ),
      COMMAND_INVALID,
    ) as z.ZodMiniType<Record<string, unknown>>,
    z.record(uuid as z.ZodMiniType<string, string>, pointSchema),
  ),
);

const selection = { nodeIds: idList };
const none = {};

/** By type; the type itself is added to each. */
const commandSchemas = () => {
  const edge = edgeSchema(false);
  const fields = {
    ADD_NODE: { node: draftSchema },
    ADD_CONNECTED_NODE: { node: draftSchema, edge },
    ADD_EDGE: { edge },
    UPDATE_EDGE: {
      edgeId: uuid,
      sourcePort: boundedString(80, 1),
      targetPort: boundedString(80, 1),
      mapping: z.optional(jsonRecord(false)),
    },
    UPDATE_NODE: { nodeId: uuid, config: configuration },
    REPLACE_NODE_COMPONENT: { nodeId: uuid, targetComponentKey: componentKey },
    DELETE_EDGES: { edgeIds: idList },
    SELECT_NODES: selection,
    COPY_NODES: selection,
    DELETE_NODES: selection,
    MOVE_NODES: { positions, layoutDirection: absentIfNull(layoutDirection) },
    SET_VIEWPORT: { viewport: viewportSchema },
    SNAP_NODES: { gridSize: withCode(integer(1, 200), COMMAND_INVALID), ...selection },
    GROUP_NODES: { ...selection, label: boundedString(120, 1), groupId: absentIfNull(uuid) },
    UNGROUP_NODES: { groupIds: idList },
    SET_FROZEN: { ...selection, frozen: z.boolean() },
    SET_MINIMIZED: { ...selection, minimized: z.boolean() },
    PASTE_NODES: { offset: pointSchema },
    REPLACE_GRAPH: {
      nodes: list(draftSchema, MAX_GRAPH_NODES).check(uniqueBy(({ id }) => id)),
      edges: list(edge, MAX_GRAPH_EDGES).check(uniqueBy(({ id }) => id)),
      viewport: viewportSchema,
    },
    UNDO_GRAPH: none,
    REDO_GRAPH: none,
  } satisfies Record<GraphCommandType, z.core.$ZodShape>;
  return new Map(Object.entries(fields).map(([type, shape]) => [type, compact(z.object(shape))]));
};

let schemas: ReturnType<typeof commandSchemas> | undefined;

/** A command within all limits, with its own fields only. Shared by the host and the control plane. */
export function graphCommand(value: unknown): OrchestrationGraphCommand {
  const type = isRecord(value) ? value["type"] : undefined;
  if (!isString(type) || type.length < 1 || type.length > 40) throw new Error(ORCHESTRATION_RESPONSE_INVALID);
  schemas ??= commandSchemas();
  const schema = schemas.get(type);
  if (!schema) throw new Error(COMMAND_INVALID);
  const fields = parse(schema, value, ORCHESTRATION_RESPONSE_INVALID);
  const command = { type, ...fields } as OrchestrationGraphCommand;
  if (command.type === "REPLACE_GRAPH" && !edgesEndAtNodes(command)) throw new Error(COMMAND_INVALID);
  return command;
}
