import type { OrchestrationComponent } from "../component.ts";

export const note: OrchestrationComponent = {
  key: "native.note",
  name: "便签",
  description: "在画布记录说明。",
  category: "工具与画布",
  glyph: "签",
  role: "decoration",
  inputs: [],
  outputs: [],
  fields: { content: { type: "string", default: "" } },
};
