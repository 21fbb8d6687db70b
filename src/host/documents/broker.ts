import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { hasBearerToken, openLoopbackServer } from "../network/loopbackServer.ts";

const JOB_TIMEOUT_MS = 90_000;
const SERVER_TIMEOUTS = { requestTimeout: 95_000, headersTimeout: 10_000 };

export interface BrokerJob {
  readonly response: ServerResponse;
  /** Aborts at the time limit, and when the client has gone. */
  readonly signal: AbortSignal;
  /** Nothing as soon as the body exceeds the limit. */
  readonly readBody: (maxBytes: number) => Promise<Buffer | undefined>;
}

export interface BrokerOptions {
  /** Starts the names of its two environment variables and of its failure code. */
  readonly name: "DOCUMENT_CONVERT" | "DOCUMENT_PAGE" | "DOCUMENT_PRINT";
  readonly path: string;
  readonly environment: NodeJS.ProcessEnv;
  /** Writes the response, and never fails. */
  readonly serve: (job: BrokerJob) => Promise<void>;
}

/** Stops waiting at an abort; the work itself goes on unobserved. */
export function unlessAborted<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(signal.reason);
  if (signal.aborted) abort();
  signal.addEventListener("abort", abort);
  return Promise.race([aborted.promise, work]).finally(() => signal.removeEventListener("abort", abort));
}

async function readBody(request: IncomingMessage, maxBytes: number): Promise<Buffer | undefined> {
  const chunks: Buffer[] = [];
  let length = 0;
  // The refusal still has to go out over the same connection.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    length += (chunk as Buffer).length;
    if (length > maxBytes) return undefined;
    chunks.push(chunk as Buffer);
  }
  return Buffer.concat(chunks, length);
}

/**
 * A loopback server with one route, for the agent processes that find its URL and its token in their
 * environment. Returns what stops it and waits for its jobs to end.
 */
export async function startBroker({
  name,
  path,
  environment,
  serve,
}: BrokerOptions): Promise<() => Promise<void>> {
  const token = randomBytes(32).toString("hex");
  const jobs = new Set<Promise<void>>();

  function handle(request: IncomingMessage, response: ServerResponse): void {
    if (
      request.method !== "POST" ||
      request.url !== path ||
      request.headers.origin ||
      !hasBearerToken(request, token)
    ) {
      return void response.writeHead(403).end();
    }
    const controller = new AbortController();
    const { signal } = controller;
    const timer = setTimeout(() => {
      // The client may still be sending.
      response.shouldKeepAlive = false;
      controller.abort();
    }, JOB_TIMEOUT_MS);
    response.on("close", () => response.writableFinished || controller.abort());
    const job = serve({
      response,
      signal,
      readBody: (maxBytes) => unlessAborted(readBody(request, maxBytes), signal),
    }).finally(() => {
      clearTimeout(timer);
      jobs.delete(job);
      request.resume();
    });
    jobs.add(job);
  }

  const server = await openLoopbackServer(handle, `${name}_BIND_FAILED`, 0, SERVER_TIMEOUTS);
  const variables = { [`CORVANE_${name}_ENDPOINT`]: server.baseUrl + path, [`CORVANE_${name}_TOKEN`]: token };
  Object.assign(environment, variables);
  return async () => {
    for (const key of Object.keys(variables)) delete environment[key];
    await server.close();
    await Promise.all(jobs);
  };
}
