/*
 * Declares a step that emits sample data and infers the schema of its single port from that data,
 * so what the port describes follows the configuration.
 */
import { valueAt } from "../../../validation/values.ts";
import { inferSchemaFromSample } from "../../valueSchemas.ts";
import { anyInput, dataOutput, type FieldCondition, type OrchestrationComponent } from "../component.ts";

const isLookup: FieldCondition = { field: "executionMode", in: ["lookup"] };

export const mockData: OrchestrationComponent = {
  key: "native.mock-data",
  name: "模拟数据",
  description: "生成用于流程设计和调试的模拟数据。",
  category: "数据处理",
  glyph: "样",
  role: "step",
  inputs: anyInput,
  outputs: [
    dataOutput("out", ({ data, executionMode }) => {
      const schema = inferSchemaFromSample(executionMode === "lookup" ? valueAt(data, "records") : data);
      // A lookup gives one record, so the item schema is taken: with `{ records: [{ id: 1 }] }`
      // the port describes the record, not the array around it. Without an item schema it falls
      // back to `any`.
      return executionMode === "lookup" ? (schema.items ?? { type: "any" }) : schema;
    }),
  ],
  fields: {
    mockMode: { type: "string", enum: ["object", "array", "text"], default: "object" },
    data: { default: {} },
    editorMode: { type: "string", enum: ["structured", "json"], default: "structured" },
    /** "lookup" gives the one of `data.records` whose `lookupMatchField` equals `lookupValue`. */
    executionMode: { type: "string", enum: ["fixed", "lookup"] },
    lookupMatchField: { type: "string", mandatory: true, visibleWhen: isLookup },
    lookupValue: { type: "string", mandatory: true, visibleWhen: isLookup },
  },
  normalizationDefaults: { executionMode: "fixed" },
};
