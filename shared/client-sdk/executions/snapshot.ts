import type { ControlPlaneClient } from "../controlPlane/client.ts";
import type { ExecutionMessage, ExecutionRecord } from "./records.ts";

/** An execution with exactly the messages that it had in that state, as far as they come after `afterSeq`. */
export async function loadAgentExecutionSnapshotWithClient(
  client: Pick<ControlPlaneClient, "getExecutionV1" | "listExecutionMessagesV1">,
  tenantId: string,
  attemptId: string,
  afterSeq: number,
  accessToken: string,
): Promise<{ readonly execution: ExecutionRecord; readonly messages: readonly ExecutionMessage[] }> {
  const execution = await client.getExecutionV1(tenantId, attemptId, accessToken);
  const messages: ExecutionMessage[] = [];
  for (let seq = afterSeq; seq < execution.logVersion;) {
    const page = await client.listExecutionMessagesV1(tenantId, attemptId, seq, accessToken);
    messages.push(...page.messages.filter((message) => message.seq <= execution.logVersion));
    seq = page.messages.at(-1)?.seq ?? Infinity;
  }
  return { execution, messages };
}
