import * as z from "zod/mini";
import { tryParse } from "../../validation/parse.ts";
import { boundedString, list, trimmed } from "../../validation/schemas.ts";
import { isRecord, parseJson } from "../../validation/values.ts";
import { briefEvidenceSchema, type TodayBriefMaterials } from "./materials.ts";
import { quotedPassage } from "./quotedPassage.ts";
import { createTodayBriefEvidenceTest, todayBriefEvidenceText, todayBriefSourceKind } from "./sources.ts";

/** "business" is the member's own work, "profile" what is said about the member. */
export const TODAY_BRIEF_FACT_KINDS = ["business", "news", "profile"] as const;

export const briefFactSchema = z.lazy(() =>
  z.looseObject({
    key: boundedString(200, 1),
    kind: z.enum(TODAY_BRIEF_FACT_KINDS),
    text: trimmed(2000),
    /** What a profile fact tells: "work", "preference" and so on. */
    category: z.optional(boundedString(80)),
    evidence: list(briefEvidenceSchema, 50, 1),
  }),
);

/** A statement with the quotes that it rests on. Its key is unique in a request. */
export type TodayBriefFact = z.infer<typeof briefFactSchema>;

export interface TodayBriefFacts {
  readonly facts: readonly TodayBriefFact[];
}

export const MAX_BRIEF_FACTS = 400;

/** What the checks left out of a batch of facts, in counts: reasons and kinds of sources hold no content. */
export interface RejectedTodayBriefFacts {
  readonly rejectedReasons: Readonly<Record<string, number>>;
  readonly rejectedSourceKinds: Readonly<Record<string, number>>;
}

/** The facts whose quotes all stand in their sources, each key once, and what was wrong with the others. */
export function groundedTodayBriefFacts(
  facts: readonly unknown[],
  materials: TodayBriefMaterials,
): TodayBriefFacts & RejectedTodayBriefFacts {
  const isQuoted = createTodayBriefEvidenceTest(materials);
  const kept = new Map<string, TodayBriefFact>();
  const reasons = new Map<string, number>();
  const kinds = new Map<string, number>();
  const add = (counts: Map<string, number>, name: string) => counts.set(name, (counts.get(name) ?? 0) + 1);
  for (const value of facts) {
    const fact = tryParse(briefFactSchema, value);
    const unfounded = fact?.evidence.find((evidence) => !isQuoted(evidence));
    if (!fact) add(reasons, "FACT_INVALID");
    else if (unfounded) {
      add(reasons, "FACT_QUOTE_UNKNOWN");
      const kind = todayBriefSourceKind(unfounded.sourceId);
      if (kind) add(kinds, kind);
    } else if (kept.has(fact.key)) add(reasons, "FACT_KEY_REPEATED");
    else kept.set(fact.key, fact);
  }
  return {
    facts: [...kept.values()],
    rejectedReasons: Object.fromEntries(reasons),
    rejectedSourceKinds: Object.fromEntries(kinds),
  };
}

/** The facts that a model has found, of which each must quote its sources. Fails for text that isn't the agreed JSON. */
export function parseTodayBriefFactsResponse(
  summary: string,
  materials: TodayBriefMaterials,
): TodayBriefFacts & RejectedTodayBriefFacts {
  const response = parseJson(summary);
  const facts = isRecord(response) ? response["facts"] : undefined;
  if (!Array.isArray(facts)) throw new Error("TODAY_BRIEF_FACTS_INVALID");
  const texts = new Map(todayBriefEvidenceText(materials));
  const asTheyStand = (value: unknown) => {
    const fact = tryParse(briefFactSchema, value);
    const evidence = fact?.evidence.map(({ sourceId, quote }) => ({
      sourceId,
      quote: quotedPassage(texts.get(sourceId) ?? "", quote) ?? quote,
    }));
    return fact ? { ...fact, evidence } : value;
  };
  return groundedTodayBriefFacts(facts.slice(0, MAX_BRIEF_FACTS).map(asTheyStand), materials);
}
