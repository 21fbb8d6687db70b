import type { CloudSandboxConnection, CloudSandboxPreparation } from "@corvane/client-sdk/cloud/sandbox.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { cloudSandboxRequests, type CloudTaskOperation } from "../../shared/cloud/requests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requireCurrentWorkspaceAccess } from "../identity/workspaceAccess.ts";
import { requestRows, requireService } from "../requestRows.ts";

interface CloudSandboxGateway {
  available(workspaceId: string): Promise<boolean>;
  connection(scope: WorkbenchOwnerScope): Promise<CloudSandboxConnection>;
  prepareTaskEnvironment(
    workspaceId: string,
    preparationId: string,
    operation: CloudTaskOperation,
  ): Promise<CloudSandboxPreparation | undefined>;
}

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly cloudSandbox?: Lazy<CloudSandboxGateway>;
    /** Before a sign-out: ends the turns, and sends what the cloud lacks of them. It takes some seconds at most. */
    readonly endConversations?: () => Promise<unknown>;
  }
}

const scopeDenied = () => new Error("WORKBENCH_OWNER_SCOPE_DENIED");

async function currentOwner(dependencies: DesktopShellDependencies, workspaceId: string) {
  const { owner } = await requireCurrentWorkspaceAccess(dependencies);
  if (owner.workspaceId !== workspaceId) throw scopeDenied();
  return owner;
}

export const cloudSandboxRows = requestRows(
  cloudSandboxRequests,
  (dependencies: DesktopShellDependencies) => ({
    async cloudSandboxAvailable(workspaceId: string) {
      await currentOwner(dependencies, workspaceId);
      return (await dependencies.cloudSandbox?.load())?.available(workspaceId) ?? false;
    },

    async cloudSandbox(workspaceId: string): Promise<CloudSandboxConnection> {
      const owner = await currentOwner(dependencies, workspaceId);
      const connection = await (await dependencies.cloudSandbox?.load())?.connection(owner);
      if (connection?.state !== "ready") return { state: "unavailable" };
      const directories = await requireService(dependencies, "directories").load();
      directories.approve({ path: connection.directory, bookmark: connection.directoryBookmark }, owner);
      return connection;
    },

    async prepareTaskEnvironment(workspaceId: string, preparationId: string, operation: CloudTaskOperation) {
      const state = await requireService(dependencies, "identity").status();
      if (!state.authenticated) throw new Error("DESKTOP_AUTH_REQUIRED");
      // Whoever has moved to another workspace can still free what they held in this one.
      const isUsable = operation === "release" || workspaceId === state.currentWorkspaceId;
      if (!isUsable || !state.workspaces.some(({ id }) => id === workspaceId)) throw scopeDenied();
      const gateway = await requireService(dependencies, "cloudSandbox").load();
      return gateway.prepareTaskEnvironment(workspaceId, preparationId, operation);
    },
  }),
);
