import { mcpProblemCode } from "@corvane/client-sdk/connectors/failures.ts";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { isRecord, isString, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { PROTOCOLS } from "./client.ts";

const PARSE_ERROR = { code: -32700, message: "RUDUZOROR_MCP_INVALID_JSON" };
const INVALID_REQUEST = { code: -32600, message: "RUDUZOROR_MCP_INVALID" };
const METHOD_NOT_FOUND = { code: -32601, message: "RUDUZOROR_MCP_METHOD_NOT_FOUND" };
const INVALID_PARAMS = -32602;
const FALLBACK_PROTOCOL = "2024-11-05";
const MAX_LINE_BYTES = 8 * 1024 * 1024;

export const textResult = (text: string, isError: boolean) => ({
  content: [{ type: "text", text }],
  isError,
});

export interface CallContext {
  readonly signal: AbortSignal;
  /** Another call with the same request id is still running. */
  readonly isRepeated: boolean;
}

/** Of a failure in either method, only a connector code reaches the client. */
export interface McpServer {
  readonly serverInfo: { readonly name: string; readonly version: string };
  listTools(): Promise<readonly object[]>;
  /** Without a result, the request gets no response. */
  callTool(params: ValueRecord, context: CallContext): Promise<object | undefined>;
}

const refusal = (error: object) => ({ jsonrpc: "2.0", id: null, error });
const isRequestId = (id: unknown) => isString(id) || typeof id === "number";

/** Handles one client's messages over any transport. A notification gets no response. */
function mcpResponder(server: McpServer) {
  const calls = new Set<{ readonly id: unknown; readonly controller: AbortController }>();
  const runningCall = (id: unknown) => [...calls].findLast((each) => each.id === id);

  async function call(id: unknown, params: ValueRecord): Promise<object | undefined> {
    const entry = { id, controller: new AbortController() };
    const context = { signal: entry.controller.signal, isRepeated: runningCall(id) !== undefined };
    calls.add(entry);
    const result = await server.callTool(params, context).finally(() => calls.delete(entry));
    return result && { result };
  }

  async function dispatch(id: unknown, method: unknown, params: ValueRecord): Promise<object | undefined> {
    switch (method) {
      case "initialize": {
        const protocolVersion =
          PROTOCOLS.find((each) => each === params["protocolVersion"]) ?? FALLBACK_PROTOCOL;
        return { result: { protocolVersion, capabilities: { tools: {} }, serverInfo: server.serverInfo } };
      }
      case "ping":
        return { result: {} };
      case "tools/list":
        return { result: { tools: await server.listTools() } };
      case "tools/call":
        return call(id, params);
      case "resources/list":
        return { result: { resources: [] } };
      case "prompts/list":
        return { result: { prompts: [] } };
      default:
        return { error: METHOD_NOT_FOUND };
    }
  }

  /** The message is undefined where its text was no JSON. */
  async function respond(message: unknown): Promise<object | undefined> {
    if (message === undefined) return refusal(PARSE_ERROR);
    if (!isRecord(message) || message["jsonrpc"] !== "2.0") return refusal(INVALID_REQUEST);
    const { id, method } = message;
    const params = isRecord(message["params"]) ? message["params"] : {};
    if (id === undefined) {
      if (method === "notifications/cancelled") runningCall(params["requestId"])?.controller.abort();
      return undefined;
    }
    if (!isRequestId(id)) return refusal(INVALID_REQUEST);
    const outcome = await dispatch(id, method, params).catch((failure: unknown) => ({
      error: { code: INVALID_PARAMS, message: mcpProblemCode(failure, "RUDUZOROR_MCP_OPERATION_FAILED") },
    }));
    return outcome && { jsonrpc: "2.0", id, ...outcome };
  }

  return { respond, cancelAll: () => calls.forEach(({ controller }) => controller.abort()) };
}

/** Serves standard input until it ends, which cancels the calls under way. Fails on a line that is too long. */
export async function serveMcp(server: McpServer): Promise<void> {
  const { respond, cancelAll } = mcpResponder(server);
  const lines = new LineSplitter();
  let pendingBytes = 0;
  let isClosed = false;
  const write = (response: object | undefined) =>
    response && !isClosed && process.stdout.write(`${JSON.stringify(response)}\n`);
  try {
    for await (const chunk of process.stdin.setEncoding("utf8") as AsyncIterable<string>) {
      pendingBytes += Buffer.byteLength(chunk);
      if (pendingBytes > MAX_LINE_BYTES) throw new Error(INVALID_REQUEST.message);
      lines.append(chunk);
      for (let line = lines.next(); line !== undefined; line = lines.next())
        void respond(parseJson(line)).then(write);
      if (chunk.includes("\n")) pendingBytes = Buffer.byteLength(lines.rest);
    }
  } finally {
    isClosed = true;
    cancelAll();
  }
}

export interface ServedTool {
  readonly name: string;
  readonly description: string;
  readonly inputSchema: object;
  readonly annotations?: object;
  /** Returns the result, or just its text. A failure's message goes to the client as an error result. */
  call(input: ValueRecord, signal: AbortSignal): Promise<string | object>;
}

export interface ToolServer extends Pick<McpServer, "serverInfo"> {
  readonly tools: readonly ServedTool[];
}

/** A server with a fixed list of tools. A cancelled call gets no response. */
const withFixedTools = ({ serverInfo, tools }: ToolServer): McpServer => ({
  serverInfo,
  listTools: async () => tools,
  async callTool(params, { signal }) {
    const tool = tools.find(({ name }) => name === params["name"]);
    if (!tool) throw new Error(INVALID_REQUEST.message);
    const result = await tool.call(isRecord(params["arguments"]) ? params["arguments"] : {}, signal).then(
      (outcome) => (isString(outcome) ? textResult(outcome, false) : outcome),
      (failure: Error) => textResult(failure.message, true),
    );
    return signal.aborted ? undefined : result;
  },
});

export const toolResponder = (server: ToolServer) => mcpResponder(withFixedTools(server));

export const serveTools = (server: ToolServer): Promise<void> => serveMcp(withFixedTools(server));
