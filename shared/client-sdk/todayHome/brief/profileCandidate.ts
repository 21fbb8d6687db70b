import { selectGroundedProfileEntries } from "../../digitalCompanion/profile/grounding.ts";
import type { ProfileTextOptions } from "../../digitalCompanion/profile/details.ts";
import type { MemoryProfile, ProfileEntry } from "../../digitalCompanion/profile/profile.ts";
import { tryParse } from "../../validation/parse.ts";
import { isRecord } from "../../validation/values.ts";
import { briefFactSchema, groundedTodayBriefFacts, type TodayBriefFact } from "./facts.ts";
import type { TodayBriefMaterials } from "./materials.ts";

export interface ProfileExtractionContext {
  readonly input: TodayBriefMaterials;
  readonly profile?: MemoryProfile;
}

/**
 * A fact that a model proposes. In the stage about the member, only what would be shown of them must quote the current
 * sources; a preference is tried out as the profile's only statement.
 */
export function parseProfileStageCandidate(
  candidate: unknown,
  context: ProfileExtractionContext,
  stage: "profile" | "facts",
  updatedAt: string,
  options: ProfileTextOptions = {},
): TodayBriefFact | undefined {
  const withContext = () => groundedTodayBriefFacts([candidate], context.input).facts[0];
  if (stage !== "profile" || !isRecord(candidate)) return withContext();
  const fact = tryParse(briefFactSchema, candidate);
  if (candidate["kind"] !== "profile") return fact;
  if (candidate["category"] !== "preference") return withContext();
  if (!fact) return undefined;
  const { key, text, evidence } = fact;
  const entry: ProfileEntry & { readonly updatedAt: string } = {
    key,
    text,
    evidence,
    category: "preference",
    confidence: "inferred",
    updatedAt,
  };
  const profile = { ...context.profile, entries: [entry] };
  return selectGroundedProfileEntries(profile, [], false, options).length > 0 ? withContext() : fact;
}
