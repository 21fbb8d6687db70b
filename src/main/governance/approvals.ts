/*
 * Lists and decides approvals, and lists, freezes and resolves incidents, through the API that the
 * context holds. Ids and evidence are parsed before a request carries them, and each answer goes
 * through a schema before the caller gets it. A value that fails a parse is reported under
 * GOVERNANCE_RESPONSE_INVALID in either direction, so that code can also mean bad input.
 */
import {
  approvalFailureCode,
  governanceApprovalFailureReason,
  MAX_EVIDENCE_LENGTH,
  MAX_LISTED_DECISIONS,
  type GovernanceApproval,
  type GovernanceIncident,
} from "@corvane/client-sdk/governance/approvals.ts";
import type { ApprovalStep } from "@corvane/client-sdk/executions/approvalCard.ts";
import { reviewedStepSchema } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { GOVERNANCE_RESPONSE_INVALID } from "@corvane/client-sdk/governance/auditRecords.ts";
import { approvalSchema, incidentSchema } from "@corvane/client-sdk/governance/guardrailSchemas.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { line, list, normalizedUuid } from "@corvane/client-sdk/validation/schemas.ts";
import type { GovernanceContext } from "./context.ts";

/**
 * Evidence has to fit on one line: " Fine " goes out as "Fine", and "Two\nlines" is refused.
 */
const readEvidence = (evidence: string) =>
  parse(line(MAX_EVIDENCE_LENGTH), evidence, GOVERNANCE_RESPONSE_INVALID);

export const listApprovals = async ({ api }: GovernanceContext): Promise<readonly GovernanceApproval[]> =>
  parse(
    list(approvalSchema, MAX_LISTED_DECISIONS),
    await api.listPendingApprovalsV1({ limit: MAX_LISTED_DECISIONS }),
    GOVERNANCE_RESPONSE_INVALID,
  );

/**
 * The id is parsed first, so a malformed one costs no request.
 */
export const loadReviewedStep = async ({ api }: GovernanceContext, id: string): Promise<ApprovalStep> =>
  parse(
    reviewedStepSchema,
    await api.getReviewedStepV1(parse(normalizedUuid, id, GOVERNANCE_RESPONSE_INVALID)),
    GOVERNANCE_RESPONSE_INVALID,
  );

/** One decision for the approval, or for all of `approvalIds`. */
export async function resolveApproval(
  { api }: GovernanceContext,
  givenId: string,
  decision: "approve" | "reject",
  givenEvidence: string,
  approvalIds?: readonly string[],
): Promise<GovernanceApproval> {
  // Ids go out in lower case, whatever case the caller used.
  const id = parse(normalizedUuid, givenId, GOVERNANCE_RESPONSE_INVALID);
  // An empty list is refused here, because it is truthy and would otherwise be sent as a decision
  // for no approvals.
  if (approvalIds && (approvalIds.length === 0 || approvalIds.length > MAX_LISTED_DECISIONS))
    throw new Error("DESKTOP_GOVERNANCE_INPUT_INVALID");
  const request = {
    evidence: readEvidence(givenEvidence),
    ...(approvalIds && {
      approvalIds: parse(list(normalizedUuid), approvalIds, GOVERNANCE_RESPONSE_INVALID),
    }),
  };
  // The type does not hold at run time. Without this check, any value other than "approve" would
  // end up as a rejection below.
  if (decision !== "approve" && decision !== "reject")
    throw new Error("DESKTOP_GOVERNANCE_APPROVAL_DECISION_INVALID");
  try {
    const decided =
      decision === "approve"
        ? await api.approveGovernanceApprovalV1(id, request)
        : await api.rejectGovernanceApprovalV1(id, request);
    return parse(approvalSchema, decided, GOVERNANCE_RESPONSE_INVALID);
  } catch (failure) {
    // A refusal with a known reason is rethrown under that reason's code, with the failure as its
    // cause. Other errors pass unchanged, and a thrown value that is no Error is replaced by one.
    const reason = governanceApprovalFailureReason(failure);
    if (reason !== undefined) throw new Error(approvalFailureCode(reason), { cause: failure });
    throw failure instanceof Error ? failure : new Error("GOVERNANCE_APPROVAL_FAILED");
  }
}

/** The newest change first. */
export async function listIncidents({ api }: GovernanceContext): Promise<readonly GovernanceIncident[]> {
  const incidents = parse(
    list(incidentSchema, MAX_LISTED_DECISIONS),
    await api.listIncidentsV1({ limit: MAX_LISTED_DECISIONS }),
    GOVERNANCE_RESPONSE_INVALID,
  );
  // Times are compared as text, which is time order only while they share one format and zone.
  return incidents.toSorted(({ changedAt: one }, { changedAt: other }) =>
    one === other ? 0 : one < other ? 1 : -1,
  );
}

export async function changeIncident(
  { api }: GovernanceContext,
  operation: "freeze" | "resolve",
  givenEvidence: string,
): Promise<GovernanceIncident> {
  const request = { evidence: readEvidence(givenEvidence) };
  // As with decisions, an unknown operation would otherwise fall through to "resolve".
  if (operation !== "freeze" && operation !== "resolve")
    throw new Error("DESKTOP_GOVERNANCE_INCIDENT_OPERATION_INVALID");
  const changed =
    operation === "freeze"
      ? await api.freezeGovernanceIncidentV1(request)
      : await api.resolveGovernanceIncidentV1(request);
  return parse(incidentSchema, changed, GOVERNANCE_RESPONSE_INVALID);
}
