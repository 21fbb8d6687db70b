/*
 * Declares the language model step, with text and tool inputs and ports for the text, the
 * reasoning, the usage and errors. Turning on `structuredOutput` reveals two things together: the
 * mandatory `outputSchema` field and the `structured_output` port that is described by it. Their
 * conditions have to stay the same, or the port could show without its schema being editable. The
 * name `structured_output` belongs to the port; the setting's alias is
 * `structured_output_enabled`.
 */
import {
  dataOutput,
  errorAliases,
  errorMode,
  errorOutput,
  hidden,
  schemaIn,
  textInput,
  textOutput,
  toolInput,
  type OrchestrationComponent,
} from "../component.ts";

export const llm: OrchestrationComponent = {
  key: "native.llm",
  name: "LLM",
  description: "调用已配置的大语言模型生成内容。",
  category: "AI 与协作",
  glyph: "模",
  role: "step",
  inputs: [...textInput, toolInput],
  outputs: [
    textOutput("text"),
    textOutput("reasoning_content"),
    dataOutput("usage", { type: "object" }),
    {
      ...dataOutput("structured_output", schemaIn("outputSchema", { type: "object" })),
      when: { field: "structuredOutput", in: [true] },
    },
    /** The same as `text`, for edges that name no port. */
    hidden(textOutput("out")),
    errorOutput,
  ],
  fields: {
    modelId: { type: "string", default: "", mandatory: true, resource: "model" },
    system_prompt: { type: "string", default: "" },
    messages: { type: "array", default: [], items: { type: "object" } },
    temperature: { type: "number", minimum: 0, maximum: 2, default: 0.3 },
    maxTokens: { type: "integer", minimum: 1, default: 2048 },
    structuredOutput: { type: "boolean", default: false },
    outputSchema: {
      type: "object",
      default: {},
      mandatory: true,
      visibleWhen: { field: "structuredOutput", in: [true] },
    },
    errorMode: { ...errorMode, default: "fail" },
    retryCount: { type: "integer", minimum: 0, maximum: 10, default: 1 },
  },
  aliases: { modelId: ["model"], structuredOutput: ["structured_output_enabled"], ...errorAliases },
  /** New nodes start with an empty `modelId`, which must not hide an imported node's model. */
  aliasFirst: ["modelId"],
};
