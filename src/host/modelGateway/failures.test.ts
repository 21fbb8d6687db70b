/*
 * Runs workspaceModelGatewayFailure over a table of phase and failure pairs and compares each
 * complete result. The rows cover authorisation causes, which count only in some phases, then
 * timeouts, unreachable servers and the fallbacks.
 */
import { expect, test } from "vitest";
import { workspaceModelGatewayFailure, type GatewayPhase } from "./failures.ts";

/**
 * The message matches no known code, so a result can only come from the `code` field or the cause.
 */
const coded = (code: string, cause?: unknown) => Object.assign(new Error("sk-secret", { cause }), { code });

// The phase decides: DESKTOP_AUTH_REQUIRED gives 401 during authentication but 502 during forward,
// with the same causeCode. The fourth column omits the prefix that the assertion adds.
test.each<[GatewayPhase, unknown, number, string, string]>([
  ["authentication", new Error("DESKTOP_AUTH_REQUIRED"), 401, "AUTH_REQUIRED", "DESKTOP_AUTH_REQUIRED"],
  [
    "vision",
    new Error("DESKTOP_AUTH_SERVICE_UNAVAILABLE:IDENTITY_TOKEN_INVALID"),
    401,
    "AUTH_REQUIRED",
    "IDENTITY_TOKEN_INVALID",
  ],
  ["forward", new Error("DESKTOP_AUTH_REQUIRED"), 502, "FAILED", "DESKTOP_AUTH_REQUIRED"],
  ["vision", new Error("WORKBENCH_IDENTITY_CHANGED"), 403, "IDENTITY_CHANGED", "WORKBENCH_IDENTITY_CHANGED"],
  [
    "vision",
    new Error("WORKBENCH_MODEL_GATEWAY_MODEL_DENIED"),
    403,
    "MODEL_DENIED",
    "WORKBENCH_MODEL_GATEWAY_MODEL_DENIED",
  ],
  ["authentication", coded("CONTROL_PLANE_TIMEOUT"), 504, "TIMEOUT", "CONTROL_PLANE_TIMEOUT"],
  ["forward", new DOMException("late", "TimeoutError"), 504, "TIMEOUT", "ETIMEDOUT"],
  [
    "forward",
    new TypeError("fetch failed", { cause: coded("ECONNREFUSED") }),
    503,
    "CONNECTION_FAILED",
    "ECONNREFUSED",
  ],
  [
    "forward",
    new TypeError("net::ERR_PROXY_CONNECTION_FAILED"),
    503,
    "CONNECTION_FAILED",
    "ERR_PROXY_CONNECTION_FAILED",
  ],
  ["response", new SyntaxError("sk-secret"), 502, "FAILED", "SYNTAX_ERROR"],
  ["response", "sk-secret", 502, "FAILED", "UNKNOWN"],
])("in the phase %s, %s maps to %i %s", (phase, failure, status, code, causeCode) => {
  // An exact comparison, so message text leaking into causeCode would fail the test.
  expect(workspaceModelGatewayFailure(failure, phase)).toEqual({
    status,
    code: `WORKBENCH_MODEL_GATEWAY_${code}`,
    causeCode,
  });
});
