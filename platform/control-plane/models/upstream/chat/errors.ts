import type { IncomingHttpHeaders } from "node:http";
import { isRecord, isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { StreamedResponse } from "../../../module.ts";

interface ChatError {
  readonly code: string;
  readonly message: string;
  readonly type: string;
}

const MAX_MESSAGE_LENGTH = 4000;

/** The address no longer leads to models, or never has. */
export const MOVED = "MODEL_PROVIDER_MOVED";

/** An error in the chat-completions protocol's own form. */
export const chatError = (
  status: number,
  code: string,
  { message = code, type = code }: Partial<ChatError> = {},
  headers: Readonly<Record<string, string>> = {},
): StreamedResponse =>
  new StreamedResponse(status, { "Content-Type": "application/json; charset=utf-8", ...headers }, [
    JSON.stringify({ error: { code, message, type } }),
  ]);

/** Providers put their errors into different records, and proxies before them answer with plain text. */
export function readError(status: number, body: string): ChatError {
  const parsed = parseJson(body);
  const answer = Array.isArray(parsed) ? (parsed[0] as unknown) : parsed;
  const error = valueAt(answer, "error");
  const places = [error, answer, valueAt(answer, "base_resp")].filter(isRecord);
  const find = (...names: string[]) =>
    places
      .flatMap((place) => names.map((name) => place[name]))
      .find((value) => (isString(value) && value !== "") || typeof value === "number")
      ?.toString();
  const type = find("status", "type") ?? `HTTP_${status}`;
  const text = isString(error) ? error : (find("message", "msg", "status_msg", "detail") ?? body);
  const code = find("code", "status_code");
  // A page, or a server that knows the address as little.
  if (status === 404 && !isRecord(error))
    return { code: MOVED, message: text.slice(0, MAX_MESSAGE_LENGTH), type };
  return {
    // A number that only repeats the status says less than the type.
    code: code === undefined || code === String(status) ? type : code,
    message: text.slice(0, MAX_MESSAGE_LENGTH),
    type,
  };
}

const DURATION_UNITS: Readonly<Record<string, number>> = { ms: 0.001, s: 1, m: 60, h: 3600, d: 86_400 };

/** Reads "7", "6m0s", "120ms" and dates. */
function secondsOf(text: string, now: number): number | undefined {
  if (/^[\d.]+$/.test(text)) return Number(text);
  const parts = [...text.matchAll(/([\d.]+)(ms|[smhd])/g)];
  if (parts.length > 0 && parts.map(([part]) => part).join("") === text)
    return parts.reduce((sum, [, count, unit = ""]) => sum + Number(count) * (DURATION_UNITS[unit] ?? 0), 0);
  const date = Date.parse(text);
  return Number.isNaN(date) ? undefined : Math.max((date - now) / 1000, 0);
}

/** How long the provider wants to be left alone, from its headers or its error. */
export function retryAfter(headers: IncomingHttpHeaders, body: string, now: number): string | undefined {
  const spent = Object.keys(headers).flatMap((name) => {
    // x-ratelimit-remaining-requests, anthropic-ratelimit-requests-remaining
    if (!/ratelimit.*remaining/.test(name) || headers[name] !== "0") return [];
    return headers[name.replace("remaining", "reset")] ?? [];
  });
  const [, delay] = /"retryDelay":\s*"([^"]+)"/.exec(body) ?? [];
  const told = headers["retry-after"] === undefined ? [] : [headers["retry-after"]];
  const times = (told.length > 0 ? told : [...spent, ...(delay === undefined ? [] : [delay])])
    .map((text) => secondsOf(String(text), now))
    .filter((seconds) => seconds !== undefined);
  return times.length > 0 ? String(Math.ceil(Math.max(...times) * 1000) / 1000) : undefined;
}
