import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import * as approvals from "./approvals.ts";
import * as audit from "./audit.ts";
import { governanceScope, type GovernanceContext } from "./context.ts";
import * as guardrails from "./guardrails.ts";
import * as productionLogs from "./productionLogs.ts";

type Operation<Values extends unknown[], Result> = (
  context: GovernanceContext,
  ...values: Values
) => Promise<Result>;

/** How the current workspace is governed. It keeps no state. */
export function createDesktopGovernanceService(client: ControlPlaneClient, identity: ScopeIdentity) {
  const scopeOf = governanceScope(client, identity);
  const inWorkspace =
    <Values extends unknown[], Result>(operation: Operation<Values, Result>) =>
    async (workspaceId: string, ...values: Values) =>
      operation(await scopeOf(workspaceId), ...values);

  return {
    loadExecutionLocation: inWorkspace(guardrails.loadExecutionLocation),
    updateCrossComputerExecution: inWorkspace(guardrails.updateCrossComputerExecution),
    listPolicies: inWorkspace(guardrails.loadPolicies),
    configurePolicy: inWorkspace(guardrails.configurePolicy),
    listApprovals: inWorkspace(approvals.listApprovals),
    loadReviewedStep: inWorkspace(approvals.loadReviewedStep),
    resolveApproval: inWorkspace(approvals.resolveApproval),
    listIncidents: inWorkspace(approvals.listIncidents),
    changeIncident: inWorkspace(approvals.changeIncident),
    listAudit: inWorkspace(audit.listAudit),
    searchAudit: inWorkspace(audit.searchAudit),
    loadAuditDetail: inWorkspace(audit.loadAuditDetail),
    searchProductionLogs: inWorkspace(productionLogs.searchProductionLogs),
    /** For the host's own reporters; no request reaches it. */
    reportProductionError: inWorkspace(productionLogs.reportProductionError),
  };
}

export type DesktopGovernanceService = ReturnType<typeof createDesktopGovernanceService>;
