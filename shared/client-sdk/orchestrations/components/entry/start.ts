/*
 * Declares an entry step without inputs or settings, whose one port lists no types.
 */
import { dataOutput, type OrchestrationComponent } from "../component.ts";

export const start: OrchestrationComponent = {
  key: "native.start",
  name: "开始",
  description: "表示流程从这里出发。",
  category: "流程入口",
  glyph: "始",
  role: "entry",
  inputs: [],
  outputs: [{ ...dataOutput("out"), types: [] }],
  fields: {},
};
