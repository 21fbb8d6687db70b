import { deserializeOrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import type { SendFailure } from "./queue.ts";

/** What the host finds before anything is sent. */
const MALFORMED = /\b(?:IPC_PAYLOAD_INVALID|DESKTOP_ORCHESTRATION_(?:COMMAND|RESPONSE|ID)_INVALID)\b/;
/** Another workspace's refusal isn't among them: its edits wait until it is the current one again. */
const DENIED = /\bDESKTOP_ORCHESTRATION_MANAGE_DENIED\b/;

/** What became of a batch that brought no result. */
export function classifyFailure(failure: unknown): SendFailure {
  const refusal = deserializeOrchestrationApiError(failure);
  if (!refusal) {
    const message = failureField(failure, "message");
    if (isString(message) && MALFORMED.test(message)) return "refused";
    return isString(message) && DENIED.test(message) ? "blocked" : "unreachable";
  }
  const { status, code } = refusal;
  if (code === "ORCHESTRATION_VERSION_CONFLICT") return "conflict";
  if ([403, 404, 410].includes(status)) return "blocked";
  return status >= 500 || [401, 408, 425, 429].includes(status) ? "unreachable" : "refused";
}
