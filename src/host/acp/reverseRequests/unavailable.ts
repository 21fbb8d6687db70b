import { refuse } from "../readers.ts";
import { errorAnswer, failsWith, type ErrorMapper } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";

/**
 * The tools whose services this client doesn't have: the method, the code that says so, and the message
 * of the tool's failures where that isn't the code itself.
 */
const tools: readonly (readonly [method: string, code: string, message?: string])[] = [
  ["corvane/session/today_home_tool", "TODAY_HOME_TOOL_UNAVAILABLE", "TODAY_HOME_TOOL_UNAVAILABLE"],
  ["corvane/session/knowledge_tool", "KNOWLEDGE_QUERY_FAILED"],

  ["corvane/session/kelt_tool", "OSTREL_KELT_REQUEST_FAILED"],
  ["corvane/session/kelt_profile_import", "OSTREL_KELT_SCOPE_INVALID"],
];

const unavailable = (method: string, code: string, failure: ErrorMapper): ReverseRequest => ({
  method,
  refusals: { invalid: code, foreign: code },
  serve: () => refuse(code),
  failure,
});

export const unavailableTools: readonly ReverseRequest[] = tools.map(([method, code, message]) =>
  unavailable(method, code, message === undefined ? () => errorAnswer(code) : failsWith(message)),
);
