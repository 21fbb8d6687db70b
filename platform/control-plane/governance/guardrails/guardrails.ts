/*
 * Registers the guardrails module: the services that other modules call to have an action judged,
 * and the handlers for policies, approvals, incidents and step checks. Most handlers hand their
 * work to the policy, freeze or approval code and add little beyond bounding a limit or fixing an
 * argument. The step check turns an effect into a yes or a localized reason. The module depends on
 * executions because its approval handlers and two of its providers use that module's service
 * keys.
 */
import { guardrailOperations } from "@corvane/client-sdk/controlPlane/operations/guardrails.ts";
import { MAX_LISTED_DECISIONS } from "@corvane/client-sdk/governance/approvals.ts";
import { MAX_LISTED_POLICIES } from "@corvane/client-sdk/governance/guardrails.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { executionStatusMessages } from "@corvane/localization/messages/executionStatus.ts";
import { executionObservers, executionResources, reviewedApprovals } from "../../executions/services.ts";
import { ApiError, controlPlaneModule, requireVersion, type WorkspaceCaller } from "../../module.ts";
import { EXECUTION_LOCATION_POLICY } from "../../runtimeIdentity/locationPolicy.ts";
import { provide } from "../../services.ts";
import { effectOf, guardrailRules, requireAllowed, workspaceFreeze } from "../services.ts";
import {
  changeIncident,
  createFreeze,
  freezeSignals,
  holdFrozenExecutions,
  incidentsMigration,
  listIncidents,
} from "./freeze.ts";
import {
  activePolicyOf,
  configurePolicy,
  createGuardrailRules,
  listPolicies,
  policiesMigration,
  ruledSteps,
} from "./policies.ts";

/**
 * Bounds a page size given as text to 1..max. A missing or unreadable value gives NaN, which falls
 * back to max, as does 0. With a max of 50, "2.9" becomes 2, "-5" becomes 1 and "900" becomes 50.
 */
const limited = (limit: string | undefined, max: number) =>
  Math.max(1, Math.min(Math.trunc(Number(limit)) || max, max));

/** What administrators allow agents, and the switch that stops them all. */
export const guardrails = controlPlaneModule({
  name: "guardrails",
  dependsOn: ["executions", "governance"],
  operations: guardrailOperations,
  migrations: { "create-policies": policiesMigration, "create-incidents": incidentsMigration },
  provides: [
    freezeSignals,
    activePolicyOf,
    ruledSteps,
    provide(guardrailRules, createGuardrailRules),
    provide(workspaceFreeze, createFreeze),
    provide(executionObservers, holdFrozenExecutions),
    // Whatever has asked for it. What is refused here has failed.
    provide(executionResources, (plane) => (execution) => {
      // The requester takes the actor's place, so the rules judge the person who asked for the
      // run. The result is ignored: a refusal has to surface as a thrown error.
      requireAllowed(
        plane,
        { ...execution, actorId: execution.requesterId },
        {
          capability: "agent.run",
          resourceType: "agent",
          resourceId: execution.workerId,
          runId: execution.id,
        },
      );
      // Nothing is contributed to the execution; this provider exists for the check above.
      return {};
    }),
  ],
  handlers: (plane) => {
    // Fixes the status when the handlers are built, so approving and rejecting share one path. The
    // id from the path goes first, followed by further ids from the body, and a single call
    // decides them together with one piece of evidence.
    const decide =
      (status: "APPROVED" | "DENIED") =>
      (
        caller: WorkspaceCaller,
        _tenantId: string,
        _workspaceId: string,
        approvalId: string,
        { evidence, approvalIds = [] }: { evidence: string; approvalIds?: readonly string[] | undefined },
      ) =>
        plane
          .service(reviewedApprovals)
          .decide(caller, [approvalId.toLowerCase(), ...approvalIds], status, evidence);
    // Handlers take the workspace from the caller; the tenant and workspace ids of the path stay
    // unused.
    return {
      listGuardrailPoliciesV1: ({ workspaceId }, _tenantId, _workspaceId, { limit }) =>
        listPolicies(plane, workspaceId, limited(limit, MAX_LISTED_POLICIES)),
      configureGuardrailsV1: (caller, _tenantId, _workspaceId, tag, policy) =>
        configurePolicy(plane, caller, tag, policy),

      listPendingApprovalsV1: ({ workspaceId }, _tenantId, _workspaceId, { limit }) =>
        plane.service(reviewedApprovals).list(workspaceId, limited(limit, MAX_LISTED_DECISIONS)),
      getReviewedStepV1: (caller, _tenantId, _workspaceId, approvalId) =>
        plane.service(reviewedApprovals).read(caller, approvalId.toLowerCase()),
      approveGovernanceApprovalV1: decide("APPROVED"),
      rejectGovernanceApprovalV1: decide("DENIED"),

      listIncidentsV1: ({ workspaceId }, _tenantId, _workspaceId, { limit }) =>
        listIncidents(plane, workspaceId, limited(limit, MAX_LISTED_DECISIONS)),
      // Freezing and resolving are one operation with opposite flags: true starts the freeze and
      // false ends it.
      freezeGovernanceIncidentV1: (caller, _tenantId, _workspaceId, { evidence }) =>
        changeIncident(plane, caller, true, evidence),
      resolveGovernanceIncidentV1: (caller, _tenantId, _workspaceId, { evidence }) =>
        changeIncident(plane, caller, false, evidence),

      checkAgentStepV1(caller, _tenantId, _workspaceId, { action, target, runId }) {
        // The tool's name is the resource that rules match, and the target goes along as text. The
        // run id is left out when absent instead of being passed as undefined.
        const effect = effectOf(plane, caller, {
          capability: "agent.step",
          resourceType: "tool",
          resourceId: action,
          text: target,
          ...(runId !== undefined && { runId }),
        });
        if (effect === "ALLOW") return { isAllowed: true };
        // Whatever is neither ALLOW nor DENY is reported as a step that needs an administrator.
        const refusal = effect === "DENY" ? "stepRefused" : "stepNeedsAdministrator";
        const message = executionStatusMessages[`executionStatus.${refusal}`];
        return { isAllowed: false, reason: formatMessage(message, caller.locale) };
      },

      // No desktop runs work under the other policy, so nobody's agents would work any more.
      updateCrossComputerExecutionV1(_caller, _tenantId, _workspaceId, mutation) {
        if (mutation.allowCrossComputerExecution)
          throw new ApiError(422, "CROSS_COMPUTER_EXECUTION_UNSUPPORTED");
        // The body carries a bare version, so it is put in quotes to take the form of the tag that
        // requireVersion compares. The policy is a constant: a matching request changes nothing
        // and gets it back.
        requireVersion(`"${mutation.expectedVersion}"`, EXECUTION_LOCATION_POLICY.rollout.version);
        return EXECUTION_LOCATION_POLICY;
      },
    };
  },
});
