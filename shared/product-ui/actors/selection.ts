/*
 * Describes where a picker gets its actors and what is chosen, and works out the next selection
 * without changing the one it is given. Actors are compared by type and id through `actorKey`, so
 * two option objects for one actor count as the same.
 */
import type { Organization } from "@corvane/client-sdk/memberships/records.ts";
import type { ActorOption, ActorPage, ActorPageRequest } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import type { WorkActorType } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { actorKey } from "./recentActors.ts";

export interface ActorSource {
  readonly loadPage: (request: ActorPageRequest) => Promise<ActorPage>;
  readonly loadOrganizations?: (() => Promise<readonly Organization[]>) | undefined;
}

export interface ActorSelection extends ActorSource {
  readonly categories: readonly WorkActorType[];
  readonly selected: readonly ActorOption[];
  readonly multiple?: boolean | undefined;
  /** Cache key that distinguishes loaders offering different actors. */
  readonly cacheKey?: string | undefined;
}

export const includesActor = (actors: readonly ActorOption[], actor: ActorOption) =>
  actors.some((each) => actorKey(each) === actorKey(actor));

export function pickActor(selected: readonly ActorOption[], actor: ActorOption, multiple = false) {
  if (!multiple) return [actor];
  const others = selected.filter((each) => actorKey(each) !== actorKey(actor));
  // The list got shorter if the actor was already selected, so a pick toggles: from [A, B],
  // picking B gives [A] and picking C gives [A, B, C].
  return others.length < selected.length ? others : [...selected, actor];
}

/** What the extended view starts with each time it opens. */
export function resetActorPicker({ categories, selected }: Pick<ActorSelection, "categories" | "selected">) {
  // The first selected actor decides the category if its type is offered. Selected actors of other
  // types are dropped.
  return {
    category: categories.find((type) => type === selected[0]?.type) ?? categories[0] ?? "MEMBER",
    selection: selected.filter(({ type }) => categories.includes(type)),
    query: "",
    page: 1,
    organizationId: undefined as string | undefined,
    createdByMe: false,
  };
}
