import * as z from "zod/mini";
import { normalizeClientDiagnostic } from "../../desensitization/diagnostics.ts";
import type { AuditEventRecord, GovernanceAuditEntry } from "../../governance/auditRecords.ts";
import type { ProductionErrorReceipt, ProductionLogPage } from "../../governance/productionLogs.ts";
import type { GovernanceAuditSearchQuery, ProductionLogQuery } from "../../governance/queries.ts";
import { PRODUCTION_LOG_LEVELS } from "../../governance/vocabulary.ts";
import { filled, list, parsedBy } from "../../validation/schemas.ts";
import { body, operation, query } from "../operation.ts";
import { WORKSPACE, workspace } from "./agents.ts";

const AUDIT = `${WORKSPACE}/governance/audit` as const;
const PRODUCTION_LOGS = `${WORKSPACE}/production-logs` as const;

const reportSchema = z.lazy(() =>
  z.object({
    level: z.enum(PRODUCTION_LOG_LEVELS),
    errorCode: filled(128),
    exceptionType: filled(512),
    message: filled(8192),
    stack: list(filled(1024), 16),
    route: filled(512),
    diagnostic: z.optional(parsedBy(normalizeClientDiagnostic)),
  }),
);
export type ReceivedProductionError = z.infer<typeof reportSchema>;

export const governanceOperations = {
  /** The newest 500. */
  listGovernanceAuditV1: operation(`GET ${AUDIT}`, ...workspace)
    .role("ADMIN")
    .returns<readonly Omit<GovernanceAuditEntry, "sensitivityLevel">[]>(),
  searchGovernanceAuditV1: operation(`GET ${AUDIT}/search`, ...workspace, query<GovernanceAuditSearchQuery>())
    .role("ADMIN")
    .returns<unknown>(),
  getGovernanceAuditDetailV1: operation(`GET ${AUDIT}/events/{eventId}`, ...workspace, "eventId")
    .role("ADMIN")
    .returns<AuditEventRecord>(),

  /** Failures are reported from every member's desktop. */
  reportWorkspaceClientErrorV1: operation(`POST ${PRODUCTION_LOGS}`, ...workspace, body(reportSchema))
    .role("VIEWER")
    .returns<ProductionErrorReceipt>(),
  searchWorkspaceProductionLogsV1: operation(
    `GET ${PRODUCTION_LOGS}`,
    ...workspace,
    query<ProductionLogQuery>(),
  )
    .role("ADMIN")
    .returns<ProductionLogPage>(),
};
