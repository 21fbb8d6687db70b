/*
 * Orders the cards of the home page by the member's preferences, and words the request to prepare
 * a card's next step. Both are plain functions that leave their input unchanged.
 */
import type { TodayHomeCardPreferences } from "@corvane/client-sdk/todayHome/settings.ts";
import type { Translate } from "@corvane/localization";

/** What tells a card of the daily brief from the others. */
export interface HomeCardIdentity {
  readonly editionId: string;
  readonly matterKey: string;
  readonly facet: string;
  readonly priorityTopicIds?: readonly string[];
}

/** Without the cards that the member has hidden, and what they care for most first. */
export function orderTodayHomeCards<Card extends HomeCardIdentity>(
  cards: readonly Card[],
  { hidden, priorityTopics }: Pick<TodayHomeCardPreferences, "hidden" | "priorityTopics">,
): readonly Card[] {
  // JSON keeps the three fields apart, so that text running from one into the next can't make two
  // different cards equal.
  const keyOf = ({ editionId, matterKey, facet }: Omit<HomeCardIdentity, "priorityTopicIds">) =>
    JSON.stringify([editionId, matterKey, facet]);
  const hiddenKeys = new Set(hidden.map(keyOf));
  const rankOf = ({ matterKey, priorityTopicIds = [] }: Card) => {
    // The first matching topic counts, so a card with several topics gets the best rank among
    // them.
    const rank = priorityTopics.findIndex(
      ({ id, originMatterKey }) => originMatterKey === matterKey || priorityTopicIds.includes(id),
    );
    // A finite number keeps the difference of two cards without a topic at 0; Infinity minus
    // Infinity would be NaN.
    return rank < 0 ? Number.MAX_SAFE_INTEGER : rank;
  };
  // The sort is stable and works on a copy, so cards of equal rank stay in the order given.
  return cards
    .filter((card) => !hiddenKeys.has(keyOf(card)))
    .toSorted((one, other) => rankOf(one) - rankOf(other));
}

const PREPARE = {
  plan: "todayHome.creativePreparePlan",
  draft: "todayHome.creativePrepareDraft",
  checklist: "todayHome.creativePrepareChecklist",
  compare: "todayHome.creativePrepareCompare",
} as const;

interface PreparedCard {
  readonly title: string;
  readonly nextStep?: string;
  readonly policy?: {
    readonly actionKind?: keyof typeof PREPARE;
    readonly intent?: { readonly goal?: string; readonly deliverable?: string };
  };
}

/** Asks the companion to prepare a card's next step. */
export function todayHomeCreativePreparePrompt(
  { title, nextStep, policy }: PreparedCard,
  t: Translate,
): string {
  // Defaults step in for undefined only, not for an empty text. The deliverable falls back to the
  // next step and then the title, so a card with just a title still fills the whole sentence.
  const { actionKind = "plan", intent: { goal = title, deliverable = nextStep ?? title } = {} } =
    policy ?? {};
  return t(PREPARE[actionKind], { action: nextStep ?? title, goal, deliverable });
}
