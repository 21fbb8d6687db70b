import { orchestrationOperations } from "@corvane/client-sdk/controlPlane/operations/orchestrations.ts";
import { ApiError, controlPlaneModule, type OperationHandlers } from "../module.ts";
import { requireLauncher } from "./services.ts";

const unavailable = () => {
  throw new ApiError(501, "ORCHESTRATION_OPERATION_UNAVAILABLE");
};

/** Until the store of definitions is there. */
const later = Object.fromEntries(
  Object.keys(orchestrationOperations).map((name) => [name, unavailable]),
) as unknown as OperationHandlers<typeof orchestrationOperations>;

export const orchestrations = controlPlaneModule({
  name: "orchestrations",
  operations: orchestrationOperations,
  handlers: (plane) => ({
    ...later,
    getOrchestrationEntryInputV1: (caller, _tenantId, _workspaceId, orchestrationId) =>
      requireLauncher(plane).entryForm(caller, orchestrationId),
  }),
});
