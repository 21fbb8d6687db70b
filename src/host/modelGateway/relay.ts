/*
 * Relays one agent request on a loopback server to the model's upstream and streams the answer
 * back. An authorised request gets an Exchange, which reads the body, checks the model it names,
 * loads a bearer, forwards the content and pipes the response. Along the way the exchange keeps
 * its current phase, because the same failure maps to different errors depending on how far the
 * request had come. A closed agent connection aborts the upstream request through a shared signal.
 */
import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import {
  MAX_MODEL_RESPONSE_BYTES,
  requestedModel,
  RESPONSE_TOO_LARGE,
} from "@corvane/client-sdk/agentRuntime/modelGateway.ts";
import { STEP_RULES_HEADER } from "@corvane/client-sdk/governance/stepChecks.ts";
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
export interface ModelRoute {
  /**
   * The token that the agent must present here. The upstream gets a different one, from the
   * resolution's loadBearer.
   */
  readonly apiKey: string;
  /**
   * The chat route accepts only this model. The vision route takes the workspace from it and
   * refuses it as the vision model.
   */
  readonly selection: WorkspaceModelRequest;
  readonly resolution: WorkspaceModelResolution;
  readonly resolver: WorkspaceModelResolver;
  /** Headers that attribute the model's usage. */
  readonly usage: Readonly<Record<string, string>>;
  /** Told with each answer whether the workspace has rules for an agent's steps. */
  readonly noteStepRules: (hasRules: boolean) => void;
  readonly fetch: Fetch;
  readonly report: typeof recordDesktopError;
}

const CHAT_ROUTE = "/chat/completions";
const VISION_ROUTE = "/vision/chat/completions";
/**
 * The last entry is the IPv4-mapped form, in which a dual-stack socket reports an IPv4 loopback
 * peer.
 */
const LOOPBACK_PEERS = ["127.0.0.1", "::1", "::ffff:127.0.0.1"];

const isTraceId = textOf(/^[0-9a-f]{32}$/i);

/** The gateway's own error response to a request that it doesn't forward. */
class GatewayRejection extends Error {
  readonly status: number;

  constructor(status: number, code: string) {
    super(code);
    this.status = status;
  }
}

/**
 * Must run before any part of the response is sent, since writeHead throws after that. The code
 * doubles as the message, so no failure text reaches the agent.
 */
function refuse(response: ServerResponse, status: number, code: string, requestId?: string): void {
  response.writeHead(status, {
    "content-type": "application/json; charset=utf-8",
    ...(requestId !== undefined && { "x-trace-id": requestId }),
  });
  response.end(JSON.stringify({ error: { code, message: code } }));
}

/**
 * The URL is compared whole, so a query string is enough for a refusal. A socket without a remote
 * address yields "", which matches no peer.
 */
function isAuthorized({ socket, method, url, headers }: IncomingMessage, apiKey: string): boolean {
  return (
    LOOPBACK_PEERS.includes(socket.remoteAddress ?? "") &&
    method === "POST" &&
    (url === CHAT_ROUTE || url === VISION_ROUTE) &&
    hasBearerToken({ headers }, apiKey)
  );
}

type Content = string | Buffer<ArrayBuffer>;

async function readBody(request: IncomingMessage): Promise<Buffer<ArrayBuffer>> {
  const parts: Buffer[] = [];
  for await (const part of request) parts.push(part as Buffer);
  return Buffer.concat(parts);
}

/** One agent request, relayed to the model, and its response. */
class Exchange {
  readonly #route: ModelRoute;
  readonly #response: ServerResponse;
  readonly #signal: AbortSignal;
  #requestId: string | undefined;
  /**
   * Set before the work of each step begins, because `fail` reads it to choose the error.
   */
  #phase: GatewayPhase = "request";
  #upstreamStatus: number | undefined;
  #upstreamTraceId: string | undefined;

  constructor(route: ModelRoute, response: ServerResponse, signal: AbortSignal) {
    this.#route = route;
    this.#response = response;
    this.#signal = signal;
  }

  /** Only failures name it. */
  get requestId(): string {
    return (this.#requestId ??= randomBytes(16).toString("hex"));
  }

  /**
   * The vision route expects the placeholder VISION_MODEL in the body, the chat route the selected
   * model. Any other name is refused before a bearer is loaded.
   */
  async run(request: IncomingMessage): Promise<void> {
    const content = await readBody(request);
    const isVision = request.url === VISION_ROUTE;
    const { model } = isVision ? { model: VISION_MODEL } : this.#route.selection;
    if (requestedModel(content) !== model) {
      throw new GatewayRejection(400, "WORKBENCH_MODEL_GATEWAY_MODEL_INVALID");
    }
    // JSON.parse runs before #requestVision changes the phase, so its SyntaxError still counts as
    // "request" and gives 400 instead of 502.
    await this.#pipeResponse(
      isVision
        ? await this.#requestVision(JSON.parse(content.toString("utf8")) as ValueRecord)
        : await this.#send(this.#route.resolution, content),
    );
  }

  /**
   * Rejections already carry their status and code and are not recorded. Other failures are mapped
   * by phase and recorded.
   */
  fail(failure: unknown): void {
    const response = this.#response;
    if (failure instanceof GatewayRejection) {
      return refuse(response, failure.status, failure.message, this.requestId);
    }
    const { status, code, causeCode } = workspaceModelGatewayFailure(failure, this.#phase);
    // Recorded before answering, so that headersSent tells whether the agent already had part of
    // the model's response.
    this.#record("local", code, status, causeCode);
    if (!response.headersSent) return refuse(response, status, code, this.requestId);
    // A response that has begun can only be aborted. The agent distinguishes an oversized one from a lost
    // connection by the bytes it received, so those are flushed first.
    if (code === RESPONSE_TOO_LARGE) setImmediate(() => response.socket?.destroySoon());
    else response.destroy();
  }

  async #requestVision(body: ValueRecord): Promise<Response> {
    this.#phase = "vision";
    if (!asksAboutImage(body)) throw new GatewayRejection(400, "WORKBENCH_MODEL_GATEWAY_REQUEST_INVALID");
    const { selection, resolver } = this.#route;
    const { workspaceId } = selection;
    const chosen = await resolver.resolveVision?.(workspaceId);
    // A calling model that is itself the workspace's vision model is not asked again; the request
    // ends as WORKBENCH_VISION_MODEL_UNAVAILABLE.
    const isOwn = chosen?.provider === selection.provider && chosen.model === selection.model;
    const resolution = chosen && !isOwn && (await resolver.resolve({ workspaceId, ...chosen }));
    // knownVision wins whenever it is set: false there refuses the model even if `vision` is true.
    if (!resolution || !(resolution.knownVision ?? resolution.vision)) {
      throw new GatewayRejection(400, "WORKBENCH_VISION_MODEL_UNAVAILABLE");
    }
    return this.#send(resolution, JSON.stringify(visionRequest(body, chosen.model)));
  }

  /** A login that was renewed meanwhile gets a second try, and only that. */
  async #send({ upstreamUrl, loadBearer }: WorkspaceModelResolution, content: Content): Promise<Response> {
    this.#phase = "authentication";
    const bearer = await loadBearer();
    const upstream = await this.#forward(upstreamUrl, bearer, content);
    if (upstream.status !== 401) return upstream;
    // Back from "forward", so that a login failure while renewing maps to 401 and not 502.
    this.#phase = "authentication";
    let renewed: string | undefined;
    try {
      renewed = await loadBearer();
    } finally {
      // The first response is dropped when a new bearer replaces it, and also when loadBearer
      // throws, as `renewed` is then still undefined. With an unchanged bearer its body must stay
      // readable, because it is returned to the agent.
      if (renewed !== bearer) await upstream.body?.cancel();
    }
    return renewed === bearer ? upstream : this.#forward(upstreamUrl, renewed, content);
  }

  /**
   * The fixed headers follow the usage headers, so an equally spelled usage header can't replace
   * them. A redirect fails the request, so the bearer isn't carried on to another address.
   */
  async #forward(url: string, bearer: string, content: Content): Promise<Response> {
    this.#phase = "forward";
    const upstream = await this.#route.fetch(url, {
      method: "POST",
      redirect: "error",
      signal: this.#signal,
      headers: {
        ...this.#route.usage,
        authorization: `Bearer ${bearer}`,
        "content-type": "application/json",
        accept: "application/json, text/event-stream",
        // Compression would buffer the streamed chunks.
        "accept-encoding": "identity",
      },
      body: content,
    });
    // Only 32 hex digits pass as a trace id. A second try overwrites the status and trace id of
    // the first.
    const traceId = upstream.headers.get("x-trace-id");
    this.#upstreamStatus = upstream.status;
    this.#upstreamTraceId = isTraceId(traceId) ? traceId : undefined;
    return upstream;
  }

  /** Never waits for the agent to read: the limit bounds what that can cost. */
  async #pipeResponse({ ok, status, headers, body }: Response): Promise<void> {
    const response = this.#response;
    this.#phase = "response";
    // An upstream error is recorded, yet still relayed with its own status and body.
    if (ok) this.#route.noteStepRules(headers.has(STEP_RULES_HEADER));
    else this.#record("upstream", "WORKBENCH_MODEL_GATEWAY_UPSTREAM_ERROR", status, `HTTP_${status}`);
    // Nothing is sent until the first write, so a failure before the first chunk can still become
    // a JSON error.
    response.statusCode = status;
    response.setHeader("content-type", headers.get("content-type") ?? "application/json");
    const retryAfter = headers.get("retry-after");
    if (retryAfter !== null) response.setHeader("retry-after", retryAfter);
    let size = 0;
    for await (const chunk of body ?? []) {
      size += chunk.byteLength;
      // Checked before writing: a total equal to the limit passes, and the chunk that exceeds it
      // is never written.
      if (size > MAX_MODEL_RESPONSE_BYTES) throw new Error(RESPONSE_TOO_LARGE);
      response.write(chunk);
    }
    response.end();
  }

  /**
   * The requestId here is the one that `fail` sends as x-trace-id, which links the record to the
   * agent's error.
   */
  #record(source: "upstream" | "local", code: string, status: number, causeCode: string): void {
    const message = JSON.stringify({
      requestId: this.requestId,
      source,
      phase: this.#phase,
      causeCode,
      upstreamStatus: this.#upstreamStatus,
      headersSent: this.#response.headersSent,
    });
    try {
      const failure = { message, status, traceId: this.#upstreamTraceId };
      this.#route.report(code, failure, { workspaceId: this.#route.selection.workspaceId });
    } catch {
      // The agent still gets its response.
    }
  }
}

/** Handles one agent request; never throws. */
export async function relayModelRequest(
  route: ModelRoute,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (!isAuthorized(request, route.apiKey)) return refuse(response, 403, "WORKBENCH_MODEL_GATEWAY_DENIED");
  const aborter = new AbortController();
  const abort = () => aborter.abort();
  response.on("close", abort);
  const exchange = new Exchange(route, response, aborter.signal);
  try {
    await exchange.run(request);
  } catch (failure) {
    // Up to here only a closed connection can have aborted, and then nobody is left to answer.
    if (!aborter.signal.aborted) exchange.fail(failure);
  } finally {
    response.off("close", abort);
    // After a failure this ends an upstream request that may still be running.
    aborter.abort();
  }
}
