/*
 * Works out which owner a signed-in state stands for and derives a fixed name from it.
 * `channelOwner` throws unless the workspace asked for is the current one and in the state's list.
 * The name is a hash of a JSON array, whose quotes and commas keep neighbouring ids from running
 * together.
 */
import { createHash } from "node:crypto";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { ChannelAuthState } from "./contract.ts";

/** Who is signed in and works in this workspace. */
export function channelOwner(workspaceId: string, state: ChannelAuthState): WorkbenchOwnerScope {
  const workspace =
    state.authenticated && state.currentWorkspaceId === workspaceId
      ? state.workspaces.find(({ id }) => id === workspaceId)
      : undefined;
  if (!state.authenticated || !workspace) throw new Error("ASSISTANT_WORKSPACE_DENIED");
  return { tenantId: workspace.tenantId, workspaceId, actorId: state.actorId };
}

/** Names the owner's credential file in each channel's store. */
export const channelCredentialName = ({ tenantId, workspaceId, actorId }: WorkbenchOwnerScope): string =>
  createHash("sha256")
    .update(JSON.stringify([tenantId, workspaceId, actorId]))
    .digest("hex");

export const assistantChannelCredentialScope = (workspaceId: string, state: ChannelAuthState): string =>
  channelCredentialName(channelOwner(workspaceId, state));
