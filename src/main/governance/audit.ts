/*
 * Reads audit records: a sorted list, a search, and the detail of one record. A search asks the
 * control plane first and turns to the host's own search over the plain list when the answer is a
 * 404. The parsers get the context with each answer, and one record of another tenant refuses the
 * whole list.
 */
import {
  GOVERNANCE_RESPONSE_INVALID,
  parseAuditDetail,
  parseAuditPage,
  type GovernanceAuditDetail,
  type GovernanceAuditEntry,
  type GovernanceAuditPage,
} from "@corvane/client-sdk/governance/auditRecords.ts";
import {
  readAuditSearchQuery,
  type GovernanceAuditSearchQuery,
} from "@corvane/client-sdk/governance/queries.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { normalizedUuid } from "@corvane/client-sdk/validation/schemas.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { GovernanceContext } from "./context.ts";
import { loadAuditList, refuseAuditQuery, searchLegacyAudit } from "./legacyAudit.ts";

/** Newest first. */
export async function listAudit(context: GovernanceContext): Promise<readonly GovernanceAuditEntry[]> {
  const entries = await loadAuditList(context);
  // Parsing has put the times in UTC, so comparing them as text gives time order.
  return entries.toSorted(({ occurredAt: one }, { occurredAt: other }) =>
    one === other ? 0 : one < other ? 1 : -1,
  );
}

export async function searchAudit(
  context: GovernanceContext,
  input: GovernanceAuditSearchQuery,
): Promise<GovernanceAuditPage> {
  // Checked before either search runs, so both refuse a bad query under the same code.
  const query = readAuditSearchQuery(input, refuseAuditQuery);
  try {
    return parseAuditPage(await context.api.searchGovernanceAuditV1(query), context, query.limit);
  } catch (failure) {
    // An older control plane has no search.
    if (isRecord(failure) && failure["status"] === 404) return searchLegacyAudit(context, query);
    // A denied role, for example, must reach the caller and not be hidden behind the older list.
    throw failure;
  }
}

export async function loadAuditDetail(
  context: GovernanceContext,
  givenId: string,
): Promise<GovernanceAuditDetail> {
  const eventId = parse(normalizedUuid, givenId, GOVERNANCE_RESPONSE_INVALID);
  return parseAuditDetail(await context.api.getGovernanceAuditDetailV1(eventId), context, eventId);
}
