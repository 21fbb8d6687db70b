import { createInterface } from "node:readline";
import type { Readable, Writable } from "node:stream";
import { isRecord, isString, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { PROTOCOLS, REQUESTED_PROTOCOL } from "./client.ts";

const PARSE_ERROR = -32700;
const METHOD_NOT_FOUND = -32601;
const INVALID_PARAMS = -32602;

export interface ServedTool {
  readonly name: string;
  readonly description: string;
  readonly inputSchema: object;
  readonly annotations?: object;
  /** Returns the result, or just its text. A failure's message goes to the client as an error result. */
  call(input: ValueRecord, signal: AbortSignal): Promise<string | object>;
}

export interface ToolServer {
  readonly serverInfo: { readonly name: string; readonly version: string };
  readonly tools: readonly ServedTool[];
}

const textResult = (text: string, isError: boolean) => ({ content: [{ type: "text", text }], isError });

/** Answers one client's messages, whatever carries them. A notification and a cancelled call get no response. */
export function toolResponder({ serverInfo, tools }: ToolServer) {
  const calls = new Map<unknown, AbortController>();

  async function call(id: unknown, params: ValueRecord): Promise<object | undefined> {
    const tool = tools.find(({ name }) => name === params["name"]);
    if (!tool) return { error: { code: INVALID_PARAMS, message: "Unknown tool" } };
    const controller = new AbortController();
    calls.set(id, controller);
    const result = await tool
      .call(isRecord(params["arguments"]) ? params["arguments"] : {}, controller.signal)
      .then(
        (outcome) => (isString(outcome) ? textResult(outcome, false) : outcome),
        (failure: Error) => textResult(failure.message, true),
      );
    calls.delete(id);
    return controller.signal.aborted ? undefined : { result };
  }

  async function respond({ id, method, params: given }: ValueRecord): Promise<object | undefined> {
    const params = isRecord(given) ? given : {};
    if (method === "notifications/cancelled") calls.get(params["requestId"])?.abort();
    if (id === undefined || !isString(method)) return undefined;
    switch (method) {
      case "initialize": {
        const protocolVersion = PROTOCOLS.find((each) => each === params["protocolVersion"]);
        const capabilities = { tools: {} };
        return {
          result: { protocolVersion: protocolVersion ?? REQUESTED_PROTOCOL, capabilities, serverInfo },
        };
      }
      case "ping":
        return { result: {} };
      case "tools/list":
        return { result: { tools } };
      case "tools/call":
        return call(id, params);
      default:
        return { error: { code: METHOD_NOT_FOUND, message: "Method not found" } };
    }
  }

  return { respond, cancelAll: () => calls.forEach((controller) => controller.abort()) };
}

/** Serves tools over standard streams until the input ends; that cancels the calls under way. */
export async function serveTools(
  server: ToolServer,
  input: Readable = process.stdin,
  output: Writable = process.stdout,
): Promise<void> {
  const { respond, cancelAll } = toolResponder(server);
  const write = (id: unknown, response: object | undefined) =>
    response && output.write(`${JSON.stringify({ jsonrpc: "2.0", id, ...response })}\n`);

  for await (const line of createInterface({ input })) {
    const message = parseJson(line);
    if (isRecord(message)) void respond(message).then((response) => write(message["id"], response));
    else if (line.trim()) write(null, { error: { code: PARSE_ERROR, message: "Parse error" } });
  }
  cancelAll();
}
