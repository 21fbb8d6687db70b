import {
  WorkbenchUiRequestBroker,
  type WorkbenchUiCommand,
  type WorkbenchUiRequest,
  type WorkbenchUiResult,
} from "@corvane/client-sdk/workbench/ui.ts";
import type { WorkbenchEngine } from "../engine/state.ts";

/** Hands an agent's screen command to the page, which learns of it from the `ui` change. */
export async function requestUi(
  engine: WorkbenchEngine,
  sessionId: string,
  command: WorkbenchUiCommand,
  signal: AbortSignal,
): Promise<WorkbenchUiResult> {
  const session = await engine.records.require(sessionId);
  const broker = engine.uiRequests.get(sessionId) ?? new WorkbenchUiRequestBroker();
  engine.uiRequests.set(sessionId, broker);
  try {
    const { response } = broker.register(command, signal);
    engine.changes.publishChange(session.head, ["ui"]);
    return await response;
  } finally {
    if (broker.pending().length === 0 && engine.uiRequests.get(sessionId) === broker)
      engine.uiRequests.delete(sessionId);
  }
}

export async function pendingUiRequests(
  engine: WorkbenchEngine,
  sessionId: string,
): Promise<WorkbenchUiRequest[]> {
  await engine.records.requireSummary(sessionId);
  return engine.uiRequests.get(sessionId)?.pending() ?? [];
}

export async function resolveUiRequest(
  engine: WorkbenchEngine,
  sessionId: string,
  requestId: string,
  result: WorkbenchUiResult,
): Promise<void> {
  await engine.records.requireSummary(sessionId);
  const broker = engine.uiRequests.get(sessionId);
  if (!broker) throw new Error("WORKBENCH_UI_REQUEST_EXPIRED");
  broker.resolve(requestId, result);
}
