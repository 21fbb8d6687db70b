/*
 * Ties the shared inbox request definitions to the `inbox` service, which it declares as an
 * optional, lazily created shell dependency.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { inboxRequests } from "../../shared/inbox/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopInboxService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly inbox?: Lazy<DesktopInboxService>;
  }
}

export const inboxRows = requestRows(inboxRequests, "inbox");
