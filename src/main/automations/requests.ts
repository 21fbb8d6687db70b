import type { Lazy } from "../../shared/async/lazy.ts";
import { autopilotsRequests } from "../../shared/automations/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopAutopilotsService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly autopilots?: Lazy<DesktopAutopilotsService>;
  }
}

export const autopilotsRows = requestRows(autopilotsRequests, "autopilots");
