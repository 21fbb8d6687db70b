import * as z from "zod/mini";
import {
  workbenchLaunchFields,
  type WorkbenchLaunchHistory,
  type WorkbenchLaunchHistoryRequest,
  type WorkbenchLaunchSummary,
  type WorkbenchOrchestrationLaunch,
  type WorkbenchOrchestrationReceipt,
} from "../../orchestrations/launches.ts";
import type { NumberedOrchestrationPage } from "../../orchestrations/productRecords.ts";
import { originAssertionSchema } from "../../runtimeIdentity/records.ts";
import { boundedString, list, uuid } from "../../validation/schemas.ts";
import { body, operation, query } from "../operation.ts";

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
const LAUNCHES = `${WORKSPACE}/workbench-sessions/{sessionId}/orchestrations`;
const workspace = ["tenantId", "workspaceId"] as const;
const session = [...workspace, "sessionId"] as const;

/** A member sees their own conversations' launches only. */
export const orchestrationLaunchOperations = {
  /** A repeated message gets the runs of the first. */
  launchWorkbenchOrchestrationsV1: operation(
    `POST ${LAUNCHES}`,
    ...session,
    body(
      z.lazy(() =>
        z.strictObject({ ...workbenchLaunchFields(), originAssertion: z.optional(originAssertionSchema) }),
      ),
    ),
  ).returns<WorkbenchOrchestrationReceipt>(),
  /** Newest first. */
  pageWorkbenchOrchestrationsV1: operation(
    `GET ${LAUNCHES}`,
    ...session,
    query<{ readonly page: number; readonly pageSize: number }>(),
  ).returns<NumberedOrchestrationPage<WorkbenchOrchestrationLaunch>>(),
  getWorkbenchOrchestrationHistoryV1: operation(
    `GET ${LAUNCHES}/history`,
    ...session,
    query<WorkbenchLaunchHistoryRequest>(),
  ).returns<WorkbenchLaunchHistory>(),
  /** By session; those without launches are left out. */
  summarizeWorkbenchOrchestrationsV1: operation(
    `POST ${WORKSPACE}/workbench-orchestrations:summarize`,
    ...workspace,
    body(z.lazy(() => z.strictObject({ sessionIds: list(uuid, 100) }))),
  ).returns<Readonly<Record<string, WorkbenchLaunchSummary>>>(),
  /** One run, or all that still go on. */
  cancelWorkbenchOrchestrationsV1: operation(
    `POST ${LAUNCHES}:cancel`,
    ...session,
    body(z.lazy(() => z.strictObject({ runId: z.optional(uuid) }))),
  ),
  /** For a digital employee that works in a conversation. The anchor makes a repeated request the same one. */
  startEmployeeOrchestrationV1: operation(
    `POST ${WORKSPACE}/digital-employees/{employeeId}/orchestrations`,
    ...workspace,
    "employeeId",
    body(
      z.lazy(() =>
        z.strictObject({
          orchestrationId: uuid,
          /** The version that the user has seen. */
          snapshotId: z.optional(uuid),
          sessionId: boundedString(200, 1),
          messageId: boundedString(200, 1),
          input: boundedString(20_000),
          fields: z.optional(z.record(z.string(), z.string())),
          /** Whether others than the member read the result. Without a word they do. */
          isReadByOthers: z._default(z.boolean(), true),
          originAssertion: z.optional(originAssertionSchema),
        }),
      ),
    ),
  ).returns<{ readonly runId: string }>(),
};
