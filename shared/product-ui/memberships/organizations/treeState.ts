/*
 * Derives the visible rows and the head counts of the organization tree. Counts are summed from
 * the leaves upwards and recomputed only when their sources change, while rows are flattened on
 * each render from the current collapse state. A caller that shows several views should call the
 * hook once and pass the result on, since each call keeps its own toggles.
 */
import type { OrganizationTopology } from "@corvane/client-sdk/agents/pageData.ts";
import { flattenOrganizations } from "@corvane/client-sdk/memberships/organizationTree.ts";
import type { Organization } from "@corvane/client-sdk/memberships/records.ts";
import { useState, useMemo } from "react";

/** A larger tree opens with only its top level. */
const MAX_EXPANDED_ORGANIZATIONS = 60;

export interface Headcount {
  readonly members: number;
  readonly employees: number;
  readonly squads: number;
}

/**
 * Stands in wherever an id has no sum, so callers never have to handle undefined.
 */
export const NOBODY: Headcount = { members: 0, employees: 0, squads: 0 };

/** By organization id, including those below it. The empty id has the sum of all. */
function sumUp(
  organizations: readonly Organization[],
  members: Readonly<Record<string, number>> = {},
  topology?: OrganizationTopology,
) {
  const sums = new Map<string, Headcount>();
  const add = (id: string, more: Headcount) => {
    const known = sums.get(id) ?? NOBODY;
    sums.set(id, {
      members: known.members + more.members,
      employees: known.employees + more.employees,
      squads: known.squads + more.squads,
    });
  };
  // Reversed reading order handles children before their parent, so a sum is complete by the time
  // it is passed up. Going forwards would lose everything below the first level.
  for (const { organization } of flattenOrganizations(organizations).toReversed()) {
    const { id, parentId = "" } = organization;
    add(id, {
      members: members[id] ?? 0,
      employees: topology?.digitalEmployeeCounts[id] ?? 0,
      squads: topology?.squadCounts[id] ?? 0,
    });
    // If A has 2 members and its child B has 3, B passes 3 to A, then A adds its own 2 and passes
    // 5 to the empty id.
    add(parentId, sums.get(id) ?? NOBODY);
  }
  return sums;
}

/** What the list and the chart share: the visible rows, and who is in each. */
export function useOrganizationTree(
  organizations: readonly Organization[],
  memberCounts: Readonly<Record<string, number>> | undefined,
  topology: OrganizationTopology | undefined,
) {
  // Holds only what was toggled by hand; other organizations follow the default, which depends on
  // the size of the list.
  const [toggled, setToggled] = useState<Readonly<Record<string, boolean>>>({});
  const counts = useMemo(
    () => sumUp(organizations, memberCounts, topology),
    [organizations, memberCounts, topology],
  );
  // 60 organizations open expanded, 61 collapsed. A stored false also overrides the default, hence
  // `??` and not `||`.
  const isCollapsed = (id: string) => toggled[id] ?? organizations.length > MAX_EXPANDED_ORGANIZATIONS;
  return {
    rows: flattenOrganizations(organizations, { isCollapsed }),
    headcount: (id: string) => counts.get(id) ?? NOBODY,
    isCollapsed,
    // Builds on the latest state, so several calls in one event all take effect.
    setCollapsed: (id: string, collapsed: boolean) => setToggled((known) => ({ ...known, [id]: collapsed })),
  };
}

export type OrganizationTreeState = ReturnType<typeof useOrganizationTree>;
