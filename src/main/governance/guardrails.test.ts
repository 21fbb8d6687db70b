/*
 * Runs the governance service against a fake client and a fixed administrator identity, to pin how
 * policies, decisions and incidents are checked on their way out and back. The fakes hold just the
 * methods a test needs, and the spies show which arguments reached the control plane.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { expect, test, vi } from "vitest";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { createDesktopGovernanceService } from "./service.ts";

/**
 * The last id ends in "0a", since 10 is written in hexadecimal. That letter is what lets a test
 * see a change of case.
 */
const [tenantId, workspaceId, actorId, id] = [1, 2, 3, 10].map(
  (digit) => `00000000-0000-4000-8000-0000000000${digit.toString(16).padStart(2, "0")}`,
) as [string, string, string, string];

const identity = {
  status: async () => ({
    authenticated: true,
    actorId,
    currentWorkspaceId: workspaceId,
    workspaces: [{ id: workspaceId, tenantId, role: "ADMIN" }],
  }),
  requireSession: async () => ({ actorId, sessionId: "session", accessToken: "token" }),
} as unknown as ScopeIdentity;

const service = (client: object) =>
  createDesktopGovernanceService(client as unknown as ControlPlaneClient, identity);

const INVALID = "DESKTOP_GOVERNANCE_RESPONSE_INVALID";
/**
 * The spaces around the name are there to be trimmed.
 */
const rule = {
  name: " No uploads ",
  capability: "file.upload",
  resourceType: "file",
  resourceId: "*",
  effect: "DENY",
} as const;
/**
 * The time has an offset of eight hours, so it reads as midnight once it is turned into UTC.
 */
const policy = (version: number, change: object = {}) => ({
  id,
  tenantId,
  workspaceId,
  version,
  mode: "ENFORCING",
  defaultEffect: "DENY",
  rules: [rule],
  configuredAt: "2026-01-01T08:00:00+08:00",
  ...change,
});

test("a policy is saved over the newest version, trimmed and checked both ways", async () => {
  // Version 8 is higher than the 7 being replaced. An answer that is not higher would be refused.
  const configureGuardrailsV1 = vi.fn(async () => policy(8));
  const governance = service({
    // The newest policy comes second, so taking the first of the unsorted answer would send
    // version 3.
    listGuardrailPoliciesV1: async () => [policy(3), policy(7)],
    configureGuardrailsV1,
  });
  const input = { mode: "ENFORCING", defaultEffect: "ALLOW", rules: [rule] } as const;
  // A default of ALLOW needs an explicit confirmation, and the check after this one shows that
  // nothing was sent without it.
  await expect(
    governance.configurePolicy(workspaceId, { ...input, allowRiskConfirmed: false }),
  ).rejects.toThrow("DESKTOP_GOVERNANCE_ALLOW_CONFIRMATION_REQUIRED");
  expect(configureGuardrailsV1).not.toHaveBeenCalled();

  const saved = await governance.configurePolicy(workspaceId, { ...input, allowRiskConfirmed: true });
  expect(saved.configuredAt).toBe("2026-01-01T00:00:00.000Z");
  // The version travels as a quoted entity tag. The body holds the trimmed name and no
  // `allowRiskConfirmed`, which is for the host's check alone.
  expect(configureGuardrailsV1).toHaveBeenCalledWith(
    tenantId,
    workspaceId,
    '"7"',
    { ...input, rules: [{ ...rule, name: "No uploads" }] },
    "token",
  );
  // The administrator edited version 3 while 7 is the newest, so saving would overwrite changes
  // they have not seen.
  await expect(
    governance.configurePolicy(workspaceId, { ...input, allowRiskConfirmed: true }, 3),
  ).rejects.toThrow("VERSION_CONFLICT");
  // A name of one space is empty after trimming.
  const blank = { ...input, rules: [{ ...rule, name: " " }], allowRiskConfirmed: true };
  await expect(governance.configurePolicy(workspaceId, blank)).rejects.toThrow(INVALID);
});

// One bad policy refuses the others with it, so a list is not shown with entries silently left
// out.
test.each([
  ["21 policies", Array.from({ length: 21 }, (_, version) => policy(version))],
  ["another tenant", [policy(1, { tenantId: actorId })]],
  ["an unknown member", [policy(1, { note: "" })]],
  ["a time without a zone", [policy(1, { configuredAt: "2026-01-01T08:00:00" })]],
  ["a long setting", [policy(1, { rules: [{ ...rule, settings: { text: "x".repeat(97) } }] })]],
])("%s: the whole list is refused", async (_case, policies) => {
  const governance = service({ listGuardrailPoliciesV1: async () => policies });
  await expect(governance.listPolicies(workspaceId)).rejects.toThrow(INVALID);
});

test("decisions: ids in lower case, known refusals under their own codes", async () => {
  // The blank evidence and the null time stand for values that are not there. The parsed approval
  // leaves both members out.
  const approval = {
    id,
    runId: id,
    capability: "agent.step",
    resourceType: "tool",
    resourceId: "run_command",
    payloadDigest: "digest",
    sideEffects: "deploy",
    state: "APPROVED",
    evidence: "  ",
    expiresAt: "2026-01-01T08:00:00Z",
    requestedAt: "2026-01-01T07:00:00Z",
    disposedAt: null,
  };
  const approveGovernanceApprovalV1 = vi.fn(async () => approval);
  const rejectGovernanceApprovalV1 = async () => {
    throw new ControlPlaneFailure("GOVERNANCE_APPROVAL_EXPIRED", { status: 409 });
  };
  const governance = service({ approveGovernanceApprovalV1, rejectGovernanceApprovalV1 });
  // Both the id and the list are given in upper case, and the request below must carry them in
  // lower case.
  const decided = await governance.resolveApproval(workspaceId, id.toUpperCase(), "approve", " Fine ", [
    id.toUpperCase(),
  ]);
  expect(decided).not.toHaveProperty("evidence");
  expect(decided).not.toHaveProperty("disposedAt");
  const request = { evidence: "Fine", approvalIds: [id] };
  expect(approveGovernanceApprovalV1).toHaveBeenCalledWith(tenantId, workspaceId, id, request, "token");

  // The code of the 409 survives as the message of the new error.
  await expect(governance.resolveApproval(workspaceId, id, "reject", "No")).rejects.toThrow(
    "GOVERNANCE_APPROVAL_EXPIRED",
  );
  await expect(governance.resolveApproval(workspaceId, id, "approve", "Two\nlines")).rejects.toThrow(INVALID);
  // An empty list is not the same as no list: it is refused, not read as a decision on the one id.
  await expect(governance.resolveApproval(workspaceId, id, "approve", "Fine", [])).rejects.toThrow(
    "DESKTOP_GOVERNANCE_INPUT_INVALID",
  );
});

test("freezes: the newest change first; empty and multi-line reasons are kept", async () => {
  const incident = (changedAt: string, evidence: string) => ({
    frozen: true,
    version: 1,
    evidence,
    changedAt,
  });
  // The older change is listed first, so the expected order needs the sort. Evidence that comes
  // back may be empty or span lines, unlike evidence that is sent.
  const incidents = [incident("2026-01-01T00:00:00Z", ""), incident("2026-01-02T00:00:00Z", "a\nb")];
  const governance = service({ listIncidentsV1: async () => incidents });
  expect((await governance.listIncidents(workspaceId)).map(({ evidence }) => evidence)).toEqual(["a\nb", ""]);
  // The fake returns this same array, so the next call sees the added incident. A line break was
  // accepted, but a null character refuses the whole list.
  incidents.push(incident("2026-01-02T00:00:00Z", "\0"));
  await expect(governance.listIncidents(workspaceId)).rejects.toThrow(INVALID);
});
