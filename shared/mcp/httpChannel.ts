import { setTimeout as delay } from "node:timers/promises";
import {
  TENCENT_MEETING_MCP_ENDPOINT,
  WECOM_MCP_ENDPOINT,
  ZSXQ_MCP_ENDPOINT,
} from "@corvane/client-sdk/connectors/catalog.ts";
import type { RemoteMcpServer } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { failureChain, failureField } from "@corvane/client-sdk/errors/failures.ts";
import { LineSplitter } from "@corvane/client-sdk/text/jsonLines.ts";
import { parseGivenJson } from "@corvane/client-sdk/validation/values.ts";
import { SSEClientTransport, SseError } from "@modelcontextprotocol/sdk/client/sse.js";
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { JSONRPCMessage } from "@modelcontextprotocol/sdk/types.js";
import { McpFailure, type ChannelListener, type McpChannel, type McpRefusal } from "./channel.ts";

/** The official transports are slow to load: import this module only when a remote server is used. */

const GOODBYE_MS = 500;

export type Fetch = (url: string | URL, init?: RequestInit) => Promise<Response>;

/** The service tells its clients' generations apart by it. */
const TENCENT_MEETING_SKILL_VERSION = "v1.0.9";

/** Some services of the catalog want more than their values as headers. */
export function endpointOf({ url, headers, _meta }: RemoteMcpServer) {
  const valueOf = (key: string) => headers.find(({ name }) => name === key)?.value;
  if (url === WECOM_MCP_ENDPOINT) return { url: valueOf("MCP_URL") ?? url, headers: {} };
  if (url === ZSXQ_MCP_ENDPOINT)
    return { url: `${url}?api_key=${encodeURIComponent(valueOf("API_KEY") ?? "")}`, headers: {} };
  const isLiteral = _meta?.["corvane/literalHeaders"] === true;
  const nameOf = (name: string) => (isLiteral ? name : name.replaceAll("_", "-")).toLowerCase();
  const version = url === TENCENT_MEETING_MCP_ENDPOINT && {
    "x-skill-version": TENCENT_MEETING_SKILL_VERSION,
  };
  const given = headers.map(({ name, value }) => [nameOf(name), value] as const);
  return { url, headers: { ...version, ...Object.fromEntries(given) } };
}

/** A message of an event stream, whose long numbers the transports would round. */
function withDigits(line: string): string {
  const [, field = "", data = ""] = /^(data: ?)(.*\d{16}.*)$/s.exec(line) ?? [];
  const message = field === "" ? undefined : parseGivenJson(data);
  return message === undefined ? line : field + JSON.stringify(message);
}

function eventsWithDigits(): TransformStream<Uint8Array, Uint8Array> {
  const [decoder, encoder, lines] = [new TextDecoder(), new TextEncoder(), new LineSplitter()];
  return new TransformStream({
    transform(chunk, stream) {
      lines.append(decoder.decode(chunk, { stream: true }));
      for (let line = lines.next(); line !== undefined; line = lines.next())
        stream.enqueue(encoder.encode(`${withDigits(line)}\n`));
    },
    flush: (stream) => stream.enqueue(encoder.encode(lines.rest + decoder.decode())),
  });
}

/** The transports read without a limit and round long numbers, and follow redirects only within the server's origin. */
const received =
  (fetchImpl: Fetch, listener: ChannelListener): Fetch =>
  async (url, init) => {
    const response = await fetchImpl(url, init);
    if (!response.body || response.status === 204) return response;
    const counter = new TransformStream<Uint8Array, Uint8Array>({
      transform: (chunk, stream) =>
        listener.admits(chunk.length) ? stream.enqueue(chunk) : stream.terminate(),
    });
    const { status, headers } = response;
    const counted = response.body.pipeThrough(counter);
    const isStream = headers.get("content-type")?.includes("text/event-stream");
    const body = isStream ? counted.pipeThrough(eventsWithDigits()) : counted;
    const answer = new Response(body, { status, headers: [...headers] });
    return Object.assign(answer, { json: async () => parseGivenJson(await answer.text()) });
  };

/** With these, the request has not left. */
const NOT_SENT = new Set<unknown>([
  "EAI_AGAIN",
  "ECONNREFUSED",
  "EHOSTUNREACH",
  "ENETUNREACH",
  "ENOTFOUND",
  "UND_ERR_CONNECT_TIMEOUT",
]);

function refusalOf(error: unknown, hasSession: boolean): McpRefusal | undefined {
  if (failureChain(error).some((each) => NOT_SENT.has(failureField(each, "code")))) return "UNREACHED";
  if (!(error instanceof StreamableHTTPError || error instanceof SseError)) return undefined;
  if (error.code === 401 || error.code === 403) return "SIGN_IN";
  // The protocol demands 404; servers built after its first examples send 400.
  const isLost = error.code === 404 || (error.code === 400 && /session/i.test(error.message));
  return hasSession && isLost ? "SESSION" : undefined;
}

export function httpChannel(server: RemoteMcpServer, fetchImpl: Fetch): McpChannel {
  let transport: SSEClientTransport | StreamableHTTPClientTransport | undefined;
  return {
    async open(listener) {
      const { url, headers } = endpointOf(server);
      const options = { fetch: received(fetchImpl, listener), requestInit: { headers } };
      const Transport = server.type === "sse" ? SSEClientTransport : StreamableHTTPClientTransport;
      transport = new Transport(new URL(url), options);
      transport.onmessage = (message) => listener.message(message);
      // The event stream is the session: a stream opened again would be another one.
      transport.onerror = (error) => error instanceof SseError && listener.ended();
      await transport.start().catch((error: unknown) => {
        throw new McpFailure("CONNECTION", undefined, refusalOf(error, false));
      });
    },
    async send(message) {
      const hasSession =
        transport instanceof StreamableHTTPClientTransport && transport.sessionId !== undefined;
      await transport?.send(message as JSONRPCMessage).catch((error: unknown) => {
        throw new McpFailure("CONNECTION", undefined, refusalOf(error, hasSession));
      });
    },
    setProtocolVersion: (version) => transport?.setProtocolVersion(version),
    async close() {
      if (transport instanceof StreamableHTTPClientTransport) {
        const goodbye = transport.terminateSession().catch(() => undefined);
        await Promise.race([goodbye, delay(GOODBYE_MS, undefined, { ref: false })]);
      }
      await transport?.close().catch(() => undefined);
    },
  };
}
