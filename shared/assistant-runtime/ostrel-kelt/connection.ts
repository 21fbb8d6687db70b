import { parse, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import { isRecord, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { WorkflowLogin } from "./engine.ts";

const TIMEOUT_MS = 20_000;
const MAX_BYTES = 8 * 1024 * 1024;

export const AUTH_EXPIRED = "OSTREL_KELT_AUTH_EXPIRED";
export const PLATFORM_UNREACHABLE = "OSTREL_KELT_PLATFORM_UNREACHABLE";

/** The request left, and nobody knows whether the platform has acted on it. */
export class LostResponse extends Error {
  constructor() {
    super("OSTREL_KELT_OPERATION_RESULT_UNKNOWN");
  }
}

/** Failures to connect: nothing has been sent. */
const NOT_SENT = new Set([
  "ECONNREFUSED",
  "ENOTFOUND",
  "EAI_AGAIN",
  "EHOSTUNREACH",
  "ENETUNREACH",
  "UND_ERR_CONNECT_TIMEOUT",
]);

function wasNotSent(failure: unknown): boolean {
  const cause = valueAt(failure, "cause");
  const causes = Array.isArray(valueAt(cause, "errors")) ? (valueAt(cause, "errors") as unknown[]) : [cause];
  return causes.every((each) => NOT_SENT.has(valueAt(each, "code") as string));
}

export async function readBounded(response: Response, maxBytes: number): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    chunks.push(chunk);
    length += chunk.length;
    if (length > maxBytes) throw new Error("OSTREL_KELT_RESPONSE_TOO_LARGE");
  }
  return Buffer.concat(chunks);
}

/** What a refused call means. Its text stays here: it may name people, addresses or tickets. */
function refusal(status: number): Error | undefined {
  if (status < 300) return undefined;
  // The platform sends whoever isn't signed in to its login page.
  if (status < 400 || status === 401) return new Error(AUTH_EXPIRED);
  if (status === 403) return new Error("OSTREL_KELT_ACCESS_DENIED");
  if (status === 404) return new Error("OSTREL_KELT_TODO_NOT_FOUND");
  return new Error(status >= 502 && status <= 504 ? PLATFORM_UNREACHABLE : "OSTREL_KELT_REQUEST_FAILED");
}

/** A member's calls to the platform. The login goes nowhere but to the address that it was made for. */
export class KeltConnection {
  readonly login: WorkflowLogin;
  readonly #fetch: typeof fetch;

  constructor(login: WorkflowLogin, fetchImpl: typeof fetch = fetch) {
    this.login = login;
    this.#fetch = fetchImpl;
  }

  send(path: string, init: RequestInit = {}, timeoutMs = TIMEOUT_MS): Promise<Response> {
    return this.#fetch(new URL(path, this.login.apiOrigin).href, {
      ...init,
      redirect: "manual",
      signal: AbortSignal.timeout(timeoutMs),
      headers: { ...(init.headers as Record<string, string>), Cookie: this.login.cookieHeader },
    });
  }

  #sendJson(path: string, body: unknown, method: string): Promise<Response> {
    const hasBody = method !== "GET";
    return this.send(path, {
      method,
      ...(hasBody && { body: JSON.stringify(body), headers: { "Content-Type": "application/json" } }),
    });
  }

  /** A call that changes nothing; `schema` reads the answer's `data`. */
  async query<Value>(path: string, body: object, schema: Schema<Value>): Promise<Value> {
    const answer = await this.queryRaw(path, body);
    return parse(schema, valueAt(answer, "data"), "OSTREL_KELT_RESPONSE_INVALID");
  }

  async queryRaw(path: string, body: unknown = {}, method = "POST"): Promise<unknown> {
    let text: string;
    try {
      const response = await this.#sendJson(path, body, method);
      const failure = refusal(response.status);
      if (failure) {
        await response.body?.cancel();
        throw failure;
      }
      text = (await readBounded(response, MAX_BYTES)).toString("utf8");
    } catch (failure) {
      if (failure instanceof Error && failure.message.startsWith("OSTREL_KELT_")) throw failure;
      throw new Error(PLATFORM_UNREACHABLE);
    }
    const answer = parseJson(text);
    if (!isRecord(answer)) throw new Error("OSTREL_KELT_RESPONSE_INVALID");
    return answer;
  }

  /** A call that acts, sent once. Fails with `LostResponse` unless it is certain what became of it. */
  async operate(path: string, body: unknown, method = "POST"): Promise<unknown> {
    let response: Response;
    try {
      response = await this.#sendJson(path, body, method);
    } catch (failure) {
      if (wasNotSent(failure)) throw new Error(PLATFORM_UNREACHABLE);
      throw new LostResponse();
    }
    if (response.status >= 500) throw new LostResponse();
    const failure = refusal(response.status);
    if (failure) throw failure;
    const answer = await readBounded(response, MAX_BYTES).then(
      (bytes) => parseJson(bytes.toString("utf8")),
      () => undefined,
    );
    if (!isRecord(answer)) throw new LostResponse();
    return answer;
  }
}
