import { randomUUID } from "node:crypto";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { AgentServiceScope } from "./context.ts";

/**
 * Call it before each start whose answer others read: an older control plane would drop `isReadByOthers`, and tell them
 * what is for the user alone.
 */
export function readersCheck(client: Pick<ControlPlaneClient, "prepareOpenDigitalEmployeeContextV1">) {
  let isKnown = false;
  return async (
    { tenantId, workspaceId, bearer }: Pick<AgentServiceScope, "tenantId" | "workspaceId" | "bearer">,
    workerId: string,
  ): Promise<void> => {
    if (isKnown) return;
    const task = { runId: randomUUID(), taskBrief: "-" };
    await client
      .prepareOpenDigitalEmployeeContextV1(tenantId, workspaceId, workerId, task, bearer)
      .catch((failure: unknown) => {
        if (failureCode(failure) === "ROUTE_NOT_FOUND")
          throw new Error("DESKTOP_AGENT_CONTROL_PLANE_TOO_OLD");
        // It knows the question, though not for this worker.
        const status = failure instanceof ControlPlaneFailure ? failure.status : undefined;
        if (status === undefined || status >= 500) throw failure;
      });
    isKnown = true;
  };
}
