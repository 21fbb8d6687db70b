import {
  dataOutput,
  errorMode,
  errorOutput,
  hidden,
  schemaIn,
  taskOutputs,
  textInput,
  textOutput,
  toolInput,
  type OrchestrationComponent,
} from "../component.ts";

export const aiWorker: OrchestrationComponent = {
  key: "native.ai-worker",
  name: "智能体",
  description: "调用指定的工作区智能体执行任务。",
  category: "AI 与协作",
  glyph: "智",
  role: "step",
  inputs: [...textInput, toolInput],
  outputs: [
    ...taskOutputs,
    hidden(textOutput("agent_id")),
    hidden(dataOutput("result", schemaIn("result_schema"))),
    errorOutput,
  ],
  fields: {
    agent_id: { type: "string", default: "", mandatory: true, resource: "agent" },
    task_template: { type: "string", default: "" },
    result_schema: { type: "object" },
    /** The rows from which the editor makes `result_schema`. */
    requestParameters: { type: "array" },
    errorMode,
  },
};
