/*
 * Gathers the relatives of a work item through loader functions that the caller passes in. One
 * walk goes down level by level, another goes up parent by parent, and both treat a relative that
 * is unavailable to the caller as the end of that branch. Ids already met stop cycles, and fixed
 * limits bound the number of requests. Cursor paging is collected separately, with its own guard
 * against repetition.
 */
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import { isWorkItemUnavailable } from "./errorCodes.ts";
import { defaultWorkMonitorQuery } from "./monitorQuery.ts";
import type {
  WorkItemDependencies,
  WorkItemDetail,
  WorkItemFile,
  WorkItemLabel,
  WorkItemParentRelation,
} from "./records.ts";
import type { WorkItemExecution, WorkItemHumanRequestDetails } from "./executions.ts";

/** What surrounds one work item. */
export interface WorkItemResources {
  readonly labels: readonly WorkItemLabel[];
  readonly availableLabels: readonly WorkItemLabel[];
  readonly children: readonly WorkItemDetail[];
  /** Level by level, the children first. */
  readonly descendants: readonly WorkItemDetail[];
  /** From the direct parent upwards. */
  readonly ancestors: readonly WorkItemParentRelation[];
  readonly parent?: WorkItemParentRelation | undefined;
  readonly dependencies: WorkItemDependencies;
  readonly relationCandidates: readonly WorkItemDetail[];
  readonly files: readonly WorkItemFile[];
  /** Newest first. */
  readonly executions: readonly WorkItemExecution[];
  readonly humanRequests: readonly WorkItemHumanRequestDetails[];
}

/**
 * Bounds the upward walk only; the downward one is limited by the parents it visits.
 */
const MAX_DEPTH = 20;
/** Each one costs a request. */
const MAX_VISITED_PARENTS = 100;

/** A relative that the caller may not read ends the walk there. */
const ifReadable = <Value>(read: Promise<Value>): Promise<Value | undefined> =>
  read.catch((failure: unknown) =>
    isWorkItemUnavailable(failure) ? undefined : Promise.reject(failure as Error),
  );

/** `loadChildren` may mark the children that have none of their own, which saves their requests. */
export async function loadReadableWorkItemDescendants(
  workItemId: string,
  loadChildren: (parentId: string) => Promise<readonly { item: WorkItemDetail; isLeaf: boolean }[]>,
): Promise<Pick<WorkItemResources, "children" | "descendants">> {
  const found = new Map<string, WorkItemDetail>();
  // Not wrapped in ifReadable, so an unreadable starting item rejects the call instead of looking
  // childless.
  let level = await loadChildren(workItemId);
  const children = level.map(({ item }) => item);
  // The budget counts parents across levels: 60 on the first leave 40, so of 70 on the next only
  // 40 are asked. The other 30 are still listed, without their children. At 0 no parents remain,
  // the next level is empty and the loop ends.
  for (let budget = MAX_VISITED_PARENTS; level.length > 0;) {
    // Dropping the starting item and those of earlier levels keeps a cycle from being walked
    // again.
    const fresh = level.filter(({ item }) => item.id !== workItemId && !found.has(item.id));
    for (const { item } of fresh) found.set(item.id, item);
    const parents = fresh.filter(({ isLeaf }) => !isLeaf).slice(0, budget);
    budget -= parents.length;
    const pages = await Promise.all(parents.map(({ item }) => ifReadable(loadChildren(item.id))));
    level = pages.flatMap((page) => page ?? []);
  }
  return { children, descendants: [...found.values()] };
}

export async function loadReadableWorkItemAncestors(
  workItemId: string,
  loadParent: (childId: string) => Promise<WorkItemParentRelation>,
): Promise<Pick<WorkItemResources, "ancestors" | "parent">> {
  const ancestors: WorkItemParentRelation[] = [];
  while (ancestors.length < MAX_DEPTH) {
    const parent = await ifReadable(loadParent(ancestors.at(-1)?.id ?? workItemId));
    // With a cycle A, B, A, a walk from A returns just B.
    if (!parent || parent.id === workItemId || ancestors.some(({ id }) => id === parent.id)) break;
    ancestors.push(parent);
  }
  return { ancestors, ...(ancestors[0] && { parent: ancestors[0] }) };
}

/** The items that changed last. */
export const loadWorkItemRelationCandidates = async (
  client: Pick<ControlPlaneClient, "searchWorkItemsV1">,
  workItemId: string,
  bearer: string,
): Promise<readonly unknown[]> =>
  (
    await client.searchWorkItemsV1(
      { ...defaultWorkMonitorQuery, relationFor: workItemId, limit: 100 },
      bearer,
    )
  ).items;

export async function collectWorkItemPages<Item>(
  loadPage: (
    cursor: string | undefined,
  ) => Promise<{ readonly items: readonly Item[]; readonly nextCursor?: string | null | undefined }>,
): Promise<Item[]> {
  const items: Item[] = [];
  const cursors = new Set<string>();
  for (let cursor: string | undefined; ;) {
    const page = await loadPage(cursor);
    items.push(...page.items);
    if (!page.nextCursor) return items;
    // A cursor seen before would page forever, so it throws and the items gathered so far are not
    // returned.
    if (cursors.has(page.nextCursor)) throw new Error("WORK_CURSOR_INVALID");
    cursors.add((cursor = page.nextCursor));
  }
}
