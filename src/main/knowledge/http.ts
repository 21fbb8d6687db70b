import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import type { KnowledgeAccess } from "./scope.ts";

const TIMEOUT_MS = 120_000;

export interface KnowledgeRequest {
  /** Below the workspace's base, with its query. */
  readonly path: string;
  readonly method?: "GET" | "POST";
  readonly body?: RequestInit["body"] | undefined;
  readonly headers?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal | undefined;
}

export type SendKnowledge = (access: KnowledgeAccess, request: KnowledgeRequest) => Promise<Response>;

/** A redirect would carry the token to whoever is named there. */
export function createKnowledgeHttp(apiUrl: string, fetchImpl: typeof fetch): SendKnowledge {
  const root = apiUrl.replace(/\/$/, "");
  return ({ base, token }, { path, body, headers, signal, method = body === undefined ? "GET" : "POST" }) =>
    fetchImpl(`${root}${base}/${path}`, {
      method,
      headers: { Authorization: `Bearer ${token}`, ...headers },
      ...(body !== undefined && { body }),
      // Node sends a stream only with this member, which its types don't know.
      ...(body instanceof ReadableStream && { duplex: "half" }),
      redirect: "error",
      cache: "no-store",
      signal: signal ?? AbortSignal.timeout(TIMEOUT_MS),
    });
}

export const withTimeout = (signal: AbortSignal | undefined): AbortSignal =>
  AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])]);

export const JSON_HEADERS = { "Content-Type": "application/json" };

/** The parsed body. A refusal fails with the server's code. */
export async function knowledgeResponse(response: Response): Promise<unknown> {
  const text = await response.text();
  // An action that returns nothing has no body.
  const answer: unknown = text === "" && response.ok ? undefined : JSON.parse(text);
  if (response.ok) return answer;
  const code = isRecord(answer) ? answer["code"] : undefined;
  throw new Error(isString(code) && code !== "" ? code : "error");
}
