import type { ActorSource } from "@corvane/product-ui/actors/selection.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

/** The loaders of an `ActorPicker`. */
export function useActorSource(): ActorSource {
  const { quickCreate, memberships } = useBridge();
  const { id } = useWorkspace();
  return {
    loadPage: (request) => quickCreate.loadActorPage(id, request),
    loadOrganizations: async () => (await memberships.loadOrganizationSnapshot(id)).organizations,
  };
}
