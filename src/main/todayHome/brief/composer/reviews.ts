/*
 * Checks what reviewing models answer and turns it into cards, issues or a reading plan. Each
 * parser first validates the shape with a schema. The content and layout reviews then look up each
 * quote in the text it claims to come from, and one that isn't there refuses the whole review with
 * a SCHEMA failure. The editorial review instead yields new cards, and a plan where its parts are
 * usable.
 */
import type { StaticViewSpec } from "@corvane/client-sdk/structuredViews/catalog.ts";
import { TodayBriefFailure } from "@corvane/client-sdk/todayHome/briefFailure.ts";
import {
  normalizeTodayBriefContent,
  type TodayBriefContentCard,
} from "@corvane/client-sdk/todayHome/brief/content.ts";
import { quotedPassage } from "@corvane/client-sdk/todayHome/brief/quotedPassage.ts";
import type { TodayBriefHarnessRequest } from "@corvane/client-sdk/todayHome/brief/request.ts";
import { isString, ownValue, present } from "@corvane/client-sdk/validation/values.ts";
import * as z from "zod/mini";
import { isTodayBriefExecutionReceipt } from "./receipts.ts";

/** What reviewers say counts only where they quote the card and the evidence word for word. */

const filled = () => z.string().check(z.minLength(1));
/**
 * Trims before it measures, so a text of spaces fails.
 */
const trimmed = () => z.string().check(z.trim(), z.minLength(1));

const contentReview = z.lazy(() =>
  z.object({
    cards: z.array(
      z.object({
        id: z.string(),
        issues: z.array(
          z.object({
            quote: filled(),
            factKey: z.string(),
            evidenceQuote: filled(),
            kind: z.enum(["contradiction", "unsupported", "duplicate", "action-mismatch"]),
            explanation: filled(),
          }),
        ),
      }),
    ),
  }),
);

type ReviewIssue = z.infer<typeof contentReview>["cards"][number]["issues"][number];

export interface ContentReview {
  /**
   * The cards without a single issue, in their given order.
   */
  readonly valid: readonly TodayBriefContentCard[];
  readonly issues: readonly (ReviewIssue & { readonly cardId: string })[];
}

const refuse = (stage: string): never => {
  throw new TodayBriefFailure("SCHEMA", stage);
};

const textOf = (...parts: readonly (string | undefined)[]) => parts.filter(isString).join("\n");

/**
 * What the reader sees as the message of a card. The next step is left out, so that it can't keep
 * a mere receipt from being recognized.
 */
const bodyOf = ({ title, summary, points }: TodayBriefContentCard) =>
  textOf(title, summary, ...points.map(({ text }) => text));

export function parseTodayBriefContentReview(
  value: unknown,
  cards: readonly TodayBriefContentCard[],
  { facts }: Pick<TodayBriefHarnessRequest, "facts">,
): ContentReview {
  const rows = z.parse(contentReview, value).cards;
  const byId = new Map(cards.map((card) => [card.id, card]));
  // Both comparisons are needed: for cards a and b, the rows a and a have the right number but one
  // distinct id. Together with the check for unknown ids they leave one row per card.
  const isComplete = rows.length === cards.length && new Set(rows.map(({ id }) => id)).size === rows.length;
  if (!isComplete || rows.some(({ id }) => !byId.has(id))) refuse("semantic-review");

  const found = rows.flatMap(({ id, issues }) => {
    // The cast holds because rows with unknown ids have been refused above.
    const card = byId.get(id) as TodayBriefContentCard;
    const copy = textOf(bodyOf(card), card.nextStep?.label, card.nextStep?.prompt);
    return issues.map((issue) => {
      // The fact must be one that the card itself cites. Evidence from elsewhere in the request
      // doesn't ground an issue.
      const fact = facts.facts.find(({ key }) => key === issue.factKey && card.factKeys.includes(key));
      const isGrounded = fact?.evidence.some(
        ({ quote }) => quotedPassage(quote, issue.evidenceQuote) !== undefined,
      );
      if (!copy.includes(issue.quote) || !isGrounded) refuse("semantic-review-evidence");
      return { cardId: id, ...issue };
    });
  });
  // Cards that only report a run of an automation get an issue even if the reviewer found none, in
  // the same form as the reviewer's.
  const receipts = cards.flatMap((card) => {
    if (!isTodayBriefExecutionReceipt(bodyOf(card))) return [];
    // Takes the first matching fact in the order of the request, not of the card's factKeys. A
    // receipt without a fact or evidence to quote is left alone.
    const fact = facts.facts.find(({ key }) => card.factKeys.includes(key));
    const [evidence] = fact?.evidence ?? [];
    if (!fact || !evidence) return [];
    return {
      cardId: card.id,
      quote: card.title,
      factKey: fact.key,
      evidenceQuote: evidence.quote,
      kind: "unsupported" as const,
      explanation:
        "仅有自动化执行回执，没有回答用户目标的实际结果；省略该卡，不以运行次数或缺少数据说明代替结果。",
    };
  });
  const issues = [...found, ...receipts];
  // One issue of either origin is enough to take a card out.
  return { valid: cards.filter(({ id }) => !issues.some(({ cardId }) => cardId === id)), issues };
}

const layoutReview = z.lazy(() =>
  z.object({
    issues: z.array(
      z.object({
        cardId: z.string(),
        nodeId: z.string(),
        quote: filled(),
        expectedQuote: filled(),
        explanation: filled(),
      }),
    ),
  }),
);

export type LayoutIssue = z.infer<typeof layoutReview>["issues"][number];

/**
 * Collects the elements below a card, whose root element is expected under the card's own id. If
 * there is none, the set holds just that id.
 */
function nodesOf({ elements }: StaticViewSpec, cardId: string): ReadonlySet<string> {
  const nodes = new Set([cardId]);
  // A Set also visits what is added to it during the loop, so this walks down the whole tree. An
  // id enters once, so children that point back to a parent don't make it endless.
  for (const id of nodes) {
    const children = Object.hasOwn(elements, id) ? (elements[id]?.children ?? []) : [];
    for (const child of children) if (Object.hasOwn(elements, child)) nodes.add(child);
  }
  return nodes;
}

/** Whether the text stands in the value; in JSON its quotation marks are escaped. */
function stands(text: string, value: object): boolean {
  // The text say "yes" stands in JSON as say \"yes\", which the second comparison finds: it
  // escapes the text the same way and cuts off the outer quotes.
  const json = JSON.stringify(value);
  return json.includes(text) || json.includes(JSON.stringify(text).slice(1, -1));
}

export function parseTodayBriefLayoutReview(
  value: unknown,
  spec: StaticViewSpec,
  cards: readonly TodayBriefContentCard[],
): LayoutIssue[] {
  const { issues } = z.parse(layoutReview, value);
  for (const { cardId, nodeId, quote, expectedQuote } of issues) {
    const card = cards.find(({ id }) => id === cardId);
    const node = ownValue(spec.elements, nodeId);
    // The node must also lie below the named card, or a quote from one card could be held against
    // another.
    const isGrounded =
      card &&
      node &&
      nodesOf(spec, cardId).has(nodeId) &&
      stands(quote, node.props) &&
      stands(expectedQuote, card);
    if (!isGrounded) refuse("layout-review-evidence");
  }
  return issues;
}

/**
 * Only the title and the focus are strict. The other fields pass as unknown, so that a malformed
 * extra doesn't cost the edition; the normalization and the reading plan deal with them later.
 */
const editorialReview = z.lazy(() =>
  z.object({
    edition: z
      .array(
        z.object({
          title: trimmed(),
          focus: z.union([trimmed(), z.object({ text: trimmed(), label: z.optional(z.unknown()) })]),
          id: z.optional(z.unknown()),
          factKeys: z.optional(z.unknown()),
          supporting: z.optional(z.unknown()),
          question: z.optional(z.unknown()),
          priority: z.optional(z.unknown()),
          relationship: z.optional(z.unknown()),
          eyebrow: z.optional(z.unknown()),
          context: z.optional(z.unknown()),
          nextStep: z.optional(z.unknown()),
        }),
      )
      .check(z.minLength(1)),
  }),
);

const readingPlan = z.lazy(() =>
  z.array(
    z.object({
      cardId: trimmed(),
      priority: z.enum(["lead", "regular", "brief"]),
      question: trimmed(),
      relationship: z.enum(["explanation", "comparison", "sequence", "timeline", "status", "decision"]),
      primaryPoints: z.array(z.number()),
    }),
  ),
);

/** How the reader should go through the cards. Only the layout sees it. */
export type ReadingPlan = z.infer<typeof readingPlan>;

const pointOf = (point: unknown): unknown => (isString(point) ? { text: point } : point);

export function parseTodayBriefEditorialReview(
  value: unknown,
  request: Pick<TodayBriefHarnessRequest, "facts">,
): { readonly cards: readonly TodayBriefContentCard[]; readonly readingPlan?: ReadingPlan } {
  const { edition } = z.parse(editorialReview, value);
  // The focus goes first, so it becomes point 0. A focus "A" with supporting ["B", null] gives the
  // points A and B. Empty strings in the optional fields count as absent.
  const cards = normalizeTodayBriefContent(
    edition.map(({ id, title, eyebrow, context, focus, supporting, factKeys, nextStep }) =>
      present({
        id,
        title,
        eyebrow: eyebrow || undefined,
        summary: context || undefined,
        points: [focus, supporting]
          .flat()
          .filter((point) => point !== undefined && point !== null)
          .map(pointOf),
        factKeys,
        nextStep: nextStep || undefined,
      }),
    ),
    request,
  );
  // Pairs plan and cards by position, so the normalization has to keep number and order.
  // primaryPoints is [0] because the focus is the first point.
  const plan = readingPlan.safeParse(
    edition.map(({ priority, question, relationship }, index) => ({
      cardId: cards[index]?.id,
      priority,
      question,
      relationship,
      primaryPoints: [0],
    })),
  );
  // A single bad priority, question or relationship drops the plan for the whole edition, but the
  // cards are returned all the same.
  return { cards, ...(plan.success && { readingPlan: plan.data }) };
}
