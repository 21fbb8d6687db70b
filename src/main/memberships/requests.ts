import { membershipsRequests } from "../../shared/memberships/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import type { DesktopMembershipService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly memberships?: Lazy<DesktopMembershipService>;
  }
}

export const membershipsRows = requestRows(membershipsRequests, "memberships");
