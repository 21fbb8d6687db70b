import type { Organization } from "./records.ts";

type Node = Pick<Organization, "id" | "parentId">;

/** Whether following the links upward from `start` returns to something already passed. */
export function hasCycleFrom(start: string, above: (id: string) => string | undefined): boolean {
  const seen = new Set<string>();
  for (let next: string | undefined = start; next !== undefined; next = above(next)) {
    if (seen.has(next)) return true;
    seen.add(next);
  }
  return false;
}

/** The organizations in reading order with their depth: all of them, or one with those below it. */
export function flattenOrganizations<Item extends Node>(
  organizations: readonly Item[],
  { rootId, isCollapsed }: { readonly rootId?: string; readonly isCollapsed?: (id: string) => boolean } = {},
): { readonly organization: Item; readonly depth: number; readonly childCount: number }[] {
  const children = Map.groupBy(organizations, ({ parentId }) => parentId ?? undefined);
  const roots =
    rootId === undefined ? children.get(undefined) : organizations.filter(({ id }) => id === rootId);
  const pending = (roots ?? []).map((organization) => ({ organization, depth: 0 })).toReversed();
  const rows = [];
  for (let next = pending.pop(); next; next = pending.pop()) {
    const below = children.get(next.organization.id) ?? [];
    rows.push({ ...next, childCount: below.length });
    if (isCollapsed?.(next.organization.id)) continue;
    for (const organization of below.toReversed()) pending.push({ organization, depth: next.depth + 1 });
  }
  return rows;
}

/** The id and those of all organizations below it; none if it isn't listed. */
export const subtreeIds = (organizations: readonly Node[], rootId: string): string[] =>
  flattenOrganizations(organizations, { rootId }).map(({ organization }) => organization.id);
