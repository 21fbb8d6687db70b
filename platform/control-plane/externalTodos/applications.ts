/*
 * Stores the outside systems whose to-dos a workspace gathers, and decides which of them a member
 * may reach. The guards build on each other: isServed combines two switches, requireApplication
 * turns a false result into a 404, and requireKelt adds a 409 for another provider type.
 * oauthCredential passes through all of them before it opens the sealed secret. Administrative
 * code that must also reach disabled applications reads applicationTable directly.
 */
import type { TodoMappingRule } from "@corvane/client-sdk/externalTodos/centre.ts";
import type {
  ExternalTodoApplicationSummary,
  ExternalTodoProviderType,
} from "@corvane/client-sdk/externalTodos/records.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { openSecret } from "../storage/sealedSecrets.ts";
import { recordTable, type StoredRecord, type WorkspaceScope } from "../storage/records.ts";
import { centreSettings } from "./centreSettings.ts";

/** An outside system whose to-dos a workspace gathers. */
export interface ApplicationFields {
  readonly systemCode: string;
  readonly systemName: string;
  readonly mappingRule: TodoMappingRule;
  readonly providerType: ExternalTodoProviderType;
  readonly pcBaseUrl?: string;
  readonly apiBaseUrl?: string;
  readonly oauthClientId?: string;
  readonly sealedOauthSecret?: string;
  readonly webCallbackUrl?: string;
  readonly enabled: boolean;
  /** Of a system that pushes its to-dos. The credential itself is stored nowhere. */
  readonly credentialHash?: string;
  readonly credentialHint?: string;
  /** Set for the example that a local control plane adds by itself. */
  readonly isExample?: boolean;
}
export type TodoApplication = StoredRecord<ApplicationFields>;

export const applicationTable = recordTable<ApplicationFields>({
  name: "todo_applications",
  aggregateType: "todo_application",
  notFoundCode: "UNIFIED_TODO_APPLICATION_NOT_FOUND",
});

/**
 * The id makes the context differ for each application. oauthCredential opens the secret with this
 * text, so it has to stay the same as when the secret was sealed.
 */
export const oauthSecretContext = (applicationId: string): string =>
  `todo-application-oauth:${applicationId}`;

/** The application's own switch, and the one for all of them. */
export const isServed = (plane: ControlPlane, application: TodoApplication): boolean =>
  application.enabled && centreSettings(plane, application).enabled;

/** Those that exist for members. */
export const listServedApplications = (plane: ControlPlane, scope: WorkspaceScope): TodoApplication[] =>
  centreSettings(plane, scope).enabled
    ? applicationTable.list(plane, scope, { where: { enabled: true } })
    : [];

/** For members; a disabled one doesn't exist for them. */
export function requireApplication(plane: ControlPlane, scope: WorkspaceScope, id: string): TodoApplication {
  const application = applicationTable.get(plane, scope, id);
  if (!isServed(plane, application)) throw new ApiError(404, "UNIFIED_TODO_APPLICATION_NOT_FOUND");
  return application;
}

/**
 * Takes an application that is already loaded, so administrators can apply the provider check to
 * one that is disabled for members.
 */
export function requireKelt(application: TodoApplication): TodoApplication {
  if (application.providerType !== "OSTREL_KELT") throw new ApiError(409, "OSTREL_KELT_TODO_REQUIRED");
  return application;
}

/**
 * A missing or disabled application gives 404 before its provider type is looked at, so a 409
 * can't reveal to a member that a hidden one exists.
 */
export const requireKeltApplication = (
  plane: ControlPlane,
  scope: WorkspaceScope,
  id: string,
): TodoApplication => requireKelt(requireApplication(plane, scope, id));

/**
 * An empty address is left out just like a missing one, so the key is present only with a usable
 * value.
 */
export const addressesOf = ({ pcBaseUrl, apiBaseUrl }: TodoApplication) => ({
  ...(pcBaseUrl && { pcBaseUrl }),
  ...(apiBaseUrl && { apiBaseUrl }),
});

export const summaryOf = (
  application: TodoApplication,
  pendingCount: number,
  completedCount: number,
): ExternalTodoApplicationSummary => ({
  applicationId: application.id,
  systemName: application.systemName,
  providerType: application.providerType,
  ...addressesOf(application),
  pendingCount,
  completedCount,
});

export function oauthCredential(plane: ControlPlane, caller: WorkspaceCaller, applicationId: string) {
  const { id, oauthClientId, sealedOauthSecret } = requireKeltApplication(plane, caller, applicationId);
  // Half a credential counts as none: a client id without a secret gives the same 404.
  if (!oauthClientId || !sealedOauthSecret)
    throw new ApiError(404, "UNIFIED_TODO_OAUTH_CREDENTIAL_NOT_CONFIGURED");
  return {
    clientId: oauthClientId,
    clientSecret: openSecret(plane, oauthSecretContext(id), sealedOauthSecret),
  };
}
