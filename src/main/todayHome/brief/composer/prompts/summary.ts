/*
 * Turns a request into the two messages that ask for the summary of an edition: fixed
 * instructions, then the material as JSON. The facts go through the editorial filter first, so
 * news that can't be understood on its own never reaches the model.
 */
import { todayBriefPreferencesForEdition } from "@corvane/client-sdk/todayHome/brief/preferences.ts";
import type { TodayBriefHarnessRequest } from "@corvane/client-sdk/todayHome/brief/request.ts";
import { todayBriefHarnessUserEvidence } from "@corvane/client-sdk/todayHome/brief/userEvidence.ts";
import { todayBriefEditorialFacts } from "../facts.ts";
import { payload, system, type BriefMessage } from "../model.ts";
import { summaryInstructions } from "./summaryInstructions.ts";

/** The material of an edition, as the editor reads it: facts without their evidence. */
export function summaryPayload(request: TodayBriefHarnessRequest) {
  const { locale, localDate, kind, input, facts, newsFocus } = request;
  // Keyed the way that evidence names its sources. A memory with id "7" and the title "Travel" is
  // found under "memory:7", so a fact that cites it twice gets topics ["Travel"]; sources without
  // a title add nothing.
  const topics = new Map(input.memories.map(({ id, topicTitle }) => [`memory:${id}`, topicTitle]));
  return {
    locale,
    localDate,
    kind,
    preferences: todayBriefPreferencesForEdition(input.briefPreferences, kind),
    profile: input.profile?.entries.map(({ category, text }) => ({ category, text })),
    userEvidence: todayBriefHarnessUserEvidence(input, facts),
    newsFocus,
    facts: todayBriefEditorialFacts(request).map((fact) => ({
      key: fact.key,
      kind: fact.kind,
      text: fact.text,
      topics: [...new Set(fact.evidence.flatMap(({ sourceId }) => topics.get(sourceId) || []))],
    })),
    previousEdition: input.previousEdition,
  };
}

export const todayBriefSummaryMessages = (
  request: TodayBriefHarnessRequest,
): [system: BriefMessage, material: BriefMessage] => [
  system(summaryInstructions),
  payload(summaryPayload(request)),
];
