import {
  PASSING_MODEL_FAILURES,
  type ModelFailureCode,
  type PassingModelFailure,
} from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { modelRefusalIn } from "@corvane/client-sdk/modelProviders/refusalSigns.ts";
import { isOneOf, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";

const MAX_REASON_LENGTH = 500;

/** The message is the provider's own, for the technical details. */
export class ModelFailure extends Error {
  readonly code: ModelFailureCode;
  /** The delay that the provider requested before a retry. */
  readonly retryAfterMs: number | undefined;

  constructor(code: ModelFailureCode, message: string, retryAfterMs?: number) {
    super(message);
    this.code = code;
    this.retryAfterMs = retryAfterMs;
  }
}

/** The model got the request and said nothing for as long as it may. */
export class ModelSilence extends ModelFailure {
  constructor() {
    super("MODEL_UNREACHABLE", "ETIMEDOUT");
  }
}

/** A failure that ends by itself. */
export const isPassing = (
  failure: unknown,
): failure is ModelFailure & { readonly code: PassingModelFailure } =>
  failure instanceof ModelFailure && isOneOf(failure.code, PASSING_MODEL_FAILURES);

const PASSING_STATUSES: Readonly<Record<number, PassingModelFailure>> = {
  408: "MODEL_UNREACHABLE",
  425: "MODEL_OVERLOADED",
  429: "MODEL_RATE_LIMITED",
};
const REFUSING_STATUSES: Readonly<Record<number, ModelFailureCode>> = {
  401: "MODEL_KEY_REFUSED",
  402: "MODEL_BALANCE_EMPTY",
  403: "MODEL_ACCESS_DENIED",
  413: "MODEL_CONVERSATION_TOO_LONG",
};

const UNIT_MS: Readonly<Record<string, number>> = { ms: 1, s: 1_000, m: 60_000, h: 3_600_000 };

/** The header holds seconds or a date. Some providers only write it out, as in "try again in 1m30s". */
export function retryDelay(header: string | undefined, message: string): number | undefined {
  const told = header === undefined ? NaN : Number(header) * 1_000;
  const delay = Number.isNaN(told) ? Date.parse(header ?? "") - Date.now() : told;
  if (delay > 0) return delay;
  const [, written = ""] =
    /(?:retry|try again) (?:in|after) ((?:\d+(?:\.\d+)?\s*(?:ms|s|m|h)[a-z]*\s*)+)/i.exec(message) ?? [];
  let sum = 0;
  for (const [, count, unit = ""] of written.matchAll(/(\d+(?:\.\d+)?)\s*(ms|s|m|h)/gi))
    sum += Number(count) * (UNIT_MS[unit.toLowerCase()] ?? 0);
  return sum || undefined;
}

function codeOfStatus(status = 500, error: object | undefined, said: string): ModelFailureCode {
  // A plain page where an error should be comes from a server that doesn't serve models.
  if (status === 404) return error ? "MODEL_NOT_FOUND" : "MODEL_ADDRESS_INVALID";
  const known = PASSING_STATUSES[status] ?? REFUSING_STATUSES[status];
  if (known) return known;
  if (status >= 500) return "MODEL_OVERLOADED";
  return /\bimages?\b|图片/i.test(said) ? "MODEL_PICTURES_UNSUPPORTED" : "MODEL_REQUEST_REFUSED";
}

/** Reads an error response, or the error event of a stream, which has no status. */
export function readFailure(
  status: number | undefined,
  body: unknown,
  { text = "", retryAfter }: { readonly text?: string; readonly retryAfter?: string | undefined } = {},
): ModelFailure {
  const error = isRecord(body) && isRecord(body.error) ? body.error : undefined;
  const said = error ? [error.code, error.type, error.message].filter(isString).join(" ") : text;
  const reason = [error?.message, error?.code].find(isString)?.slice(0, MAX_REASON_LENGTH) ?? "";
  const message = (status === undefined ? reason : `HTTP ${status} ${reason}`).trim();
  const code = modelRefusalIn(said) ?? codeOfStatus(status, error, said);
  return new ModelFailure(code, message, retryDelay(retryAfter, said));
}
