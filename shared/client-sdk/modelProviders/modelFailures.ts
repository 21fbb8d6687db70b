import { isOneOf, isRecord } from "../validation/values.ts";
import type { ProviderFailureCode } from "./providerFailures.ts";

/** Why a model gave no answer. Each code has a message in the `modelFailure` catalogue, which says what to do. */
export const MODEL_FAILURE_CODES = [
  "MODEL_ACCESS_DENIED",
  "MODEL_ADDRESS_INVALID",
  "MODEL_ANSWER_EMPTY",
  "MODEL_ANSWER_TOO_LONG",
  "MODEL_BALANCE_EMPTY",
  "MODEL_CALL_FROZEN",
  "MODEL_CALL_GUARDED",
  "MODEL_CONTENT_REFUSED",
  "MODEL_CONVERSATION_TOO_LONG",
  "MODEL_KEY_REFUSED",
  "MODEL_NOT_FOUND",
  "MODEL_OVERLOADED",
  "MODEL_PICTURES_UNSUPPORTED",
  "MODEL_RATE_LIMITED",
  "MODEL_REQUEST_REFUSED",
  "MODEL_SIGNED_OUT",
  "MODEL_UNREACHABLE",
  "MODEL_USAGE_LIMITED",
] as const;

export type ModelFailureCode = (typeof MODEL_FAILURE_CODES)[number];

/** What to do about a failure. An agent that works by itself can't be sent "/compact". */
export const modelAdviceKey = (code: ModelFailureCode, isConversation: boolean) =>
  code === "MODEL_CONVERSATION_TOO_LONG" && !isConversation
    ? "modelFailure.inputTooLong"
    : (`modelFailure.${code}` as const);

/** These pass: the agent waits and tries again. */
export const PASSING_MODEL_FAILURES = [
  "MODEL_OVERLOADED",
  "MODEL_RATE_LIMITED",
  "MODEL_UNREACHABLE",
] as const satisfies readonly ModelFailureCode[];

export type PassingModelFailure = (typeof PASSING_MODEL_FAILURES)[number];

/** What the control plane says of the providers that it asks itself. */
const LASTING_PROVIDER_FAILURES: readonly string[] = [
  "MODEL_PROVIDER_AUTHENTICATION_FAILED",
  "MODEL_PROVIDER_INPUT_TOO_LONG",
  "MODEL_PROVIDER_MODEL_NOT_AVAILABLE",
  "MODEL_PROVIDER_REQUEST_REJECTED",
] satisfies readonly ProviderFailureCode[];

/** The same request would fail again, as for a refused key or a text that is too long. */
export const isLastingModelFailure = (code: string): boolean =>
  LASTING_PROVIDER_FAILURES.includes(code) ||
  (isOneOf(code, MODEL_FAILURE_CODES) &&
    code !== "MODEL_ANSWER_EMPTY" &&
    !isOneOf(code, PASSING_MODEL_FAILURES));

/** These end once another model or key is chosen. */
const SETTLED_BY_SETTINGS: readonly ModelFailureCode[] = [
  "MODEL_ACCESS_DENIED",
  "MODEL_ADDRESS_INVALID",
  "MODEL_BALANCE_EMPTY",
  "MODEL_KEY_REFUSED",
  "MODEL_NOT_FOUND",
];

export const isSettledBySettings = (code: ModelFailureCode): boolean => SETTLED_BY_SETTINGS.includes(code);

/** The code in an error message of the agent runtime, such as "… (MODEL_NOT_FOUND: HTTP 404 …)". */
export function modelFailureCodeIn(message: string): ModelFailureCode | undefined {
  for (const [, code] of message.matchAll(/[(（](MODEL_[A-Z_]+)\b/g))
    if (isOneOf(code, MODEL_FAILURE_CODES)) return code;
  return undefined;
}

/** What the `model_reconnect` and `model_wait` calls of the agent runtime carry as their input. */
export interface ModelWait {
  readonly code: PassingModelFailure;
  /** When the next attempt is made, in milliseconds since 1970. */
  readonly retryAt: number;
}

export function readModelWait(input: unknown): ModelWait | undefined {
  if (!isRecord(input)) return undefined;
  const { code, retryAt } = input;
  return isOneOf(code, PASSING_MODEL_FAILURES) && typeof retryAt === "number" ? { code, retryAt } : undefined;
}
