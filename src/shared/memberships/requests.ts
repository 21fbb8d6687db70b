import type { MembershipSnapshot } from "./types.ts";
import { request, requestGroup, text } from "../ipc/contract.ts";

export const membershipsRequests = requestGroup("memberships", {
  load: request(text("workspaceId")).returns<MembershipSnapshot>(),
});
