/*
 * Joins two host services into one source: actors come page by page from quick create,
 * organizations are picked out of a membership snapshot.
 */
import type { ActorSource } from "@corvane/product-ui/actors/selection.ts";
import { useWorkspaceBridge } from "../data/pageContext.ts";

/** The loaders of an `ActorPicker`. */
export function useActorSource(): ActorSource {
  const { quickCreate, memberships } = useWorkspaceBridge();
  return {
    loadPage: quickCreate.loadActorPage,
    loadOrganizations: async () => (await memberships.loadOrganizationSnapshot()).organizations,
  };
}
