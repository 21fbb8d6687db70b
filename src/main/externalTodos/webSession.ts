import type { OstrelApplication, OstrelKeltEngine } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import { isRecord, isString, valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { ostrelScope } from "./core.ts";

/**
 * The control plane's copy of a member's Kelt login, with which it works while the desktop is off. The login
 * goes from here to there and nowhere else.
 */

export interface WebSessionSharing {
  /** The control plane's. */
  readonly apiUrl: string;
  readonly fetchImpl?: typeof fetch;
}

export interface SharingScope {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
  readonly applicationId: string;
  readonly bearer: string;
}

const SYNC_FAILED = "OSTREL_KELT_WEB_SESSION_SYNC_FAILED";

async function send(
  { apiUrl, fetchImpl = fetch }: WebSessionSharing,
  { tenantId, workspaceId, applicationId, bearer }: SharingScope,
  method: string,
  part: "" | "/desktop" = "",
  body?: object,
): Promise<unknown> {
  const ids = [tenantId, "workspaces", workspaceId, "ostrel-web", applicationId].map(encodeURIComponent);
  const response = await fetchImpl(`${apiUrl.replace(/\/$/, "")}/v1/tenants/${ids.join("/")}${part}`, {
    method,
    headers: { Authorization: `Bearer ${bearer}`, "Content-Type": "application/json" },
    redirect: "error",
    cache: "no-store",
    ...(body && { body: JSON.stringify(body) }),
  });
  const text = await response.text();
  if (!response.ok) throw new Error(SYNC_FAILED);
  return text === "" ? undefined : (JSON.parse(text) as unknown);
}

async function readContext(
  sharing: WebSessionSharing,
  scope: SharingScope,
  part: "" | "/desktop",
): Promise<{ readonly context: ValueRecord; readonly application: OstrelApplication }> {
  const context = await send(sharing, scope, "GET", part);
  const application = valueAt(context, "application");
  if (!isRecord(context) || !isRecord(application)) throw new Error(SYNC_FAILED);
  const { id, pcBaseUrl, apiBaseUrl, oauthClientId } = application;
  if (context["actorId"] !== scope.actorId || id !== scope.applicationId)
    throw new Error("OSTREL_KELT_SCOPE_INVALID");
  return {
    context,
    application: {
      id: scope.applicationId,
      pcBaseUrl: String(pcBaseUrl),
      ...(isString(apiBaseUrl) && apiBaseUrl && { apiBaseUrl }),
      ...(isString(oauthClientId) && oauthClientId && { oauthClientId }),
    },
  };
}

/** Version 2 is complete only with the login for workflow pages. */
function isComplete(session: unknown): boolean {
  if (!isString(session)) return false;
  const stored: unknown = JSON.parse(session);
  return (
    valueAt(stored, "version") === 1 ||
    (valueAt(stored, "version") === 2 && isRecord(valueAt(stored, "workflow")))
  );
}

/** False if the member has signed out on another desktop since this login was made. */
export async function shareOstrelWorkflowAuthorization(
  sharing: WebSessionSharing,
  scope: SharingScope,
  engine: Pick<OstrelKeltEngine, "verifiedWorkflowSession">,
  onlyWhenMissing = false,
  loginMadeAt = Infinity,
): Promise<boolean> {
  // A damaged copy can't be read, and must not keep a new one from replacing it.
  const { context, application } = await readContext(sharing, scope, onlyWhenMissing ? "" : "/desktop");
  if (Number(context["signedOutForMs"] ?? Infinity) < Date.now() - loginMadeAt) return false;
  if (onlyWhenMissing && isComplete(context["session"])) return true;
  const session = await engine.verifiedWorkflowSession(ostrelScope(scope, scope.applicationId), application);
  if (!session) throw new Error(SYNC_FAILED);
  const { generation } = context;
  await send(sharing, scope, "POST", "/desktop", { generation, session: JSON.stringify(session) });
  return true;
}

export async function revokeOstrelWebAuthorization(
  sharing: WebSessionSharing,
  scope: SharingScope,
): Promise<void> {
  const { context } = await readContext(sharing, scope, "");
  await send(sharing, scope, "DELETE", "", { generation: context["generation"] });
}
