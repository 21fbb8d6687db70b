import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import {
  MAX_MODEL_RESPONSE_BYTES,
  requestedModel,
  RESPONSE_TOO_LARGE,
} from "@corvane/client-sdk/agentRuntime/modelGateway.ts";
import { textOf, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type {
  WorkspaceModelRequest,
  WorkspaceModelResolution,
  WorkspaceModelResolver,
} from "../../main/modelProviders/gatewayResolver.ts";
import type { recordDesktopError } from "../diagnostics/log.ts";
import type { Fetch } from "../network/proxiedFetch.ts";
import { workspaceModelGatewayFailure, type GatewayPhase } from "./failures.ts";
import { asksAboutImage, visionRequest, VISION_MODEL } from "./vision.ts";
import { hasBearerToken } from "../network/loopbackServer.ts";

/** All that the requests for one model share. */
export interface ModelRoad {
  readonly apiKey: string;
  readonly selection: WorkspaceModelRequest;
  readonly resolution: WorkspaceModelResolution;
  readonly resolver: WorkspaceModelResolver;
  /** Headers that tell for whom the model works. */
  readonly usage: Readonly<Record<string, string>>;
  readonly fetch: Fetch;
  readonly report: typeof recordDesktopError;
}

const CHAT_ROUTE = "/chat/completions";
const VISION_ROUTE = "/vision/chat/completions";
const LOOPBACK_PEERS = ["127.0.0.1", "::1", "::ffff:127.0.0.1"];

const isTraceId = textOf(/^[0-9a-f]{32}$/i);

/** An answer of the gateway's own to a request that it doesn't send on. */
class Refusal extends Error {
  readonly status: number;

  constructor(status: number, code: string) {
    super(code);
    this.status = status;
  }
}

function refuse(response: ServerResponse, status: number, code: string, requestId?: string): void {
  response.writeHead(status, {
    "content-type": "application/json; charset=utf-8",
    ...(requestId !== undefined && { "x-trace-id": requestId }),
  });
  response.end(JSON.stringify({ error: { code, message: code } }));
}

function isAdmitted({ socket, method, url, headers }: IncomingMessage, apiKey: string): boolean {
  return (
    LOOPBACK_PEERS.includes(socket.remoteAddress ?? "") &&
    method === "POST" &&
    (url === CHAT_ROUTE || url === VISION_ROUTE) &&
    hasBearerToken({ headers }, apiKey)
  );
}

type Content = string | Buffer<ArrayBuffer>;

async function readContent(request: IncomingMessage): Promise<Buffer<ArrayBuffer>> {
  const parts: Buffer[] = [];
  for await (const part of request) parts.push(part as Buffer);
  return Buffer.concat(parts);
}

/** One request of an agent on its way to the model and back. */
class Exchange {
  readonly #road: ModelRoad;
  readonly #response: ServerResponse;
  readonly #requestId: string;
  readonly #left: AbortSignal;
  #phase: GatewayPhase = "request";
  #upstreamStatus: number | undefined;
  #upstreamTraceId: string | undefined;

  constructor(road: ModelRoad, response: ServerResponse, requestId: string, left: AbortSignal) {
    this.#road = road;
    this.#response = response;
    this.#requestId = requestId;
    this.#left = left;
  }

  async run(request: IncomingMessage): Promise<void> {
    const content = await readContent(request);
    const isVision = request.url === VISION_ROUTE;
    const { model } = isVision ? { model: VISION_MODEL } : this.#road.selection;
    if (requestedModel(content) !== model) {
      throw new Refusal(400, "WORKBENCH_MODEL_GATEWAY_MODEL_INVALID");
    }
    await this.#pass(
      isVision
        ? await this.#askVision(JSON.parse(content.toString("utf8")) as ValueRecord)
        : await this.#ask(this.#road.resolution, content),
    );
  }

  fail(failure: unknown): void {
    const response = this.#response;
    if (failure instanceof Refusal) {
      return refuse(response, failure.status, failure.message, this.#requestId);
    }
    const { status, code, causeCode } = workspaceModelGatewayFailure(failure, this.#phase);
    this.#record("local", code, status, causeCode);
    if (!response.headersSent) return refuse(response, status, code, this.#requestId);
    // A response that has begun can only break off. The agent tells an oversized one from a lost
    // connection by the bytes it received, so those are flushed first.
    if (code === RESPONSE_TOO_LARGE) setImmediate(() => response.socket?.destroySoon());
    else response.destroy();
  }

  async #askVision(body: ValueRecord): Promise<Response> {
    this.#phase = "vision";
    if (!asksAboutImage(body)) throw new Refusal(400, "WORKBENCH_MODEL_GATEWAY_REQUEST_INVALID");
    const { selection, resolver } = this.#road;
    const { workspaceId } = selection;
    const chosen = await resolver.resolveVision?.(workspaceId);
    const isOwn = chosen?.provider === selection.provider && chosen.model === selection.model;
    const resolution = chosen && !isOwn && (await resolver.resolve({ workspaceId, ...chosen }));
    if (!resolution || !(resolution.knownVision ?? resolution.vision)) {
      throw new Refusal(400, "WORKBENCH_VISION_MODEL_UNAVAILABLE");
    }
    return this.#ask(resolution, JSON.stringify(visionRequest(body, chosen.model)));
  }

  /** A login that was renewed meanwhile gets a second try, and only that. */
  async #ask({ upstreamUrl, loadBearer }: WorkspaceModelResolution, content: Content): Promise<Response> {
    this.#phase = "authentication";
    const bearer = await loadBearer();
    const answer = await this.#forward(upstreamUrl, bearer, content);
    if (answer.status !== 401) return answer;
    this.#phase = "authentication";
    let renewed: string | undefined;
    try {
      renewed = await loadBearer();
    } finally {
      if (renewed !== bearer) await answer.body?.cancel();
    }
    return renewed === bearer ? answer : this.#forward(upstreamUrl, renewed, content);
  }

  async #forward(url: string, bearer: string, content: Content): Promise<Response> {
    this.#phase = "forward";
    const answer = await this.#road.fetch(url, {
      method: "POST",
      redirect: "error",
      signal: this.#left,
      headers: {
        ...this.#road.usage,
        authorization: `Bearer ${bearer}`,
        "content-type": "application/json",
        accept: "application/json, text/event-stream",
        // Whatever packs an answer holds its pieces back.
        "accept-encoding": "identity",
      },
      body: content,
    });
    const traceId = answer.headers.get("x-trace-id");
    this.#upstreamStatus = answer.status;
    this.#upstreamTraceId = isTraceId(traceId) ? traceId : undefined;
    return answer;
  }

  /** Never waits for the agent to read: the limit bounds what that can cost. */
  async #pass({ ok, status, headers, body }: Response): Promise<void> {
    const response = this.#response;
    this.#phase = "response";
    if (!ok) this.#record("upstream", "WORKBENCH_MODEL_GATEWAY_UPSTREAM_ERROR", status, `HTTP_${status}`);
    response.statusCode = status;
    response.setHeader("content-type", headers.get("content-type") ?? "application/json");
    const retryAfter = headers.get("retry-after");
    if (retryAfter !== null) response.setHeader("retry-after", retryAfter);
    let size = 0;
    for await (const piece of body ?? []) {
      size += piece.byteLength;
      if (size > MAX_MODEL_RESPONSE_BYTES) throw new Error(RESPONSE_TOO_LARGE);
      response.write(piece);
    }
    response.end();
  }

  #record(source: "upstream" | "local", code: string, status: number, causeCode: string): void {
    const message = JSON.stringify({
      requestId: this.#requestId,
      source,
      phase: this.#phase,
      causeCode,
      upstreamStatus: this.#upstreamStatus,
      headersSent: this.#response.headersSent,
    });
    try {
      const failure = { message, status, traceId: this.#upstreamTraceId };
      this.#road.report(code, failure, { workspaceId: this.#road.selection.workspaceId });
    } catch {
      // The agent gets its answer all the same.
    }
  }
}

/** Answers one request of an agent; it never fails. */
export async function relayModelRequest(
  road: ModelRoad,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (!isAdmitted(request, road.apiKey)) return refuse(response, 403, "WORKBENCH_MODEL_GATEWAY_DENIED");
  const left = new AbortController();
  const leave = () => left.abort();
  response.on("close", leave);
  const exchange = new Exchange(road, response, randomBytes(16).toString("hex"), left.signal);
  try {
    await exchange.run(request);
  } catch (failure) {
    if (!left.signal.aborted) exchange.fail(failure);
  } finally {
    response.off("close", leave);
    left.abort();
  }
}
