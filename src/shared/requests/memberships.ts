/*
 * Declares `memberships:load`, which sends one workspace id and is typed to give a membership
 * snapshot.
 */
import type { MembershipSnapshot } from "../memberships.ts";
import { request, requestGroup, text } from "./contract.ts";

export const membershipsRequests = requestGroup("memberships", {
  load: request(text("workspaceId")).gives<MembershipSnapshot>(),
});
