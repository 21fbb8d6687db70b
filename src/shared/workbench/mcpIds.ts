import { isUuidShaped } from "@corvane/client-sdk/validation/values.ts";

const MAXIMUM_SERVERS = 128;

/** The MCP servers that a conversation may use: each once, in a fixed order. */
export function workbenchMcpIds(value: unknown): readonly string[] {
  if (value === undefined) return [];
  if (!Array.isArray(value) || value.length > MAXIMUM_SERVERS || !value.every(isUuidShaped)) {
    throw new Error("WORKBENCH_MCP_SELECTION_INVALID");
  }
  return [...new Set(value)].sort();
}
