/*
 * Answers a request for a workspace's organizations with an empty list, but checks membership
 * first, so that an outsider is refused instead of getting an answer.
 */
import { organizationOperations } from "@corvane/client-sdk/controlPlane/operations/organizations.ts";
import { controlPlaneModule } from "../module.ts";
import { requireMembership } from "./membership.ts";

/** Nobody can make organizations yet, so no workspace has any. */
export const organizations = controlPlaneModule({
  name: "organizations",
  operations: organizationOperations,
  migrations: [],
  handlers: (plane) => ({
    listOrganizationsV1: (caller, workspaceId) => {
      requireMembership(plane, caller, workspaceId);
      return [];
    },
  }),
});
