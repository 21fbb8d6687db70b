import * as z from "zod/mini";
import { tryParse } from "../../validation/parse.ts";
import { boundedString, list } from "../../validation/schemas.ts";
import type { TodayBriefMaterials } from "./materials.ts";
import { todayBriefEvidenceText } from "./sources.ts";

const citing = () => z.looseObject({ sourceIds: list(boundedString(500, 1), 100, 1) });

const analysisSchema = z.lazy(() =>
  z.looseObject({
    sources: list(z.looseObject({ sourceId: boundedString(500, 1) }), 500),
    matters: list(citing(), 100),
    creativeCards: z.optional(list(citing(), 40)),
  }),
);

/** What a brief is about, with the sources of each matter. */
export type TodayBriefAnalysis = z.infer<typeof analysisSchema>;

export interface TodayBriefAnalysisOptions {
  /** An analysis without a matter is one too. */
  readonly allowsEmpty?: boolean;
}

/** The analysis, if each source it names is among the materials and each matter cites sources of its own. */
export function validateTodayBriefAnalysis(
  value: unknown,
  materials: TodayBriefMaterials,
  { allowsEmpty = false }: TodayBriefAnalysisOptions = {},
): TodayBriefAnalysis | undefined {
  const analysis = tryParse(analysisSchema, value);
  if (!analysis || (analysis.matters.length === 0 && !allowsEmpty)) return undefined;
  const known = new Set(todayBriefEvidenceText(materials).map(([id]) => id));
  const named = new Set(analysis.sources.map(({ sourceId }) => sourceId));
  const isKnown = [...named].every((id) => known.has(id));
  const cited = [...analysis.matters, ...(analysis.creativeCards ?? [])].flatMap(
    ({ sourceIds }) => sourceIds,
  );
  return isKnown && cited.every((id) => named.has(id)) ? analysis : undefined;
}

/** The part of an analysis whose sources are all still there. */
export function restrictTodayBriefAnalysis(
  analysis: TodayBriefAnalysis | undefined,
  materials: TodayBriefMaterials,
  options?: TodayBriefAnalysisOptions,
): TodayBriefAnalysis | undefined {
  if (!analysis) return undefined;
  const present = new Set(todayBriefEvidenceText(materials).map(([id]) => id));
  const sources = analysis.sources.filter(({ sourceId }) => present.has(sourceId));
  const kept = new Set(sources.map(({ sourceId }) => sourceId));
  const isKept = ({ sourceIds }: { readonly sourceIds: readonly string[] }) =>
    sourceIds.every((id) => kept.has(id));
  const { matters, creativeCards } = analysis;
  return validateTodayBriefAnalysis(
    {
      ...analysis,
      sources,
      matters: matters.filter(isKept),
      ...(creativeCards && { creativeCards: creativeCards.filter(isKept) }),
    },
    materials,
    options,
  );
}
