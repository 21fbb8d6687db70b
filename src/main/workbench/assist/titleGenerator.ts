import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { WorkbenchSessionTitleGenerator } from "../ports.ts";
import type { UtilityModel } from "./utilityModel.ts";

/** Names a new conversation with the workspace's title model. On failure the engine keeps its own title. */
export const controlPlaneTitleGenerator = (
  client: Pick<ControlPlaneClient, "generateWorkItemTitleV1">,
  utility: Pick<UtilityModel, "scope">,
): WorkbenchSessionTitleGenerator => ({
  async generate(workspaceId, content) {
    const { tenantId, bearer } = await utility.scope(workspaceId);
    return (await client.generateWorkItemTitleV1(tenantId, workspaceId, { content }, bearer)).title;
  },
});
