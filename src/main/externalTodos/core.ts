import type {
  OstrelApplication,
  OstrelKeltEngine,
  OstrelScope,
  TodoSyncCheckpoints,
} from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import type {
  ExternalTodo,
  ExternalTodoAuthorizationResult,
} from "@corvane/client-sdk/externalTodos/records.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isUuid, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import type { ProductSettingsAuthorization } from "../productSettings/core.ts";

/** The engine of the office platform, with what it remembers on this computer. */
export interface KeltIntegration {
  readonly engine: OstrelKeltEngine;
  readonly checkpoints: TodoSyncCheckpoints;
}

export type NamedApplication = OstrelApplication & { readonly systemName: string };

/** What the modules for external to-dos share. */
export interface ExternalTodoCore {
  readonly scopeOf: (workspaceId: string) => Promise<WorkspaceApiScope>;
  /** As `scopeOf`, but without a token, which can't always be had. */
  readonly ownerOf: (workspaceId: string) => Promise<WorkbenchOwnerScope>;
  readonly kelt: Lazy<KeltIntegration> | undefined;
  readonly authorization: ProductSettingsAuthorization | undefined;
  /** Applications by id, with the addresses last seen. Never stored. */
  readonly applications: Map<string, NamedApplication>;
  /** The running authorisations, by `authorizationKey`. */
  readonly authorizations: Map<string, Promise<ExternalTodoAuthorizationResult>>;
  /** Gets the code and nothing of the failure that could hold an address or a login. */
  readonly reportFailure: (code: string, facts?: string) => void;
}

export const requireKelt = ({ kelt }: ExternalTodoCore): Promise<KeltIntegration> => {
  if (!kelt) throw new Error("OSTREL_KELT_AUTHORIZATION_UNAVAILABLE");
  return kelt.load();
};

type Addressed = Pick<ExternalTodo, "applicationId" | "systemName" | "pcBaseUrl" | "apiBaseUrl">;

export function ostrelApplication({
  applicationId,
  systemName,
  pcBaseUrl,
  apiBaseUrl,
}: Addressed): NamedApplication {
  if (!pcBaseUrl) throw new Error("OSTREL_KELT_BASE_URL_MISSING");
  return { id: applicationId, systemName, pcBaseUrl, ...(apiBaseUrl && { apiBaseUrl }) };
}

export const ostrelScope = (
  { tenantId, workspaceId, actorId }: Omit<OstrelScope, "applicationId">,
  applicationId: string,
): OstrelScope => ({ tenantId, workspaceId, actorId, applicationId });

export const authorizationKey = ({ tenantId, workspaceId, actorId, applicationId }: OstrelScope): string =>
  JSON.stringify([tenantId, workspaceId, actorId, applicationId]);

export function requireUuid(value: string, code: string): void {
  if (!isUuid(value)) throw new Error(code);
}

/** The server's own reason, such as a version conflict, or else what was tried. */
export function problemCode(failure: unknown, fallback: string): string {
  const code = valueAt(failure, "code");
  return typeof code === "string" && /^[A-Z][A-Z0-9_]{2,100}$/.test(code) ? code : fallback;
}

export const messageOf = (failure: unknown): string => (failure instanceof Error ? failure.message : "");
