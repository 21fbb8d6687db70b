/*
 * Checks the mapping of a whole audit page in one comparison: entries, counts, paging and health.
 * It passes one entry with no known actor and one with an id and email, so both shapes of the
 * principal are covered.
 */
import type {
  GovernanceAuditEntry,
  GovernanceAuditPage,
} from "@corvane/client-sdk/governance/auditRecords.ts";
import { expect, test } from "vitest";
import { productAuditPage } from "./auditView.ts";

const AT = "2026-01-05T08:00:00.000Z";

test("a page tells the state of the log, and who acted as far as that is known", () => {
  // The cast allows an entry with two fields, which is enough because the mapping copies an
  // entry's fields unchanged.
  const entry = { id: "1", action: "squad.deleted" } as GovernanceAuditEntry;
  const facets = { actions: [], sources: [], targetTypes: [], actors: [], truncated: false };
  const health = { healthSampleCount: 1, continuityStatus: "UNAVAILABLE", healthAsOf: AT } as const;
  const page: GovernanceAuditPage = {
    items: [entry, { ...entry, actorId: "ada", actorEmail: "ada@acme.example" }],
    hasMore: true,
    nextCursor: "c",
    facets,
    summary: {
      total: 9,
      highRiskCount: 2,
      deniedOrFailedCount: 3,
      alertCount: 0,
      latestIngestedAt: AT,
      ...health,
    },
  };
  // These two are fixed by the mapping, so even the entry without an actor gets one principal,
  // holding nothing else.
  const actor = { role: "ACTOR", type: "HUMAN" };
  expect(productAuditPage(page)).toEqual({
    entries: [
      { ...entry, principalChain: [actor] },
      { ...page.items[1], principalChain: [{ id: "ada", email: "ada@acme.example", ...actor }] },
    ],
    totalCount: 9,
    hasMore: true,
    nextCursor: "c",
    facets,
    health: {
      status: "unknown",
      lastIngestedAt: AT,
      ...health,
      totalCount: 9,
      highRiskCount: 2,
      deniedCount: 3,
      alertCount: 0,
    },
  });
});
