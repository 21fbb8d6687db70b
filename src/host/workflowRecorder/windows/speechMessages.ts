import { isOneOf, isRecord, isString, parseJson, present } from "@corvane/client-sdk/validation/values.ts";

const MAX_LINE_LENGTH = 16_000;

export type WindowsSpeechMessage = { readonly language?: string } & (
  | { readonly type: "ready" }
  | { readonly type: "partial" | "result"; readonly text: string; readonly confidence?: number }
  | { readonly type: "error"; readonly code?: string }
);

const textOrNothing = (value: unknown) => (isString(value) ? value : undefined);

/** A line of the recognition program, or nothing when it isn't one. */
export function parseWindowsSpeechMessage(line: string): WindowsSpeechMessage | undefined {
  if (line.length > MAX_LINE_LENGTH) return undefined;
  const value = parseJson(line);
  if (!isRecord(value) || !isOneOf(value["type"], ["ready", "partial", "result", "error"])) return undefined;
  const { type, text, language, confidence, code } = value;
  if ((type === "partial" || type === "result") && !isString(text)) return undefined;
  const isConfidence = typeof confidence === "number" && confidence >= 0 && confidence <= 1;
  return present({
    type,
    language: textOrNothing(language),
    text: textOrNothing(text),
    confidence: isConfidence ? confidence : undefined,
    code: textOrNothing(code),
  }) as WindowsSpeechMessage;
}
