/*
 * Declares one step that either retrieves from a knowledge base or writes files into it, as
 * `operation` says. The base is mandatory for both. Retrieval shows the query, `topK`, `threshold`
 * and `filters`; writing shows the source files and `metadata`. Both share the same list port.
 */
import {
  anyInput,
  dataOutput,
  errorMode,
  errorOutput,
  textList,
  type FieldCondition,
  type OrchestrationComponent,
} from "../component.ts";

/**
 * The values in these two conditions have to match the `operation` enum exactly, or the settings
 * would depend on a choice that can't be made.
 */
const retrieves: FieldCondition = { field: "operation", in: ["RETRIEVE"] };
const writes: FieldCondition = { field: "operation", in: ["WRITE"] };

export const knowledge: OrchestrationComponent = {
  key: "native.knowledge",
  name: "知识库",
  description: "检索或写入工作区知识库内容。",
  category: "文件与知识",
  glyph: "知",
  role: "step",
  inputs: anyInput,
  outputs: [dataOutput("out", { type: "array", items: { type: "object" } }), errorOutput],
  fields: {
    knowledgeBaseId: { type: "string", default: "", mandatory: true, resource: "knowledge-base" },
    operation: { type: "string", enum: ["RETRIEVE", "WRITE"], default: "RETRIEVE" },
    sourceFileIds: { ...textList, default: [], visibleWhen: writes, mandatory: true },
    query: { type: "string", default: "", visibleWhen: retrieves, mandatory: true },
    topK: { type: "integer", minimum: 1, maximum: 100, default: 5, visibleWhen: retrieves },
    threshold: { type: "number", minimum: 0, maximum: 1, default: 0.3, visibleWhen: retrieves },
    /** A `folderId`, below which it is looked for. */
    filters: { type: "object", default: {}, visibleWhen: retrieves },
    /** A `folderId`, into which the files go. */
    metadata: { type: "object", default: {}, visibleWhen: writes },
    errorMode,
  },
};
