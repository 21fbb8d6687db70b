import { createHash } from "node:crypto";
import { CLI_PROVIDER, ostrelCliReadOnly } from "@corvane/assistant-runtime/ostrel-kelt/cli.ts";
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { BRIDGE_TOKEN_HEADER, KELT_APPROVAL_HEADER } from "@corvane/client-sdk/hostProgram/bridge.ts";
import { WORKER_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { isRecord, parseJson, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { plainFetch } from "../worker/plainFetch.ts";
import type { Runner } from "../worker/runner.ts";

/**
 * The office platform Kelt for an agent that works in the background. The desktop holds its user's login and
 * makes the calls; it takes a write only with a person's approval of exactly that request.
 */

export const KELT_METHOD = "corvane/session/kelt_tool";
export const KELT_WRITE_TOOL = "kelt_api_request";

const bridgeToken = () => process.env[WORKER_VARIABLES.bridgeToken] ?? "";

/** Only a worker that the desktop has started has its token. */
export const isKeltOffered = (): boolean => bridgeToken() !== "";

/** Of a request, or of the tool call that will make it. */
export function isKeltWrite(name: unknown, input: unknown): boolean {
  if (name !== KELT_WRITE_TOOL || !isRecord(input)) return false;
  return input["provider"] === CLI_PROVIDER || input["args"] !== undefined
    ? !ostrelCliReadOnly(input)
    : (input["method"] ?? "GET") !== "GET";
}

/** `approve` shows a person the whole request, and tells whether they allow it. */
export async function callTaskKelt(
  { serverUrl, tenantId, workspaceId }: Pick<Runner, "serverUrl" | "tenantId" | "workspaceId">,
  { taskToken }: Pick<ExecutionAssignment, "taskToken">,
  { name, input, locale }: ValueRecord,
  approve: (request: string) => Promise<boolean>,
  signal: AbortSignal,
): Promise<unknown> {
  if (!isRecord(input)) throw new Error("OSTREL_KELT_REQUEST_INVALID");
  const request = JSON.stringify(input);
  const needsApproval = isKeltWrite(name, input);
  if (needsApproval && !(await approve(request))) throw new Error("OSTREL_KELT_TASK_WRITE_APPROVAL_REQUIRED");
  const path = `/v1/tenants/${tenantId}/workspaces/${workspaceId}/files/task-kelt:invoke`;
  // Signing in may take minutes, for which the built-in client doesn't wait.
  const response = await plainFetch(new URL(path, serverUrl).href, {
    method: "POST",
    headers: {
      Authorization: `Bearer ${taskToken}`,
      "Content-Type": "application/json",
      ...(needsApproval && {
        [BRIDGE_TOKEN_HEADER]: bridgeToken(),
        [KELT_APPROVAL_HEADER]: createHash("sha256").update(request).digest("hex"),
      }),
    },
    body: JSON.stringify({ name, request, locale }),
    signal,
  });
  const text = await response.text();
  if (!response.ok) throw new Error(/^OSTREL_KELT_[A-Z_]+$/.test(text) ? text : "OSTREL_KELT_REQUEST_FAILED");
  return parseJson(text);
}
