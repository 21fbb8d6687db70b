import type { Lazy } from "../../shared/async/lazy.ts";
import { billingRequests } from "../../shared/billing/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopBillingService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly billing?: Lazy<DesktopBillingService>;
  }
}

export const billingRows = requestRows(billingRequests, "billing");
