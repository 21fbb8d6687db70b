import type { BillingWorkspaceData } from "../../usage/billing.ts";
import type { UsageReport } from "../../usage/report.ts";
import type { UsageReportQuery } from "../../usage/reportQuery.ts";
import { operation, query } from "../operation.ts";

export const usageOperations = {
  getUsageReportV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/usage/report",
    "tenantId",
    "workspaceId",
    query<UsageReportQuery>(),
  ).returns<UsageReport>(),
  /** The days from `from` to the one before `to`; of one project, or of all for an empty id. */
  getWorkspaceUsageV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/usage",
    "tenantId",
    "workspaceId",
    "from",
    "to",
    "zone",
    "projectId",
  ).returns<unknown>(),
  getBillingSummaryV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/billing/summary",
    "tenantId",
    "workspaceId",
  ).returns<BillingWorkspaceData>(),
};
