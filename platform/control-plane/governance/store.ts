import type {
  AuditCategory,
  AuditOutcome,
  AuditPrincipalType,
  AuditRiskLevel,
} from "@corvane/client-sdk/governance/vocabulary.ts";
import type { AuditChange, AuditValue } from "@corvane/client-sdk/governance/auditChanges.ts";
import { recordTable, type StoredRecord } from "../storage/records.ts";

type Details = Readonly<Record<string, AuditValue>>;

export interface AuditFields {
  readonly category: AuditCategory;
  readonly action: string;
  readonly outcome: AuditOutcome;
  readonly riskLevel: AuditRiskLevel;
  /** Missing when the control plane acted by itself. */
  readonly actorId?: string;
  /** As they were at the time. */
  readonly actorDisplayName?: string;
  /** What acted in the actor's name. */
  readonly executor?: AuditExecutor;
  readonly targetType: string;
  readonly targetId: string;
  readonly targetDisplayName?: string;
  readonly runId?: string;
  readonly approvalId?: string;
  readonly payload: Readonly<Record<string, AuditValue | readonly AuditChange[]>>;
  /** Why somebody decided so. */
  readonly evidence?: Details;
}

export interface AuditExecutor {
  readonly type: AuditPrincipalType;
  readonly id: string;
  readonly displayName?: string;
}

export type AuditRecord = StoredRecord<AuditFields>;

/** Records are only ever added. */
export const auditTable = recordTable<AuditFields>({
  name: "audit_records",
  aggregateType: "governance_audit",
  notFoundCode: "GOVERNANCE_AUDIT_NOT_FOUND",
});
