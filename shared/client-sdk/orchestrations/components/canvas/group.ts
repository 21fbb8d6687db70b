import type { OrchestrationComponent } from "../component.ts";

export const group: OrchestrationComponent = {
  key: "native.group",
  name: "分组",
  description: "组织一组相关节点。",
  category: "工具与画布",
  glyph: "组",
  role: "decoration",
  isContainer: true,
  inputs: [],
  outputs: [],
  fields: { width: { type: "number", minimum: 1 }, height: { type: "number", minimum: 1 } },
};
