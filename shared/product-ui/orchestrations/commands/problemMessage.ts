import { deserializeOrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";

/** What a record leaves when it is printed where a text belongs. */
const PRINTED_RECORD = /^\[object (?:object|array)\]$/i;
const NAMED_FAILURE = /^OrchestrationApiResponseError:\s*(.*\S)/is;
const FAILED_REQUEST = /Error invoking remote method (?:'[^']*'|"[^"]*"):\s*(?:Error:\s*)?(.*)$/is;
const CODE_WORD = /\b(?:DESKTOP|IPC)_[A-Z0-9_]+\b/i;

/** The line to show for a failure: what the server or the host says to people, but never a code. */
export function problemMessage(failure: unknown, fallback: string): string {
  const refusal = deserializeOrchestrationApiError(failure);
  if (refusal) {
    const text = refusal.message.trim();
    return text === "" || text === refusal.code || PRINTED_RECORD.test(text) ? fallback : text;
  }
  const message = failure instanceof Error ? failure.message.trim() : "";
  const named = NAMED_FAILURE.exec(message)?.[1]?.trim();
  if (named) return named;
  if (/^(?:null|undefined)?$|fetch failed/i.test(message) || PRINTED_RECORD.test(message)) return fallback;
  const detail = FAILED_REQUEST.exec(message)?.[1]?.trim();
  if (detail && !CODE_WORD.test(detail)) return detail;
  return /Error invoking remote method/i.test(message) || CODE_WORD.test(message) ? fallback : message;
}
