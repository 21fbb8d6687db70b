import type { TodayBriefExecutionCommand } from "@corvane/client-sdk/controlPlane/operations/todayBriefExecutions.ts";
import { citedTodayBriefMaterials } from "@corvane/client-sdk/todayHome/brief/citedMaterials.ts";
import { wishedTodayBriefDepth } from "@corvane/client-sdk/todayHome/brief/depth.ts";
import { todayBriefPreferencesForEdition } from "@corvane/client-sdk/todayHome/brief/preferences.ts";
import {
  createTodayBriefPlaygroundDocument,
  type TodayBriefPlayground,
  type TodayBriefPlaygroundDocument,
} from "@corvane/client-sdk/todayHome/brief/document.ts";
import { untoldTodayBriefFacts } from "@corvane/client-sdk/todayHome/brief/edition/earlier.ts";
import { acceptTodayBriefDocument } from "@corvane/client-sdk/todayHome/brief/edition/accept.ts";
import { extractTodayBriefFacts } from "@corvane/client-sdk/todayHome/brief/edition/extractFacts.ts";
import type { BriefStorage } from "@corvane/client-sdk/todayHome/brief/edition/factsCheckpoint.ts";
import {
  createTodayBriefEdition,
  type TodayBriefEdition,
} from "@corvane/client-sdk/todayHome/brief/edition/stored.ts";
import type { TodayBriefEditionPort } from "@corvane/client-sdk/todayHome/brief/editions.ts";
import type { TodayBriefEditionId } from "@corvane/client-sdk/todayHome/brief/editionTimes.ts";
import {
  groundedTodayBriefFacts,
  MAX_BRIEF_FACTS,
  type TodayBriefFact,
  type TodayBriefFacts,
} from "@corvane/client-sdk/todayHome/brief/facts.ts";
import { todayBriefSourceFingerprint } from "@corvane/client-sdk/todayHome/brief/fingerprint.ts";
import {
  isUnusableTodayBriefAnswer,
  todayBriefMustStop,
} from "@corvane/client-sdk/todayHome/brief/generationFailure.ts";
import type {
  TodayBriefMaterials,
  TodayBriefPreviousEdition,
} from "@corvane/client-sdk/todayHome/brief/materials.ts";
import {
  buildTodayNewsSearchContext,
  selectTodayNewsForProfile,
} from "@corvane/client-sdk/todayHome/brief/newsSelection.ts";
import { normalizeTodayBriefHarnessRequest } from "@corvane/client-sdk/todayHome/brief/request.ts";
import type { TodayBriefSource } from "@corvane/client-sdk/todayHome/brief/source.ts";
import { todayBriefEvidenceText } from "@corvane/client-sdk/todayHome/brief/sources.ts";
import { withoutTodayBriefWorkSources } from "@corvane/client-sdk/todayHome/brief/workSources.ts";
import {
  classifyTodayBriefFailure,
  TodayBriefFailure,
  type TodayBriefFailureCode,
} from "@corvane/client-sdk/todayHome/briefFailure.ts";
import {
  createTodayBriefRevalidation,
  currentTodayBriefInput,
  withSourcesOfOtherDesktop,
} from "./revalidation.ts";

type Execution = Extract<
  Awaited<ReturnType<TodayBriefEditionPort["open"]>>,
  { outcome: "opened" }
>["execution"];

/** What all cards of an edition are written from. It stays the same through every restart. */
interface PreparedBatch {
  /** The one that has gathered it. */
  readonly desktopId: string;
  readonly generatedAt: string;
  readonly input: TodayBriefMaterials;
  readonly facts: TodayBriefFacts;
}

/** As the composer records it. */
interface PutOffCard {
  readonly failure: { readonly code: TodayBriefFailureCode; readonly stage: string };
}

export type TodayBriefStage = "collecting" | "reading" | "writing" | "checking";

interface CompositionOptions {
  readonly source: TodayBriefSource;
  readonly storage: BriefStorage;
  readonly desktopId: string;
  readonly edition: TodayBriefEditionId;
  readonly timeZone: string;
  readonly execution: Execution;
  readonly previousEdition: TodayBriefPreviousEdition | undefined;
  /** All others that have told the member something. */
  readonly earlier: readonly TodayBriefEdition[];
  /** Fails once the member has stopped the brief or left the workspace. */
  readonly throwIfStopped: () => void;
  /** Called whenever there is more to see. */
  readonly onProgress: (stage: TodayBriefStage, draft?: TodayBriefEdition) => void;
}

/** The member's own matters first. What the companion has long remembered is hardly news. */
function inOrder(facts: readonly TodayBriefFact[], input: TodayBriefMaterials): TodayBriefFact[] {
  const places = new Map(todayBriefEvidenceText(input).map(([id], index) => [id, index]));
  const rank = ({ kind, evidence }: TodayBriefFact) => {
    const sourceId = evidence[0]?.sourceId ?? "";
    const group = kind === "profile" ? 3 : sourceId.startsWith("memory:") ? 2 : Number(kind === "news");
    return group * places.size + (places.get(sourceId) ?? 0);
  };
  return facts.toSorted((one, other) => rank(one) - rank(other));
}

const OWN_SOURCES = ["externalTodos", "conversations"];
/** An edition isn't only about the world, and not without it either. */
const NEWS_CARDS = { brief: 1, standard: 2, deep: 4 } as const;
/** Far more than an edition takes; a composer that never ends must not cost forever. */
const MAX_CALLS = 60;
/** A model that writes so many cards in a form that can't be read, and no other, won't write the next one better. */
const MAX_UNUSABLE_CARDS = 2;
/** How often the last check may be tried: it can't have an answer corrected. */
const MAX_ASSEMBLIES = 3;

/** Composes one edition under its execution, going on from whatever stages are finished. */
export async function composeTodayBriefEdition({
  source,
  storage,
  desktopId,
  edition: { kind, localDate },
  timeZone,
  execution,
  previousEdition,
  earlier,
  throwIfStopped,
  onProgress,
}: CompositionOptions): Promise<TodayBriefEdition> {
  const { locale } = source;
  const { ref } = execution;

  async function update(command: TodayBriefExecutionCommand): Promise<void> {
    throwIfStopped();
    await execution.update(command);
  }

  async function addNews(input: TodayBriefMaterials): Promise<TodayBriefMaterials> {
    const context = buildTodayNewsSearchContext(input, locale, kind, timeZone);
    const [weather, search] = await Promise.all([
      source.loadFallbackWeather().catch(() => undefined),
      source.searchNews({ ...context, execution: ref }).catch((failure: unknown) => {
        if (todayBriefMustStop(failure)) throw failure;
        return undefined;
      }),
    ]);
    const isUnavailable = !search || search.unavailable;
    return {
      ...input,
      ...(weather && { weather }),
      news: selectTodayNewsForProfile(search?.items ?? [], input, kind, Date.now(), timeZone),
      newsTimeZone: timeZone,
      unavailableSources: [...(input.unavailableSources ?? []), ...(isUnavailable ? ["news"] : [])],
      ...(previousEdition && { previousEdition }),
    };
  }

  async function readMemories(input: TodayBriefMaterials): Promise<readonly TodayBriefFact[]> {
    if (input.memories.length === 0) return [];
    try {
      const found = await source.synchronizeMemories({ locale, execution: ref, input } as never);
      return groundedTodayBriefFacts((found as TodayBriefFacts).facts, input).facts;
    } catch (failure) {
      if (todayBriefMustStop(failure)) throw failure;
      return [];
    }
  }

  async function prepare(isAgain: boolean): Promise<PreparedBatch> {
    const saved = execution.state.checkpoints["prepared-batch"]?.value as PreparedBatch | undefined;
    if (saved && !isAgain) return saved;
    onProgress("collecting");
    const input = await addNews(withoutTodayBriefWorkSources(await source.collect(kind, ref)));
    throwIfStopped();
    onProgress("reading");
    const generatedAt = new Date().toISOString();
    const found = await extractTodayBriefFacts({ source, storage, execution, input, generatedAt });
    const all = [...found.facts, ...(await readMemories(input))];
    const known = groundedTodayBriefFacts(all, input).facts;
    const untold = untoldTodayBriefFacts(known, input, earlier, { localDate, timeZone });
    const facts = { facts: inOrder(untold, input).slice(0, MAX_BRIEF_FACTS) };
    // Statements about the member say whom to write for; by themselves they are no news.
    if (facts.facts.every(({ kind: of }) => of === "profile")) {
      // Those that could not be read may have something to tell in a few minutes.
      const isUnread = input.unavailableSources?.some((name) => OWN_SOURCES.includes(name));
      const code = isUnread ? "TIMEOUT" : "NO_CARD_CANDIDATE";
      throw (known.length === 0 && found.failure) || new TodayBriefFailure(code, "prepared-batch");
    }
    const batch = { desktopId, generatedAt, input: citedTodayBriefMaterials(input, facts), facts };
    const signature = todayBriefSourceFingerprint(batch);
    await update({ action: "checkpoint", stage: "prepared-batch", signature, value: batch });
    return batch;
  }

  const editionOf = (batch: PreparedBatch, playground: TodayBriefPlayground, ids?: readonly string[]) =>
    createTodayBriefEdition(playground, { kind, localDate, locale, ...batch }, ids);

  /** Some cards may have failed, though there was something to write about. */
  async function whyNothingIsWritten(): Promise<TodayBriefFailure> {
    const putOff = execution.state.checkpoints["deferred-cards"]?.value as readonly PutOffCard[] | undefined;
    const failed = putOff?.findLast(({ failure: { code } }) => code !== "NO_NEW_TOPIC")?.failure;
    if (!failed) return new TodayBriefFailure("NO_CARD_CANDIDATE", "card-round-exhausted");
    // They have used up their attempts; whoever opens the edition next gets new ones.
    await update({ action: "finish", status: "failed" });
    return new TodayBriefFailure(failed.code, failed.stage);
  }

  /** The finished cards as the composer has kept them, for whoever goes on after a restart. */
  function keptDocument(request: object): TodayBriefPlaygroundDocument | undefined {
    const kept = execution.state.checkpoints["card-cache"]?.value as TodayBriefPlayground | undefined;
    return (
      kept &&
      createTodayBriefPlaygroundDocument({ ...kept, version: 1 }, normalizeTodayBriefHarnessRequest(request))
    );
  }

  /** Each of the finished cards has passed a check of its own, so they do without a last one that can't be had. */
  async function assemble(
    request: object,
    finished: TodayBriefPlaygroundDocument | undefined,
  ): Promise<TodayBriefPlaygroundDocument> {
    for (let count = 1; ; count += 1) {
      try {
        return (await source.composeHarness(request as never)) as TodayBriefPlaygroundDocument;
      } catch (failure) {
        const classified = classifyTodayBriefFailure(failure);
        const isFiltered = classified.code === "CONTENT_FILTERED";
        if (todayBriefMustStop(failure) || !(isFiltered || isUnusableTodayBriefAnswer(classified)))
          throw failure;
        if (isFiltered || count === MAX_ASSEMBLIES) {
          // It has been had, and no card has passed.
          if (!finished || classified.stage === "assembly-insufficient-material") throw failure;
          return finished;
        }
        await update({ action: "repair", stage: "final-assembly" });
      }
    }
  }

  async function compose(batch: PreparedBatch): Promise<TodayBriefPlaygroundDocument> {
    onProgress("writing");
    const request = { locale, kind, localDate, ...batch, execution: ref };
    let latest: TodayBriefPlaygroundDocument | undefined;
    let unusable = 0;

    /** One more card; nothing when it was put off. */
    async function next(supplementNews: boolean): Promise<number | undefined> {
      throwIfStopped();
      try {
        const asked = { ...request, ...(supplementNews && { supplementNews }) };
        latest = (await source.composeHarness(asked)) as TodayBriefPlaygroundDocument;
        const accepted = acceptTodayBriefDocument(latest, batch);
        onProgress("writing", accepted && editionOf(batch, accepted.playground));
        return latest.analysis.cards.length;
      } catch (failure) {
        const classified = classifyTodayBriefFailure(failure);
        const { code, details } = classified;
        const isPutOff = details["reason"] === "CARD_DEFERRED" || code === "NO_CARD_CANDIDATE";
        if (!isPutOff || todayBriefMustStop(failure)) throw failure;
        if (isUnusableTodayBriefAnswer(classified)) unusable += 1;
        const hasCards = latest ?? execution.state.checkpoints["card-cache"];
        if (unusable >= MAX_UNUSABLE_CARDS && !hasCards) throw failure;
        return undefined;
      }
    }

    /** What the composer says once no facts are left for this attempt. */
    async function round() {
      const { checkpoints, attempts } = await execution.refresh();
      const signature = checkpoints["prepared-batch"]?.signature;
      const saved = checkpoints["card-round"];
      const value = saved?.signature === signature ? saved?.value : undefined;
      const { attempt, needsRetry } = (value ?? {}) as { attempt?: number; needsRetry?: boolean };
      return { isOver: attempt === attempts, needsRetry: needsRetry === true };
    }

    // Killed while it was put together: all cards are there.
    const isAssembling = execution.state.checkpoints["final-assembly"]?.value === "running";
    for (let calls = 0; !isAssembling && calls < MAX_CALLS; calls += 1) {
      const count = await next(false);
      const { isOver, needsRetry } = await round();
      const { attempts, limits } = execution.state;
      if ((count ?? 0) >= limits.minimumCards) break;
      if (!isOver) continue;
      if (!needsRetry || attempts >= limits.maximumAttempts) break;
      await update({ action: "next-attempt" });
    }

    const newsKeys = new Set(batch.facts.facts.filter((fact) => fact.kind === "news").map(({ key }) => key));
    const newsCards = () =>
      (latest?.analysis.cards ?? []).filter(({ factKeys }) => factKeys.some((key) => newsKeys.has(key)))
        .length;
    const wishes = todayBriefPreferencesForEdition(batch.input.briefPreferences, kind).preferencePrompt;
    const depth = wishedTodayBriefDepth(wishes) ?? "standard";
    for (
      let wanted = Math.min(NEWS_CARDS[depth], newsKeys.size) - newsCards();
      latest && wanted > 0;
      wanted -= 1
    ) {
      const before = latest.analysis.cards.length;
      if (((await next(true)) ?? before + 1) <= before) break;
    }

    if (!latest && !isAssembling) throw await whyNothingIsWritten();
    onProgress("checking");
    const finished = latest ?? keptDocument(request);
    await update({ action: "checkpoint", stage: "final-assembly", signature: "", value: "running" });
    const assembled = await assemble(request, finished);
    const signature = todayBriefSourceFingerprint(batch);
    await update({ action: "checkpoint", stage: "final-assembly", signature, value: assembled });
    return assembled;
  }

  /** An assembled document that a restart finds needs only its last check. */
  function assembledDocument(batch: PreparedBatch): TodayBriefPlaygroundDocument | undefined {
    const saved = execution.state.checkpoints["final-assembly"];
    return saved?.signature === todayBriefSourceFingerprint(batch)
      ? (saved.value as TodayBriefPlaygroundDocument)
      : undefined;
  }

  for (let isAgain = false; ; isAgain = true) {
    const batch = await prepare(isAgain);
    const document = (!isAgain && assembledDocument(batch)) || (await compose(batch));
    throwIfStopped();
    let { input } = batch;
    const revalidate = createTodayBriefRevalidation({
      source: {
        locale,
        async collect(...values) {
          const found = await source.collect(...values);
          const isOwn = batch.desktopId === desktopId;
          const fresh = isOwn ? found : withSourcesOfOtherDesktop(found, batch.input);
          input = currentTodayBriefInput(fresh, batch.input, Date.now(), timeZone);
          return fresh;
        },
      },
      kind,
      localDate,
      timeZone,
      execution: ref,
      input: batch.input,
      mark: () => onProgress("checking"),
    });
    const keys = new Set(document.analysis.cards.flatMap(({ factKeys }) => factKeys));
    const used = batch.facts.facts.filter(({ key }) => keys.has(key));
    try {
      await revalidate({ facts: { facts: used }, harness: document.playground });
    } catch (failure) {
      const { code, stage } = classifyTodayBriefFailure(failure);
      if (code !== "SEMANTIC_MISMATCH") throw failure;
      // The member has changed their wishes meanwhile, so once more, for these wishes.
      if (stage === "preference-changed" && !isAgain) continue;
    }
    // What a source has withdrawn since takes the cards along that rest on it.
    const current = new Set(groundedTodayBriefFacts(used, input).facts.map(({ key }) => key));
    const accepted = acceptTodayBriefDocument(document, batch);
    const ids = accepted?.analysis.cards
      .filter(({ factKeys }) => factKeys.every((key) => current.has(key)))
      .map(({ id }) => id);
    if (!accepted || !ids?.length) throw new TodayBriefFailure("NO_CARD_CANDIDATE", "source-version-changed");
    return editionOf(batch, accepted.playground, ids);
  }
}
