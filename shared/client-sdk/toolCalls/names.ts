import { isWorkbenchClarification } from "../workbench/clarifications.ts";
import type { WorkbenchToolCall } from "../workbench/history.ts";

/** Enough of a call to name and word it: permission requests carry no more. */
export type ToolCallHeader = Pick<WorkbenchToolCall, "id" | "title" | "kind" | "name" | "input">;

const normalizeName = (name: string) => name.replace(/^(?:functions|tools?)[.:/]/i, "").toLowerCase();

export function toolCallName({ id, name, title }: ToolCallHeader): string | undefined {
  const trimmed = title.trim();
  const found =
    name?.trim() ||
    /^(?:执行|execute|run)\s+([a-z][\w.:/-]*)$/i.exec(trimmed)?.[1] ||
    (/^[a-z][\w.:/-]{0,127}$/i.test(trimmed) && /[_./:-]/.test(trimmed) && trimmed) ||
    /:\d+:([a-z][\w./-]*)(?::|$)/i.exec(id)?.[1];
  if (found) return normalizeName(found);
  return ["list_files", "skill_list", "skill_read"].find(
    (known) => id.includes(`:${known}:`) || id.endsWith(`:${known}`),
  );
}

const MAX_SERVER_NAME_LENGTH = 24;

/** What stands for a connector in its tools' names. */
export const connectionWord = (serverName: string): string =>
  serverName
    .slice(0, MAX_SERVER_NAME_LENGTH)
    .replace(/[^A-Za-z0-9-]+/g, "_")
    .replace(/^_|_$/g, "") || "connector";

export interface ToolProtocol {
  readonly protocolName?: string;
  readonly connectionName?: string;
  readonly operationName?: string;
  /** Adjacent calls of kind "other" are grouped by it. */
  readonly groupKey?: string;
}

/** A connector's tools are named `mcp__connection__operation` or `mcp:connection:operation`. */
export function readToolProtocol(call: ToolCallHeader): ToolProtocol {
  const protocolName = toolCallName(call);
  if (!protocolName) return {};
  const [, connectionName, operationName] = /^mcp(?:__|[.:/])(.+?)(?:__|[.:/])(.+)$/.exec(protocolName) ?? [];
  return connectionName && operationName
    ? { protocolName, connectionName, operationName, groupKey: `mcp:${connectionName}` }
    : { protocolName, groupKey: protocolName };
}

export type ToolDisplayKind = WorkbenchToolCall["kind"] | "web";

export const toolDisplayKind = (call: ToolCallHeader): ToolDisplayKind =>
  call.kind === "fetch" || /^(?:web|browser)_/.test(toolCallName(call) ?? "") ? "web" : call.kind;

/** The thoughts that follow such a call are its reasoning. */
export const isAnalysisCall = (call: ToolCallHeader): boolean => toolCallName(call) === "analysis";

export const isDelegatingCall = (call: ToolCallHeader): boolean =>
  ["agent_run", "squad_dispatch", "team_dispatch"].includes(toolCallName(call) ?? "");

/** The agent waits for its model. In a delegate's turn the call has the second name. */
export const MODEL_WAIT_TOOLS: readonly string[] = ["model_reconnect", "model_wait"];

export const isModelWait = (call: ToolCallHeader): boolean =>
  MODEL_WAIT_TOOLS.includes(toolCallName(call) ?? "");

/** Questions, connection notices and generated media each need a row of their own. */
export const isStandaloneCall = (call: ToolCallHeader): boolean =>
  isWorkbenchClarification(call) || isModelWait(call) || toolCallName(call)?.startsWith("generate_") === true;
