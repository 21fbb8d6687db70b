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

/** What a guardrail rule does with the actions that it matches. */
export const RULE_EFFECTS = ["DENY", "REQUIRE_APPROVAL", "ALLOW"] as const;
export type RuleEffect = (typeof RULE_EFFECTS)[number];
