/*
 * Forwards the requests about triggers, policies, usage access and variables to the control plane.
 * They share one path: send opens a workspace scope, takes its api and runs a single call inside
 * withEncodedErrors. asMember and asManager are that path bound to two different scopes, and the
 * second serves variable changes and the database calls. Versions come from the page and are not
 * looked up here. The locale arguments are accepted but have no effect on the calls.
 */
import type {
  OrchestrationPolicyWrite,
  OrchestrationUsageAccess,
  PolicyAuditRequest,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import type {
  DeliveryReplay,
  OrchestrationTriggerChange,
  OrchestrationTriggerDraft,
  OrchestrationTriggerPageRequest,
  TriggerDeliveryPageRequest,
  TriggerRunAsBinding,
} from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import type {
  OrchestrationVariableInput,
  OrchestrationVariablePageRequest,
} from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import {
  requireOrchestrationId,
  strongVersion,
  withEncodedErrors,
  type OrchestrationScope,
} from "./scope.ts";

type Api = WorkspaceApiScope["api"];
/**
 * The fields are optional because the reference comes from a page; deleteVariable checks at run
 * time that id and version are there.
 */
type VariableReference = Partial<Pick<OrchestrationVariableInput, "id" | "version" | "bindingName">>;

/** The control plane decides who may do what; pages learn its codes. */
export function governanceOperations({ context, manageContext }: OrchestrationScope) {
  // Takes its arguments in two steps: first the way to open a scope, which is fixed once per role
  // below, then the workspace and the call for each request. The result type follows from the
  // call.
  const send =
    (scope: typeof context) =>
    async <Result>(workspaceId: string, call: (api: Api) => Promise<Result>): Promise<Result> => {
      // Opened outside withEncodedErrors, so a refusal by the scope itself reaches the caller
      // unwrapped, and the call is then never made.
      const { api } = await scope(workspaceId);
      return withEncodedErrors(() => call(api));
    };
  const asMember = send(context);
  // Stands for the stricter path. Moving an operation between asMember and asManager changes which
  // scope must open before its call, so the choice is part of each operation's rules.
  const asManager = send(manageContext);

  return {
    loadTriggerPage: (workspaceId: string, request: OrchestrationTriggerPageRequest, _locale: Locale) =>
      asMember(workspaceId, (api) => api.loadOrchestrationTriggers(request)),
    createTrigger: (workspaceId: string, draft: OrchestrationTriggerDraft, _locale: Locale) =>
      asMember(workspaceId, (api) => api.createOrchestrationTrigger(draft)),
    // The version is the one the page holds, turned into its sent form by strongVersion. This
    // differs from the definition edits, which read the current version just before writing. The
    // other trigger changes below that take a version handle it the same way.
    updateTrigger: (
      workspaceId: string,
      id: string,
      version: number,
      change: OrchestrationTriggerChange,
      _locale: Locale,
    ) => asMember(workspaceId, (api) => api.updateOrchestrationTrigger(id, strongVersion(version), change)),
    deleteTrigger: (workspaceId: string, id: string, version: number, _locale: Locale) =>
      asMember(workspaceId, (api) => api.deleteOrchestrationTrigger(id, strongVersion(version))),
    bindTriggerRunAs: (
      workspaceId: string,
      id: string,
      version: number,
      binding: TriggerRunAsBinding,
      _locale: Locale,
    ) =>
      asMember(workspaceId, (api) => api.bindOrchestrationTriggerRunAs(id, strongVersion(version), binding)),
    rotateTriggerSecret: (workspaceId: string, id: string, version: number, _locale: Locale) =>
      asMember(workspaceId, (api) => api.rotateOrchestrationWebhookSecret(id, strongVersion(version))),
    loadTriggerDeliveries: (
      workspaceId: string,
      id: string,
      request: TriggerDeliveryPageRequest,
      _locale: Locale,
    ) => asMember(workspaceId, (api) => api.loadOrchestrationTriggerDeliveryNumberedPage(id, request)),
    replayTriggerDelivery: (
      workspaceId: string,
      id: string,
      deliveryId: string,
      version: number,
      command: DeliveryReplay,
      _locale: Locale,
    ) =>
      asMember(workspaceId, (api) =>
        api.replayOrchestrationTriggerDelivery(id, deliveryId, strongVersion(version), command),
      ),

    // The policy goes out exactly as given, with no separate version argument beside it.
    updateWorkspacePolicy: (workspaceId: string, policy: OrchestrationPolicyWrite, _locale: Locale) =>
      asMember(workspaceId, (api) => api.updateOrchestrationWorkspacePolicy(policy)),
    // Loads the whole workspace policy but hands over a single field, so a page that needs only
    // this setting does not receive the rest.
    loadExecutionDetailDisplay: (workspaceId: string, _locale: Locale) =>
      asMember(
        workspaceId,
        async (api) => (await api.loadOrchestrationWorkspacePolicy()).executionDetailDisplay,
      ),
    loadWorkspacePolicyAuditPage: (workspaceId: string, request: PolicyAuditRequest, _locale: Locale) =>
      asMember(workspaceId, (api) => api.loadOrchestrationWorkspacePolicyAuditPage(request)),
    cleanupExpiredData: (workspaceId: string, _locale: Locale) =>
      asMember(workspaceId, (api) => api.cleanupExpiredOrchestrationData()),
    // Declared async, unlike the plain arrows above, so that an error thrown by the id check
    // becomes a rejected promise and not a synchronous throw. The same holds for the other methods
    // here that check an id first.
    async loadUsageAccess(workspaceId: string, orchestrationId: string, _locale: Locale) {
      requireOrchestrationId(orchestrationId);
      return asMember(workspaceId, (api) => api.loadOrchestrationUsageAccess(orchestrationId));
    },
    // Here expectedVersion is a field of the request body and does not pass through strongVersion.
    async updateUsageAccess(
      workspaceId: string,
      orchestrationId: string,
      request: Pick<OrchestrationUsageAccess, "scope" | "memberIds"> & { readonly expectedVersion: number },
      _locale: Locale,
    ) {
      requireOrchestrationId(orchestrationId);
      return asMember(workspaceId, (api) => api.updateOrchestrationUsageAccess(orchestrationId, request));
    },

    loadVariablePage: (workspaceId: string, request: OrchestrationVariablePageRequest, _locale: Locale) =>
      asMember(workspaceId, (api) => api.loadOrchestrationVariablePage(request)),
    async saveVariable(
      workspaceId: string,
      orchestrationId: string,
      variable: OrchestrationVariableInput,
      _locale: Locale,
    ): Promise<void> {
      requireOrchestrationId(orchestrationId);
      // Awaited without a return, which keeps the control plane's answer from the page.
      await asManager(workspaceId, (api) => api.saveOrchestrationVariable(orchestrationId, variable));
    },
    async deleteVariable(
      workspaceId: string,
      orchestrationId: string,
      { id, version, bindingName }: VariableReference,
      _locale: Locale,
    ): Promise<void> {
      requireOrchestrationId(orchestrationId);
      // A missing or empty id is refused. The version is compared with undefined and not tested
      // for truth, so version 0 still passes this check.
      if (!id || version === undefined) throw new Error("DESKTOP_ORCHESTRATION_VARIABLE_INVALID");
      // Rebuilt field by field, so anything else the page put into the reference is not sent.
      // bindingName is added only when defined, which keeps an undefined key out of the request.
      const variable = { id, version, ...(bindingName !== undefined && { bindingName }) };
      await asManager(workspaceId, (api) => api.deleteOrchestrationVariable(orchestrationId, variable));
    },
    // Tests the connection URI that the page supplies. variableId is added only when it has
    // content, so an absent or empty one leaves the request with the URI alone.
    testDatabaseConnection: (
      workspaceId: string,
      connectionUri: string,
      variableId: string | undefined,
      _locale: Locale,
    ): Promise<void> =>
      asManager(workspaceId, (api) =>
        api.testOrchestrationDatabaseConnection({ connectionUri, ...(variableId && { variableId }) }),
      ),
    // Takes just the id of a variable, so no connection URI has to come from the page.
    loadDatabaseSchema: (workspaceId: string, variableId: string, _locale: Locale) =>
      asManager(workspaceId, (api) => api.loadOrchestrationDatabaseSchema(variableId)),
  };
}
