/*
 * Keeps a workspace's to-do applications, with their credentials, the centre's settings and the
 * logs of pushes and suggestions. On creation and update, input passes requireValid, becomes
 * stored fields in fieldsOf and is answered through viewOf, which leaves sealed and stored secrets
 * out. A push credential appears in plain text only in the replies to creation and rotation.
 * Deleting an application also clears what members have there, and while the module runs, ingress
 * logs are pruned at a fixed interval.
 */
import { unifiedTodoOperations } from "@corvane/client-sdk/controlPlane/operations/externalTodos.ts";
import type {
  UnifiedTodoApplication,
  UnifiedTodoApplicationInput,
} from "@corvane/client-sdk/externalTodos/centre.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { newId } from "../ids.ts";
import type { AuditFieldName } from "../governance/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { runPeriodically } from "../periodic.ts";
import { sealSecret } from "../storage/sealedSecrets.ts";
import { withdrawBriefSources } from "../todayHome/services.ts";
import { findAppearance } from "../workspaces/membership.ts";
import {
  addressesOf,
  applicationTable,
  oauthSecretContext,
  type ApplicationFields,
  type TodoApplication,
} from "./applications.ts";
import { centreSettings, centreTable, saveCentreSettings } from "./centreSettings.ts";
import {
  credentialsMigration,
  INGRESS_PATH,
  ingressLogTable,
  ingressRoutes,
  newCredential,
  pruneIngressLogs,
} from "./ingress.ts";
import { suggestionLogTable } from "./suggestions.ts";
import { completeNotices } from "./todos.ts";

const PRUNE_INTERVAL_MS = 60 * 60_000;

function viewOf(application: TodoApplication): UnifiedTodoApplication {
  // Fields are picked by name instead of spread, so a newly stored field stays private until it is
  // added here.
  const { id, version, systemCode, systemName, mappingRule, providerType, enabled } = application;
  // Texts that an update has emptied are shown as absent. A secret is reported only together with
  // a client id, since it is of no use without one.
  return present({
    id,
    version,
    systemCode,
    systemName,
    mappingRule,
    providerType,
    ...addressesOf(application),
    oauthClientId: application.oauthClientId || undefined,
    hasOauthClientSecret: Boolean(application.oauthClientId && application.sealedOauthSecret),
    webCallbackUrl: application.webCallbackUrl || undefined,
    enabled,
    credentialHint: application.credentialHint,
  });
}

function requireValid(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  input: UnifiedTodoApplicationInput,
  id = "",
): void {
  // An empty address counts as missing, just like one that was left out.
  if (input.providerType === "OSTREL_KELT" && !input.pcBaseUrl)
    throw new ApiError(400, "OSTREL_KELT_BASE_URL_MISSING");
  // On an update the application finds itself under its own code; comparing ids keeps that from
  // being a conflict. Creation passes no id, as there is no record yet.
  const same = applicationTable.list(plane, caller, { where: { systemCode: input.systemCode } });
  if (same.some((each) => each.id !== id)) throw new ApiError(409, "UNIFIED_TODO_SYSTEM_CODE_TAKEN");
}

/** Empty texts stand for what an update removes. */
function fieldsOf(plane: ControlPlane, id: string, input: UnifiedTodoApplicationInput): ApplicationFields {
  // The two base addresses default to empty, so an update that leaves them out clears them. The
  // callback address has no default: left out, it stays as stored.
  const { oauthClientSecret, pcBaseUrl = "", apiBaseUrl = "", webCallbackUrl, ...fields } = input;
  // Only an explicitly empty client id removes the secret; one that is left out does not.
  const isRemoved = input.oauthClientId === "";
  // The page never gets the secret to send it back: an empty one keeps what is stored.
  const sealedOauthSecret = isRemoved
    ? ""
    : oauthClientSecret
      ? sealSecret(plane, oauthSecretContext(id), oauthClientSecret)
      : undefined;
  // An undefined value must not become a key, because the update changes just the keys it is
  // given. With client id "corvane" and an empty secret, sealedOauthSecret is left out and the old
  // one stays; with a new secret the sealed text replaces it.
  return {
    ...fields,
    pcBaseUrl,
    apiBaseUrl,
    ...(webCallbackUrl !== undefined && { webCallbackUrl }),
    ...(sealedOauthSecret !== undefined && { sealedOauthSecret }),
  };
}

/** With all that members have there: to-dos, logins and rules. */
function forget(plane: ControlPlane, { tenantId, workspaceId }: WorkspaceCaller, id: string): void {
  const { sql } = plane;
  // Looks the to-do up in external_todos, so it answers correctly only while the rows are there:
  // the briefs have to be handled before the deletion below.
  const isOf = (todoId: string) =>
    sql.get`SELECT 1 FROM external_todos WHERE id = ${todoId} AND application_id = ${id}` !== undefined;
  // Briefs belong to single members, so each one with a to-do from this application is handled
  // once, however many they have.
  for (const { actorId } of sql.all`SELECT DISTINCT actor_id AS actorId FROM external_todos
      WHERE workspace_id = ${workspaceId} AND application_id = ${id}`)
    plane.service(withdrawBriefSources)(
      { tenantId, workspaceId, actorId: actorId as string },
      {
        mentions: ["external-todo:"],
        withdrawnOf: ({ externalTodoItems = [] }) =>
          externalTodoItems.filter((todo) => isOf(todo.id)).map((todo) => `external-todo:${todo.id}`),
      },
    );
  completeNotices(plane, workspaceId, id);
  sql.run`DELETE FROM external_todos WHERE workspace_id = ${workspaceId} AND application_id = ${id}`;
  sql.run`DELETE FROM kelt_sessions WHERE workspace_id = ${workspaceId} AND application_id = ${id}`;
  // Here the application id has no column of its own and is taken out of the JSON data.
  sql.run`DELETE FROM auto_approval_settings
    WHERE workspace_id = ${workspaceId} AND data ->> '$.applicationId' = ${id}`;
}

/**
 * Without a list of fields, as for deletion and rotation, the entry shows none.
 */
const audit = (change: string, shows: readonly AuditFieldName[] = []) => ({
  action: `todo-application.${change}`,
  targetType: "todo-application",
  shows,
  riskLevel: "MEDIUM" as const,
});

/**
 * For operations on an existing application. Creation can't use it, as its arguments hold no
 * application id.
 */
const ofApplication = {
  target: "applicationId",
  name: (plane: ControlPlane, caller: WorkspaceCaller, id: string) =>
    applicationTable.find(plane, caller, id)?.systemName,
};

/**
 * No migration here creates external_todos, kelt_sessions or auto_approval_settings, yet forget
 * deletes from them: they have to exist before an application can be deleted.
 */
export const unifiedTodos = controlPlaneModule({
  name: "unified to-dos",
  dependsOn: ["auto approvals", "external to-dos", "members"],
  operations: unifiedTodoOperations,
  migrations: {
    "create-settings": centreTable.createTable(),
    "create-ingress-logs": ingressLogTable.createTable(),
    "index-credentials": credentialsMigration,
  },
  rawRoutes: ingressRoutes,
  audits: {
    createUnifiedTodoApplicationV1: audit("created", ["systemName", "providerType", "pcBaseUrl"]),
    updateUnifiedTodoApplicationV1: {
      ...audit("updated", ["systemName", "pcBaseUrl", "enabled"]),
      ...ofApplication,
      state: applicationTable.find,
    },
    deleteUnifiedTodoApplicationV1: { ...audit("deleted"), ...ofApplication },
    updateUnifiedTodoSettingsV1: {
      action: "todo-settings.updated",
      targetType: "todo-settings",
      shows: ["enabled", "suggestionModel", "logRetentionDays"],
      state: centreSettings,
      riskLevel: "MEDIUM",
    },
    rotateUnifiedTodoCredentialV1: { ...audit("credential-rotated"), ...ofApplication },
  },
  // The tenant and workspace arguments go unused throughout: the scope comes from the caller.
  handlers: (plane) => ({
    getUnifiedTodoCenterV1: async (caller) => ({
      settings: centreSettings(plane, caller),
      applications: applicationTable.list(plane, caller).map(viewOf),
      ingressUrl: (await plane.origin) + INGRESS_PATH,
    }),

    updateUnifiedTodoSettingsV1: (caller, _tenantId, _workspaceId, tag, settings) =>
      saveCentreSettings(plane, caller, tag, settings),

    createUnifiedTodoApplicationV1(caller, _tenantId, _workspaceId, input) {
      requireValid(plane, caller, input);
      // Chosen before the record exists, because the OAuth secret is sealed in a context made from
      // this id. The record has to be created under the same one.
      const id = newId();
      const { credential, stored } = newCredential();
      const isPushed = input.providerType === "GENERIC_PUSH";
      // A credential is generated for any provider, but stored and returned only for GENERIC_PUSH;
      // otherwise it is dropped.
      const fields = { ...fieldsOf(plane, id, input), ...(isPushed && stored) };
      const application = applicationTable.create(plane, caller, "TodoApplicationCreated", fields, id);
      return { ...viewOf(application), ...(isPushed && { applicationId: id, credential }) };
    },

    updateUnifiedTodoApplicationV1(caller, _tenantId, _workspaceId, id, tag, input) {
      const { providerType } = applicationTable.get(plane, caller, id);
      // Whether an application has a push credential is settled at creation, so a later change of
      // provider would leave it with one too many or none.
      if (providerType !== input.providerType) throw new ApiError(409, "UNIFIED_TODO_PROVIDER_FIXED");
      requireValid(plane, caller, input, id);
      const write = { id, tag, eventType: "TodoApplicationUpdated" };
      return viewOf(applicationTable.update(plane, caller, write, fieldsOf(plane, id, input)));
    },

    deleteUnifiedTodoApplicationV1(caller, _tenantId, _workspaceId, id, tag) {
      // Goes first, so that when it throws, for example over an outdated tag, the members' to-dos
      // and rules are still untouched.
      applicationTable.remove(plane, caller, { id, tag, eventType: "TodoApplicationDeleted" });
      forget(plane, caller, id);
    },

    rotateUnifiedTodoCredentialV1(caller, _tenantId, _workspaceId, applicationId) {
      if (applicationTable.get(plane, caller, applicationId).providerType !== "GENERIC_PUSH")
        throw new ApiError(409, "UNIFIED_TODO_CREDENTIAL_UNUSED");
      const { credential, stored } = newCredential();
      // The operation takes no tag from its caller, so it can't be tied to a version they have
      // seen.
      const write = { id: applicationId, tag: null, eventType: "TodoApplicationCredentialRotated" };
      // Overwrites the stored credential data, so the previous credential stops working at once,
      // with no time in which both are accepted.
      applicationTable.update(plane, caller, write, stored);
      return { applicationId, credential };
    },

    listUnifiedTodoIngressLogsV1(caller, _tenantId, _workspaceId, page, pageSize) {
      const found = ingressLogTable.pageByNumber(plane, caller, { page, pageSize }, { descending: true });
      // The payload is left out of the list and has to be fetched for one log at a time by the
      // operation below.
      return {
        ...found,
        items: found.items.map(
          ({ id, createdAt: receivedAt, applicationId, systemName, result, code, accepted, rejected }) =>
            present({ id, receivedAt, applicationId, systemName, result, code, accepted, rejected }),
        ),
      };
    },

    getUnifiedTodoIngressLogPayloadV1: (caller, _tenantId, _workspaceId, logId) => ({
      payload: ingressLogTable.get(plane, caller, logId).payload,
    }),

    listUnifiedTodoSuggestionLogsV1(caller, _tenantId, _workspaceId, page, pageSize) {
      const found = suggestionLogTable.pageByNumber(plane, caller, { page, pageSize }, { descending: true });
      // The log holds only the member's id, so the name is looked up for each row: it is the
      // current one, and absent when nothing is found.
      return {
        ...found,
        items: found.items.map(({ id, createdAt: startedAt, actorId, todoId, title, result, stage, code }) =>
          present({
            id,
            startedAt,
            todoId,
            title,
            result,
            stage,
            code,
            memberName: findAppearance(plane, caller.workspaceId, actorId)?.displayName,
          }),
        ),
      };
    },
  }),
  // One timer serves the whole control plane, not one per workspace; 60 * 60,000 ms makes it run
  // hourly.
  start: (plane) => runPeriodically(PRUNE_INTERVAL_MS, () => pruneIngressLogs(plane)),
});
