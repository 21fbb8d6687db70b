import * as z from "zod/mini";
import { boundedString, list, trimmed } from "../../validation/schemas.ts";
import { present } from "../../validation/values.ts";
import { TodayBriefFailure } from "../briefFailure.ts";
import type { TodayBriefFact } from "./facts.ts";

/** One topic of a brief, as it was written and reviewed. How it looks is decided afterwards. */
export interface TodayBriefContentCard {
  /** Lower-case letters, digits and hyphens. */
  readonly id: string;
  readonly title: string;
  readonly eyebrow?: string;
  readonly summary?: string;
  readonly points: readonly { readonly label?: string; readonly text: string }[];
  /** The facts that it rests on. */
  readonly factKeys: readonly string[];
  /** `prompt` goes to the companion. */
  readonly nextStep?: { readonly label: string; readonly prompt: string };
}

export const TODAY_BRIEF_CARD_ID = /^[a-z][a-z0-9-]*$/;
/** The element of a layout that holds all cards. */
export const TODAY_BRIEF_PAGE_ID = "page";

const MAX_CARDS = 40;

const optional = (max: number) =>
  z.optional(
    z.pipe(
      z.nullable(boundedString(max).check(z.trim())),
      z.transform((value) => value || undefined),
    ),
  );

const cardSchema = z.lazy(() =>
  z.object({
    id: boundedString(80, 1).check(
      z.regex(TODAY_BRIEF_CARD_ID),
      z.refine((id) => id !== TODAY_BRIEF_PAGE_ID),
    ),
    title: trimmed(300),
    eyebrow: optional(100),
    summary: optional(2000),
    points: z.pipe(
      z.nullish(list(z.object({ label: optional(200), text: trimmed(4000) }), 20)),
      z.transform((points) => points ?? []),
    ),
    factKeys: list(boundedString(200, 1), 100, 1),
    nextStep: z.nullish(z.object({ label: trimmed(200), prompt: trimmed(4000) })),
  }),
);

const cardsSchema = z.lazy(() => list(cardSchema, MAX_CARDS));

/**
 * The cards in their order, cleaned up. Fails with a schema-validation failure for a card of the wrong form, and
 * with SEMANTIC_MISMATCH for one that names a fact that the request doesn't hold.
 */
export function normalizeTodayBriefContent(
  cards: unknown,
  request: { readonly facts: { readonly facts: readonly Pick<TodayBriefFact, "key">[] } },
): TodayBriefContentCard[] {
  const known = new Set(request.facts.facts.map(({ key }) => key));
  const ids = new Set<string>();
  return z.parse(cardsSchema, cards).map(({ points, nextStep, ...card }) => {
    const factKeys = [...new Set(card.factKeys)];
    if (factKeys.some((key) => !known.has(key)))
      throw new TodayBriefFailure("SEMANTIC_MISMATCH", "content", { field: "factKeys" });
    if (ids.has(card.id)) throw new TodayBriefFailure("SCHEMA", "content", { field: "id" });
    ids.add(card.id);
    return present({
      ...card,
      points: points.map(present),
      factKeys,
      nextStep: nextStep ?? undefined,
    }) as TodayBriefContentCard;
  });
}
