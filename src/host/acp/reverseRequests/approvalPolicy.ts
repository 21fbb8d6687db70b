/*
 * Asks the agent to take on a new approval policy, checks the answer for that very value and only
 * then records it on the session. If the answer doesn't confirm it, the session keeps the policy
 * it had.
 */
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchApprovalPolicy } from "@corvane/client-sdk/workbench/sessions.ts";
import { denyAllPermissions } from "./permissions.ts";
import { ACP_APPROVAL_UPDATE_TIMEOUT_MS, APPROVAL_CONFIG_ID } from "../protocol.ts";
import { refuse } from "../readers.ts";
import { boundSessionId, type AcpSession } from "../state.ts";
import { request } from "../connection/wire.ts";

/** Changes when the agent asks for permissions. It counts once the agent has confirmed it. */
export async function setApprovalPolicy(session: AcpSession, policy: WorkbenchApprovalPolicy): Promise<void> {
  const response = await request(
    session,
    "session/set_config_option",
    { sessionId: boundSessionId(session), configId: APPROVAL_CONFIG_ID, value: policy },
    { milliseconds: ACP_APPROVAL_UPDATE_TIMEOUT_MS, message: "WORKBENCH_ACP_CONFIG_UPDATE_TIMEOUT" },
  );
  // A malformed answer counts as an empty list, so it fails the confirmation below.
  const options =
    isRecord(response) && Array.isArray(response["configOptions"]) ? response["configOptions"] : [];
  const isConfirmed = options.some(
    (option: unknown) =>
      isRecord(option) &&
      option["id"] === APPROVAL_CONFIG_ID &&
      option["type"] === "select" &&
      option["currentValue"] === policy,
  );
  if (!isConfirmed) refuse("WORKBENCH_ACP_APPROVAL_UPDATE_INVALID");
  session.approvalPolicy = policy;
  // Comes after the assignment, so denyAllPermissions already finds the new policy on the session.
  if (policy === "never") denyAllPermissions(session);
}
