import { RESPONSE_TOO_LARGE } from "@corvane/client-sdk/agentRuntime/modelGateway.ts";
import { failureChain, failureField } from "@corvane/client-sdk/errors/failures.ts";
import { TERMINAL_CODES } from "../../main/identity/auth/failures.ts";

/** How far a request had come when it failed. */
export type GatewayPhase = "request" | "vision" | "authentication" | "forward" | "response";

export interface GatewayFailure {
  readonly status: number;
  readonly code: string;
  /** The underlying cause, if it is one of the codes below. */
  readonly causeCode: string;
}

const SIGNED_OUT = ["DESKTOP_AUTH_REQUIRED", ...TERMINAL_CODES];
const TIMED_OUT = [
  "ETIMEDOUT",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
  "UND_ERR_BODY_TIMEOUT",
  "CONTROL_PLANE_TIMEOUT",
];
const UNREACHABLE = [
  "EAI_AGAIN",
  "ECONNABORTED",
  "ECONNREFUSED",
  "ECONNRESET",
  "EHOSTUNREACH",
  "ENETDOWN",
  "ENETUNREACH",
  "ENOTFOUND",
  "EPIPE",
  "ERR_PROXY_CONNECTION_FAILED",
  "UND_ERR_SOCKET",
  "CONTROL_PLANE_UNREACHABLE",
];

/** Maps causes to agent errors, first match wins; the upper ones apply only while the member is being authorised. */
const rightsOutcomes = [
  { causes: SIGNED_OUT, status: 401, code: "WORKBENCH_MODEL_GATEWAY_AUTH_REQUIRED" },
  {
    causes: ["WORKBENCH_IDENTITY_CHANGED"],
    status: 403,
    code: "WORKBENCH_MODEL_GATEWAY_IDENTITY_CHANGED",
  },
  ...["WORKBENCH_MODEL_GATEWAY_WORKSPACE_DENIED", "WORKBENCH_MODEL_GATEWAY_MODEL_DENIED"].map((code) => ({
    causes: [code],
    status: 403,
    code,
  })),
];
const outcomes = [
  { causes: TIMED_OUT, status: 504, code: "WORKBENCH_MODEL_GATEWAY_TIMEOUT" },
  { causes: UNREACHABLE, status: 503, code: "WORKBENCH_MODEL_GATEWAY_CONNECTION_FAILED" },
  { causes: [RESPONSE_TOO_LARGE], status: 502, code: RESPONSE_TOO_LARGE },
];

const known = new Set([...rightsOutcomes, ...outcomes].flatMap(({ causes }) => causes));

/** Only known codes are used: an error message may contain credentials or request content. */
const causesOf = (failure: unknown): string[] =>
  failureChain(failure).flatMap((each) => {
    const texts = [failureField(each, "code"), failureField(each, "message")]
      .filter((text) => typeof text === "string")
      .map((text) => text.replace(/^DESKTOP_AUTH_SERVICE_UNAVAILABLE:/, "").replace(/^net::/, ""))
      .filter((text) => known.has(text));
    return failureField(each, "name") === "TimeoutError" ? [...texts, "ETIMEDOUT"] : texts;
  });

/** The error returned to the agent for a failure. */
export function workspaceModelGatewayFailure(failure: unknown, phase: GatewayPhase): GatewayFailure {
  const causes = causesOf(failure);
  const isSyntaxError = failure instanceof SyntaxError;
  const causeCode = causes[0] ?? (isSyntaxError ? "SYNTAX_ERROR" : "UNKNOWN");
  if (phase === "request" && isSyntaxError) {
    return { status: 400, code: "WORKBENCH_MODEL_GATEWAY_REQUEST_INVALID", causeCode };
  }
  const isAuthorizing = phase === "authentication" || phase === "vision";
  const { status, code } = [...(isAuthorizing ? rightsOutcomes : []), ...outcomes].find((outcome) =>
    causes.some((cause) => outcome.causes.includes(cause)),
  ) ?? { status: 502, code: "WORKBENCH_MODEL_GATEWAY_FAILED" };
  return { status, code, causeCode };
}
