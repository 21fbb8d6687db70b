/*
 * Binds the membership requests to the service and adds the two dependencies they use. Only
 * reading the names has a handler of its own, which reports failures and turns them into codes for
 * the caller.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import {
  parseWorkspaceMemberRefreshReason,
  workspaceMemberReadFailureCode,
} from "@corvane/client-sdk/memberships/memberRefresh.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { membershipsRequests } from "../../shared/memberships/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopMembershipService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly memberships?: Lazy<DesktopMembershipService>;
    readonly reportMemberReadFailure?: (failure: unknown, workspaceId: string, reason: string) => void;
  }
}

export const membershipsRows = requestRows(membershipsRequests, "memberships", {
  loadMemberNames:
    (memberships, { dependencies }) =>
    async (workspaceId, givenReason) => {
      // Parsed outside the try block, so an invalid reason is not reported as a failed read.
      const reason = parseWorkspaceMemberRefreshReason(givenReason);
      try {
        return await memberships.loadMemberNames(workspaceId);
      } catch (failure) {
        const code = failureCode(failure);
        // A read for a workspace that is not the current one is passed on unreported.
        if (code === "DESKTOP_MEMBERSHIP_WORKSPACE_SCOPE_DENIED") throw failure;
        try {
          dependencies.reportMemberReadFailure?.(failure, workspaceId, reason);
        } catch {
          // Diagnostics never change the outcome.
        }
        // Sign-in failures are reported, yet keep their own code. All others get a read failure
        // code, with the original as the cause.
        if (code === "DESKTOP_AUTH_REQUIRED" || code === "DESKTOP_AUTH_EXPIRED") throw failure;
        throw new Error(workspaceMemberReadFailureCode(failure), { cause: failure });
      }
    },
});
