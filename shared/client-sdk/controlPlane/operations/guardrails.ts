import * as z from "zod/mini";
import type { ApprovalStep } from "../../executions/approvalCard.ts";
import type { GovernanceApproval, GovernanceIncident } from "../../governance/approvals.ts";
import type { GuardrailPolicy } from "../../governance/guardrails.ts";
import { decisionSchema, evidenceSchema, policyMutationSchema } from "../../governance/guardrailSchemas.ts";
import type { ExecutionLocationPolicy } from "../../runtimeIdentity/records.ts";
import { MAX_MESSAGE_LENGTH, MAX_STEP_FILES_LENGTH } from "../../executions/runnerProtocol.ts";
import type { StepVerdict } from "../../governance/stepChecks.ts";
import { boundedString, count, line, uuid } from "../../validation/schemas.ts";
import { body, entityTag, operation, query } from "../operation.ts";
import { WORKSPACE, workspace } from "./agents.ts";

const GOVERNANCE = `${WORKSPACE}/governance` as const;
const APPROVAL = `${GOVERNANCE}/approvals/{approvalId}` as const;

const stepSchema = z.lazy(() =>
  z.object({
    action: line(200),
    target: boundedString(MAX_MESSAGE_LENGTH + MAX_STEP_FILES_LENGTH),
    runId: z.optional(uuid),
  }),
);

const locationMutation = z.lazy(() =>
  z.object({ allowCrossComputerExecution: z.boolean(), expectedVersion: count }),
);

export const guardrailOperations = {
  /** The newest versions, newest first. */
  listGuardrailPoliciesV1: operation(
    `GET ${GOVERNANCE}/guardrail-policies`,
    ...workspace,
    query<{ readonly limit: number }>(),
  )
    .role("ADMIN")
    .returns<readonly GuardrailPolicy[]>(),
  configureGuardrailsV1: operation(
    `PUT ${GOVERNANCE}/guardrail-policies`,
    ...workspace,
    entityTag,
    body(policyMutationSchema),
  )
    .role("ADMIN")
    .returns<GuardrailPolicy>(),

  listPendingApprovalsV1: operation(
    `GET ${GOVERNANCE}/approvals`,
    ...workspace,
    query<{ readonly limit: number }>(),
  )
    .role("ADMIN")
    .returns<readonly GovernanceApproval[]>(),
  /** With `approvalIds` it decides all of them, or none. */
  getReviewedStepV1: operation(`GET ${APPROVAL}/step`, ...workspace, "approvalId")
    .role("ADMIN")
    .returns<ApprovalStep>(),
  approveGovernanceApprovalV1: operation(
    `POST ${APPROVAL}/approve`,
    ...workspace,
    "approvalId",
    body(decisionSchema),
  )
    .role("ADMIN")
    .returns<GovernanceApproval>(),
  rejectGovernanceApprovalV1: operation(
    `POST ${APPROVAL}/reject`,
    ...workspace,
    "approvalId",
    body(decisionSchema),
  )
    .role("ADMIN")
    .returns<GovernanceApproval>(),

  listIncidentsV1: operation(`GET ${GOVERNANCE}/incidents`, ...workspace, query<{ readonly limit: number }>())
    .role("ADMIN")
    .returns<readonly GovernanceIncident[]>(),
  freezeGovernanceIncidentV1: operation(
    `POST ${GOVERNANCE}/incidents/freeze`,
    ...workspace,
    body(evidenceSchema),
  )
    .role("ADMIN")
    .returns<GovernanceIncident>(),
  resolveGovernanceIncidentV1: operation(
    `POST ${GOVERNANCE}/incidents/resolve`,
    ...workspace,
    body(evidenceSchema),
  )
    .role("ADMIN")
    .returns<GovernanceIncident>(),

  /** For an agent that works in the member's name where nobody can be asked. */
  checkAgentStepV1: operation(`POST ${GOVERNANCE}/steps/check`, ...workspace, body(stepSchema))
    .maxBody(32 * 1024 * 1024)
    .returns<StepVerdict>(),

  updateCrossComputerExecutionV1: operation(
    `PUT ${GOVERNANCE}/cross-computer-execution`,
    ...workspace,
    body(locationMutation),
  )
    .role("ADMIN")
    .returns<ExecutionLocationPolicy>(),
};
