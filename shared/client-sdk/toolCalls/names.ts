import { fingerprint } from "../text/fingerprint.ts";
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

const MAX_CONNECTION_LENGTH = 24;

const marked = (word: string, mark: string): string =>
  `${word.slice(0, MAX_CONNECTION_LENGTH - 9) || "connector"}-${fingerprint(mark).padStart(8, "0")}`;

/** For people, whom the mark tells nothing. Of a Chinese name nothing else is left. */
export const readableConnection = (word: string): string | undefined =>
  word.replace(/(?:^connector)?-[0-9a-f]{8}$/, "") || undefined;

/**
 * What stands for a connector in its tools' names. A conversation remembers it when the connector is gone, so it must
 * never come to mean another: in the letters that providers take, all Chinese names are the same.
 */
export function connectionWord(serverName: string): string {
  const word = serverName.replace(/[^A-Za-z0-9-]+/g, "_").replace(/^_|_$/g, "");
  const isWhole = /^[ -~]+$/.test(serverName) && word !== "" && word.length <= MAX_CONNECTION_LENGTH;
  return isWhole ? word : marked(word, serverName);
}

/** The same for one of several connectors that would have the same. */
export const connectionWordOf = (serverName: string, id: string): string =>
  marked(connectionWord(serverName), id);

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
