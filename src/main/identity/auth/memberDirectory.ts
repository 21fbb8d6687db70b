import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { MemberDirectoryPage } from "@corvane/client-sdk/controlPlane/operations/workspaces.ts";

/** The account's own entry in a workspace's directory; the whole list may hold thousands. */
export const ownDirectoryEntry = (
  client: ControlPlaneClient,
  workspaceId: string,
  actorId: string,
  locale: string,
  accessToken: string,
): Promise<MemberDirectoryPage> =>
  client.listWorkspaceMemberDirectoryV1(
    workspaceId,
    "", // cursor
    10, // limit
    "", // query
    "", // role
    "", // organization
    "true", // with those below it
    "false", // also those who belong to one
    1, // page
    locale,
    actorId,
    "false", // with the caller
    "", // recent ones
    "", // supervisor
    accessToken,
  );
