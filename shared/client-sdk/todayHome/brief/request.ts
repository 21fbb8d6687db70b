import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import type { Schema } from "../../validation/parse.ts";
import { boundedString, count, list, timestamp } from "../../validation/schemas.ts";
import { present } from "../../validation/values.ts";
import { BRIEF_EDITIONS } from "../briefBatches.ts";
import { briefExecutionRefSchema } from "./executionRef.ts";
import {
  briefFactSchema,
  groundedTodayBriefFacts,
  MAX_BRIEF_FACTS,
  type TodayBriefFact,
  type TodayBriefFacts,
} from "./facts.ts";
import { briefMaterialsSchema, type TodayBriefMaterials } from "./materials.ts";
import { briefRequestFailure } from "./requestFailure.ts";
import { todayBriefSourceSignature } from "./sources.ts";

/** What pages ask the host to write. The host puts the account's own locale and name into each request. */

const base = () => ({
  locale: z.enum(supportedLocales),
  execution: z.optional(briefExecutionRefSchema),
  input: briefMaterialsSchema as unknown as Schema<TodayBriefMaterials>,
});

const facts = z.lazy(() => z.object({ facts: list(briefFactSchema, MAX_BRIEF_FACTS) }));

const edition = () => ({
  kind: z.enum(BRIEF_EDITIONS),
  localDate: z.string().check(z.regex(/^\d{4}-\d\d-\d\d$/)),
});

const factsRequest = z.lazy(() => z.object(base()));
const profileRequest = z.lazy(() => z.object({ ...base(), facts: z.optional(facts) }));
const composeRequest = z.lazy(() =>
  z.object({ ...base(), ...edition(), facts, minimumTotalCards: z.optional(count) }),
);
const harnessRequest = z.lazy(() =>
  z.object({
    ...base(),
    ...edition(),
    facts,
    generatedAt: timestamp,
    /** What the member wants to hear of the world, in their words. */
    newsFocus: z.optional(list(boundedString(500, 1), 50)),
    /** Adds news to an edition that is complete without it. */
    supplementNews: z.optional(z.boolean()),
  }),
);

export type TodayBriefComposeRequest = z.infer<typeof composeRequest>;
/** `sourceSignature` follows from the input. */
export type TodayBriefHarnessRequest = z.infer<typeof harnessRequest> & { readonly sourceSignature: string };

/** Only letters and dots: a key of a foreign record could say anything. */
const fieldOf = (path: readonly PropertyKey[] = []) => {
  const names = path.filter((part) => typeof part === "string" && /^[A-Za-z]+$/.test(part));
  return names.join(".").slice(0, 60);
};

function normalizer<Fields extends object>(schema: Schema<Fields>) {
  return (value: unknown): Fields => {
    const result = schema.safeParse(value);
    if (result.success) return present(result.data);
    throw briefRequestFailure("request-fields", undefined, fieldOf(result.error.issues[0]?.path));
  };
}

/** Each fact quotes the request's own sources, so nothing that was withdrawn meanwhile can come back by it. */
function requireGrounded<
  Request extends { readonly input: TodayBriefMaterials; readonly facts: TodayBriefFacts },
>(request: Request): Request {
  const { facts: known, ...rejected } = groundedTodayBriefFacts(request.facts.facts, request.input);
  if (known.length === request.facts.facts.length) return request;
  throw Object.assign(new Error("TODAY_BRIEF_FACTS_INVALID", { cause: { stage: "shared-facts" } }), {
    stage: "shared-facts",
    ...rejected,
  });
}

const readHarness = normalizer(harnessRequest);
const readCompose = normalizer(composeRequest);

export const normalizeTodayBriefFactsComposeRequest = normalizer(factsRequest);
export const normalizeTodayBriefProfileComposeRequest = normalizer(profileRequest);
export const normalizeTodayBriefComposeRequest = (value: unknown): TodayBriefComposeRequest =>
  requireGrounded(readCompose(value));

/** Requests that have passed, so that none is checked for each of its cards again. */
const passed = new WeakSet<object>();

function pass(request: TodayBriefHarnessRequest): TodayBriefHarnessRequest {
  passed.add(request);
  return request;
}

export function normalizeTodayBriefHarnessRequest(value: unknown): TodayBriefHarnessRequest {
  if (typeof value === "object" && value !== null && passed.has(value))
    return value as TodayBriefHarnessRequest;
  const request = requireGrounded(readHarness(value));
  return pass({ ...request, sourceSignature: todayBriefSourceSignature(request.input) });
}

/** The request with some of its facts only. */
export const withTodayBriefFacts = (
  request: TodayBriefHarnessRequest,
  facts: readonly TodayBriefFact[],
): TodayBriefHarnessRequest => pass({ ...request, facts: { facts: [...facts] } });
