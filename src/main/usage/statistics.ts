/*
 * Turns the control plane's usage answer into a WorkspaceUsage, or throws. The strict schema comes
 * first: it fills defaults, settles currencies and sorts the dimension lists. Then the answer is
 * compared with the request and its daily records with its totals, and only after that are fields
 * renamed and days sorted. The small builders at the top make the schema pieces that totals, days,
 * dimensions and models share.
 */
import { parse, withCode, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import { count, list, mapped, matching, piped, uniqueBy } from "@corvane/client-sdk/validation/schemas.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { isCalendarDate } from "@corvane/client-sdk/usage/reportQuery.ts";
import * as z from "zod/mini";
import type { WorkspaceUsage } from "../../shared/usage/statistics.ts";

export const RESPONSE_INVALID = "DESKTOP_USAGE_RESPONSE_INVALID";
export const WORKSPACE_INVALID = "DESKTOP_USAGE_WORKSPACE_INVALID";

const MAX_ITEMS = 10_000;

const text = (max: number) => z.string().check(z.minLength(1), z.maxLength(max));

export const usageDate = z.lazy(() => text(10).check(z.refine(isCalendarDate)));
export const usageUuid: Schema<string> = z.lazy(() =>
  piped(text(36), withCode(matching(isUuid), WORKSPACE_INVALID)),
);

const money = () => z.number().check(z.gte(0));
/**
 * The fallback replaces only undefined and isn't run through the schema, so it must already have
 * the output form. A null still reaches the schema.
 */
const optional = <Value>(schema: Schema<Value>, fallback: Value): Schema<Value> =>
  z._default(schema as z.ZodMiniType<Value, Value>, fallback as never) as unknown as Schema<Value>;
const optionalCount = () => optional(count, 0);

/**
 * An empty currency becomes "USD" before the currencies are compared. A day with "" therefore
 * agrees with a "USD" answer, but makes a "EUR" answer inconsistent.
 */
const currency = () =>
  mapped(z.string().check(z.regex(/^(?:[A-Z]{3})?$/)), (value) => (value === "" ? "USD" : value));

const unknownFields = () =>
  optional(
    mapped(
      z.array(z.enum(["inputTokens", "outputTokens", "cacheReadTokens", "cacheWriteTokens", "totalTokens"])),
      (fields) => [...new Set(fields)],
    ),
    [],
  );

const completeness = () => ({
  unpricedTokens: optionalCount(),
  costComplete: optional(z.boolean(), true),
  unknownFields: unknownFields(),
});

const worth = () => ({
  totalTokens: count,
  cost: money(),
  currency: currency(),
  ...completeness(),
});

/**
 * inputTokens has no default here, so that isConsistent can tell a missing value from a reported
 * 0. parseUsage fills it in later.
 */
const parts = () => ({
  inputTokens: z.optional(count),
  outputTokens: optionalCount(),
  cacheReadTokens: optionalCount(),
  cacheWriteTokens: optionalCount(),
  cacheSavings: optional(z.number(), 0),
});

/**
 * Highest cost first, then most tokens, then the lower id: at equal cost, 30 tokens come before
 * 10. Ids are unique within a list, so the order doesn't depend on how the answer was arranged.
 */
const dimensionList = () =>
  mapped(
    list(z.strictObject({ dimensionId: usageUuid, elapsedMillis: count, ...worth() }), MAX_ITEMS).check(
      uniqueBy(({ dimensionId }) => dimensionId),
    ),
    (items) =>
      items.toSorted(
        (one, other) =>
          other.cost - one.cost ||
          other.totalTokens - one.totalTokens ||
          (one.dimensionId < other.dimensionId ? -1 : 1),
      ),
  );

/**
 * In byModel the four counts written after parts() override its lenient versions, because later
 * keys win. A model record must state them, and of the fields from parts() only cacheSavings keeps
 * its default.
 */
const usageSchema = z.lazy(() =>
  z.strictObject({
    zone: text(100),
    range: z.strictObject({ fromInclusive: usageDate, toExclusive: usageDate }),
    elapsedMillis: count,
    ...worth(),
    ...parts(),
    daily: list(
      z.strictObject({ localDate: usageDate, elapsedMillis: count, ...worth(), ...parts() }),
      MAX_ITEMS,
    ).check(uniqueBy(({ localDate }) => localDate)),
    byWorker: dimensionList(),
    byRuntime: dimensionList(),
    byProject: dimensionList(),
    byModel: optional(
      list(
        z.strictObject({
          provider: text(200),
          model: text(200),
          ...worth(),
          ...parts(),
          inputTokens: count,
          outputTokens: count,
          cacheReadTokens: count,
          cacheWriteTokens: count,
          pricingStatus: z.enum(["PRICED", "FREE", "PARTIAL", "UNPRICED"]),
        }),
        MAX_ITEMS,
      ),
      [],
    ),
  }),
);

type Answer = z.infer<typeof usageSchema>;

/**
 * Sums of fractions carry rounding errors, so the larger of two tolerances applies: 1e-6, or a
 * billionth of the reported amount, which takes over above 1000. For 100 reported, 1e-6 is
 * allowed.
 */
const approximately = (computed: number, reported: number) =>
  Math.abs(computed - reported) <= Math.max(1e-6, 1e-9 * Math.abs(reported));

function isConsistent(
  answer: Answer,
  { from, to, zone }: Readonly<Record<"from" | "to" | "zone", string>>,
): boolean {
  const { range, daily, inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, totalTokens } = answer;
  const sum = (field: "totalTokens" | "elapsedMillis" | "cost") =>
    daily.reduce((total, day) => total + day[field], 0);
  // Dates compare as strings, and the range is half-open: a record dated `to` fails. The parts
  // must add up only if inputTokens is given and no field is listed as unknown. Without daily
  // records the sums are 0, so the totals must be 0 too.
  const priced = [daily, answer.byWorker, answer.byRuntime, answer.byProject, answer.byModel].flat();
  return (
    answer.zone === zone &&
    range.fromInclusive === from &&
    range.toExclusive === to &&
    daily.every(({ localDate }) => localDate >= from && localDate < to) &&
    priced.every(({ currency: used }) => used === answer.currency) &&
    (inputTokens === undefined ||
      answer.unknownFields.length > 0 ||
      inputTokens + outputTokens + cacheReadTokens + cacheWriteTokens === totalTokens) &&
    sum("totalTokens") === totalTokens &&
    sum("elapsedMillis") === answer.elapsedMillis &&
    approximately(sum("cost"), answer.cost)
  );
}

/**
 * The currency can be dropped because isConsistent has shown that it equals the answer's, which
 * stays in the totals.
 */
const dimension = ({
  dimensionId: id,
  totalTokens: tokens,
  currency: _currency,
  ...rest
}: Answer["byWorker"][number]) => ({ id, tokens, ...rest });

/** An answer that breaks one rule is refused whole. */
export function parseUsage(
  value: unknown,
  request: Readonly<Record<"from" | "to" | "zone", string>>,
): WorkspaceUsage {
  const answer = parse(usageSchema, value, RESPONSE_INVALID);
  if (!isConsistent(answer, request)) throw new Error(RESPONSE_INVALID);
  const { range: _range, ...totals } = answer;
  // A missing inputTokens counts as all tokens, while a reported 0 is kept. In the daily pattern
  // its default reads `tokens`, so `tokens` must be bound before it. Models keep the order of the
  // answer.
  return {
    ...totals,
    from: request.from,
    to: request.to,
    inputTokens: answer.inputTokens ?? answer.totalTokens,
    daily: answer.daily
      .toSorted((one, other) => (one.localDate < other.localDate ? -1 : 1))
      .map(
        ({ localDate: date, totalTokens: tokens, currency: _currency, inputTokens = tokens, ...rest }) => ({
          date,
          tokens,
          inputTokens,
          ...rest,
        }),
      ),
    byWorker: answer.byWorker.map(dimension),
    byRuntime: answer.byRuntime.map(dimension),
    byProject: answer.byProject.map(dimension),
    byModel: answer.byModel.map(({ totalTokens: tokens, currency: _currency, ...rest }) => ({
      tokens,
      ...rest,
    })),
  };
}
