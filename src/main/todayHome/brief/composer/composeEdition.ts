/*
 * Composes an edition card by card and keeps the results as checkpoints of an execution, so that a
 * later call goes on where the last one ended. Without an execution the composition goes straight
 * to composeBriefParts. With one, an Edition reads back the cards whose facts are unchanged, then
 * either adds at most one new card or, in the final assembly, reviews the retained cards against
 * each other and lays them out. A new card enters the verified cache once its review is passed and
 * the card cache once it has a layout. A card that can't be written goes to the deferrals with its
 * finished stages.
 */
import {
  normalizeTodayBriefContent,
  type TodayBriefContentCard,
} from "@corvane/client-sdk/todayHome/brief/content.ts";
import {
  createTodayBriefPlaygroundDocument,
  type TodayBriefPlayground,
  type TodayBriefPlaygroundDocument,
} from "@corvane/client-sdk/todayHome/brief/document.ts";
import {
  recordTodayBriefFailure,
  type TodayBriefExecution,
} from "@corvane/client-sdk/todayHome/brief/execution.ts";
import type { TodayBriefFact } from "@corvane/client-sdk/todayHome/brief/facts.ts";
import { todayBriefSourceFingerprint } from "@corvane/client-sdk/todayHome/brief/fingerprint.ts";
import { todayBriefMustStop } from "@corvane/client-sdk/todayHome/brief/generationFailure.ts";
import { documentOfCard, joinBriefCards } from "@corvane/client-sdk/todayHome/brief/layout/joinCards.ts";
import { readableBriefSpec } from "@corvane/client-sdk/todayHome/brief/layout/readable.ts";
import {
  normalizeTodayBriefHarnessRequest,
  withTodayBriefFacts,
  type TodayBriefHarnessRequest,
} from "@corvane/client-sdk/todayHome/brief/request.ts";
import { todayBriefEvidenceText } from "@corvane/client-sdk/todayHome/brief/sources.ts";
import { classifyTodayBriefFailure, TodayBriefFailure } from "@corvane/client-sdk/todayHome/briefFailure.ts";
import { briefFactGroups, mergeVerifiedCards, sameCardContent } from "./cards.ts";
import { save, savedValue } from "./checkpoints.ts";
import { parseDemoCompletionValue } from "./completion.ts";
import { composeBriefParts, type CardComposition } from "./composeCard.ts";
import { DEFERRED, NO_NEW_TOPIC_STAGE, readDeferrals, scopedExecution, type Deferrals } from "./deferrals.ts";
import { briefContentSignature } from "./facts.ts";
import { payload } from "./model.ts";
import { todayBriefContentReviewMessages } from "./prompts/reviews.ts";
import { parseTodayBriefContentReview } from "./reviews.ts";

type Cards = readonly TodayBriefContentCard[];
type Versions = Readonly<Record<string, string>>;
type Document = TodayBriefPlaygroundDocument;

/** How many cards an edition aims at when news are added to it. */
export const TODAY_BRIEF_CREATIVE_LIMITS = { cards: 12 } as const;

/**
 * Asks the model to check only the one card and to rule out topics that substantially repeat the
 * other finished cards.
 */
const CHECK_ALONE = "只检查这一张卡片，同时排除与其他已完成卡片实质重复的话题。";

/** The cards of the last document, with their layout. */
interface CardCache {
  readonly versions: Versions;
  readonly content: Cards;
  readonly spec: TodayBriefPlayground["spec"];
}

/** Cards that have passed their review, with the facts and sources that they passed it with. */
interface VerifiedCache {
  readonly versions: Versions;
  readonly facts: readonly TodayBriefFact[];
  /**
   * Covers all sources of the request at that time, not only those that the kept facts cite.
   */
  readonly sourceVersions: Versions;
  readonly content: Cards;
}

const pick = (versions: ReadonlyMap<string, string>, cards: Cards): Versions =>
  Object.fromEntries(
    cards.flatMap(({ factKeys }) => factKeys.map((key) => [key, versions.get(key) ?? ""] as const)),
  );

const versionsOf = <Key extends string>(pairs: readonly (readonly [Key, unknown])[]) =>
  new Map(pairs.map(([key, value]) => [key as string, todayBriefSourceFingerprint(value)]));

/**
 * DEFERRED is spread last, so its reason replaces one that the failure already carried, while code
 * and stage stay as they were.
 */
const deferred = ({ code, stage, details }: TodayBriefFailure) =>
  new TodayBriefFailure(code, stage, { ...details, ...DEFERRED });

const isDeferred = (failure: unknown) =>
  failure instanceof TodayBriefFailure && failure.details["reason"] === DEFERRED.reason;

type EditionComposition = Pick<CardComposition, "request" | "model" | "diagnostics"> & {
  readonly execution: TodayBriefExecution;
};

/** One call's view of an edition: what is finished, and what its material was. */
class Edition {
  readonly #composition: EditionComposition;
  readonly #execution: TodayBriefExecution;
  readonly #request: TodayBriefHarnessRequest;
  readonly #signature: string;
  readonly #versions: ReadonlyMap<string, string>;
  readonly #sourceVersions: ReadonlyMap<string, string>;
  readonly #retained: Cards;
  readonly #deferrals: Deferrals;

  constructor(composition: EditionComposition) {
    const { execution } = composition;
    const request = normalizeTodayBriefHarnessRequest(composition.request);
    const { locale, kind, localDate, input, facts } = request;
    this.#composition = composition;
    this.#execution = execution;
    this.#request = request;
    // Facts and sources are not part of this signature, because they are compared one by one
    // through their versions. A changed fact therefore costs only the cards that use it, while a
    // change of locale, date, preferences or profile gives the whole edition another signature.
    this.#signature = todayBriefSourceFingerprint([
      locale,
      kind,
      localDate,
      input.briefPreferences,
      input.profile?.entries,
      input.profile?.dismissedKeys,
    ]);
    this.#versions = versionsOf(facts.facts.map((fact) => [fact.key, fact] as const));
    this.#sourceVersions = versionsOf(todayBriefEvidenceText(input));
    // The fields above must be set first: both caches are looked up by execution and signature,
    // and #usable compares against the versions. The result stays fixed for the life of the
    // object, so a card that is verified during this call is retained only by the next Edition.
    this.#retained = mergeVerifiedCards([
      ...this.#usable(this.#cardCache),
      ...this.#usable(this.#verifiedCache),
    ]);
    this.#deferrals = readDeferrals({
      execution,
      signature: this.#signature,
      versions: this.#versions,
      selection: todayBriefSourceFingerprint(input.previousEdition ?? null),
      retained: this.#retained,
    });
  }

  get #cardCache() {
    return savedValue(this.#execution, "card-cache", this.#signature) as CardCache | undefined;
  }

  get #verifiedCache() {
    return savedValue(this.#execution, "verified-card-cache", this.#signature) as VerifiedCache | undefined;
  }

  /** The cards whose facts are still the same. */
  #usable(cache: Pick<CardCache, "versions" | "content"> | undefined): Cards {
    // The has check matters for a fact that neither the request nor the cache knows: both lookups
    // would give undefined and count as equal. A card that uses two facts is dropped as soon as
    // one of them has changed.
    const isSame = (key: string) =>
      this.#versions.has(key) && this.#versions.get(key) === cache?.versions[key];
    return (cache?.content ?? []).filter(({ factKeys }) => factKeys.every(isSame));
  }

  #withKeys(keys: readonly string[]): TodayBriefHarnessRequest {
    return withTodayBriefFacts(
      this.#request,
      this.#request.facts.facts.filter(({ key }) => keys.includes(key)),
    );
  }

  /**
   * Replaces the card cache instead of adding to it, so callers must pass a document that holds
   * all the cards to be kept.
   */
  #saveRendered({ playground: { content, spec } }: Document): Promise<void> {
    const cache: CardCache = { versions: pick(this.#versions, content), content, spec };
    return save(this.#execution, "card-cache", this.#signature, cache);
  }

  #saveVerifiedCache(content: Cards, facts: readonly TodayBriefFact[]): Promise<void> {
    const used = new Set(content.flatMap(({ factKeys }) => factKeys));
    // Only facts that a card uses are stored. Their versions are computed from the facts passed
    // in, not taken from #versions, because #saveVerified can hand over facts that the current
    // request no longer has.
    const kept = facts.filter(({ key }) => used.has(key));
    const cache: VerifiedCache = {
      versions: Object.fromEntries(versionsOf(kept.map((fact) => [fact.key, fact] as const))),
      facts: kept,
      sourceVersions: Object.fromEntries(this.#sourceVersions),
      content,
    };
    return save(this.#execution, "verified-card-cache", this.#signature, cache);
  }

  /** Keeps what has passed its review, even when its layout then fails. */
  async #saveVerified(cards: Cards): Promise<void> {
    const { facts = [], sourceVersions = {}, versions = {}, content = [] } = this.#verifiedCache ?? {};
    // A fact holds as long as each source it cites has the same fingerprint as when the cache was
    // saved. A fact without evidence passes too.
    const isUnchanged = ({ evidence }: TodayBriefFact) =>
      evidence.every(
        ({ sourceId }) =>
          this.#sourceVersions.has(sourceId) &&
          this.#sourceVersions.get(sourceId) === sourceVersions[sourceId],
      );
    // Later entries win, so a fact of the current request replaces the stored one with the same
    // key. A stored fact that the request lacks survives here, which keeps its card in the cache
    // although #usable doesn't return it for this request.
    const merged = new Map(
      [...facts.filter(isUnchanged), ...this.#request.facts.facts].map((fact) => [fact.key, fact]),
    );
    const isKept = (key: string) =>
      merged.has(key) && todayBriefSourceFingerprint(merged.get(key)) === versions[key];
    // If "offer" was verified with fingerprint a and the request's version now gives b, each
    // stored card that uses "offer" is dropped before the new cards are merged in.
    const kept = content.filter(({ factKeys }) => factKeys.every(isKept));
    await this.#saveVerifiedCache(mergeVerifiedCards([...kept, ...cards]), [...merged.values()]);
  }

  /** The card with the layout that it had, if it is the same card. */
  #cachedDocument(card: TodayBriefContentCard, request: TodayBriefHarnessRequest): Document | undefined {
    const cache = this.#cardCache;
    const known = cache?.content.find(({ id }) => id === card.id);
    // The same id is not enough: the saved layout was made for the cached content, so a card whose
    // content differs has to be laid out again.
    if (!cache || !known || sameCardContent(known) !== sameCardContent(card)) return undefined;
    return documentOfCard(cache.spec, card, request);
  }

  /**
   * Gets the missing layout by running the usual composition on a view in which the earlier stages
   * already count as done. Outside the final pass, undefined means that the card is put off and
   * the others can go on. In the final pass an ordinary failure ends in the plain readable layout
   * instead, so a document comes back unless the failure is thrown.
   */
  async #layOut(card: TodayBriefContentCard, isFinal: boolean): Promise<Document | undefined> {
    const request = this.#withKeys(card.factKeys);
    // Taken from the request with only this card's facts. The same request goes to
    // composeBriefParts and to the deferrals, which keep just the checkpoints that carry this
    // signature.
    const signature = briefContentSignature(request);
    const put = this.#deferrals.blocking(card.factKeys);
    // A card that was put off in this attempt waits until the attempt count changes; otherwise
    // each call of the round would try the same layout again.
    if (!isFinal && put?.attempt === this.#execution.state.attempts) return undefined;
    const view = scopedExecution(this.#execution, put?.stages);
    // The card is written and checked: only its layout is missing.
    for (const stage of ["draft", "editorial", "verified-content"])
      await save(view, stage, signature, [card]);
    try {
      const { model, diagnostics } = this.#composition;
      const document = await composeBriefParts({
        request,
        model,
        ...(diagnostics && { diagnostics }),
        execution: view,
        relaxedLayout: isFinal,
      });
      await this.#deferrals.clear(card.factKeys);
      return document;
    } catch (failure) {
      // These failures end the call even in the final pass: they are neither put off nor covered
      // by the plain layout.
      if (todayBriefMustStop(failure) || classifyTodayBriefFailure(failure).code === "CONTENT_FILTERED")
        throw failure;
      if (!isFinal) {
        await this.#deferrals.add(request, view, failure);
        return undefined;
      }
      const spec = readableBriefSpec([card]);
      const document = createTodayBriefPlaygroundDocument({ version: 1, content: [card], spec }, request);
      await save(this.#execution, "layout-fallback", signature, true);
      return document;
    }
  }

  /**
   * Keeps the order of the cards and leaves out those without a layout. The joined document is
   * saved after each new layout, so a failure at a later card doesn't lose the layouts made before
   * it.
   */
  async #render(cards: Cards, isFinal: boolean): Promise<Document | undefined> {
    const documents: Document[] = [];
    for (const card of cards) {
      const cached = this.#cachedDocument(card, this.#withKeys(card.factKeys));
      const document = cached ?? (await this.#layOut(card, isFinal));
      if (!document) continue;
      documents.push(document);
      if (!cached) await this.#saveRendered(joinBriefCards(documents, this.#request));
    }
    return documents.length > 0 ? joinBriefCards(documents, this.#request) : undefined;
  }

  /** The last pass: every card is checked against the others and gets a layout, however plain. */
  async assemble(): Promise<Document> {
    const missing = () => new TodayBriefFailure("SEMANTIC_MISMATCH", "assembly-insufficient-material");
    if (this.#retained.length === 0) throw missing();
    const cards = normalizeTodayBriefContent(this.#retained, this.#request);
    const reviewed: TodayBriefContentCard[] = [];
    for (const card of cards) {
      // Each card gets a model call of its own, with the other cards sent along only for
      // comparison: three cards mean three calls, one after the other.
      const others = cards.filter(({ id }) => id !== card.id);
      const messages = [
        ...todayBriefContentReviewMessages([card], this.#request),
        payload({ instruction: CHECK_ALONE, retainedCards: others }),
      ];
      const completion = await this.#composition.model(messages, { stage: "final-review", cardId: card.id });
      const value = parseDemoCompletionValue(completion);
      // Only what the review leaves valid goes on, so the edition can shrink here.
      reviewed.push(...parseTodayBriefContentReview(value, [card], this.#request).valid);
    }
    // Overwrites the cache where #saveVerified would merge, so a rejected card doesn't stay among
    // the verified ones.
    await this.#saveVerifiedCache(reviewed, this.#request.facts.facts);
    const document = reviewed.length > 0 ? await this.#render(reviewed, true) : undefined;
    if (!document) throw missing();
    // #render saves only after a new layout. When all layouts came from the cache, this is the
    // save that removes rejected cards from the card cache.
    await this.#saveRendered(document);
    return document;
  }

  /**
   * Holds fingerprints of facts, not keys, so a fact whose content changes is open again.
   */
  get #isolated(): readonly string[] {
    return (this.#execution.state.checkpoints["isolated-facts"]?.value ?? []) as readonly string[];
  }

  /** The facts that no card has told yet. */
  #delta(): TodayBriefFact[] {
    const { facts } = this.#request.facts;
    const covered = new Set(this.#retained.flatMap(({ factKeys }) => factKeys));
    const isolated = new Set(this.#isolated);
    const open = facts.filter(
      ({ key }) => !covered.has(key) && !isolated.has(this.#versions.get(key) as string),
    );
    // A supplement takes only news, and only from sources that no covered fact cites. If a covered
    // fact cites source 1, an open fact that cites sources 1 and 2 is left out.
    if (!this.#request.supplementNews) return open;
    const sources = new Set(
      facts.flatMap(({ key, evidence }) =>
        covered.has(key) ? evidence.map(({ sourceId }) => sourceId) : [],
      ),
    );
    return open.filter(
      ({ kind, evidence }) => kind === "news" && !evidence.some(({ sourceId }) => sources.has(sourceId)),
    );
  }

  /**
   * Lays out the retained cards first and returns them if they reach the target. Otherwise it
   * picks the facts for one more card, with a card from an earlier attempt before fresh facts, and
   * closes the round when there is nothing to pick.
   */
  async next(): Promise<Document> {
    const { supplementNews } = this.#request;
    const { attempts, limits } = this.#execution.state;
    const delta = this.#delta();
    const rendered = await this.#render(this.#retained, false);
    const target = supplementNews ? TODAY_BRIEF_CREATIVE_LIMITS.cards : limits.minimumCards;
    // Counts cards that have a layout, so a retained card whose layout was put off doesn't help to
    // reach the target.
    const renderedCount = rendered?.analysis.cards.length ?? 0;
    if (rendered && renderedCount >= target) return rendered;

    const { records } = this.#deferrals;
    const covered = new Set(this.#retained.flatMap(({ factKeys }) => factKeys));
    const isOpen = (key: string) => delta.some((fact) => fact.key === key);
    const eligible = supplementNews ? records.filter(({ scopeKeys }) => scopeKeys.every(isOpen)) : records;
    // Takes the first record of another attempt that still has an uncovered fact. When all its
    // blocked facts are covered, the card itself is finished and only its layout failed, which is
    // the business of #render. Declined topics are not tried again.
    const pending = eligible.find(
      ({ failure, attempt, blockedKeys }) =>
        failure.stage !== NO_NEW_TOPIC_STAGE &&
        attempt !== attempts &&
        blockedKeys.some((key) => !covered.has(key)),
    );
    // Uses all records, not just the eligible ones: a fact that is held for a deferred card must
    // not end up in a second one.
    const blocked = new Set(records.flatMap(({ blockedKeys }) => blockedKeys));
    const free = delta.filter(({ key }) => !blocked.has(key));
    // Cards put off in this attempt count like finished ones. With a target of 3, two cards shown
    // and one put off give 3, so no further card is started until a later attempt.
    const tried = renderedCount + eligible.filter(({ attempt }) => attempt === attempts).length;
    const facts =
      tried >= target
        ? []
        : pending
          ? this.#withKeys(pending.scopeKeys).facts.facts
          : (briefFactGroups(free)[0] ?? []);

    if (facts.length === 0) {
      const shown = new Set(rendered?.playground.content.flatMap(({ factKeys }) => factKeys));
      // Another attempt can help if facts are left over or a card that wasn't declined is still
      // not shown. Here a failed layout counts as well, because the comparison is with the cards
      // shown, not with those retained.
      const needsRetry =
        free.length > 0 ||
        records.some(
          ({ failure, blockedKeys }) =>
            failure.stage !== NO_NEW_TOPIC_STAGE && blockedKeys.some((key) => !shown.has(key)),
        );
      const batch = this.#execution.state.checkpoints["prepared-batch"];
      if (batch)
        await save(this.#execution, "card-round", batch.signature, { attempt: attempts, needsRetry });
      // An edition below the target is still returned; only one without a single card fails.
      if (!rendered) throw new TodayBriefFailure("NO_CARD_CANDIDATE", "card-round-exhausted");
      return rendered;
    }

    // The stages of the deferred card come along, so the composition goes on from what that card
    // had finished.
    const added = await this.#compose(withTodayBriefFacts(this.#request, facts), pending?.stages);
    await this.#deferrals.clear(added.playground.content.flatMap(({ factKeys }) => factKeys));
    // The new card comes after those already shown.
    const document = joinBriefCards(rendered ? [rendered, added] : [added], this.#request);
    await this.#saveRendered(document);
    return document;
  }

  /** Writes one new card, or puts it off. */
  async #compose(
    request: TodayBriefHarnessRequest,
    stages: TodayBriefExecution["state"]["checkpoints"] | undefined,
  ): Promise<Document> {
    const view = scopedExecution(this.#execution, stages);
    const { model, diagnostics } = this.#composition;
    try {
      const document = await composeBriefParts({
        request,
        model,
        ...(diagnostics && { diagnostics }),
        execution: view,
        retained: this.#retained,
        // If the layout fails after this, the next Edition finds the card among the retained ones
        // and #layOut has only the layout left to do.
        onVerified: (cards) => this.#saveVerified(cards),
      });
      if (document) return document;
      // No document means that the model found no new topic in these facts. The record holds the
      // facts back, so the next call turns to others.
      const failure = new TodayBriefFailure("NO_NEW_TOPIC", NO_NEW_TOPIC_STAGE, DEFERRED);
      await this.#deferrals.add(request, view, failure);
      throw failure;
    } catch (failure) {
      // The failure thrown just above lands here too. It is already recorded, and without this
      // check it would be added a second time.
      if (isDeferred(failure) || todayBriefMustStop(failure)) throw failure;
      if (classifyTodayBriefFailure(failure, "single-card").code !== "CONTENT_FILTERED")
        throw deferred(await this.#deferrals.add(request, view, failure));
      // A provider that refuses these facts will do so again.
      const isolated = new Set(this.#isolated);
      // Isolated facts drop out of #delta, so later calls build no new group from them while their
      // content stays the same.
      for (const { key } of request.facts.facts) isolated.add(this.#versions.get(key) as string);
      const recorded = await recordTodayBriefFailure(this.#execution, failure, "single-card");
      await save(this.#execution, "isolated-facts", this.#signature, [...isolated]);
      throw deferred(recorded);
    }
  }
}

/**
 * The edition with all cards that are finished, and at most one new. Fails with the reason CARD_DEFERRED when that one
 * has failed: then call again.
 */
export async function composeNextBriefCard({
  execution,
  ...composition
}: Omit<EditionComposition, "execution"> & {
  readonly execution?: TodayBriefExecution | undefined;
}): Promise<Document | undefined> {
  // Without an execution there are no checkpoints to go on from, and the result can be undefined.
  if (!execution) return composeBriefParts(composition);
  const edition = new Edition({ ...composition, execution });
  const isFinal = execution.state.checkpoints["final-assembly"]?.value === "running";
  return isFinal ? edition.assemble() : edition.next();
}

/**
 * Turns a missing document into a failure. That can only happen without an execution, since both
 * paths of an Edition return a document or throw.
 */
export async function composeTodayBriefPlayground(
  composition: Parameters<typeof composeNextBriefCard>[0],
): Promise<Document> {
  const document = await composeNextBriefCard(composition);
  if (!document) throw new TodayBriefFailure("SEMANTIC_MISMATCH", "content-empty");
  return document;
}
