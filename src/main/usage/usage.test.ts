/*
 * Checks how usage answers are parsed or refused, which arguments stop a usage request, and how
 * billing addresses its request and reads the response. The parsing tests start from one
 * consistent answer and change it, so a refusal can be traced to the change. The service tests
 * share one signed-in identity and need no network.
 */
import { expect, test } from "vitest";
import { DesktopBillingService } from "../billing/service.ts";
import { DesktopUsageService } from "./service.ts";
import { parseUsage } from "./statistics.ts";

const id = "5f0c6a52-7f0e-4c53-9a43-0d5f6c1b7e11";
const request = { from: "2026-05-01", to: "2026-05-03", zone: "Asia/Shanghai" };
/**
 * This one day carries the whole totals of the answer: 30 tokens, 5 milliseconds and a cost of
 * 100. Its empty currency is read as USD and so agrees with them.
 */
const day = { localDate: "2026-05-01", totalTokens: 30, elapsedMillis: 5, cost: 100, currency: "" };
const worker = { dimensionId: id, totalTokens: 30, elapsedMillis: 5, cost: 100, currency: "USD" };
const answer = {
  zone: request.zone,
  range: { fromInclusive: request.from, toExclusive: request.to },
  totalTokens: 30,
  elapsedMillis: 5,
  cost: 100,
  currency: "USD",
  daily: [day],
  byWorker: [worker],
  byRuntime: [],
  byProject: [],
};

test("an answer without details gets their defaults", () => {
  const { inputTokens, byModel, daily, byWorker, costComplete } = parseUsage(answer, request);
  expect({ inputTokens, byModel, costComplete }).toEqual({
    inputTokens: 30,
    byModel: [],
    costComplete: true,
  });
  expect(daily[0]).toMatchObject({ date: "2026-05-01", tokens: 30, inputTokens: 30, unknownFields: [] });
  expect(byWorker).toEqual([
    { id, tokens: 30, elapsedMillis: 5, cost: 100, unpricedTokens: 0, costComplete: true, unknownFields: [] },
  ]);
  // Amounts are compared with a tolerance, and parts only when all are known.
  expect(parseUsage({ ...answer, cost: 100.000_000_05 }, request).cost).toBeCloseTo(100);
  // An input of 1 doesn't make up 30 tokens, but a field listed as unknown turns that comparison
  // off. The repeated name is reduced to one.
  expect(
    parseUsage({ ...answer, inputTokens: 1, unknownFields: ["outputTokens", "outputTokens"] }, request)
      .unknownFields,
  ).toEqual(["outputTokens"]);
});

// The changes sit close to the limits. Input 29 with the other parts at 0 gives 29, not 30. A cost
// of 100.00001 is 1e-5 away from the daily sum, more than the 1e-6 allowed. The end of the range
// is itself outside it.
test.each([
  ["an unknown key", { more: 1 }],
  ["another time zone", { zone: "UTC" }],
  ["days that don't add up", { totalTokens: 31 }],
  ["parts that don't add up", { inputTokens: 29 }],
  ["costs that don't add up", { cost: 100.000_01 }],
  ["a day outside the range", { daily: [{ ...day, localDate: request.to }] }],
  ["a day in another currency", { daily: [{ ...day, currency: "EUR" }] }],
  ["two records of one worker", { byWorker: [worker, worker] }],
  ["a missing list", { byRuntime: undefined }],
])("an answer with %s is refused whole", (_what, change) => {
  expect(() => parseUsage({ ...answer, ...change }, request)).toThrow("DESKTOP_USAGE_RESPONSE_INVALID");
});

/**
 * The slash in the tenant id is there for the billing test, which expects it in the path as t%2F1.
 */
const identity = {
  status: async () => ({
    authenticated: true,
    actorId: "a",
    workspaces: [{ id, tenantId: "t/1", role: "VIEWER" }],
    currentWorkspaceId: id,
  }),
  requireSession: async () => ({ actorId: "a", sessionId: "s", accessToken: "secret" }),
} as never;

test.each([
  ["2026-05-03", "2026-05-03", "UTC", "", "DESKTOP_USAGE_RANGE_INVALID"],
  ["2025-05-01", "2026-05-03", "UTC", "", "DESKTOP_USAGE_RANGE_INVALID"],
  ["2023-02-29", "2023-03-03", "UTC", "", "DESKTOP_USAGE_RESPONSE_INVALID"],
  ["2026-05-01", "2026-05-03", "Mars/Base", "", "DESKTOP_USAGE_ZONE_INVALID"],
  ["2026-05-01", "2026-05-03", "UTC", "7", "DESKTOP_USAGE_WORKSPACE_INVALID"],
])("usage from %s to %s in %s of project %j isn't requested", async (from, to, zone, project, code) => {
  // The client has no methods, so a request that got through would fail with a TypeError instead
  // of the expected code.
  const service = new DesktopUsageService({} as never, identity);
  await expect(service.load(id, from, to, zone, project)).rejects.toThrow(code);
});

test.each([
  ["https://api.example/base", 200, { zone: "UTC", months: [], secret: 1 }, undefined],
  ["https://api.example", 402, { detail: "The trial has ended." }, "The trial has ended."],
  ["https://api.example", 500, { detail: "x".repeat(2001) }, "DESKTOP_BILLING_LOAD_FAILED"],
  ["https://api.example?key=1", 200, {}, "DESKTOP_BILLING_ENDPOINT_DENIED"],
])("billing at %s with status %i", async (endpoint, status, body, failure) => {
  // Rows with a failure end before the recorded requests are compared. The first row shows that
  // the endpoint's own path is replaced, that unknown response keys are left out, and that fetch
  // is told to fail on a redirect.
  const requests: unknown[] = [];
  const service = new DesktopBillingService(identity, endpoint, async (url, options) => {
    requests.push([String(url as URL), options?.redirect]);
    return Response.json(body, { status });
  });
  if (failure) return expect(service.load(id)).rejects.toThrow(failure);
  expect(await service.load(id)).toEqual({ zone: "UTC", months: [] });
  const path = `/v1/tenants/t%2F1/workspaces/${id}/billing/summary`;
  expect(requests).toEqual([[`https://api.example${path}`, "error"]]);
});
