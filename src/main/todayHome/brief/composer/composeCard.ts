/*
 * Turns a request into one laid-out card through a chain of model calls, in which the facts the
 * draft uses bound the later stages. Finished stages are saved under a signature of the request,
 * the layout under one that covers the cards too, and a repeated call picks up from there. Draft,
 * reviews and the strict layout go through the repairing call, while edits and corrections are
 * asked once. A failed edit falls back to the draft; a card that fails its check after the
 * correction is dropped, and a layout that does so fails the call.
 */
import type { StaticViewSpec } from "@corvane/client-sdk/structuredViews/catalog.ts";
import {
  normalizeTodayBriefContent,
  TODAY_BRIEF_CARD_ID,
  type TodayBriefContentCard,
} from "@corvane/client-sdk/todayHome/brief/content.ts";
import {
  createTodayBriefPlaygroundDocument,
  type TodayBriefPlaygroundDocument,
} from "@corvane/client-sdk/todayHome/brief/document.ts";
import type { TodayBriefExecution } from "@corvane/client-sdk/todayHome/brief/execution.ts";
import { todayBriefSourceFingerprint } from "@corvane/client-sdk/todayHome/brief/fingerprint.ts";
import {
  TodayBriefPlaygroundFailure,
  todayBriefMustStop,
} from "@corvane/client-sdk/todayHome/brief/generationFailure.ts";
import { normalizeTodayBriefLayout } from "@corvane/client-sdk/todayHome/brief/layout/strictRepair.ts";
import { normalizeTodayBriefFallbackLayout } from "@corvane/client-sdk/todayHome/brief/layout/tolerantRepair.ts";
import {
  normalizeTodayBriefHarnessRequest,
  withTodayBriefFacts,
} from "@corvane/client-sdk/todayHome/brief/request.ts";
import { TodayBriefFailure } from "@corvane/client-sdk/todayHome/briefFailure.ts";
import { isRecord, isString, present } from "@corvane/client-sdk/validation/values.ts";
import { save, savedValue } from "./checkpoints.ts";
import { parseDemoCompletionValue } from "./completion.ts";
import { createStepRunner, type BriefDiagnostics } from "./diagnostics.ts";
import { briefContentSignature, todayBriefEditorialFacts } from "./facts.ts";
import { payload, system, type BriefMessage, type BriefModel } from "./model.ts";
import { demoMessages, todayBriefPlaygroundPrompt } from "./prompts/layout.ts";
import {
  layoutReviewMessages,
  todayBriefContentReviewMessages,
  todayBriefEditorialReviewMessages,
} from "./prompts/reviews.ts";
import { summaryPayload, todayBriefSummaryMessages } from "./prompts/summary.ts";
import { createRepairingCall } from "./repairingCall.ts";
import {
  parseTodayBriefContentReview,
  parseTodayBriefEditorialReview,
  parseTodayBriefLayoutReview,
  type ContentReview,
  type ReadingPlan,
} from "./reviews.ts";

type Cards = readonly TodayBriefContentCard[];

/**
 * Joined to the summary rules: at most one card, facts that complete each other go into it
 * together, and an empty list is the right answer when no topic is new.
 */
const ONE_CARD =
  '本次只产出一张独立的话题卡片，cards 最多一项；同一件事互补的事实写进这一张卡；按本期偏好和重要性选择一个尚未覆盖的话题；没有新的有价值的话题时返回 {"cards":[]}。';
/**
 * Tells the model how many topics the edition still lacks, and that this request writes just one
 * of them, since later requests add the others.
 */
const STILL_MISSING =
  "minimumCards 是本期还缺少的话题数量，由之后的请求每次补一张；本次仍然只写一张卡，不得用改写、添加链接或拆分同一件事来凑数；没有新话题时交付空的 cards。";
const GAP_FILLING = "这是补充空缺：只写带来新信息的独立话题，不要改写或拆分下列已完成的卡片。";
/**
 * Retained cards are there for comparison: the reviewer excludes what repeats them but must not
 * report on them.
 */
const NO_REPETITION =
  "同时排除与已完成卡片实质重复的话题；只报告本次请求的卡片，不报告 retainedCards 中的卡片。";
const NO_REPETITION_CORRECTED = "修正后的卡片不得与 retainedCards 实质重复；只报告修正后的卡片。";
/**
 * Asks for the ids to be kept, because the corrected cards are matched to the affected ones by id.
 */
const CORRECT_CONTENT =
  "只修正这些有逐字依据的问题；保留卡片 id 和真实的事实；去掉不确定的推断，但不降低对事实的要求；只返回受影响的卡片。";
const CORRECT_LAYOUT = "只修正所列的、有明确文字依据的显示错误；其他节点、卡片和文字保持原样。";

/**
 * Enough to recognize a topic, without the card's full text.
 */
const outlineOf = (cards: Cards) => cards.map(({ id, title, factKeys }) => ({ id, title, factKeys }));

/** Models give a list of cards as it is, or as a member. */
const cardsIn = (value: unknown): unknown => (isRecord(value) ? value["cards"] : value);

export interface CardComposition {
  /**
   * Raw input; nothing else reads it before the prepare step has normalized it.
   */
  readonly request: unknown;
  readonly model: BriefModel;
  readonly diagnostics?: BriefDiagnostics;
  /** Without one the stages run once: nothing is reviewed, and nothing is saved. */
  readonly execution?: TodayBriefExecution | undefined;
  /** The cards that this edition has already. */
  readonly retained?: Cards;
  /** Gets the cards as soon as they have passed their review. */
  readonly onVerified?: ((cards: Cards) => Promise<void>) | undefined;
  /** Takes whatever layout the model gives, and reviews none. */
  readonly relaxedLayout?: boolean;
}

/**
 * Writes one card from the facts and lays it out: choose a topic, edit, check against the evidence, arrange. Each
 * finished stage is saved, so that the next call with the same material goes on after it. Returns nothing when the
 * facts hold no new topic.
 */
export async function composeBriefParts({
  request: value,
  model,
  diagnostics = {},
  execution,
  retained = [],
  onVerified,
  relaxedLayout = false,
}: CardComposition): Promise<TodayBriefPlaygroundDocument | undefined> {
  // The step runner holds this same object, so later stages change its members and must not
  // replace it.
  const counts = { factCount: 0, cardCount: 0 };
  const steps = createStepRunner(diagnostics, counts, execution !== undefined);
  // Shared with the repairing call and spread into each plain one. The id is set once the draft is
  // known, so the summary call goes without it.
  const card: { cardId?: string | undefined } = {};
  // One question with no second try; callers deal with a bad answer themselves.
  const ask = (stage: string, messages: readonly BriefMessage[]) =>
    steps.run(stage, () => model(messages, present({ stage, ...card })));
  const call = createRepairingCall({ steps, model, execution, card });

  const request = await steps.run("prepare", () => normalizeTodayBriefHarnessRequest(value));
  const facts = todayBriefEditorialFacts(request);
  const editorialRequest = withTodayBriefFacts(request, facts);
  counts.factCount = facts.length;
  // One signature serves all content stages, so when it changes none of their saved results fit
  // and the chain starts from the draft.
  const signature = briefContentSignature(request);
  const saved = (stage: string) => savedValue(execution, stage, signature);
  const keep = (stage: string, result: unknown) => save(execution, stage, signature, result);

  const summaryMessages = await steps.run("summary.prepare", () => {
    const [rules, material] = todayBriefSummaryMessages(request);
    const messages = [system(`${rules.content}\n${ONE_CARD}`), material];
    // With a minimum of 3 and one retained card the model is told 2; with four retained it is told
    // 0, not a negative number.
    if (execution) {
      const minimumCards = Math.max(0, execution.state.limits.minimumCards - retained.length);
      messages.push(payload({ instruction: STILL_MISSING, minimumCards }));
    }
    if (retained.length > 0)
      messages.push(payload({ instruction: GAP_FILLING, retainedCards: outlineOf(retained) }));
    return messages;
  });
  // Notes the signature of the prepared batch that this content was made beside.
  await keep("content-context", execution?.state.checkpoints["prepared-batch"]?.signature ?? "");

  // Looks for a finished draft first, which makes the model call needless. A partial draft is only
  // a reserve: the model is still asked, and the reserve is used if its answers fail.
  async function writeDraft(): Promise<Cards> {
    const known = saved("draft");
    if (known !== undefined) return normalizeTodayBriefContent(known, editorialRequest);
    const earlier = saved("partial-draft");
    const partial = earlier === undefined ? [] : normalizeTodayBriefContent(earlier, editorialRequest);
    const hasCard = (id: string) => partial.some((card) => card.id === id);

    /** Keeps the cards that are good by themselves, for when the correction is no better. */
    function keepUsable(cards: readonly unknown[]): void {
      for (const [index, card] of cards.entries()) {
        if (!isRecord(card)) continue;
        const { id } = card;
        // A missing or malformed id alone doesn't lose a card: the first in the list becomes
        // brief-card-1 and is then checked like the others.
        const isUsable = isString(id) && TODAY_BRIEF_CARD_ID.test(id);
        try {
          const renamed = { ...card, id: isUsable ? id : `brief-card-${index + 1}` };
          const alone = normalizeTodayBriefContent([renamed], editorialRequest);
          // A card whose id is already in the reserve is passed over, so the earlier one stays.
          partial.push(...alone.filter((each) => !hasCard(each.id)));
        } catch {
          // The whole answer's failure is raised.
        }
      }
    }

    try {
      return await call({
        stage: "summary",
        messages: summaryMessages,
        parse(completion): Cards {
          const cards = cardsIn(parseDemoCompletionValue(completion));
          // Counted before any check, so the diagnostics have the number even when the answer is
          // refused. What isn't a list counts as 0 and is left for the normalizing below to judge.
          counts.cardCount = Array.isArray(cards) ? cards.length : 0;
          if (counts.cardCount > 1) throw new TodayBriefFailure("SCHEMA", "single-card-count");
          // With an execution an empty list is a valid answer, meaning no new topic; without one
          // it goes through the same normalizing as other answers.
          if (execution && Array.isArray(cards) && cards.length === 0) return [];
          try {
            const written = normalizeTodayBriefContent(cards, editorialRequest);
            return [...partial, ...written.filter(({ id }) => !hasCard(id))];
          } catch (failure) {
            // The failure is still raised after this, as it is what sets off the repair.
            if (execution && Array.isArray(cards)) keepUsable(cards);
            throw failure;
          }
        },
        // Saved before the model is asked again, so that a call cut short during the repair leaves
        // its good card for the next one.
        beforeRepair: async () => partial.length > 0 && keep("partial-draft", partial),
      });
    } catch (failure) {
      // A failure that must stop the work wins over the reserve; after others, the reserve serves
      // as the draft.
      if (todayBriefMustStop(failure) || partial.length === 0) throw failure;
      return partial;
    }
  }

  const draft = await writeDraft();
  counts.cardCount = draft.length;
  // No new topic is a normal end and not a failure. Nothing is saved as draft, so the next call
  // asks the model again.
  if (draft.length === 0) return undefined;
  card.cardId = draft[0]?.id;
  if (saved("draft") === undefined) await keep("draft", draft);

  // From here on only the facts behind the draft count: editing, review and correction are all
  // measured against this narrower request.
  const draftKeys = new Set(draft.flatMap(({ factKeys }) => factKeys));
  const selected = facts.filter(({ key }) => draftKeys.has(key));
  const reviewRequest = withTodayBriefFacts(request, selected);

  async function edit(): Promise<{ readonly cards: Cards; readonly readingPlan?: ReadingPlan }> {
    const known = saved("editorial");
    // Only the cards were saved, so a resumed call has no reading plan and the layout prompt is
    // made without one.
    if (known !== undefined) return { cards: normalizeTodayBriefContent(known, reviewRequest) };
    try {
      const context = { ...summaryPayload(request), facts: selected };
      const messages = todayBriefEditorialReviewMessages(context, draft);
      const answer = await ask("editorial.model", messages);
      const edited = await steps.run("editorial.validate", () => {
        const review = parseTodayBriefEditorialReview(parseDemoCompletionValue(answer), reviewRequest);
        if (review.cards.length !== 1) throw new TodayBriefFailure("SCHEMA", "single-card-editorial");
        return review;
      });
      await keep("editorial", edited.cards);
      return edited;
    } catch (failure) {
      if (todayBriefMustStop(failure)) throw failure;
      steps.mark("editorial", "retained-draft");
      // The unedited draft is saved as this stage's result, so a resumed call goes on with it and
      // doesn't try the edit again.
      await keep("editorial", draft);
      return { cards: draft };
    }
  }

  // The other cards are added as outlines, and only if there are some; the first review passes the
  // retained cards, the recheck also the ones found valid.
  const reviewOf = (stage: string, cards: Cards, instruction: string, others: Cards) =>
    call({
      stage,
      messages: [
        ...todayBriefContentReviewMessages(cards, reviewRequest),
        ...(others.length > 0 ? [payload({ instruction, retainedCards: outlineOf(others) })] : []),
      ],
      parse: (completion) =>
        parseTodayBriefContentReview(parseDemoCompletionValue(completion), cards, reviewRequest),
    });

  async function correct({ issues }: ContentReview, affected: Cards): Promise<Cards> {
    const known = saved("semantic-correction");
    // Null marks a correction that the recheck turned down, so it counts as absent and a new one
    // is asked for.
    if (known !== undefined && known !== null) return normalizeTodayBriefContent(known, reviewRequest);
    const messages = [
      ...todayBriefSummaryMessages(reviewRequest),
      payload({ instruction: CORRECT_CONTENT, cards: affected, issues }),
    ];
    const completion = await ask("semantic-content", messages);
    const cards = normalizeTodayBriefContent(cardsIn(parseDemoCompletionValue(completion)), reviewRequest);
    // Cards the model returns beyond the affected ones are dropped here, so a correction can't
    // change a card that was already valid.
    const corrected = cards.filter(({ id }) => affected.some((card) => card.id === id));
    if (corrected.length > 1) throw new TodayBriefFailure("SCHEMA", "single-card-repair");
    if (corrected.length === 0) throw new TodayBriefFailure("SEMANTIC_MISMATCH", "content-empty");
    await keep("semantic-correction", corrected);
    return corrected;
  }

  /** What the evidence doesn't bear out gets one correction, and is then left out. */
  async function verify(edited: Cards): Promise<Cards> {
    const known = saved("verified-content");
    // An empty saved list isn't a result: it is written when nothing has passed yet, and the saved
    // review below then lets the work go on without asking for it again.
    if (Array.isArray(known) && known.length > 0) return normalizeTodayBriefContent(known, reviewRequest);
    let review = saved("semantic-review") as ContentReview | undefined;
    if (!review) {
      review = await reviewOf("semantic-review", edited, NO_REPETITION, retained);
      await keep("semantic-review", review);
    }
    let cards: Cards = edited;
    if (review.issues.length > 0) {
      const { valid, issues } = review;
      // The valid cards are saved and handed over before the correction starts, so its failure
      // doesn't lose them. A resumed call then returns them at once, without another correction.
      await keep("verified-content", valid);
      if (valid.length > 0) await onVerified?.(valid);
      await execution?.update({ action: "repair", stage: "semantic-content" });
      const affected = edited.filter(({ id }) => issues.some((issue) => issue.cardId === id));
      const corrected = await correct(review, affected);
      const others = [...retained, ...valid];
      const checked = await reviewOf("semantic-recheck", corrected, NO_REPETITION_CORRECTED, others);
      // There is no second round: a corrected card that still has issues is left out, and the
      // valid ones stand without it.
      cards = [...valid, ...checked.valid];
      // Clears the rejected correction, which would otherwise be taken up again by the next call
      // and fail the same way.
      if (checked.valid.length === 0) await keep("semantic-correction", null);
    }
    await keep("verified-content", cards);
    return cards;
  }

  const { cards: edited, readingPlan } = await edit();
  const cards = execution ? await verify(edited) : edited;
  counts.cardCount = cards.length;
  // Unlike an empty draft this is a failure: there was a topic, but no card of it held up.
  if (cards.length === 0) throw new TodayBriefFailure("SEMANTIC_MISMATCH", "content-empty");
  // After a correction this repeats cards already handed over, now joined by the corrected one, so
  // the receiver has to accept the same card twice.
  await onVerified?.(cards);

  // Covers the cards' content as well as the request, so a saved layout is not reused for cards
  // that have changed since.
  const layoutSignature = todayBriefSourceFingerprint({ signature, content: cards });
  const prompt = await steps.run("demo-layout.prepare", () =>
    todayBriefPlaygroundPrompt(cards, request.locale, readingPlan),
  );
  // Without a spec this asks for a new layout; with one, the model gets the current layout to
  // correct.
  const layoutMessages = (currentSpec?: StaticViewSpec) =>
    demoMessages(present({ prompt, currentSpec, locale: request.locale }));

  /** The document with this layout, which must show all of the cards. */
  function arrange(layout: unknown): TodayBriefPlaygroundDocument {
    // A layout may leave state out or give an empty one, but one that carries values is refused.
    const state = isRecord(layout) ? layout["state"] : undefined;
    if (isRecord(state) && Object.keys(state).length > 0) throw new TodayBriefPlaygroundFailure("INVALID");
    const spec = normalizeTodayBriefLayout(layout, cards);
    return createTodayBriefPlaygroundDocument({ version: 1, content: cards, spec }, request);
  }

  const reviewLayout = ({ playground }: TodayBriefPlaygroundDocument) =>
    call({
      stage: "layout-review",
      messages: layoutReviewMessages(playground),
      parse: (completion) =>
        parseTodayBriefLayoutReview(parseDemoCompletionValue(completion), playground.spec, cards),
    });

  // The relaxed way asks at most once and repairs the answer tolerantly. The strict way can repeat
  // the call, then has the result reviewed if there is an execution.
  async function layOut(): Promise<TodayBriefPlaygroundDocument> {
    const known = savedValue(execution, "layout", layoutSignature);
    if (relaxedLayout) {
      const layout = known ?? parseDemoCompletionValue(await ask("demo-layout", layoutMessages()));
      const spec = normalizeTodayBriefFallbackLayout(layout, cards);
      return createTodayBriefPlaygroundDocument({ version: 1, content: cards, spec }, request);
    }
    // A saved layout is checked against the cards again but skips the review.
    if (known !== undefined) return arrange(known);
    const document = await call({
      stage: "demo-layout",
      messages: layoutMessages(),
      parse: (completion) => arrange(parseDemoCompletionValue(completion)),
    });
    const issues = execution ? await reviewLayout(document) : [];
    if (issues.length === 0) return document;
    // Issues allow one correction, made from the current spec. It is reviewed like the first, and
    // any issue left then ends the call with a failure.
    await execution?.update({ action: "repair", stage: "layout-semantic" });
    const messages = [
      ...layoutMessages(document.playground.spec),
      payload({ instruction: CORRECT_LAYOUT, issues }),
    ];
    const corrected = arrange(parseDemoCompletionValue(await ask("layout-semantic", messages)));
    if ((await reviewLayout(corrected)).length > 0)
      throw new TodayBriefFailure("SEMANTIC_MISMATCH", "layout-semantic");
    return corrected;
  }

  return steps.run("demo-layout", async () => {
    const document = await layOut();
    // Saved only after layOut has returned, so a layout that failed its review is not kept. The
    // spec is the normalized one from the document, not the model's raw answer.
    await save(execution, "layout", layoutSignature, document.playground.spec);
    // Marks, under the content signature, that this material was laid out the relaxed way.
    if (relaxedLayout) await keep("layout-fallback", true);
    return document;
  });
}
