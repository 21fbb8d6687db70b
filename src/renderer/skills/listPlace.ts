import { parseSkillHubViewState, skillPageFromRoute } from "@corvane/client-sdk/skills/routes.ts";
import type { SkillListPlace } from "@corvane/product-ui/skills/list/ProductSkillsPage.tsx";

/** Where the user was in the list travels in the route, to a skill's page and back. */

export const readListPlace = (query: URLSearchParams): SkillListPlace => ({
  page: skillPageFromRoute(query.get("page")),
  listState: parseSkillHubViewState(query.get("listState")),
});

export function routeWithListPlace(path: string, place: SkillListPlace | undefined, tab?: string): string {
  const query = new URLSearchParams(tab ? { tab } : {});
  if (place && place.page > 1) query.set("page", String(place.page));
  if (Object.values(place?.listState ?? {}).some(Boolean))
    query.set("listState", JSON.stringify(place?.listState));
  return query.size > 0 ? `${path}?${query}` : path;
}
