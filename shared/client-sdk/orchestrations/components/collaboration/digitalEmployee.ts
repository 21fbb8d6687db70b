import {
  errorMode,
  errorOutput,
  hidden,
  taskOutputs,
  textInput,
  textOutput,
  type OrchestrationComponent,
} from "../component.ts";

export const digitalEmployee: OrchestrationComponent = {
  key: "native.digital-employee",
  name: "数字员工",
  description: "将任务交给指定的数字员工完成。",
  category: "AI 与协作",
  glyph: "员",
  role: "step",
  inputs: textInput,
  outputs: [...taskOutputs, hidden(textOutput("employee_id")), errorOutput],
  fields: {
    employee_id: { type: "string", default: "", mandatory: true, resource: "digital-employee" },
    instructions: { type: "string", default: "" },
    errorMode,
  },
};
