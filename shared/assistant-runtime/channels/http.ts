/*
 * Makes HTTP calls with a time limit and reads answers whose shape nobody has checked. `callJson`
 * runs `call` and passes the text on to `parseExactJson`. The small readers take one member out of
 * an unknown value and give an empty record or text when it is missing, so callers can chain them
 * without tests of their own.
 */
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";

const TIMEOUT_MS = 15_000;

export type JsonRecord = Readonly<Record<string, unknown>>;

export interface CallOptions {
  readonly body?: string | Uint8Array<ArrayBuffer>;
  readonly headers?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal | undefined;
  readonly timeoutMs?: number;
}

/** Its address may hold a token, so failures name only the status. A redirect could lead anywhere. */
export async function call(url: string, { body, headers, signal, timeoutMs = TIMEOUT_MS }: CallOptions = {}) {
  // Whichever comes first ends the call, the time limit or the caller's own signal.
  const signals = [AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])];
  const response = await fetch(url, {
    ...(body !== undefined && { method: "POST", body }),
    ...(headers && { headers }),
    redirect: "error",
    signal: AbortSignal.any(signals),
  });
  if (response.ok) return response;
  const answer = parseJson(await response.text());
  throw Object.assign(new Error(`ASSISTANT_MESSENGER_REQUEST_FAILED:${response.status}`), {
    answer: isRecord(answer) ? answer : {},
  });
}

/** Numbers beyond what JavaScript can count, such as message ids, come as texts. */
export function parseExactJson(text: string): JsonRecord {
  // 9007199254740993 would be rounded to 9007199254740992, so its digits are given as a text. 1.5
  // isn't a safe integer either, but fails the test for digits and stays a number.
  const exact = (_key: string, value: unknown, { source }: { readonly source?: string } = {}) =>
    typeof value === "number" && !Number.isSafeInteger(value) && /^\d+$/.test(source ?? "") ? source : value;
  const value: unknown = JSON.parse(text, exact);
  if (!isRecord(value)) throw new Error("ASSISTANT_MESSENGER_ANSWER_INVALID");
  return value;
}

export const callJson = async (url: string, options?: CallOptions): Promise<JsonRecord> =>
  parseExactJson(await (await call(url, options)).text());

export const recordIn = (value: unknown, key: string): JsonRecord => {
  const member = isRecord(value) ? value[key] : undefined;
  return isRecord(member) ? member : {};
};

export const textIn = (value: unknown, key: string): string => {
  const member = isRecord(value) ? value[key] : undefined;
  return typeof member === "string" ? member : typeof member === "number" ? String(member) : "";
};

export function requireText(value: unknown, key: string): string {
  const text = textIn(value, key);
  if (!text) throw new Error("ASSISTANT_MESSENGER_ANSWER_INVALID");
  return text;
}

/** In milliseconds, whichever of the two units the service counts in. */
export function timeIn(value: unknown, key: string): number | undefined {
  const time = Number(textIn(value, key));
  // Written this way round, it also catches NaN, which is what a text without a number becomes.
  if (!(time > 0)) return undefined;
  // 1700000000 is below the limit and becomes 1700000000000, which would itself be left as it is.
  return time < 1e11 ? time * 1000 : time;
}
