import { rpcKey, type RpcId } from "../protocol.ts";
import type { AcpSession, RequestKind } from "../state.ts";

export function abortRequests(
  session: AcpSession,
  kinds: readonly RequestKind[],
  reason?: DOMException,
): void {
  for (const { kind, controller } of session.activeRequests) {
    if (kind && kinds.includes(kind)) controller.abort(reason);
  }
}

/** Everything that only makes sense while its turn runs. */
export const abortCloudAttachmentDeliveries = (session: AcpSession): void =>
  abortRequests(session, ["ui", "file"]);

export const abortAgentRuns = (session: AcpSession, reason?: DOMException): void =>
  abortRequests(session, ["ui", "file", "run"], reason);

const reasons = { file: "云端附件交付已取消。", run: "数字员工执行已收到新的引导。" } as const;

/** The agent cancels a request; it still gets a response. */
export function cancelRequest(session: AcpSession, id: RpcId): void {
  const key = rpcKey(id);
  for (const { key: activeKey, kind, controller } of session.activeRequests) {
    if (activeKey !== key || !kind || kind === "ui") continue;
    controller.abort(new DOMException(reasons[kind], "AbortError"));
  }
}

/** Waits until no request is left that the turn must not end without. */
export async function waitForAgentRunRequests(session: AcpSession): Promise<void> {
  while (!session.ended && session.agentRunTasks.size > 0) {
    await Promise.race([Promise.all(session.agentRunTasks), session.closed.promise]);
  }
}
