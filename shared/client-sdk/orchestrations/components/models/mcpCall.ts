import {
  anyInput,
  dataOutput,
  errorMode,
  errorOutput,
  hidden,
  type OrchestrationComponent,
} from "../component.ts";

/** Runs on the desktop that started the run. */
export const mcpCall: OrchestrationComponent = {
  key: "native.mcp-call",
  name: "MCP 调用",
  description: "调用 MCP 服务器上的一个指定工具。",
  category: "工具与画布",
  glyph: "调",
  role: "step",
  inputs: anyInput,
  outputs: [
    dataOutput("out"),
    hidden(dataOutput("result", { type: "object" })),
    hidden({ ...dataOutput("is_error"), schema: { type: "boolean" } }),
    errorOutput,
  ],
  fields: {
    server: { type: "string", default: "", mandatory: true, resource: "mcp-server" },
    tool: { type: "string", default: "", mandatory: true },
    arguments: { type: "object", default: {} },
    errorMode,
  },
};
