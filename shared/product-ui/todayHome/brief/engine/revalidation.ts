import {
  createTodayBriefPlaygroundDocument,
  type TodayBriefPlayground,
} from "@corvane/client-sdk/todayHome/brief/document.ts";
import type { TodayBriefFacts } from "@corvane/client-sdk/todayHome/brief/facts.ts";
import { todayBriefSourceFingerprint } from "@corvane/client-sdk/todayHome/brief/fingerprint.ts";
import type { TodayBriefExecutionRef } from "@corvane/client-sdk/todayHome/brief/executionRef.ts";
import type { TodayBriefMaterials } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import { isFreshTodayNewsItem } from "@corvane/client-sdk/todayHome/brief/newsSelection.ts";
import { normalizeTodayBriefHarnessRequest } from "@corvane/client-sdk/todayHome/brief/request.ts";
import type { TodayBriefSource } from "@corvane/client-sdk/todayHome/brief/source.ts";
import type { TodayBriefEditionKind } from "@corvane/client-sdk/todayHome/briefBatches.ts";
import { classifyTodayBriefFailure, TodayBriefFailure } from "@corvane/client-sdk/todayHome/briefFailure.ts";

/** An edition that is composed but not yet accepted. */
export interface ComposedBrief {
  readonly facts: TodayBriefFacts;
  /** What it was composed with; without it there is nothing to prove. */
  readonly harness?: TodayBriefPlayground;
}

interface RevalidationOptions {
  readonly source: Pick<TodayBriefSource, "collect" | "locale">;
  readonly kind: TodayBriefEditionKind;
  readonly localDate: string;
  readonly timeZone: string;
  readonly execution: TodayBriefExecutionRef;
  /** What the brief was composed from. */
  readonly input: TodayBriefMaterials;
  readonly now?: () => number;
  readonly mark: (status: "revalidation-required", isOn: boolean) => void;
}

const wishesOf = ({ profile, briefPreferences }: TodayBriefMaterials) =>
  todayBriefSourceFingerprint([profile, briefPreferences]);

/** The lists that a source fills, by the name under which it is reported as unavailable. */
const LISTS = new Map<string, readonly (keyof TodayBriefMaterials)[]>([
  ["externalTodos", ["externalTodoItems"]],
  ["conversations", ["conversations"]],
  ["agents", ["conversations"]],
  ["memories", ["memories"]],
  ["files", ["files"]],
]);

type Identified = readonly { readonly id?: string }[];

const joined = (current: Identified = [], earlier: Identified = []): Identified => {
  const known = new Set(current.map(({ id }) => id));
  return [...current, ...earlier.filter(({ id }) => id === undefined || !known.has(id))];
};

/**
 * Conversations and files lie on the computer whose desktop has gathered them. Another one that goes on with the brief
 * can't read them, so they stand as they were; those of other programs only while the member allows them.
 */
export function withSourcesOfOtherDesktop(
  fresh: TodayBriefMaterials,
  input: TodayBriefMaterials,
): TodayBriefMaterials {
  const allowsAgents = fresh.sourceCoverage?.some(({ id }) => id.startsWith("agent-provider:")) === true;
  const earlier = input.conversations.filter(({ origin }) => origin === undefined || allowsAgents);
  return {
    ...fresh,
    conversations: joined(fresh.conversations, earlier) as TodayBriefMaterials["conversations"],
    files: joined(fresh.files as Identified, input.files as Identified) as NonNullable<
      TodayBriefMaterials["files"]
    >,
  };
}

/** What a brief is checked against. A source that doesn't answer now has not withdrawn anything. */
export function currentTodayBriefInput(
  fresh: TodayBriefMaterials,
  input: TodayBriefMaterials,
  time: number,
  timeZone: string,
): TodayBriefMaterials {
  const silent = (fresh.unavailableSources ?? []).flatMap((source) => LISTS.get(source) ?? []);
  const kept = silent.map((name) => [name, joined(fresh[name] as Identified, input[name] as Identified)]);
  const { entries = [], dismissedKeys = [] } = fresh.profile ?? {};
  return {
    ...fresh,
    ...Object.fromEntries(kept),
    briefPreferences: fresh.briefPreferences ?? input.briefPreferences,
    profile: entries.length + dismissedKeys.length > 0 ? fresh.profile : input.profile,
    newsTimeZone: timeZone,
    news: (input.news ?? []).filter((item) => isFreshTodayNewsItem(item, time, timeZone)),
  } as TodayBriefMaterials;
}

/** Proves that a brief still fits its sources, which may have changed while it was written. */
export const createTodayBriefRevalidation = ({
  source,
  kind,
  localDate,
  timeZone,
  execution,
  input,
  now = Date.now,
  mark,
}: RevalidationOptions) =>
  async function revalidateTodayBriefStep<const Brief extends ComposedBrief>(
    composed: Brief,
  ): Promise<Brief> {
    const { harness, facts } = composed;
    if (!harness) return composed;
    mark("revalidation-required", true);
    let fresh: TodayBriefMaterials;
    try {
      fresh = currentTodayBriefInput(await source.collect(kind, execution), input, now(), timeZone);
    } catch (failure) {
      const { code, details } = classifyTodayBriefFailure(failure);
      throw new TodayBriefFailure(code, "source-revalidation", details, failure);
    }
    if (wishesOf(fresh) !== wishesOf(input))
      throw new TodayBriefFailure("SEMANTIC_MISMATCH", "preference-changed");
    try {
      const request = normalizeTodayBriefHarnessRequest({
        kind,
        localDate,
        locale: source.locale,
        generatedAt: new Date(now()).toISOString(),
        input: fresh,
        facts,
      });
      createTodayBriefPlaygroundDocument(harness, request);
    } catch (failure) {
      throw new TodayBriefFailure("SEMANTIC_MISMATCH", "source-version-changed", {}, failure);
    }
    mark("revalidation-required", false);
    return composed;
  };
