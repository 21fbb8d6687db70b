/*
 * Describes an edition's stored cards and answers questions about them: what text they hold, which
 * template suits them, what each is about and how much is on the page. The three switches over the
 * block type differ in what they keep and how they join it, so a new block type needs a case in
 * each. The matter key is worked out from a card's sources, falls back on its topic, and decides
 * whether a note anchored to a card counts as shown.
 */
import type { TodayBriefFacts } from "../facts.ts";
import type { TodayBriefMaterials } from "../materials.ts";
import { comparableBriefText } from "../sources.ts";

/** The cards of an edition as its record holds them, and the texts that they consist of. */

/** Of the cards' content. An edition of another revision is shown only on its own day. */
export const TODAY_BRIEF_CONTENT_REVISION = 1;

interface Labelled {
  readonly label: string;
  readonly text: string;
}
interface Detailed {
  readonly title: string;
  readonly detail: string;
}

export type TodayBriefCardBlock =
  | ({ readonly type: "callout" } & Labelled)
  | {
      readonly type: "comparison";
      readonly columns: readonly { readonly title: string; readonly points: readonly string[] }[];
    }
  | { readonly type: "facts"; readonly items: readonly Labelled[] }
  | {
      readonly type: "metrics";
      readonly items: readonly { readonly label: string; readonly value: number; readonly unit: string }[];
    }
  | { readonly type: "progress"; readonly label: string; readonly value: number; readonly total: number }
  | { readonly type: "steps"; readonly items: readonly Detailed[] }
  | { readonly type: "checklist"; readonly items: readonly (Detailed & { readonly status: string })[] }
  | { readonly type: "timeline"; readonly items: readonly (Detailed & { readonly label: string })[] };

export interface TodayBriefNarrativeCard {
  readonly title: string;
  readonly insight: string;
  readonly briefType: string;
  readonly sourceIds: readonly string[];
  readonly factKeys: readonly string[];
  readonly matterKey?: string;
  readonly policy?: { readonly matterKey?: string };
  readonly nextStep?: string;
  readonly blocks?: readonly TodayBriefCardBlock[];
}

export interface TodayBriefNote {
  readonly kind: string;
  /** Present when the note is on the page. */
  readonly presentation?: unknown;
  readonly position?: string;
  /**
   * Either a matter key as it stands or a card's title, which is compared by way of
   * comparableBriefText.
   */
  readonly anchorMatterKey?: string;
}

export interface TodayBriefStoredNarrative {
  readonly schemaVersion: 2;
  readonly cards: readonly TodayBriefNarrativeCard[];
  readonly notes?: readonly TodayBriefNote[];
}

/**
 * Body text without labels and titles, except that metrics and progress keep their label: "Open",
 * 4 and "items" give "Open 4 items".
 */
function blockTexts(block: TodayBriefCardBlock): readonly string[] {
  switch (block.type) {
    case "callout":
      return [block.text];
    case "comparison":
      return block.columns.flatMap(({ points }) => points);
    case "facts":
      return block.items.map(({ text }) => text);
    case "metrics":
      return block.items.map(({ label, value, unit }) => `${label} ${value} ${unit}`);
    case "progress":
      return [`${block.label} ${block.value}/${block.total}`];
    case "steps":
    case "checklist":
    case "timeline":
      return block.items.map(({ detail }) => detail);
  }
}

/**
 * The insight stands in only when blocks is missing; an empty list of blocks gives no texts.
 */
export const todayBriefCardTexts = ({
  blocks,
  insight,
}: Pick<TodayBriefNarrativeCard, "blocks" | "insight">): readonly string[] =>
  blocks ? blocks.flatMap(blockTexts) : [insight];

/** A block on one line. */
export function todayBriefBlockLine(block: TodayBriefCardBlock): string {
  switch (block.type) {
    case "callout":
      return `${block.label} ${block.text}`;
    case "comparison":
      return block.columns.flatMap(({ title, points }) => [title, ...points]).join(" ");
    case "facts":
      return block.items.map(({ label, text }) => `${label} ${text}`).join(" ");
    case "metrics":
      // No space before the unit, so 12 and "%" read "12%".
      return block.items.map(({ label, value, unit }) => `${label} ${value}${unit}`).join(" ");
    case "progress":
      return `${block.label} ${block.value}/${block.total}`;
    case "steps":
    case "checklist":
    case "timeline":
      return block.items.map(({ title, detail }) => `${title} ${detail}`).join(" ");
  }
}

/** The fields of a block as they are compared and searched; nothing for a block of a later version. */
export function todayBriefBlockFields(block: TodayBriefCardBlock): readonly string[] {
  // Only here do a checklist's status and a timeline's label appear in the result.
  switch (block.type) {
    case "callout":
      return [block.label, block.text];
    case "comparison":
      return block.columns.flatMap(({ title, points }) => [title, ...points]);
    case "facts":
      return block.items.flatMap(({ label, text }) => [label, text]);
    case "metrics":
      return block.items.map(({ label, value, unit }) => `${label}: ${value} ${unit}`);
    case "progress":
      return [`${block.label}: ${block.value}/${block.total}`];
    case "steps":
      return block.items.flatMap(({ title, detail }) => [title, detail]);
    case "checklist":
      return block.items.flatMap(({ title, detail, status }) => [title, detail, status]);
    case "timeline":
      return block.items.flatMap(({ label, title, detail }) => [label, title, detail]);
    default:
      return [];
  }
}

/** By the beginning of a template's id: the blocks of which it needs one. */
const TEMPLATE_BLOCKS = new Map<string, readonly TodayBriefCardBlock["type"][]>([
  ["metrics", ["metrics"]],
  ["progress", ["progress"]],
  ["timeline", ["timeline"]],
  ["compare", ["comparison"]],
  ["queue", ["checklist", "steps"]],
  ["decision", ["comparison", "steps"]],
  ["alert", ["callout", "checklist"]],
  ["sources", ["facts", "callout"]],
  ["people", ["facts", "metrics", "checklist", "steps"]],
]);

export function todayBriefTemplateFitsBlocks(
  templateId: string,
  blocks: readonly Pick<TodayBriefCardBlock, "type">[],
): boolean {
  // "queue-rows" belongs to the family "queue"; an id without a dash is its own family.
  const [family = ""] = templateId.split("-", 1);
  const wanted = TEMPLATE_BLOCKS.get(family) ?? [];
  // This family has no entry in the map because any block will do, but it needs at least one.
  // Families that are unknown get an empty list and never fit.
  if (family === "brief") return blocks.length > 0;
  return blocks.some(({ type }) => wanted.includes(type));
}

/** An edition of news that says no more than their headlines. */
export function isHeadlineOnlyNewsNarrative({
  narrative,
  news = [],
}: {
  readonly narrative?: TodayBriefStoredNarrative | undefined;
  readonly news?: TodayBriefMaterials["news"];
}): boolean {
  // Without this check an edition with no cards would count as headlines only, since every is true
  // for an empty list.
  if (narrative?.schemaVersion !== 2 || narrative.cards.length === 0) return false;
  return narrative.cards.every(({ briefType, sourceIds, insight, blocks = [] }) => {
    const item = news.find(({ id }) => sourceIds.includes(`news:${id}`));
    if (briefType !== "news-observation" || !item || insight !== item.publisher) return false;
    // A card without blocks passes here. Any type besides callout and facts fails, whatever it
    // says.
    return blocks.every((block) => {
      if (block.type === "callout") return block.text === item.title;
      return block.type === "facts" && block.items.every(({ text }) => text === item.title);
    });
  });
}

const ACTIONABLE = /^(?:task|external-todo|notification):/;

/** What a card is about: the one thing to be done that it rests on, the one piece of news, or its topic. */
export function todayBriefCardMatterKey(
  {
    sourceIds,
    factKeys,
    policy,
    title,
  }: Pick<TodayBriefNarrativeCard, "sourceIds" | "factKeys" | "policy" | "title">,
  {
    input,
    facts: { facts },
  }: { readonly input: Pick<TodayBriefMaterials, "notifications">; readonly facts: TodayBriefFacts },
): string {
  // A set, so that a notification and the task it points to fall together: "notification:n" with
  // workItemId "w" becomes "task:w". A notification that isn't in the input stays under its own
  // id.
  const items = new Set(
    sourceIds.flatMap((id) => {
      if (!ACTIONABLE.test(id)) return [];
      const notification = input.notifications?.find((each) => `notification:${each.id}` === id);
      return notification?.workItemId === undefined ? id : `task:${notification.workItemId}`;
    }),
  );
  const [item] = items;
  if (item !== undefined && items.size === 1) return item;
  const [news, ...others] = sourceIds.filter((id) => id.startsWith("news:"));
  // Facts that the card doesn't cite are passed over; one cited fact of another kind is enough to
  // make this false.
  const isNews = facts.every(({ key, kind }) => kind === "news" || !factKeys.includes(key));
  if (items.size === 0 && news !== undefined && others.length === 0 && isNews) return news;
  // Two different things to be done end here as well, even if the card also cites a single piece
  // of news.
  return comparableBriefText(policy?.matterKey ?? title);
}

/**
 * Without notifications and facts, a notification keeps its own id as the key, and the test for
 * news looks at source ids alone.
 */
const NO_CONTEXT = { input: {}, facts: { facts: [] } };

/** How much of an edition there is to see. */
export function countTodayBriefDisplayParts(
  { cards, notes = [] }: Pick<TodayBriefStoredNarrative, "cards" | "notes">,
  hasGreetings = true,
): number {
  const keys = cards.map((card) => card.matterKey ?? todayBriefCardMatterKey(card, NO_CONTEXT));
  const isShown = ({ kind, presentation, position, anchorMatterKey: anchor }: TodayBriefNote) => {
    if (presentation === undefined || (kind === "greeting" && !hasGreetings)) return false;
    if (position !== "body" || anchor === undefined) return true;
    const titled = comparableBriefText(anchor);
    // An anchor must point to exactly one card: a note that fits none, or two with the same key,
    // isn't counted.
    return keys.filter((key) => key === anchor || key === titled).length === 1;
  };
  return cards.length + notes.filter(isShown).length;
}
