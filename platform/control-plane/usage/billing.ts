/*
 * Sums up a workspace's model usage by month for billing, the latest month first, with a breakdown
 * by model in each. Usage is selected in one fixed time zone, grouped by month, added up and given
 * the models' display names.
 */
import { USAGE_TIME_ZONE } from "@corvane/client-sdk/runtimes/records.ts";
import type { BillingWorkspaceData } from "@corvane/client-sdk/usage/billing.ts";
import { modelLabels } from "../models/labels.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { addUp, costOf, selectUsage, totalTokens, type Sums } from "./sums.ts";

const BILLED_MONTHS = 12;

const sumsOf = (used: Sums) => ({
  tokens: totalTokens(used),
  unpricedTokens: used.unpricedTokens,
  cost: costOf(used),
});

/**
 * As 0 or 1 it can be subtracted in the sort below, which puts models without a single priced call
 * last, whatever their tokens.
 */
const isUnpriced = ({ unpricedCalls, calls }: Sums) => Number(unpricedCalls === calls);

/** Its months are the same for all who read it, wherever they are. */
export async function billingSummary(
  plane: ControlPlane,
  caller: WorkspaceCaller,
): Promise<BillingWorkspaceData> {
  const today = new Date(plane.now());
  // The current month counts as one of the twelve. In May 2026 the month index is 4 + 1 - 12 = -7,
  // which Date.UTC carries back to June 2025.
  const from = new Date(Date.UTC(today.getUTCFullYear(), today.getUTCMonth() + 1 - BILLED_MONTHS, 1));
  const range = { from: from.toISOString().slice(0, 10), to: "9999", zone: USAGE_TIME_ZONE };
  const used = (await selectUsage(plane, caller, range)).byMonthAndModel();
  const labelOf = modelLabels(plane, caller);
  return {
    zone: USAGE_TIME_ZONE,
    months: [...Map.groupBy(used, ({ month }) => month)]
      .toSorted(([one], [other]) => (one < other ? 1 : -1))
      .slice(0, BILLED_MONTHS)
      .map(([month, models]) => ({
        month,
        ...sumsOf(addUp(models)),
        models: models
          .toSorted(
            (one, other) =>
              isUnpriced(one) - isUnpriced(other) ||
              other.cost - one.cost ||
              totalTokens(other) - totalTokens(one),
          )
          .map((each) => {
            const { name, provider } = labelOf(each.provider, each.model);
            return { provider, model: name, ...sumsOf(each) };
          }),
      })),
  };
}
