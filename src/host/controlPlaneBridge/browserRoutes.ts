/** The two routes that pages in the user's own browser call. */
import type { IncomingMessage, ServerResponse } from "node:http";
import { hasLoopbackHost, readRequestBody, respond, respondJson, type BridgeOptions } from "./exchange.ts";

const MAX_KNOWLEDGE_BODY_BYTES = 282 * 1024 * 1024;
const KNOWLEDGE_UNAVAILABLE = "sourceBridgeUnavailable";
const KNOWLEDGE_FAILURE_CODE =
  /^(?:DESENSITIZATION_[A-Z_]+|(?:source|upload)[A-Za-z]+|previewExpired|invalidInput|accessDenied)$/;

const PREFLIGHT = { "Access-Control-Allow-Methods": "POST", "Access-Control-Allow-Headers": "Content-Type" };

function allowOrigin(response: ServerResponse, origin: string): void {
  response.setHeader("Access-Control-Allow-Origin", origin);
  response.setHeader("Vary", "Origin");
  response.setHeader("Cache-Control", "no-store");
}

export async function activateDesktopWindow(
  request: IncomingMessage,
  response: ServerResponse,
  { activation }: BridgeOptions,
): Promise<void> {
  const { origin, "content-type": contentType } = request.headers;
  if (!activation || origin !== new URL(activation.appUrl).origin || !hasLoopbackHost(request)) {
    return respond(response, 403);
  }
  allowOrigin(response, origin);
  if (request.method === "OPTIONS") return respond(response, 204, PREFLIGHT);
  if (request.method !== "POST" || contentType !== "application/json") return respond(response, 405);
  if ((await readRequestBody(request, 2)).toString() !== "{}") return respond(response, 400);
  await activation.showWindow();
  respondJson(response, 200, { application: "corvane", activated: true });
}

/** Any origin may call: the handler redeems the request's ticket, together with the origin, at the control plane. */
export async function forwardKnowledge(
  request: IncomingMessage,
  response: ServerResponse,
  { knowledgeBrowser }: BridgeOptions,
): Promise<void> {
  const { origin, "content-type": contentType } = request.headers;
  if (!origin || origin === "null" || !hasLoopbackHost(request)) return respond(response, 403);
  allowOrigin(response, origin);
  if (request.method === "OPTIONS") {
    return respond(response, 204, { ...PREFLIGHT, "Access-Control-Allow-Private-Network": "true" });
  }
  if (request.method !== "POST" || !contentType?.startsWith("application/json"))
    return respond(response, 405);
  try {
    if (!knowledgeBrowser) throw new Error(KNOWLEDGE_UNAVAILABLE);
    const body = await readRequestBody(request, MAX_KNOWLEDGE_BODY_BYTES);
    respondJson(response, 200, await knowledgeBrowser(JSON.parse(body.toString()), origin));
  } catch (failure) {
    const isKnown = failure instanceof Error && KNOWLEDGE_FAILURE_CODE.test(failure.message);
    respondJson(response, 422, { code: isKnown ? failure.message : KNOWLEDGE_UNAVAILABLE });
  }
}
