import { withRouteParameters } from "@corvane/client-sdk/navigation/routes.ts";

/**
 * The way back from a page that was opened for a model: from a worker that still uses one, or from the model settings.
 * It lasts as long as the window.
 */
const markers = new Map<string, { readonly id: string; readonly returnRoute: string }>();

const referenceOf = (id: string) => `model-ref-${id}`;

/** Returns `route` with the reference that makes its page offer the way back. */
export function withModelReferenceReturn(workspaceId: string, route: string, returnRoute: string): string {
  const id = crypto.randomUUID();
  markers.set(workspaceId, { id, returnRoute });
  return withRouteParameters(route, { reference: referenceOf(id) });
}

export function hasModelReferenceReturn(workspaceId: string, reference: string | undefined): boolean {
  const marker = markers.get(workspaceId);
  return marker !== undefined && reference === referenceOf(marker.id);
}

export function takeModelReferenceReturn(
  workspaceId: string,
  reference: string | undefined,
): string | undefined {
  if (!hasModelReferenceReturn(workspaceId, reference)) return undefined;
  const route = markers.get(workspaceId)?.returnRoute;
  markers.delete(workspaceId);
  return route;
}
