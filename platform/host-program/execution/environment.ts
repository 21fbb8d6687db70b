/*
 * Turns an assignment's variable references into a single setting whose value is the bridge's
 * answer. Where approval is needed it comes before the request, so after a refusal the references
 * are not sent to the bridge at all. No environment and a refusal both give an empty object, while
 * a bridge response that isn't ok throws.
 */
import { ENVIRONMENT_ACTION } from "@corvane/client-sdk/executions/records.ts";
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { DESKTOP_ENVIRONMENT_PATH } from "@corvane/client-sdk/hostProgram/bridge.ts";
import { WORKER_VARIABLES } from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { executionStatusMessages } from "@corvane/localization/messages/executionStatus.ts";
import type { Lease } from "./lease.ts";

/** The session setting with the agent's variables. If the requester refuses them, it works without. */
export async function environmentSettings(
  { environment, locale }: ExecutionAssignment,
  lease: Pick<Lease, "requestApproval">,
  bridgeUrl: string,
  signal: AbortSignal,
): Promise<Record<string, string>> {
  if (!environment) return {};
  const { references, needsApproval } = environment;
  if (needsApproval) {
    const question = formatMessage(executionStatusMessages["executionStatus.environmentApproval"], locale);
    const lines = Object.entries(references).map((pair) => pair.join("="));
    const { status } = await lease.requestApproval(
      ENVIRONMENT_ACTION,
      [question, ...lines].join("\n"),
      signal,
    );
    // Whatever isn't exactly APPROVED counts as a refusal.
    if (status !== "APPROVED") return {};
  }
  const response = await fetch(new URL(DESKTOP_ENVIRONMENT_PATH, bridgeUrl), {
    method: "POST",
    headers: { authorization: `Bearer ${process.env[WORKER_VARIABLES.bridgeToken]}` },
    body: JSON.stringify(references),
    signal,
  });
  if (!response.ok) throw new Error("EXECUTION_ENVIRONMENT_UNAVAILABLE");
  // The body is passed on as text, not parsed: {"KEY":"value"} becomes the string value of this
  // one variable.
  return { CORVANE_COMMAND_ENVIRONMENT: await response.text() };
}
