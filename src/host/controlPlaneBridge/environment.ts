/*
 * Looks up the host variables that a worker's JSON object refers to, and returns their values
 * under the same names. The bearer token and the host are checked before the body is read.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { readHostVariable } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { hasBearerToken } from "../network/loopbackServer.ts";
import { hasLoopbackHost, readRequestBody, respond, respondJson, type BridgeOptions } from "./exchange.ts";

const MAX_BODY_BYTES = 256 * 1024;

/** The worker inherits few variables, so it asks for those that an agent refers to. It gets all or none. */
export async function resolveEnvironment(
  request: IncomingMessage,
  response: ServerResponse,
  { taskBridgeToken, environment = {} }: BridgeOptions,
): Promise<void> {
  if (!hasBearerToken(request, taskBridgeToken) || !hasLoopbackHost(request)) return respond(response, 403);
  const references = parseJson((await readRequestBody(request, MAX_BODY_BYTES)).toString());
  if (!isRecord(references)) return respond(response, 400);
  // For {"A": "x"} the answer is {"A": value of x}; a reference that is not a string is converted
  // to one.
  const values = Object.entries(references).map(
    ([name, reference]) => [name, readHostVariable(String(reference), environment)] as const,
  );
  // An empty value counts as missing, and an empty request passes.
  if (!values.every(([, value]) => value)) return respond(response, 422);
  respondJson(response, 200, Object.fromEntries(values));
}
