/*
 * Connects the usage ledger to the control plane: it lists the migrations that build it, offers
 * `beginCall` to other modules under the `beginModelCall` service, and answers the read operations
 * for usage. The handlers only check and normalise what the client sent, then pass it on with the
 * plane and the caller to the functions that do the reading. Input that fails a check ends as a
 * 400 before any of those functions runs.
 */
import { usageOperations } from "@corvane/client-sdk/controlPlane/operations/usage.ts";
import {
  isCalendarDate,
  isTimeZone,
  isUsageRange,
  validateUsageReportQuery,
} from "@corvane/client-sdk/usage/reportQuery.ts";
import { ApiError, controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import { billingSummary } from "./billing.ts";
import { registerLocalDate } from "./days.ts";
import { importEarlierUsage } from "./earlierUsage.ts";
import { ADD_WHOLE_DAYS, beginCall, CREATE_LEDGER } from "./ledger.ts";
import { usageReport } from "./report.ts";
import { beginModelCall } from "./services.ts";
import { workspaceUsage } from "./statistics.ts";

/** Counts what models do for a workspace, and what that costs. */
export const usage = controlPlaneModule({
  name: "usage",
  dependsOn: ["agentRuns", "executions", "models"],
  operations: usageOperations,
  migrations: {
    "create-ledger": CREATE_LEDGER,
    "import-earlier-usage": importEarlierUsage,
    "add-whole-days": ADD_WHOLE_DAYS,
  },
  provides: [provide(beginModelCall, beginCall)],
  handlers: (plane) => {
    registerLocalDate(plane);
    return {
      getUsageReportV1(caller, _tenantId, _workspaceId, { page, pageSize, ...query }) {
        // The defaults stand before the spread, so a filter in the query replaces them. A page of
        // "2" becomes 2, and one of "x" becomes NaN, which is left to the validator.
        const given = { search: "", currency: "", ...query, page: Number(page), pageSize: Number(pageSize) };
        let valid;
        try {
          valid = validateUsageReportQuery(given);
        } catch (failure) {
          // The validator's message becomes the error's code as it stands, so rewording it there
          // changes what clients receive.
          throw new ApiError(400, (failure as Error).message);
        }
        return usageReport(plane, caller, valid);
      },

      getWorkspaceUsageV1(caller, _tenantId, _workspaceId, from, to, zone, projectId) {
        // Each date is checked by itself first, so `isUsageRange` compares only real calendar
        // dates.
        const isValid =
          isCalendarDate(from) &&
          isCalendarDate(to) &&
          isUsageRange(from, to) &&
          zone !== "" &&
          isTimeZone(zone);
        if (!isValid) throw new ApiError(400, "REQUEST_INVALID");
        return workspaceUsage(plane, caller, { from, to, zone }, projectId);
      },

      getBillingSummaryV1: (caller) => billingSummary(plane, caller),
    };
  },
});
