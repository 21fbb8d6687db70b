import type { MemberAccountCommand } from "@corvane/client-sdk/memberships/accountCommands.ts";
import type {
  MembershipSnapshot,
  WorkspaceMember,
  WorkspaceMemberNames,
} from "../../../shared/client-sdk/memberships/records.ts";
import { optional, request, requestGroup, text, uncheckedRecord } from "../ipc/contract.ts";

export const membershipsRequests = requestGroup("memberships", {
  load: request(text("workspaceId")).returns<MembershipSnapshot>(),
  loadMemberNames: request(text("workspaceId"), optional(text("reason"))).returns<WorkspaceMemberNames>(),
  changePhoneNumber: request(
    text("workspaceId"),
    text("actorId"),
    optional(text("phoneNumber")),
  ).returns<WorkspaceMember>(),
  accountCommand: request(
    text("workspaceId"),
    uncheckedRecord<MemberAccountCommand>("command"),
  ).returns<unknown>(),
});
