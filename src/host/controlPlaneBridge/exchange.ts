import type { IncomingMessage, ServerResponse } from "node:http";
import type { KeltToolName } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import type { Fetch } from "../network/proxiedFetch.ts";

/** `readPayload` is for a payload that is read only once the request has been allowed. */
export type KnowledgeBrowser = (
  input: unknown,
  origin: string,
  readPayload?: () => Promise<unknown>,
) => Promise<unknown>;
export type DocumentPageRenderer = (input: Record<string, unknown>, signal: AbortSignal) => Promise<unknown>;

/** Runs a Kelt tool for a task's member; `reauthorize` fails once the task may no longer use it. */
export type TaskKeltTool = (
  workspaceId: string,
  actorId: string,
  name: KeltToolName,
  input: Readonly<Record<string, unknown>>,
  locale: string | undefined,
  reauthorize: () => Promise<void>,
) => Promise<unknown>;

export interface BridgeOptions {
  /** Made for each launch. Only approved write calls of the Kelt task tool need it. */
  readonly taskBridgeToken: string;
  readonly upstreamUrl: string;
  readonly port: number;
  /** Where listening on `port` fails; without it the start fails. */
  readonly fallbackPort?: number | undefined;
  readonly activation?: { readonly appUrl: string; showWindow(): Promise<void> };
  readonly fetcher: Fetch;
  /** These three have connection pools of their own: long polls and streams must not hold up anything else. */
  readonly executionControlFetcher: Fetch;
  readonly modelStreamFetcher: Fetch;
  readonly executionClaimFetcher: Fetch;
  /** Read for each request: the services behind them are built after the bridge. */
  readonly knowledgeBrowser?: KnowledgeBrowser;
  readonly documentPages?: DocumentPageRenderer;
  readonly taskKelt?: TaskKeltTool;
}

/** A request for a control-plane path that has passed the forwarding checks. */
export interface ControlPlaneExchange {
  readonly request: IncomingMessage;
  readonly response: ServerResponse;
  readonly options: BridgeOptions;
  readonly method: string;
  /** On the control plane. */
  readonly url: URL;
  /** Those that may be forwarded. */
  readonly headers: Headers;
  readonly body: Buffer<ArrayBuffer>;
  /** Fires when the client goes away. */
  readonly signal: AbortSignal;
}

/** A page that reaches this port under a name of its own (DNS rebinding) sends that name. */
export const hasLoopbackHost = ({ headers }: IncomingMessage): boolean =>
  /^127\.0\.0\.1:\d+$/.test(headers.host ?? "");

/** Leaves the connection open when the body is too large, so that the client receives the error. */
export async function readRequestBody(
  request: IncomingMessage,
  maxBytes: number,
): Promise<Buffer<ArrayBuffer>> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    bytes += chunk.length;
    if (bytes > maxBytes) throw new Error("DESKTOP_CONTROL_PLANE_BRIDGE_BODY_TOO_LARGE");
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

export function respond(
  response: ServerResponse,
  status: number,
  headers: Record<string, string> = {},
  body?: string,
) {
  if (response.destroyed) return;
  // An unread rest of the request would stall the connection.
  response.req.resume();
  response.writeHead(status, headers).end(body);
}

export const respondJson = (response: ServerResponse, status: number, value: unknown): void =>
  respond(response, status, { "Content-Type": "application/json" }, JSON.stringify(value));

/** The task routes report a failure as its bare code. */
export const respondCode = (response: ServerResponse, status: number, code: string): void =>
  respond(response, status, { "Content-Type": "text/plain", "Cache-Control": "no-store" }, code);
