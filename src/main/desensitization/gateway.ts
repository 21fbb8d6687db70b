import { isRecord } from "@corvane/client-sdk/validation/values.ts";

/** Whose files a request handles: a session's, a draft's or a task's. */
const CONTEXT_ID = /^(?:session|draft|task):[A-Za-z0-9_-]{1,80}$/;

/** Runs one request of a page. Every request comes through here before the router sees it. */
export async function invokeDesensitizationOperation<Result>(
  _channel: string,
  operation: () => Promise<Result>,
  payload: unknown,
): Promise<Result> {
  const contextId = isRecord(payload) ? payload["desensitizationContextId"] : undefined;
  if (contextId !== undefined && !(typeof contextId === "string" && CONTEXT_ID.test(contextId))) {
    throw new Error("DESENSITIZATION_INPUT_INVALID");
  }
  return operation();
}
