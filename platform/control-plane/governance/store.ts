import type {
  AuditCategory,
  AuditOutcome,
  AuditRiskLevel,
} from "@corvane/client-sdk/governance/vocabulary.ts";
import { recordTable } from "../storage/records.ts";

export interface AuditFields {
  readonly category: AuditCategory;
  readonly action: string;
  readonly outcome: AuditOutcome;
  readonly riskLevel: AuditRiskLevel;
  /** Missing when the control plane acted by itself. */
  readonly actorId?: string;
  /** As they were at the time. */
  readonly actorDisplayName?: string;
  readonly targetType: string;
  readonly targetId: string;
  readonly targetDisplayName?: string;
  readonly runId?: string;
  readonly payload: Readonly<Record<string, string | number | boolean | null>>;
}

/** Records are only ever added. */
export const auditTable = recordTable<AuditFields>({
  name: "audit_records",
  aggregateType: "governance_audit",
  notFoundCode: "GOVERNANCE_AUDIT_NOT_FOUND",
});
