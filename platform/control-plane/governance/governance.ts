/*
 * Connects the governance operations of the control plane to the functions that carry them out. It
 * keeps no state of its own: the handlers pass on the plane and the caller, and the two searches
 * first turn their raw query into a typed one, with a 400 as the way out. The module also brings
 * the migrations its tables need, lets administrators alone follow two kinds of live events, and
 * prunes production logs periodically.
 */
import { governanceOperations } from "@corvane/client-sdk/controlPlane/operations/governance.ts";
import {
  readAuditSearchQuery,
  readProductionLogSearchQuery,
} from "@corvane/client-sdk/governance/queries.ts";
import { ApiError, controlPlaneModule } from "../module.ts";
import { runPeriodically } from "../periodic.ts";
import { realtimeAccessRules, type RealtimeReader } from "../realtime/access.ts";
import { provide } from "../services.ts";
import { hasRole } from "../workspaces/membership.ts";
import { auditIndexMigrations } from "./audit/index.ts";
import { listAudit, readAuditEvent, searchAudit } from "./audit/search.ts";
import {
  logClientError,
  productionLogMigrations,
  pruneProductionLogs,
  searchProductionLogs,
} from "./productionLogs.ts";
import { auditTable } from "./store.ts";

/**
 * Six hours: 6 × 60 × 60,000 = 21,600,000 ms.
 */
const PRUNE_INTERVAL_MS = 6 * 60 * 60_000;

const isAdministrator = ({ role }: RealtimeReader) => hasRole(role, "ADMIN");

/**
 * Handed to the query readers as a callback. It always throws, so a reader can't go on with a
 * value it has refused.
 */
function refuseQuery(): never {
  throw new ApiError(400, "REQUEST_INVALID");
}

/** Query parameters arrive as texts, and empty when they are absent. */
const received = (query: Readonly<Record<string, string | undefined>>) =>
  Object.fromEntries(
    Object.entries(query).flatMap(([name, value]) => {
      // Empty texts must go before the conversion, since Number("") is 0 and would pass for a
      // given value. "20" becomes 20, and "abc" becomes NaN.
      if (value === undefined || value === "") return [];
      return [[name, ["page", "pageSize", "limit"].includes(name) ? Number(value) : value]];
    }),
  );

export const governance = controlPlaneModule({
  name: "governance",
  operations: governanceOperations,
  migrations: {
    "create-audit-records": auditTable.createTable(),
    ...auditIndexMigrations,
    ...productionLogMigrations,
  },
  provides: [
    provide(realtimeAccessRules, () => ({
      events: { governance_audit: isAdministrator, production_log: isAdministrator },
    })),
  ],
  handlers: (plane) => ({
    listGovernanceAuditV1: (caller) => listAudit(plane, caller),
    searchGovernanceAuditV1: (caller, _tenantId, _workspaceId, query) =>
      searchAudit(plane, caller, readAuditSearchQuery(received(query), refuseQuery)),
    getGovernanceAuditDetailV1: (caller, _tenantId, _workspaceId, eventId) =>
      readAuditEvent(plane, caller, eventId),
    reportWorkspaceClientErrorV1: (caller, _tenantId, _workspaceId, report) =>
      logClientError(plane, caller, report),
    searchWorkspaceProductionLogsV1: (caller, _tenantId, _workspaceId, query) =>
      searchProductionLogs(plane, caller, readProductionLogSearchQuery(received(query), refuseQuery)),
  }),
  start: (plane) => runPeriodically(PRUNE_INTERVAL_MS, () => pruneProductionLogs(plane)),
});
