/*
 * Gives tests two ways to the same work items: directly through the control plane's service, or
 * through the application's own methods.
 */
import { actAs } from "../../platform/control-plane/executions/queue.ts";
import { workItemRecords, type WorkItemRecords } from "../../platform/control-plane/workItems/services.ts";
import { createWorkAgent } from "../../platform/control-plane/workItems/testing/agents.ts";
import type { SignedInApplication } from "./signedInApplication.ts";

/** The current workspace's work items: created on the control plane, and used as a page does. */
export function openWorkItems(app: SignedInApplication) {
  const { plane, client } = app;
  // Read once, so the helpers stay with this workspace even if the application moves to another.
  const { id: workspaceId, tenantId } = app.workspace;
  const callerOf = (actorId = app.actorId) => actAs(plane, { actorId, workspaceId, locale: "zh-CN" });
  return {
    callerOf,
    create: (fields: Parameters<WorkItemRecords["create"]>[1], actorId?: string) =>
      plane.service(workItemRecords).create(callerOf(actorId), fields),
    // The access token is asked for at each call, not kept from when the helpers were made.
    createAgent: (name: string) =>
      createWorkAgent(client, { tenantId, workspaceId }, app.accessToken(), name),
    invoke: <Result>(method: string, ...values: unknown[]) =>
      app.invoke<Result>(`workItems.${method}`, workspaceId, ...values),
  };
}
