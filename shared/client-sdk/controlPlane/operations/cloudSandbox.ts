import * as z from "zod/mini";
import type { CloudSandboxLease, CloudSandboxPreparation } from "../../cloud/sandbox.ts";
import { boundedString, count, identifier, line, sha256Hex } from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";

const SANDBOX = "/v1/tenants/{tenantId}/workspaces/{workspaceId}/cloud-sandbox";
const SCOPE = ["tenantId", "workspaceId"] as const;
const PREPARATION = `${SANDBOX}/preparations/{preparationId}`;

const leaseRequest = z.lazy(() =>
  z.object({ purpose: z.enum(["WORKBENCH", "TASK"]), taskReference: identifier }),
);
export type LeaseRequest = z.infer<typeof leaseRequest>;

const registration = z.lazy(() =>
  z.object({
    sessionId: identifier,
    path: boundedString(4096, 1),
    mediaType: line(255),
    size: count,
    sha256: sha256Hex,
  }),
);
export type AttachmentRegistration = z.infer<typeof registration>;

export type QueuedLease = Pick<CloudSandboxLease, "state" | "requestId" | "expiresAt" | "retryAfterSeconds">;

export const cloudSandboxOperations = {
  getCloudSandboxCapabilityV1: operation(`GET ${SANDBOX}/capability`, ...SCOPE).returns<{
    readonly enabled: boolean;
    readonly available: boolean;
    readonly compatibility: string;
  }>(),
  acquireCloudSandboxLeaseV1: operation(`POST ${SANDBOX}/leases`, ...SCOPE, body(leaseRequest)).returns<
    CloudSandboxLease | QueuedLease
  >(),
  renewCloudSandboxLeaseV1: operation(
    `POST ${SANDBOX}/leases/{leaseId}/heartbeat`,
    ...SCOPE,
    "leaseId",
  ).returns<CloudSandboxLease>(),
  releaseCloudSandboxLeaseV1: operation(`DELETE ${SANDBOX}/leases/{leaseId}`, ...SCOPE, "leaseId"),
  registerCloudSandboxAttachmentV1: operation(
    `POST ${SANDBOX}/leases/{leaseId}/attachments`,
    ...SCOPE,
    "leaseId",
    body(registration),
  ).returns<{ readonly id: string; readonly sha256: string }>(),
  prepareCloudSandboxV1: operation(
    `POST ${PREPARATION}`,
    ...SCOPE,
    "preparationId",
  ).returns<CloudSandboxPreparation>(),
  keepCloudSandboxPreparationV1: operation(
    `POST ${PREPARATION}/heartbeat`,
    ...SCOPE,
    "preparationId",
  ).returns<CloudSandboxPreparation>(),
  releaseCloudSandboxPreparationV1: operation(`DELETE ${PREPARATION}`, ...SCOPE, "preparationId"),
};
