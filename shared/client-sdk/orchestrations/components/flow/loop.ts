import {
  anyInput,
  dataOutput,
  errorMode,
  errorOutput,
  hidden,
  type OrchestrationComponent,
} from "../component.ts";

/**
 * Repeats the nodes that stand in it. They begin where no edge of the body enters; the node `exit_node_id` ends an
 * iteration. Within it, `loop.item`, `loop.index`, `loop.inputs`, `loop.state` and `loop.result` can be used.
 * The defaults are those of version 2: an older configuration has to be migrated before they apply.
 */
export const loop: OrchestrationComponent = {
  key: "native.loop",
  name: "循环",
  description: "对集合中的每一项，或在条件满足之前，重复执行一组节点。",
  category: "流程控制",
  glyph: "循",
  role: "step",
  isContainer: true,
  inputs: anyInput,
  outputs: [
    { ...dataOutput("out"), types: [] },
    hidden(dataOutput("items", { type: "array" })),
    hidden(dataOutput("last")),
    errorOutput,
  ],
  fields: {
    loop_mode: { type: "string", enum: ["COLLECTION", "CONDITION"], default: "COLLECTION" },
    collection: {
      type: "array",
      default: [],
      mandatory: true,
      visibleWhen: { field: "loop_mode", in: ["COLLECTION"] },
    },
    exit_expression: {
      type: "string",
      default: "",
      mandatory: { field: "loop_mode", in: ["CONDITION"] },
    },
    body_mode: { type: "string", enum: ["INLINE"], default: "INLINE" },
    body_group_id: { type: "string" },
    exit_node_id: { type: "string" },
    initial_state: { type: "object", default: {} },
    state_mapping: { type: "object", default: {} },
    result_mode: { type: "string", enum: ["AUTO", "ALL", "LAST", "LEGACY"], default: "AUTO" },
    result_mapping: { type: "object", default: {} },
    max_iterations: { type: "integer", minimum: 1, maximum: 100_000, default: 1000 },
    parallelism: { type: "integer", minimum: 1, maximum: 50, default: 4 },
    interval_seconds: { type: "number", minimum: 0, maximum: 86_400 },
    loop_config_version: { type: "integer", default: 2 },
    loop_migration: { type: "object" },
    errorMode,
  },
  normalizationDefaults: { result_mode: "LEGACY" },
};
