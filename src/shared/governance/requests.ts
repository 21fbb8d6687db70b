/*
 * Gathers the governance requests into one group: the guardrail requests, and those that list or
 * search audit entries and production logs. The searches and `loadAuditDetail` read the workspace
 * id through the stricter `workspace`, which trims and bounds it, while `listAudit` and the
 * guardrail requests take it as `text`.
 */
import type {
  GovernanceAuditDetail,
  GovernanceAuditEntry,
  GovernanceAuditPage,
} from "@corvane/client-sdk/governance/auditRecords.ts";
import type { ProductionLogPage } from "@corvane/client-sdk/governance/productionLogs.ts";
import {
  readAuditSearchQuery,
  readProductionLogSearchQuery,
} from "@corvane/client-sdk/governance/queries.ts";
import { hasControlCharacter, isString } from "@corvane/client-sdk/validation/values.ts";
import { parsed, request, requestGroup, text } from "../ipc/contract.ts";
import { refusePayload } from "../ipc/payload.ts";
import { guardrailRequests } from "./guardrailRequests.ts";
import { readAuditEventId } from "./payloadFields.ts";

const MAX_WORKSPACE_ID_LENGTH = 128;

function readAuditWorkspaceId(value: unknown): string {
  // Trimming comes first, so 128 characters between spaces pass, and a newline at either end is
  // gone before control characters are looked for. A value that isn't a string becomes "" and is
  // refused like a blank one.
  const id = isString(value) ? value.trim() : "";
  return id !== "" && id.length <= MAX_WORKSPACE_ID_LENGTH && !hasControlCharacter(id) ? id : refusePayload();
}

const workspace = parsed("workspaceId", readAuditWorkspaceId);
const auditQuery = parsed("query", (value) => readAuditSearchQuery(value, refusePayload, false));
const logQuery = parsed("query", (value) => readProductionLogSearchQuery(value, refusePayload));

export const governanceRequests = requestGroup("governance", {
  ...guardrailRequests,
  listAudit: request(text("workspaceId")).returns<readonly GovernanceAuditEntry[]>(),
  searchAudit: request(workspace, auditQuery).returns<GovernanceAuditPage>(),
  loadAuditDetail: request(workspace, parsed("eventId", readAuditEventId)).returns<GovernanceAuditDetail>(),
  searchProductionLogs: request(workspace, logQuery).returns<ProductionLogPage>(),
});
