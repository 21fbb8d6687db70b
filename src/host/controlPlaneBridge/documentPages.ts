/*
 * Answers a task's request for rendered document pages on this computer instead of relaying it.
 * The control plane first vouches for the caller's token and names the task's tenant, workspace
 * and attempt. That grant must match the path, and the body must name the same workspace, before
 * the renderer sees the input. Each refusal is sent as a bare code.
 */
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { documentPageErrorCode } from "../documents/documentPageErrors.ts";
import { respondCode, respondJson, type ControlPlaneExchange } from "./exchange.ts";

const AUTHORIZE_TIMEOUT_MS = 10_000;
const RENDER_TIMEOUT_MS = 90_000;

const REQUEST_INVALID = "DOCUMENT_PAGE_REQUEST_INVALID";
const SCOPE_DENIED = "DOCUMENT_PAGE_TASK_SCOPE_DENIED";

const FAILURE_STATUSES = new Map([
  ["DESKTOP_AUTH_REQUIRED", 401],
  ["DESKTOP_WORK_ITEMS_WORKSPACE_SCOPE_DENIED", 403],
  ["DESKTOP_DOCUMENT_PAGE_SOURCE_CHANGED", 422],
]);

/** Resolves the task of the caller's token through the control plane. */
async function authorize({ url, headers, options, signal }: ControlPlaneExchange) {
  // A redirect is not followed and is not ok either, so it yields no grant and ends as a 503.
  const response = await options.fetcher(url.href.replace(/:render$/, ":authorize"), {
    method: "POST",
    headers: { Authorization: headers.get("authorization") ?? "" },
    redirect: "manual",
    credentials: "omit",
    signal: AbortSignal.any([signal, AbortSignal.timeout(AUTHORIZE_TIMEOUT_MS)]),
  });
  const grant = parseJson(await response.text());
  return { status: response.status, grant: response.ok && isRecord(grant) ? grant : undefined };
}

/** Renders an office document for an agent's task, with the desktop's own preview. */
export async function renderTaskDocumentPages(exchange: ControlPlaneExchange): Promise<void> {
  const { request, response, options, method, url, headers, body, signal } = exchange;
  // The origin is read from the raw request because the forwarded headers have already lost it.
  // The content type must match exactly, so one with a charset is refused.
  if (
    method !== "POST" ||
    request.headers.origin !== undefined ||
    headers.get("content-type") !== "application/json"
  ) {
    return respondCode(response, 400, REQUEST_INVALID);
  }
  const { status, grant } = await authorize(exchange).catch(() => ({ status: 503, grant: undefined }));
  if (status === 401 || status === 403)
    return respondCode(response, status, "DOCUMENT_PAGE_TASK_AUTH_FAILED");
  if (!grant) return respondCode(response, 503, "DOCUMENT_PAGE_AUTH_SERVICE_UNAVAILABLE");
  // The path splits into "", "v1", "tenants", tenant, "workspaces", workspace, so the ids are at
  // indexes 3 and 5.
  const [, , , tenantId, , workspaceId] = url.pathname.split("/");
  if (grant["tenantId"] !== tenantId || grant["workspaceId"] !== workspaceId || !grant["attemptId"]) {
    return respondCode(response, 403, SCOPE_DENIED);
  }
  const render = options.documentPages;
  if (!render) return respondCode(response, 503, "DOCUMENT_PAGE_HOST_UNAVAILABLE");
  const input = parseJson(body.toString() || "{}");
  if (!isRecord(input)) return respondCode(response, 400, REQUEST_INVALID);
  if (input["workspaceId"] !== workspaceId) return respondCode(response, 403, SCOPE_DENIED);

  // Kept apart from the client's signal so that the catch can tell a timeout, answered with 504,
  // from other failures, which get their mapped status or 422.
  const deadline = AbortSignal.timeout(RENDER_TIMEOUT_MS);
  try {
    const pages = await render(input, AbortSignal.any([signal, deadline]));
    respondJson(response.setHeader("Cache-Control", "no-store"), 200, pages);
  } catch (failure) {
    const code = documentPageErrorCode(failure);
    respondCode(response, deadline.aborted ? 504 : (FAILURE_STATUSES.get(code) ?? 422), code);
  }
}
