import type { Lazy } from "../../shared/async/lazy.ts";
import { todayRecordsRequests } from "../../shared/todayHome/recordRequests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopTodayRecordsService } from "./records.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly todayRecords?: Lazy<DesktopTodayRecordsService>;
  }
}

export const todayRecordsRows = requestRows(todayRecordsRequests, "todayRecords");
