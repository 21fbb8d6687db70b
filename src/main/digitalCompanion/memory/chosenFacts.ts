import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import { currentFirst } from "@corvane/client-sdk/digitalCompanion/memory/laterWords.ts";
import {
  digitalPartnerMemoryScore,
  digitalPartnerWordSearch,
} from "@corvane/client-sdk/digitalCompanion/memory/matching.ts";
import { isWish } from "@corvane/client-sdk/digitalCompanion/memory/rules.ts";
import { mapInTurns } from "../inTurns.ts";

/** Which facts a prompt tells, in the order in which they have to fit. */

type Facts = readonly DigitalCompanionMemory[];

const MAX_ANSWERS = 8;
/** Of the best answer's relevance. */
const LEAST_RELEVANCE = 0.5;
/** These come even before what the user has asked to remember, which is told as far as it fits. */
const MAX_FIRST = 3;
const MAX_CHANGES = 6;
const MAX_HABITS = 6;

/** The few facts that answer a query best. Words that many facts share tell little about any of them. */
export async function answersTo(facts: Facts, query: string, now: Date): Promise<DigitalCompanionMemory[]> {
  const search = digitalPartnerWordSearch(query);
  const standingOf = digitalPartnerMemoryScore("", now);
  const found = await mapInTurns(facts, (fact) => ({
    fact,
    standing: standingOf(fact),
    words: search(`${fact.topicTitle ?? ""} ${fact.summary} ${fact.content}`),
  }));
  const counts = new Map<string, number>();
  for (const word of found.flatMap(({ words }) => words)) counts.set(word, (counts.get(word) ?? 0) + 1);
  const scored = found.map(({ words, ...each }) => ({
    ...each,
    relevance: words.reduce((sum, word) => sum + Math.log(1 + facts.length / (counts.get(word) ?? 1)), 0),
  }));
  const best = scored.reduce((most, { relevance }) => Math.max(most, relevance), 0);
  return scored
    .filter(({ fact, relevance }) => fact.id === query || (best > 0 && relevance >= best * LEAST_RELEVANCE))
    .toSorted((one, other) => other.relevance - one.relevance || other.standing - one.standing)
    .slice(0, MAX_ANSWERS)
    .map(({ fact }) => fact);
}

const bySaid = (one: DigitalCompanionMemory, other: DigitalCompanionMemory) =>
  Date.parse(other.lastConfirmedAt) - Date.parse(one.lastConfirmedAt);

/** The last fact on the topic of each of these, which may contradict it though no model has said so. */
function lastOnTopics(told: Facts, facts: Facts): Facts {
  const last = new Map<string, DigitalCompanionMemory>();
  for (const fact of facts.toSorted(bySaid)) {
    const { topicKey = "" } = fact;
    if (!last.has(topicKey)) last.set(topicKey, fact);
  }
  return told.flatMap(({ topicKey }) => (topicKey ? (last.get(topicKey) ?? []) : []));
}

/**
 * The answers to what is asked, and what holds whatever is asked: all wishes, what has changed, since the conversation
 * may still say it otherwise, and a few habits.
 */
export async function factsToTell(answers: Facts, facts: Facts, memories: Facts, now: Date) {
  const answering = new Set(answers.map(({ id }) => id));
  const others = facts.filter(({ id }) => !answering.has(id));
  const scoreOf = digitalPartnerMemoryScore("", now);
  const scored = await mapInTurns(others, (fact) => ({ fact, score: scoreOf(fact) }));
  const standing = scored.toSorted((one, other) => other.score - one.score).map(({ fact }) => fact);
  const noticed = standing.filter((fact) => !isWish(fact));
  const changes = noticed
    .filter(({ replaces }) => replaces)
    .toSorted(bySaid)
    .slice(0, MAX_CHANGES);
  const habits = noticed
    .filter(({ kind, replaces }) => kind === "preference" && !replaces)
    .slice(0, MAX_HABITS);
  const rest = answers.slice(MAX_FIRST);
  const told = [
    ...answers.slice(0, MAX_FIRST),
    ...[...rest, ...standing].filter(isWish),
    ...changes,
    ...rest.filter((fact) => !isWish(fact)),
    ...habits,
  ];
  return currentFirst([...told, ...lastOnTopics(told, facts)], facts, memories);
}
