/*
 * Answers the requests of the today view by tying two shared request tables to the shell's lazily
 * loaded services. Both services are optional dependencies, and insights are looked up through a
 * function that raises an error code of their own.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { todayInsightsRequests } from "../../shared/todayHome/insightRequests.ts";
import { todayRecordsRequests } from "../../shared/todayHome/recordRequests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopTodayInsightsService } from "./insights.ts";
import type { DesktopTodayRecordsService } from "./records.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly todayInsights?: Lazy<DesktopTodayInsightsService>;
    readonly todayRecords?: Lazy<DesktopTodayRecordsService>;
  }
}

export const todayRecordsRows = requestRows(todayRecordsRequests, "todayRecords");

/**
 * Hands back the lazy wrapper, not a loaded service.
 */
function requireInsights({ todayInsights }: DesktopShellDependencies) {
  if (!todayInsights) throw new Error("TODAY_INSIGHT_UNAVAILABLE");
  return todayInsights;
}

export const todayInsightsRows = requestRows(todayInsightsRequests, requireInsights);
