import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { testAgent } from "../../agents/testing/workers.ts";
import type { WorkspaceScope } from "../../storage/records.ts";

/** An agent for the whole workspace, on its default model; as an assignee and as a mention. */
export async function createWorkAgent(
  client: ControlPlaneClient,
  { tenantId, workspaceId }: WorkspaceScope,
  accessToken: string,
  name: string,
) {
  const { id } = await client.createAgentV1(tenantId, workspaceId, testAgent(name), accessToken);
  return { type: "AGENT", id, name } as const;
}
