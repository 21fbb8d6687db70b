import { refuse } from "../readers.ts";
import { errorAnswer } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";

/** The tools whose services this client doesn't have, and the code that says so. */
const tools: readonly (readonly [method: string, code: string])[] = [
  ["corvane/session/kelt_tool", "OSTREL_KELT_REQUEST_FAILED"],
  ["corvane/session/kelt_profile_import", "OSTREL_KELT_SCOPE_INVALID"],
];

export const unavailableTools: readonly ReverseRequest[] = tools.map(([method, code]) => ({
  method,
  refusals: { invalid: code, foreign: code },
  serve: () => refuse(code),
  failure: () => errorAnswer(code),
}));
