import { organizationOperations } from "@corvane/client-sdk/controlPlane/operations/organizations.ts";
import { controlPlaneModule } from "../module.ts";

/** Nobody can make organizations yet, so no workspace has any. */
export const organizations = controlPlaneModule({
  name: "organizations",
  operations: organizationOperations,
  handlers: () => ({ listOrganizationsV1: () => [] }),
});
