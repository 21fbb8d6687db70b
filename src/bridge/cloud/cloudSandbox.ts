import { cloudSandboxRequests } from "../../shared/cloud/requests.ts";
import { bridgeExtension, requestMethods } from "../extension.ts";

export const cloudSandboxBridge = bridgeExtension("workbench", ({ frame }) => {
  const { prepareTaskEnvironment } = requestMethods(frame.invoke, cloudSandboxRequests);
  return {
    async releaseTaskEnvironment(workspaceId: string, preparationId: string): Promise<void> {
      await prepareTaskEnvironment(workspaceId, preparationId, "release");
    },
  };
});
