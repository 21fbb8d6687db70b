/*
 * Declares a provider, not a step: it has no inputs, and its one port, of type `Tool`, carries an
 * array. Both the server and its tools are mandatory.
 */
import { textList, type OrchestrationComponent } from "../component.ts";

export const mcpTools: OrchestrationComponent = {
  key: "native.mcp-tools",
  name: "MCP 工具",
  description: "从已配置的 MCP 服务器选择工具，供智能体调用。",
  category: "工具与画布",
  glyph: "具",
  role: "provider",
  inputs: [],
  outputs: [{ name: "tools", types: ["Tool"], schema: { type: "array" } }],
  fields: {
    server: { type: "string", default: "", mandatory: true, resource: "mcp-server" },
    tools: { ...textList, default: [], mandatory: true },
  },
};
