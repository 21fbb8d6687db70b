/** The workspace-prefixed href of the My Work page, optionally with a scope and a selected work item. */
export function productMyWorkHref(workspaceSlug: string, scope?: string, workItemId?: string): string {
  const query = new URLSearchParams();
  if (scope !== undefined) query.set("scope", scope);
  if (workItemId !== undefined) query.set("workItem", workItemId);
  const path = `/${encodeURIComponent(workspaceSlug)}/inbox`;
  return query.size === 0 ? path : `${path}?${query.toString()}`;
}
