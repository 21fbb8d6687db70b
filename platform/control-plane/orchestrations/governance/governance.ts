/*
 * Registers the control plane module that puts the access rules, triggers, variables and clean-up
 * of orchestrations behind the client API. Its handlers mostly pass the caller and the request on
 * to functions of the neighbouring files. Other modules reach it through the services it provides,
 * for instance to withdraw a member's rights or to look up a variable's value. Once started, it
 * also cleans up expired data at a fixed interval.
 */
import { orchestrationGovernanceOperations } from "@corvane/client-sdk/controlPlane/operations/orchestrationGovernance.ts";
import { KEPT_SECRET } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { controlPlaneModule } from "../../module.ts";
import { strandedWork } from "../../memberships/services.ts";
import { runPeriodically } from "../../periodic.ts";
import { provide } from "../../services.ts";
import { triggerOwners } from "../../triggers/services.ts";
import { memberRights, workspaceScopeOf } from "../../workspaces/membership.ts";
import { loadDatabaseSchema, withDatabase } from "../databases/services.ts";
import { orchestrationVariables, unattendedStarts } from "../services.ts";
import { updateUsageAccess, usageAccess, withdrawUsageAccess } from "./access.ts";
import {
  cleanUpExpiredData,
  expiredDataCleanup,
  pagePolicyChanges,
  updatePolicy,
  withdrawPolicyRights,
  workspacePolicy,
} from "./policy.ts";
import { governanceMigrations, triggerTable } from "./store.ts";
import { pageDeliveries, replayDelivery } from "./triggers/deliveries.ts";
import { orchestrationTriggerOwner } from "./triggers/firing.ts";
import {
  bindRunAs,
  confirmVersionsOfTriggers,
  createTrigger,
  deleteTrigger,
  noteTakenTriggers,
  pageTriggers,
  rotateSecret,
  strandedTriggers,
  updateTrigger,
} from "./triggers/triggers.ts";
import {
  connectionUriOf,
  deleteVariable,
  findVariableValue,
  pageVariables,
  saveVariable,
} from "./variables.ts";
import { pruneVersions } from "./versionRetention.ts";

/**
 * Six hours. Data can outlive its retention by about that long, unless somebody asks for a
 * clean-up through the API.
 */
const CLEAN_UP_INTERVAL_MS = 6 * 60 * 60_000;
const DATABASE_TIMEOUT_MS = 10_000;

/** Who may do what with orchestrations, what starts them by itself, and the values that they share. */
export const orchestrationGovernance = controlPlaneModule({
  name: "orchestration-governance",
  dependsOn: ["orchestrations", "triggers"],
  operations: orchestrationGovernanceOperations,
  migrations: {
    ...governanceMigrations,
    "confirm-versions-of-orchestration-triggers": confirmVersionsOfTriggers,
    "note-taken-orchestration-triggers": noteTakenTriggers,
  },
  provides: [
    provide(triggerOwners, orchestrationTriggerOwner),
    provide(strandedWork, (plane) => () => strandedTriggers(plane)),
    provide(memberRights, (plane) => (scope, actorId) => {
      // Members are named in two places, the usage settings of orchestrations and the lists of the
      // workspace's policy. Both have to be cleared, as an id left in either would still be a
      // grant.
      withdrawUsageAccess(plane, scope, actorId);
      withdrawPolicyRights(plane, scope, actorId);
    }),
    provide(
      unattendedStarts,
      (plane) =>
        ({ actorId: runAsActorId, ...scope }) =>
          triggerTable.list(plane, scope, { where: { runAsActorId } }).map((each) => each.orchestrationId),
    ),
    provide(
      orchestrationVariables,
      (plane) => (scope, _orchestrationId, name) => findVariableValue(plane, scope, name),
    ),
    provide(expiredDataCleanup, (plane) => (scope, policy) => {
      // Reports no figures: `cleanUpExpiredData` takes a missing count as 0, so pruned versions
      // don't show in its result.
      pruneVersions(plane, scope, policy);
      return {};
    }),
  ],
  start: (plane) =>
    runPeriodically(CLEAN_UP_INTERVAL_MS, () => {
      // Workspaces are found by the orchestrations they hold, so one without any isn't visited.
      // DISTINCT keeps a workspace that has several from being cleaned more than once in a round.
      for (const { id } of plane.sql.all`SELECT DISTINCT workspace_id AS id FROM orchestrations`)
        cleanUpExpiredData(plane, workspaceScopeOf(plane, id as string));
    }),
  // The handlers leave the tenant and workspace arguments unused and take the scope from the
  // caller, so a request can't choose another workspace through them.
  handlers: (plane) => ({
    loadOrchestrationWorkspacePolicy: (caller) => workspacePolicy(plane, caller),
    updateOrchestrationWorkspacePolicy: (caller, _tenant, _workspace, policy) =>
      updatePolicy(plane, caller, policy),
    loadOrchestrationWorkspacePolicyAuditPage: (caller, _tenant, _workspace, request) =>
      pagePolicyChanges(plane, caller, request),
    cleanupExpiredOrchestrationData: (caller) => cleanUpExpiredData(plane, caller),
    loadOrchestrationUsageAccess: (caller, _tenant, _workspace, id) => usageAccess(plane, caller, id),
    updateOrchestrationUsageAccess: (caller, _tenant, _workspace, id, access) =>
      updateUsageAccess(plane, caller, id, access),

    loadOrchestrationTriggers: (caller, _tenant, _workspace, request) => pageTriggers(plane, caller, request),
    createOrchestrationTrigger: (caller, _tenant, _workspace, draft) => createTrigger(plane, caller, draft),
    updateOrchestrationTrigger: (caller, _tenant, _workspace, id, tag, change) =>
      updateTrigger(plane, caller, id, tag, change),
    deleteOrchestrationTrigger: (caller, _tenant, _workspace, id, tag) =>
      deleteTrigger(plane, caller, id, tag),
    bindOrchestrationTriggerRunAs: (caller, _tenant, _workspace, id, tag, binding) =>
      bindRunAs(plane, caller, id, tag, binding),
    rotateOrchestrationWebhookSecret: (caller, _tenant, _workspace, id, tag) =>
      rotateSecret(plane, caller, id, tag),
    loadOrchestrationTriggerDeliveryNumberedPage: (caller, _tenant, _workspace, id, request) =>
      pageDeliveries(plane, caller, id, request),
    replayOrchestrationTriggerDelivery: (caller, _tenant, _workspace, id, deliveryId, tag, { reason }) =>
      replayDelivery(plane, caller, id, deliveryId, tag, reason),

    loadOrchestrationVariablePage: (caller, _tenant, _workspace, request) =>
      pageVariables(plane, caller, request),
    // The orchestration is ignored because variables belong to the workspace: one that is saved
    // from here is found under its name by the others too.
    saveOrchestrationVariable: (caller, _tenant, _workspace, _orchestration, variable) =>
      saveVariable(plane, caller, variable),
    deleteOrchestrationVariable: (caller, _tenant, _workspace, _orchestration, variable) =>
      deleteVariable(plane, caller, variable),
    async testOrchestrationDatabaseConnection(caller, _tenant, _workspace, { connectionUri, variableId }) {
      // A page that edits a stored variable has just the placeholder for its secret, so the saved
      // URI is then looked up by the variable's id. Anything else is tried as it was typed, which
      // allows a test before saving.
      const uri =
        connectionUri === KEPT_SECRET && variableId !== undefined
          ? connectionUriOf(plane, caller, variableId)
          : connectionUri;
      const limits = { timeoutMs: DATABASE_TIMEOUT_MS, signal: caller.signal };
      // The rows are dropped: the handler answers with nothing when the query works and lets the
      // error through when it doesn't.
      await withDatabase(uri, limits, (connection) =>
        connection.query("SELECT 1", { maxRows: 1, readOnly: true }),
      );
    },
    // Takes the id of a stored variable and reads its URI here, so a page needn't know the URI to
    // see the schema.
    loadOrchestrationDatabaseSchema: (caller, _tenant, _workspace, variableId) =>
      loadDatabaseSchema(connectionUriOf(plane, caller, variableId), {
        timeoutMs: DATABASE_TIMEOUT_MS,
        signal: caller.signal,
      }),
  }),
});
