/*
 * Offers the to-do centre's management calls. Each one loads the workspace's scope, requires an
 * administrator and only then reaches the API, and all but the overview turn an API failure into a
 * coded error. Deleting an application also drops its local entry and tries to revoke its login.
 */
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { requireWorkspaceAdmin, type WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { ostrelScope, problemCode, requireUuid, type ExternalTodoCore } from "./core.ts";
import type { UnifiedTodoAdministration } from "./members.ts";

const FAILURE = "DESKTOP_UNIFIED_TODO";
const INVALID_VERSION = `${FAILURE}_VERSION_INVALID`;

/** The workspace's to-do centre, for owners and administrators. */
export function unifiedTodoAdministration(core: ExternalTodoCore): UnifiedTodoAdministration {
  async function manage<Result>(
    workspaceId: string,
    work: (scope: WorkspaceApiScope) => Promise<Result>,
  ): Promise<Result> {
    const scope = await core.scopeOf(workspaceId);
    requireWorkspaceAdmin(scope, "DESKTOP_REPOSITORY_MANAGE_DENIED");
    return work(scope);
  }

  // The handler sits on the API call's promise only. A failed scope or role check keeps its own
  // error, and so does a version refused while the arguments are being built. A fallback of
  // `LOGS_LOAD` gives `DESKTOP_UNIFIED_TODO_LOGS_LOAD_FAILED`.
  const attempt = <Result>(
    workspaceId: string,
    fallback: string,
    call: (api: WorkspaceApiScope["api"]) => Promise<Result>,
  ): Promise<Result> =>
    manage(workspaceId, ({ api }) =>
      call(api).catch((failure: unknown) => {
        throw new Error(problemCode(failure, `${FAILURE}_${fallback}_FAILED`));
      }),
    );

  const requireApplicationId = (id: string) => requireUuid(id, `${FAILURE}_APPLICATION_INVALID`);

  /** The login is of no use any more. That it can't be revoked doesn't bring the application back. */
  async function forget(workspaceId: string, applicationId: string): Promise<void> {
    // Done before anything is awaited, so the local entry goes even when the revocation fails.
    core.applications.delete(applicationId);
    const scope = await core.scopeOf(workspaceId);
    const kelt = await core.kelt?.load();
    await kelt?.engine.revoke(ostrelScope(scope, applicationId));
  }

  return {
    getUnifiedTodoOverview: (workspaceId) => manage(workspaceId, ({ api }) => api.getUnifiedTodoCenterV1("")),

    listUnifiedTodoLogs: (workspaceId, page, pageSize) =>
      attempt(workspaceId, "LOGS_LOAD", (api) => api.listUnifiedTodoIngressLogsV1(page, pageSize)),

    loadUnifiedTodoLogPayload: (workspaceId, logId) =>
      attempt(workspaceId, "LOG_PAYLOAD_LOAD", async (api) => {
        // Unpacked inside the attempt, so a failure here gets the coded error too.
        const { payload } = await api.getUnifiedTodoIngressLogPayloadV1(logId);
        return payload;
      }),

    listUnifiedTodoSuggestionLogs: (workspaceId, page, pageSize) =>
      attempt(workspaceId, "SUGGESTION_LOGS_LOAD", (api) =>
        api.listUnifiedTodoSuggestionLogsV1(page, pageSize),
      ),

    updateUnifiedTodoSettings: (workspaceId, version, settings) =>
      attempt(workspaceId, "SETTINGS_UPDATE", (api) =>
        api.updateUnifiedTodoSettingsV1(strongVersion(version, INVALID_VERSION), settings),
      ),

    createUnifiedTodoApplication: (workspaceId, input) =>
      attempt(workspaceId, "APPLICATION_CREATE", (api) => api.createUnifiedTodoApplicationV1(input)),

    async updateUnifiedTodoApplication(workspaceId, applicationId, version, input) {
      // Checked before the scope is loaded. As the method is async, a bad id rejects the promise
      // instead of throwing at the caller.
      requireApplicationId(applicationId);
      return attempt(workspaceId, "APPLICATION_UPDATE", (api) =>
        api.updateUnifiedTodoApplicationV1(applicationId, strongVersion(version, INVALID_VERSION), input),
      );
    },

    async deleteUnifiedTodoApplication(workspaceId, applicationId, version) {
      requireApplicationId(applicationId);
      // Must succeed first: if the service refuses the deletion, the application keeps its entry
      // and its login.
      await attempt(workspaceId, "APPLICATION_DELETE", (api) =>
        api.deleteUnifiedTodoApplicationV1(applicationId, strongVersion(version, INVALID_VERSION)),
      );
      // The application is already gone by now, so a failed clean-up must not make the deletion
      // look failed.
      await forget(workspaceId, applicationId).catch(() => undefined);
    },

    async rotateUnifiedTodoCredential(workspaceId, applicationId) {
      requireApplicationId(applicationId);
      return attempt(workspaceId, "CREDENTIAL_ROTATE", (api) =>
        api.rotateUnifiedTodoCredentialV1(applicationId),
      );
    },
  };
}
