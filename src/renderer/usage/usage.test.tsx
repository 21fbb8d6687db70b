/*
 * Checks the usage and billing pages against a fake bridge, above all that a failure is never
 * shown as a zero. The report is built from the query it gets, so the tests can follow a row into
 * its models and back.
 */
import type { UsageFigures, UsageReport } from "@corvane/client-sdk/usage/report.ts";
import type { UsageReportQuery } from "@corvane/client-sdk/usage/reportQuery.ts";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, user, waitFor } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopBillingPage } from "./DesktopBillingPage.tsx";
import { UsagePage } from "./UsagePage.tsx";

/**
 * An undefined value gives an empty list of amounts, which is not the same as an amount of zero.
 */
const figures = (value: number | undefined, unpricedRecords = 0): UsageFigures => ({
  calls: 3,
  inputTokens: 10,
  outputTokens: 5,
  cacheReadTokens: 0,
  cacheWriteTokens: 0,
  totalTokens: 15,
  unpricedTokens: unpricedRecords,
  elapsedMillis: 1000,
  cost: { amounts: value === undefined ? [] : [{ value, currency: "USD" }], unpricedRecords },
});

/**
 * Grouped by model there are two rows without an amount: "deep" has 3 unpriced records and must
 * read "No price", "rules" has none and must read 0. Other groupings give Ann's row.
 */
const usageReport = ({ attribution, module, entityId }: UsageReportQuery): UsageReport => ({
  attribution,
  totals: figures(1.234_56),
  days: [{ date: "2026-05-04", ...figures(1.234_56) }],
  rows:
    attribution === "MODEL"
      ? [
          { id: "CUSTOM/deep", name: "deep", ...figures(undefined, 3) },
          { id: "CUSTOM/rules", name: "rules", ...figures(undefined) },
        ]
      : [{ id: "ann", name: "Ann", ...figures(0.000_04) }],
  total: 2,
  ranking: module === "ALL" ? [] : [{ id: entityId ?? "", name: "Ann", place: 1 }],
  unpricedModels: [],
});

test("a failed first load doesn't look like no usage, and a row shows what it is made of", async () => {
  const report = vi
    .fn<(workspaceId: string, query: UsageReportQuery) => Promise<UsageReport>>(async (_id, query) =>
      usageReport(query),
    )
    .mockRejectedValueOnce(new Error("BROKEN"));
  const { bridge } = fakeBridge({ usage: { report } });
  await show(fakeShell().at("/usage", <UsagePage />), { bridge });
  await screen.findByText("Usage can't be loaded right now.");
  await user.click(screen.getByRole("button", { name: "Try again" }));
  // Opening the row must ask for a new report, limited to Ann and grouped by model.
  await user.click(await screen.findByRole("row", { name: /Ann/ }));
  await screen.findByRole("row", { name: /deep.*No price/ });
  screen.getByRole("row", { name: /rules.* 0 / });
  screen.getByText("≈ 1.2346");
  // The zone is computed as the page would see it, so the test passes on a machine in any time
  // zone.
  expect(report.mock.lastCall?.[1]).toMatchObject({
    zone: new Intl.DateTimeFormat().resolvedOptions().timeZone,
    module: "ORIGIN",
    entityId: "ann",
    attribution: "MODEL",
  });

  // Back at Ann's row, whose cost of 0.00004 would vanish if it were cut to four decimals like
  // 1.23456, shown as 1.2346.
  await user.click(screen.getByRole("button", { name: "Remove filter" }));
  // Less than the four digits can tell.
  await screen.findByText("0.00004");
  // The field must be gone from the query, not merely undefined.
  await waitFor(() => expect(report.mock.lastCall?.[1]).not.toHaveProperty("entityId"));
});

test.each([
  ["The trial has ended.", "The trial has ended."],
  ["DESKTOP_BILLING_LOAD_FAILED", "Billing can't be loaded right now."],
])("a bill that fails with %j shows no sums", async (message, shown) => {
  // Both messages arrive in the wrapping of a remote call, which must not be shown.
  const load = () =>
    Promise.reject(new Error(`Error invoking remote method 'billing:load': Error: ${message}`));
  const { bridge } = fakeBridge({ billing: { load } });
  await show(fakeShell().at("/billing", <DesktopBillingPage />), { bridge });
  await screen.findByText(shown);
  // The page gets empty data besides the error and must not draw totals from it.
  expect(screen.queryByText("Total")).toBeNull();
});
