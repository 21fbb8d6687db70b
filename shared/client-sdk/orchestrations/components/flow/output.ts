/*
 * Declares the step that gives a flow's result as text, JSON or files, as `outputMode` says. Text,
 * data and files each have a hidden port beside `out`, which lists no types. The aliases link
 * camel-case names to the two snake-case fields.
 */
import {
  anyInput,
  dataOutput,
  hidden,
  objectList,
  textOutput,
  type OrchestrationComponent,
} from "../component.ts";

export const output: OrchestrationComponent = {
  key: "native.output",
  name: "输出",
  description: "生成并返回流程的最终输出。",
  category: "流程控制",
  glyph: "出",
  role: "step",
  inputs: anyInput,
  outputs: [
    { ...dataOutput("out"), types: [] },
    hidden(textOutput("text")),
    hidden(dataOutput("data")),
    hidden(dataOutput("files", { type: "array" })),
  ],
  fields: {
    outputMode: { type: "string", enum: ["text", "json", "files"], default: "text" },
    template: { type: "string", default: "" },
    output_variables: { ...objectList("name"), default: [{ name: "body", value: "" }] },
    file_sources: { type: "array" },
  },
  aliases: { output_variables: ["outputVariables"], file_sources: ["fileSources"] },
};
