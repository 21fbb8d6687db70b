import type { CloudSandboxConnection, CloudSandboxPreparation } from "@corvane/client-sdk/cloud/sandbox.ts";
import { request, requestGroup, text } from "../ipc/contract.ts";
import { oneOf } from "../ipc/fields.ts";

const TASK_OPERATIONS = ["prepare", "heartbeat", "release"] as const;
export type CloudTaskOperation = (typeof TASK_OPERATIONS)[number];

const workspaceId = text("workspaceId");

export const cloudSandboxRequests = requestGroup("workbench", {
  cloudSandboxAvailable: request(workspaceId).as("cloud-sandbox-capability").returns<boolean>(),
  /** Leases the workspace's cloud desktop, and grants the local directory of its cloud conversations. */
  cloudSandbox: request(workspaceId).returns<CloudSandboxConnection>(),
  /** Returns nothing for a release. */
  prepareTaskEnvironment: request(workspaceId, text("preparationId"), oneOf("operation", TASK_OPERATIONS))
    .as("cloud-task-preparation")
    .returns<CloudSandboxPreparation | undefined>(),
});
