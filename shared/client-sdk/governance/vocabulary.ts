export const AUDIT_CATEGORIES = ["GOVERNANCE_CHANGE", "POLICY_DECISION", "APPROVAL"] as const;
export type AuditCategory = (typeof AUDIT_CATEGORIES)[number];

export const AUDIT_OUTCOMES = [
  "SUCCESS",
  "FAILED",
  "ALLOWED",
  "DENIED",
  "APPROVAL_REQUIRED",
  "APPROVED",
  "REJECTED",
] as const;
export type AuditOutcome = (typeof AUDIT_OUTCOMES)[number];

export const AUDIT_RISK_LEVELS = ["LOW", "MEDIUM", "HIGH", "CRITICAL"] as const;
export type AuditRiskLevel = (typeof AUDIT_RISK_LEVELS)[number];

export const AUDIT_SENSITIVITIES = ["INTERNAL", "CONFIDENTIAL", "RESTRICTED"] as const;
export const AUDIT_ALERT_STATES = ["NONE", "CANDIDATE", "ALERTED", "ACKNOWLEDGED"] as const;
export const AUDIT_RELIABILITIES = ["TRANSACTIONAL", "OUTBOX_GUARANTEED", "BEST_EFFORT"] as const;
export const AUDIT_CAPTURE_LEVELS = ["FULL", "BOUNDED", "METADATA_ONLY"] as const;
export const AUDIT_INGESTION_MODES = ["DIRECT", "OUTBOX", "COLLECTOR", "IMPORT"] as const;
export const AUDIT_VERIFICATION_STATUSES = ["VALID", "INVALID", "UNAVAILABLE"] as const;
export const AUDIT_CONTINUITY_STATUSES = ["UNAVAILABLE"] as const;

export const AUDIT_PRINCIPAL_TYPES = [
  "HUMAN",
  "AGENT",
  "SQUAD",
  "AUTOMATION",
  "SERVICE",
  "RUNNER",
  "WORKLOAD",
] as const;
export type AuditPrincipalType = (typeof AUDIT_PRINCIPAL_TYPES)[number];

export const HIGH_RISK_LEVELS = ["HIGH", "CRITICAL"] as const;
export const UNSUCCESSFUL_OUTCOMES = ["DENIED", "FAILED", "REJECTED"] as const;

/** Where records come from that name no source. */
export const DEFAULT_AUDIT_SOURCE = "corvane-control-plane";

/** What a guardrail rule does with the actions that it matches. */
export const RULE_EFFECTS = ["DENY", "REQUIRE_APPROVAL", "ALLOW"] as const;
export type RuleEffect = (typeof RULE_EFFECTS)[number];

export const PRODUCTION_LOG_LEVELS = ["ERROR", "WARN"] as const;
export type ProductionLogLevel = (typeof PRODUCTION_LOG_LEVELS)[number];
