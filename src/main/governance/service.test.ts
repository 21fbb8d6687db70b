/*
 * Runs the governance service against fake clients to pin the audit search with its fallback to
 * the plain list, and the checks on error reports. The identity is a fixed administrator of one
 * workspace. The failures thrown by the fakes carry the HTTP status that decides which path the
 * search takes.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { expect, test, vi } from "vitest";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { createDesktopGovernanceService } from "./service.ts";

const [tenantId, workspaceId, actorId, other] = [1, 2, 3, 4].map(
  (digit) => `00000000-0000-4000-8000-00000000000${digit}`,
) as [string, string, string, string];

const state = {
  authenticated: true,
  actorId,
  currentWorkspaceId: workspaceId,
  workspaces: [{ id: workspaceId, tenantId, role: "ADMIN" }],
};
const identity = {
  status: async () => state,
  requireSession: async () => ({ actorId, sessionId: "session", accessToken: "token" }),
} as unknown as ScopeIdentity;

const service = (client: object) =>
  createDesktopGovernanceService(client as unknown as ControlPlaneClient, identity);

/**
 * The entries share one time unless a test overrides it, so their order rests on the id, which
 * grows with the index.
 */
const entry = (index: number, fields = {}) => ({
  id: `00000000-0000-4000-8000-${String(index).padStart(12, "0")}`,
  tenantId,
  workspaceId,
  action: "note.deleted",
  outcome: "SUCCESS",
  riskLevel: "LOW",
  targetType: "note",
  occurredAt: `2026-01-01T08:00:00+08:00`,
  ...fields,
});

/**
 * A control plane without the search route: the 404 is what sends the service to the list.
 */
const withoutSearch = (entries: readonly object[]) =>
  service({
    searchGovernanceAuditV1: async () => {
      throw new ControlPlaneFailure("ROUTE_NOT_FOUND", { status: 404 });
    },
    listGovernanceAuditV1: async () => entries,
  });

test("without a search on the control plane, the newest records are filtered and paged here", async () => {
  const entries = Array.from({ length: 45 }, (_, index) => entry(index));
  // This record is last in the list, but its id is the highest, so it must come first in the
  // result.
  const governance = withoutSearch([
    ...entries,
    entry(99, { action: "note.approval.given", actorId, actorDisplayName: "Ada", riskLevel: "HIGH" }),
  ]);
  const first = await governance.searchAudit(workspaceId, { limit: 20 });
  // 45 plain entries and this one make 46. They name no actor, so Ada is the only one in the
  // facets.
  expect(first).toMatchObject({
    hasMore: true,
    nextCursor: "legacy:20",
    summary: { total: 46, highRiskCount: 1, healthSampleCount: 0 },
    facets: {
      actions: ["note.approval.given", "note.deleted"],
      actors: [{ id: actorId, displayName: "Ada" }],
    },
  });
  // The record gave no category, target id or source, so parsing has filled them in. It has also
  // turned the time into UTC.
  expect(first.items[0]).toMatchObject({
    category: "APPROVAL",
    targetId: "",
    sourceSystem: "corvane-control-plane",
    occurredAt: "2026-01-01T00:00:00.000Z",
  });
  // From offset 40, six of the 46 records are left.
  const last = await governance.searchAudit(workspaceId, { limit: 20, cursor: "legacy:40" });
  expect([last.items.length, last.hasMore]).toEqual([6, false]);
  // The match ignores case, and the spaces around the text do not prevent it.
  expect((await governance.searchAudit(workspaceId, { query: " ADA " })).items).toHaveLength(1);
  // The first is past the 46 matches, the second has four digits, and the third lacks the prefix.
  for (const cursor of ["legacy:47", "legacy:0040", "opaque"])
    await expect(governance.searchAudit(workspaceId, { cursor })).rejects.toThrow(
      "DESKTOP_GOVERNANCE_QUERY_INVALID",
    );
});

// Each bad record is listed with a good one, which is refused along with it.
test.each([
  ["of another tenant", entry(1, { tenantId: other })],
  ["with an unknown member", entry(1, { secret: 1 })],
  ["without a zone", entry(1, { occurredAt: "2026-01-01T08:00:00" })],
])("one record %s refuses the list", async (_case, bad) => {
  await expect(withoutSearch([entry(2), bad]).listAudit(workspaceId)).rejects.toThrow(
    "DESKTOP_GOVERNANCE_RESPONSE_INVALID",
  );
});

test("other failures of the search are no reason to show the older list", async () => {
  // This fake has no list method, so a wrong fallback would fail with a different error than the
  // one expected.
  const governance = service({
    searchGovernanceAuditV1: async () => {
      throw new ControlPlaneFailure("WORKSPACE_ROLE_DENIED", { status: 403 });
    },
  });
  await expect(governance.searchAudit(workspaceId, {})).rejects.toThrow("WORKSPACE_ROLE_DENIED");
  // A cursor and a page exclude each other. The code shows that the query was refused before the
  // request, which would have failed with the 403.
  await expect(governance.searchAudit(workspaceId, { cursor: "a", page: 1 })).rejects.toThrow(
    "DESKTOP_GOVERNANCE_QUERY_INVALID",
  );
});

/**
 * The line break and the tab are allowed, and so is an empty stack.
 */
const report = {
  level: "ERROR",
  errorCode: "RUN_FAILED",
  exceptionType: "Error",
  message: "first line\n\tsecond",
  stack: [],
  route: "desktop://workbench",
} as const;

test("a report that breaks a bound, or is another session's, is never sent", async () => {
  const send = vi.fn<() => Promise<object>>(async () => ({ traceId: " abc-1 " }));
  const governance = service({ reportWorkspaceClientErrorV1: send });
  // The message is one character over its bound of 8192 and the stack one frame over 16. The
  // others break the rules for characters.
  for (const bad of [
    { message: "x".repeat(8193) },
    { message: "\u001b[31m" },
    { errorCode: "1_FAILED" },
    { stack: Array.from({ length: 17 }, () => "at run") },
  ])
    await expect(governance.reportProductionError(workspaceId, { ...report, ...bad })).rejects.toThrow(
      "DESKTOP_PRODUCTION_ERROR_INVALID",
    );
  // The tenant is right here; a different actor is enough for a refusal.
  await expect(
    governance.reportProductionError(workspaceId, report, { actorId: other, tenantId }),
  ).rejects.toThrow("DESKTOP_GOVERNANCE_WORKSPACE_SCOPE_DENIED");
  // Covers all five refused reports at once.
  expect(send).not.toHaveBeenCalled();

  expect(await governance.reportProductionError(workspaceId, report)).toBe("abc-1");
  // The answer applies to the next call alone. This report is sent, and fails on its receipt.
  send.mockResolvedValueOnce({ traceId: "not_one" });
  await expect(governance.reportProductionError(workspaceId, report)).rejects.toThrow(
    "DESKTOP_PRODUCTION_ERROR_RESPONSE_INVALID",
  );
});
