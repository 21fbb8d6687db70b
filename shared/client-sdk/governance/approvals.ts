/*
 * Describes approvals and workspace freezes, and turns failed requests about them into message
 * keys. A failure goes through `failureCode` to a code, then to a short reason from `FAILURES`,
 * and then to the key; `approvalFailureCode` goes the other way, from reason to code.
 */
import type { MessageKey } from "@corvane/localization";
import { failureCode } from "../errors/failures.ts";

export const APPROVAL_STATES = ["PENDING", "APPROVED", "REJECTED", "EXPIRED", "REVOKED"] as const;
export type ApprovalState = (typeof APPROVAL_STATES)[number];

export const MAX_LISTED_DECISIONS = 50;
export const MAX_EVIDENCE_LENGTH = 2000;

/** A step of a run that a guardrail rule leaves to an administrator. */
export interface GovernanceApproval {
  readonly id: string;
  readonly runId: string;
  readonly capability: string;
  readonly resourceType: string;
  readonly resourceId: string;
  readonly payloadDigest: string;
  readonly sideEffects: string;
  readonly state: ApprovalState;
  readonly evidence?: string;
  readonly expiresAt: string;
  readonly requestedAt: string;
  readonly disposedAt?: string;
}

/** One change of the freeze that stops all agents' work in a workspace. */
export interface GovernanceIncident {
  readonly frozen: boolean;
  readonly version: number;
  readonly evidence: string;
  readonly changedAt: string;
}

const FAILURES = {
  expired: "GOVERNANCE_APPROVAL_EXPIRED",
  selfReview: "GOVERNANCE_APPROVAL_SELF_REVIEW",
  alreadyDisposed: "GOVERNANCE_APPROVAL_ALREADY_DISPOSED",
  accessDenied: "GOVERNANCE_ACCESS_DENIED",
  notFound: "GOVERNANCE_APPROVAL_NOT_FOUND",
} as const;
export type ApprovalFailureReason = keyof typeof FAILURES;

export const approvalFailureCode = (reason: ApprovalFailureReason): string => FAILURES[reason];

/**
 * Two codes lead to `accessDenied`, so turning a reason back into a code doesn't always give the
 * one received. An unlisted code gives undefined.
 */
export function governanceApprovalFailureReason(failure: unknown): ApprovalFailureReason | undefined {
  const code = failureCode(failure);
  if (code === "WORKSPACE_ROLE_DENIED") return "accessDenied";
  return (Object.keys(FAILURES) as ApprovalFailureReason[]).find((reason) => FAILURES[reason] === code);
}

/**
 * The reason's name becomes the end of the key: GOVERNANCE_APPROVAL_EXPIRED gives `expired`, then
 * `governance.notice.approvalFailed.expired`. A reason added to `FAILURES` therefore needs a
 * message of that name.
 */
export function governanceApprovalFailureTranslationKey(failure: unknown): MessageKey {
  const reason = governanceApprovalFailureReason(failure);
  return reason === undefined
    ? "governance.notice.approvalFailed"
    : `governance.notice.approvalFailed.${reason}`;
}

/**
 * Only a refusal of access has a text of its own here; even a code such as
 * GOVERNANCE_APPROVAL_EXPIRED gets the general one.
 */
export const governanceIncidentFailureTranslationKey = (failure: unknown): MessageKey =>
  governanceApprovalFailureReason(failure) === "accessDenied"
    ? "governance.notice.approvalFailed.accessDenied"
    : "governance.notice.incidentFailed";
