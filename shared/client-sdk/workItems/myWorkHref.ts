import { formatRoute, parseRoute } from "../navigation/routes.ts";

/** The workspace-prefixed href of the My Work page, optionally with a scope and a selected work item. */
export function productMyWorkHref(workspaceSlug: string, scope?: string, workItemId?: string): string {
  const query = new URLSearchParams();
  if (scope !== undefined) query.set("scope", scope);
  if (workItemId !== undefined) query.set("workItem", workItemId);
  const path = `/${encodeURIComponent(workspaceSlug)}/inbox`;
  return query.size === 0 ? path : `${path}?${query.toString()}`;
}

/** The list that a deleted item was opened from, which must not select it again. `deleted` closes its tabs. */
export function productMyWorkAfterDeletionHref(
  workspaceSlug: string,
  workItemId: string,
  returnHref?: string,
): string {
  const url = parseRoute(returnHref ?? productMyWorkHref(workspaceSlug));
  if (url.pathname.includes(workItemId)) return productMyWorkAfterDeletionHref(workspaceSlug, workItemId);
  url.search = new URLSearchParams(
    [...url.searchParams].filter(([, value]) => value !== workItemId),
  ).toString();
  url.searchParams.set("deleted", workItemId);
  return formatRoute(url);
}
