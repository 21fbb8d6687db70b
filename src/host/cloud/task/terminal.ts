/*
 * Runs shell commands in the sandbox by speaking MCP, as JSON-RPC over HTTP. The first execute
 * starts a handshake that agrees a protocol version and picks a terminal tool; callers that come
 * meanwhile share its promise. A call then goes through #request, #post and #send, and
 * readMcpResponse finds the answer that bears its ID. The session ID and protocol version learned
 * on the way are kept on the instance and sent as headers from then on.
 */
import { once } from "node:events";
import { SANDBOX_TOOLS } from "@corvane/client-sdk/cloud/sandbox.ts";
import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";
import { readServerSentEvents } from "@corvane/client-sdk/text/serverSentEvents.ts";
import { isRecord, isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { discardBody } from "../sandboxApi.ts";
import { boundedSignal, proxyRequest, type LeaseAccess } from "./leaseAccess.ts";

const PROTOCOL_VERSION = "2025-03-26";
const CLIENT_INFO = { name: "corvane-desktop-skill-loader", version: "0.2.13" };
const MAX_RESPONSE_BYTES = 8 * 1024 * 1024;
const CLOSE_TIMEOUT_MS = 3000;
const INVALID = "DESKTOP_CLOUD_SKILL_MCP_INVALID";

/** In order of preference. */
const TERMINAL_TOOLS = [
  { name: SANDBOX_TOOLS.execute, input: (cmd: string) => ({ cmd, truncate: false }) },
  { name: "terminal_execute", input: (command: string) => ({ command }) },
];
type TerminalTool = (typeof TERMINAL_TOOLS)[number];

/**
 * A missing or null field gives an empty list, and a single value becomes a list of one, so
 * callers can map over the result whatever the server sent.
 */
const itemsOf = (result: unknown, name: string): unknown[] => [valueAt(result, name) ?? []].flat();

async function* limited(body: AsyncIterable<Uint8Array>): AsyncIterable<Uint8Array> {
  let bytes = 0;
  for await (const chunk of body) {
    // Counted before the chunk is passed on, so the one that crosses the limit doesn't reach the
    // parser. The sum covers the whole stream: 8,388,608 bytes pass, one more throws. The event
    // limit alone wouldn't stop an endless run of small events.
    if ((bytes += chunk.length) > MAX_RESPONSE_BYTES) throw new Error(INVALID);
    yield chunk;
  }
}

async function readMcpResponse(response: Response, id: number): Promise<unknown> {
  const type = response.headers.get("content-type") ?? "";
  if (type.includes("application/json"))
    return parseJson(
      new TextDecoder().decode(await readResponseLimited(response, MAX_RESPONSE_BYTES, INVALID)),
    );
  if (!type.includes("text/event-stream") || !response.body) return discardBody(response);
  for await (const { data } of readServerSentEvents(limited(response.body), {
    maxEventLength: MAX_RESPONSE_BYTES,
  })) {
    // A stream may carry notifications or other messages before the answer. Only one with this
    // request's ID and a result or an error ends the loop, and leaving the loop also closes the
    // stream's iterator.
    const message = parseJson(data);
    if (isRecord(message) && message["id"] === id && ("result" in message || "error" in message))
      return message;
  }
  // The stream ended without an answer; #request turns this into the invalid-response error.
  return undefined;
}

/** One caller's cancellation ends its own wait; the initialisation goes on for the others. */
async function waitUnlessAborted<Value>(promise: Promise<Value>, signal: AbortSignal): Promise<Value> {
  // Aborting this takes the listener off the caller's signal once the race is over. Without it,
  // every command would leave a listener on a signal that may live as long as the handle. A signal
  // that has already aborted fires no event, so callers must check for that first, as execute
  // does.
  const settled = new AbortController();
  const aborted = once(signal, "abort", { signal: settled.signal }).then(() => Promise.reject(signal.reason));
  return Promise.race([promise, aborted]).finally(() => settled.abort());
}

/** Runs the host's own commands in the sandbox, such as those that prepare a skill. Never the agent's. */
export class DesktopCloudSandboxTerminal {
  readonly #access: LeaseAccess;
  #nextId = 1;
  #sessionId: string | undefined;
  #protocolVersion = PROTOCOL_VERSION;
  #ready: Promise<TerminalTool> | undefined;

  constructor(access: LeaseAccess) {
    this.#access = access;
  }

  async execute(command: string, caller?: AbortSignal): Promise<string> {
    const signal = AbortSignal.any([this.#access.signal, ...(caller ? [caller] : [])]);
    signal.throwIfAborted();
    // The handshake is given no caller's signal, because others may be waiting for it. Its failure
    // reaches everyone who waits, and clearing the field lets the next execute start afresh
    // instead of meeting the same rejected promise.
    this.#ready ??= this.#start().catch((failure: unknown) => {
      this.#ready = undefined;
      throw failure;
    });
    const { name, input } = await waitUnlessAborted(this.#ready, signal);
    const result = await this.#request("tools/call", { name, arguments: input(command) }, signal);
    // A command that fails inside the tool still arrives as a normal JSON-RPC result, so #request
    // lets it through and the flag has to be checked here.
    if (valueAt(result, "isError") === true) throw new Error("DESKTOP_CLOUD_SKILL_TOOL_FAILED");
    // Items that aren't text turn into false and are filtered out: text "a", an image and text "b"
    // give "a" and "b" on two lines.
    return itemsOf(result, "content")
      .map((item) => valueAt(item, "type") === "text" && valueAt(item, "text"))
      .filter(isString)
      .join("\n");
  }

  /** Still works once the handle's signal has aborted. */
  async close(): Promise<void> {
    if (this.#sessionId === undefined) return;
    // Has a three-second limit of its own in place of the access signal, which the handle aborts
    // before it cleans up. A rejected request is ignored, so it can't keep the rest of the closing
    // from running.
    await this.#send("DELETE", undefined, AbortSignal.timeout(CLOSE_TIMEOUT_MS)).then(
      discardBody,
      () => undefined,
    );
  }

  async #start(): Promise<TerminalTool> {
    const params = { protocolVersion: PROTOCOL_VERSION, capabilities: {}, clientInfo: CLIENT_INFO };
    const version = valueAt(await this.#request("initialize", params), "protocolVersion");
    // Set before the next message goes out, since #send puts it in the header of each request that
    // follows.
    if (isString(version)) this.#protocolVersion = version;
    // A notification has no ID and gets no answer to read, so the body is dropped; #post has still
    // checked the status.
    discardBody(await this.#post({ method: "notifications/initialized", params: {} }));
    const names = itemsOf(await this.#request("tools/list", {}), "tools").map((tool) =>
      valueAt(tool, "name"),
    );
    // The order of TERMINAL_TOOLS decides, not that of the server's list: when both tools are
    // offered, the first entry wins.
    const tool = TERMINAL_TOOLS.find(({ name }) => names.includes(name));
    if (!tool) throw new Error("DESKTOP_CLOUD_SKILL_TERMINAL_UNAVAILABLE");
    return tool;
  }

  async #request(method: string, params: object, signal?: AbortSignal): Promise<unknown> {
    // Taken before the first await, so commands that run side by side get different IDs.
    const id = this.#nextId++;
    const message = await readMcpResponse(await this.#post({ id, method, params }, signal), id);
    // A JSON body hasn't been matched against the ID yet, unlike a streamed one, so the check is
    // made here for both.
    if (!isRecord(message) || message["id"] !== id || message["error"] || !("result" in message))
      throw new Error(INVALID);
    return message["result"];
  }

  async #post(message: object, signal?: AbortSignal): Promise<Response> {
    const body = JSON.stringify({ jsonrpc: "2.0", ...message });
    const response = await this.#send("POST", body, boundedSignal(this.#access, signal));
    if (!response.ok) {
      discardBody(response);
      throw new Error(`DESKTOP_CLOUD_SKILL_MCP_FAILED:${response.status}`);
    }
    const sessionId = response.headers.get("mcp-session-id") ?? "";
    // Accepts 1 to 1024 visible ASCII characters, without spaces. A response that lacks the header
    // fails the pattern and leaves the ID already stored in place.
    if (/^[!-~]{1,1024}$/.test(sessionId)) this.#sessionId = sessionId;
    return response;
  }

  #send(method: string, body: string | undefined, signal: AbortSignal): Promise<Response> {
    const headers = {
      accept: "application/json, text/event-stream",
      "content-type": "application/json",
      "mcp-protocol-version": this.#protocolVersion,
      ...(this.#sessionId !== undefined && { "mcp-session-id": this.#sessionId }),
    };
    return proxyRequest(this.#access, "mcp", { method, headers, body, signal });
  }
}
