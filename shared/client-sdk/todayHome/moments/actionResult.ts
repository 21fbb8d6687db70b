/*
 * Packs the outcome of a request into a plain object and unpacks it on the other side.
 * todayMomentsActionResult runs the request and reduces anything thrown to a code, a status and
 * whether to retry; unwrapTodayMomentsActionResult gives the value back or throws again. The
 * failure schema is strict, so a field added to the packed failure has to be added there too.
 */
import * as z from "zod/mini";
import { isNetworkConnectionFailure } from "../../controlPlane/failure.ts";
import { failureChain, failureCode, failureField } from "../../errors/failures.ts";
import { parse } from "../../validation/parse.ts";
import { integer } from "../../validation/schemas.ts";
import { hasExactKeys, isRecord, type ValueRecord } from "../../validation/values.ts";
import { classifyTodayBriefFailure, TodayBriefFailure } from "../briefFailure.ts";

/** How a request's failure reaches the page with its status: a thrown error crosses with its message only. */
export type TodayMomentsActionResult<Value = unknown> =
  | { readonly ok: true; readonly value: Value }
  | ({ readonly ok: false; readonly briefFailure?: ValueRecord } & TodayMomentsFailure);

/** What the page's call fails with. */
export interface TodayMomentsFailure {
  readonly code: string;
  readonly status: number;
  readonly retryable: boolean;
}

/**
 * Used for packing and for unpacking, so a code that describe lets through also passes the schema.
 */
const CODE = /^[A-Z][A-Z0-9_]{0,99}$/;

const isFailureStatus = (status: unknown): status is number =>
  Number.isInteger(status) && (status as number) >= 400 && (status as number) <= 599;

/** Statuses for the host's own codes, which come without one. */
function statusOf(code: string): number {
  // The order matters: DESKTOP_AUTH_DENIED gives 401, not 403.
  if (code.startsWith("DESKTOP_AUTH_")) return 401;
  if (/(?:DENIED|IDENTITY_CHANGED)$/.test(code)) return 403;
  if (/(?:REQUEST|WORKSPACE)_INVALID$/.test(code)) return 400;
  return 500;
}

/**
 * Code and status are looked for separately, each taking the first usable one in the chain, so
 * they may come from different failures. Without a status, a network failure counts as 503 and
 * otherwise the code decides.
 */
function describe(failure: unknown): TodayMomentsFailure {
  const chain = failureChain(failure);
  const code = chain.map(failureCode).find((each) => each !== undefined && CODE.test(each));
  const known = chain.map((each) => failureField(each, "status")).find(isFailureStatus);
  const status = known ?? (isNetworkConnectionFailure(failure) ? 503 : statusOf(code ?? ""));
  // A boolean on the failure itself wins over the status. Otherwise 429 and 503 are worth another
  // try, but 500 isn't.
  const retryable = failureField(failure, "retryable");
  return {
    code: code ?? "TODAY_MOMENTS_REQUEST_FAILED",
    status,
    retryable: typeof retryable === "boolean" ? retryable : status === 429 || status > 500,
  };
}

export async function todayMomentsActionResult<Value>(
  run: () => Promise<Value>,
): Promise<TodayMomentsActionResult<Value>> {
  try {
    return { ok: true, value: await run() };
  } catch (failure) {
    // The class is tested here because what crosses is a plain record of its fields.
    const brief = failureChain(failure).find((each) => each instanceof TodayBriefFailure);
    return {
      ok: false,
      ...describe(failure),
      ...(brief && {
        briefFailure: { code: brief.code, stage: brief.stage, details: { ...brief.details } },
      }),
    };
  }
}

const failureSchema = z.lazy(() =>
  z.strictObject({
    ok: z.literal(false),
    code: z.string().check(z.regex(CODE)),
    status: integer(400, 599),
    retryable: z.boolean(),
    briefFailure: z.optional(z.unknown()),
  }),
);

/** Returns the value, or throws the failure. */
export function unwrapTodayMomentsActionResult(result: unknown): unknown {
  // A success with an extra key falls through to the failure schema, which refuses it because `ok`
  // isn't false.
  if (isRecord(result) && result["ok"] === true && hasExactKeys(result, ["ok", "value"]))
    return result["value"];
  const { briefFailure, code, status, retryable } = parse(
    failureSchema,
    result,
    "TODAY_MOMENTS_ACTION_RESULT_INVALID",
  );
  // A brief failure is thrown in place of the general code and status.
  if (typeof briefFailure === "object" && briefFailure !== null)
    throw classifyTodayBriefFailure(briefFailure);
  // oxlint-disable-next-line only-throw-error -- what the page is promised
  throw { code, status, retryable } satisfies TodayMomentsFailure;
}
