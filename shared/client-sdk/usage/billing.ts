import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { count, line, list } from "../validation/schemas.ts";
import type { UsageCost } from "./report.ts";

const MAX_MONTHS = 12;
const MAX_MODELS = 10_000;

const sums = {
  tokens: count,
  unpricedTokens: count,
  cost: z.object({
    amounts: list(z.object({ value: z.number().check(z.gte(0)), currency: line(3, 3) }), 100),
    unpricedRecords: count,
  }),
};

const summarySchema = z.lazy(() =>
  z.object({
    zone: line(100),
    months: list(
      z.object({
        month: z.string().check(z.regex(/^\d{4}-\d\d$/)),
        ...sums,
        models: list(z.object({ provider: line(200), model: line(200), ...sums }), MAX_MODELS),
      }),
      MAX_MONTHS,
    ),
  }),
);

/** What a workspace's models have cost in each month, the latest first. */
export interface BillingWorkspaceData {
  readonly zone: string;
  readonly months: readonly BillingMonth[];
}

interface BillingSums {
  readonly tokens: number;
  readonly unpricedTokens: number;
  readonly cost: UsageCost;
}

export interface BillingModel extends BillingSums {
  readonly provider: string;
  readonly model: string;
}

export interface BillingMonth extends BillingSums {
  /** YYYY-MM */
  readonly month: string;
  /** Those without a price last. */
  readonly models: readonly BillingModel[];
}

export interface BillingPort {
  getBillingSnapshot(tenantId: string, workspaceId: string, bearer: string): Promise<unknown>;
}

export const emptyBillingWorkspaceData = (): BillingWorkspaceData => ({ zone: "UTC", months: [] });

/** Only the known fields reach the page. */
export const loadBillingWorkspaceData = async (
  port: BillingPort,
  bearer: string,
  tenantId: string,
  workspaceId: string,
): Promise<BillingWorkspaceData> =>
  parse(
    summarySchema,
    await port.getBillingSnapshot(tenantId, workspaceId, bearer),
    "BILLING_SUMMARY_RESPONSE_INVALID",
  );
