import type { DelegationCapability, DelegationLimits } from "@corvane/client-sdk/agents/workers.ts";
import { workerManagementOperations } from "@corvane/client-sdk/controlPlane/operations/agents.ts";
import type { OperationAudit } from "../governance/auditedOperations.ts";
import { ApiError, controlPlaneModule, type ControlPlane } from "../module.ts";
import { PRICE_CURRENCY } from "../usage/services.ts";
import { requireEmployee, requireWorker } from "./access.ts";
import { categories, categoryWrites, listCategories } from "./categories.ts";
import { reload } from "./edits.ts";
import { describeGrants, readPolicy, replacePolicy } from "./permissions.ts";
import { publishRelease, releases } from "./releases.ts";
import { squadAccess } from "./services.ts";
import { deletedWithWorker, findWorker, VERSION_CONFLICT, workers, type Worker } from "./store.ts";
import { viewOf } from "./views.ts";
import { settingsTable } from "../storage/settings.ts";

export const delegationLimits = settingsTable<DelegationLimits>({
  name: "delegation_limits",
  aggregateType: "agent_delegation",
  conflictCode: VERSION_CONFLICT,
  defaults: {
    dispatchMode: "AUTO_LOW_RISK",
    maxRiskLevel: "MEDIUM",
    maxDepth: 3,
    maxFanout: 20,
    maxParallel: 4,
    maxTokens: 1_000_000,
    maxCost: 0,
    currency: PRICE_CURRENCY,
    maxToolCalls: 1000,
    maxWallClock: "PT30M",
  },
});

/** There are no exchange rates, so a limit in another currency would never take effect. */
const unsupportedCurrency = () => new ApiError(422, "AGENT_BUDGET_CURRENCY_UNSUPPORTED");

function capabilityOf(plane: ControlPlane, employee: Worker): DelegationCapability {
  const { version, ...limits } = delegationLimits.read(plane, employee, employee.id);
  return { ...limits, employeeId: employee.id, ...(version > 0 && { version }) };
}

const auditRelease = (change: string): OperationAudit => ({
  action: `agent.release-${change}`,
  targetType: "agent",
  target: "workerId",
  name: (plane, caller, id) => findWorker(plane, caller, id)?.name,
});

export const agentManagement = controlPlaneModule({
  name: "agentManagement",
  dependsOn: ["agents"],
  operations: workerManagementOperations,
  migrations: {
    "create-categories": categories.createTable(),
    "create-releases": releases.createTable(),
    "index-releases": releases.createIndex("workerId"),
    "own-releases": deletedWithWorker("agent_releases", "workerId"),
    "create-delegation-limits": delegationLimits.createTable(),
    "own-delegation-limits": deletedWithWorker("delegation_limits", "id"),
  },
  audits: {
    replaceRuduzororResourcePermissionsV1: {
      action: "permissions.changed",
      targetType: "permissions",
      target: "resourceId",
      name: (plane, caller, id) =>
        (findWorker(plane, caller, id) ?? plane.services(squadAccess)[0]?.find(caller, id))?.name,
      state: describeGrants,
      riskLevel: "MEDIUM",
    },
    publishAgentReleaseV1: auditRelease("published"),
    restoreAgentReleaseV1: auditRelease("restored"),
    updateAgentBudgetV1: {
      action: "agent.budget-changed",
      targetType: "agent",
      target: "workerId",
      shows: ["monthlyCostBudget", "perRunCostBudget", "currency"],
      state: (plane, caller, id) => findWorker(plane, caller, id)?.budget ?? undefined,
      riskLevel: "MEDIUM",
    },
    configureDelegationCapabilityV1: {
      action: "employee.delegation-changed",
      targetType: "employee",
      target: "workerId",
      name: (plane, caller, id) => findWorker(plane, caller, id)?.name,
      shows: ["dispatchMode", "maxRiskLevel", "maxCost"],
      state: delegationLimits.read,
      riskLevel: "MEDIUM",
    },
  },
  handlers: (plane) => {
    const category = categoryWrites(plane);
    return {
      getRuduzororResourcePermissionsV1: (caller, _tenant, _workspace, kind, id) =>
        readPolicy(plane, caller, kind, id),
      replaceRuduzororResourcePermissionsV1: (caller, _tenant, _workspace, ...write) =>
        replacePolicy(plane, caller, ...write),

      listAgentCategoriesV1: (caller) => listCategories(plane, caller),
      createAgentCategoryV1: (caller, _tenant, _workspace, input) => category.create(caller, input),
      updateAgentCategoryV1: (caller, _tenant, _workspace, ...write) => category.update(caller, ...write),
      archiveAgentCategoryV1: (caller, _tenant, _workspace, id, tag) => category.archive(caller, id, tag),
      restoreAgentCategoryV1: (caller, _tenant, _workspace, id, tag) => category.restore(caller, id, tag),

      publishAgentReleaseV1: (caller, _tenant, _workspace, id, request) =>
        publishRelease(plane, caller, id, request),
      restoreAgentReleaseV1: (caller, _tenant, _workspace, id, releaseId, request) =>
        publishRelease(plane, caller, id, request, releaseId),

      updateAgentBudgetV1(caller, _tenant, _workspace, id, tag, budget) {
        const worker = requireWorker(plane, caller, id, "UPDATE");
        if (budget.monthlyCostBudget + budget.perRunCostBudget > 0 && budget.currency !== PRICE_CURRENCY) {
          throw unsupportedCurrency();
        }
        workers.update(plane, caller, { id: worker.id, tag, eventType: "AgentBudgetChanged" }, { budget });
        return viewOf(plane, caller, reload(plane, worker));
      },

      getDelegationCapabilityV1: (caller, _tenant, _workspace, id) =>
        capabilityOf(plane, requireEmployee(plane, caller, id, "VIEW")),
      configureDelegationCapabilityV1(caller, _tenant, _workspace, id, tag, limits) {
        const employee = requireEmployee(plane, caller, id, "UPDATE");
        if (limits.maxCost > 0 && limits.currency !== PRICE_CURRENCY) throw unsupportedCurrency();
        delegationLimits.write(plane, caller, employee.id, tag || '"0"', limits);
        return capabilityOf(plane, employee);
      },

      setOstrelAgentGovernanceV1(caller, _tenant, _workspace, id) {
        requireWorker(plane, caller, id, "UPDATE");
        throw new ApiError(409, "OSTREL_AGENT_MODULE_DISABLED");
      },
    };
  },
});
