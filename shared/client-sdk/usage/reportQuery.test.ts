import { expect, test } from "vitest";
import { defaultUsageReportQuery } from "./reportQuery.ts";

test("the report ends with today's date where the user is", () => {
  const days = (now: string, zone?: string) => {
    const { from, to } = defaultUsageReportQuery("zh-CN", zone, new Date(now));
    return [from, to];
  };
  expect(days("2026-03-01T23:30:00Z")).toEqual(["2026-02-01", "2026-03-03"]);
  expect(days("2028-03-01T23:30:00Z")).toEqual(["2028-02-02", "2028-03-03"]);
  expect(days("2026-01-01T02:00:00Z", "America/New_York")).toEqual(["2025-12-02", "2026-01-01"]);
});
