/*
 * Counts a workspace's owners from its member list, cached under the workspace's id.
 */
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { SignedInWorkspace } from "../../shared/identity/authState.ts";

/** Only an owner needs it: the last one cannot leave. */
export function useOwnerCount(
  memberships: DesktopBridgeApi["memberships"],
  { id, role }: SignedInWorkspace,
): number | undefined {
  // Undefined while loading, after a failed first load, and for other roles, where the query is
  // off.
  return useQuery({
    key: ["memberships", "ownerCount", id],
    enabled: role.toUpperCase() === "OWNER",
    load: async () => (await memberships.load(id)).members.filter((member) => member.role === "OWNER").length,
  }).data;
}
