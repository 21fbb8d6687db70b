import type { MemberAccountCommand } from "@corvane/client-sdk/memberships/accountCommands.ts";
import type { MembershipSnapshot, WorkspaceMember } from "./types.ts";
import { optional, request, requestGroup, text, uncheckedRecord } from "../ipc/contract.ts";

export const membershipsRequests = requestGroup("memberships", {
  load: request(text("workspaceId")).returns<MembershipSnapshot>(),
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
