import { orchestrationOperations } from "@corvane/client-sdk/controlPlane/operations/orchestrations.ts";
import { controlPlaneModule } from "../module.ts";
import { requireLauncher } from "./services.ts";

export const orchestrations = controlPlaneModule({
  name: "orchestrations",
  operations: orchestrationOperations,
  handlers: (plane) => ({
    getOrchestrationEntryInputV1: (caller, _tenantId, _workspaceId, orchestrationId) =>
      requireLauncher(plane).entryForm(caller, orchestrationId),
  }),
});
