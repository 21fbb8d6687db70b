import { anyInput, objectList, type OrchestrationComponent } from "../component.ts";

/** In a loop's body it ends one iteration, whose result is its `output_variables`. */
export const end: OrchestrationComponent = {
  key: "native.end",
  name: "结束",
  description: "结束当前流程运行。",
  category: "流程控制",
  glyph: "终",
  role: "step",
  inputs: anyInput,
  outputs: [],
  fields: { output_variables: objectList("name") },
};
