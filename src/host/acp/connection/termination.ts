import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { waitFor } from "../../../shared/async/waitFor.ts";
import { hasEnded, stopProcessTree } from "../../processes/stopTree.ts";
import { abortAgentRuns, abortCloudAttachmentDeliveries } from "../reverseRequests/activeRequests.ts";
import { denyAllPermissions } from "../reverseRequests/permissions.ts";
import { ACP_CLOSE_REQUEST_TIMEOUT_MS, ACP_END_WAIT_MS } from "../protocol.ts";
import type { AcpSession } from "../state.ts";
import { closeAcpChannel, isSharedRuntimeChannel } from "./transport.ts";
import { endTodayHomeTurn } from "../turns/todayHomeTurns.ts";
import { rejectPending, request } from "./wire.ts";

/** Ends a connection that can't go on. Nobody else would: an idle session has no caller. */
export function fail(session: AcpSession, failure: Error): void {
  if (session.ended || session.failing) return;
  session.failing = true;
  session.closing = true;
  abortAgentRuns(session);
  rejectPending(session, failure);
  denyAllPermissions(session);
  void abort(session);
}

/** The error for requests still pending when the connection closed. */
function endFailure(session: AcpSession, code: number | null): Error {
  const rest = session.lines.rest + session.stdoutDecoder.end();
  if (rest.trim() !== "") return new Error("WORKBENCH_ACP_TRUNCATED_MESSAGE");
  const diagnostic = toPlainText(session.stderrTail).trim();
  return new Error(`WORKBENCH_ACP_PROCESS_EXIT_${code ?? 1}${diagnostic && `: ${diagnostic}`}`);
}

/** Runs after the caller has returned. What comes of it is nobody's concern. */
async function runLater(action: () => unknown): Promise<void> {
  await Promise.resolve();
  try {
    await action();
  } catch {
    // The session has ended all the same.
  }
}

/** The connection is closed: notifies everything still waiting on it. */
export function finish(session: AcpSession, code: number | null = null): void {
  endTodayHomeTurn(session);
  if (session.ended) return;
  session.ended = true;
  abortAgentRuns(session);
  session.cloudPromptEchoes.clear();
  clearTimeout(session.cancelWatchdog);
  rejectPending(session, endFailure(session, code));
  session.permissions.clear();
  session.updates.close();
  session.closed.resolve();
  const { personalSkillInstaller } = session.agentExecutionHost ?? {};
  const scopeId = session.personalSkillMaterializationScopeId;
  session.personalSkillCleanupTask = runLater(() =>
    personalSkillInstaller?.releasePersonalMaterializations?.(scopeId),
  );
  void runLater(session.onEnded);
}

/** Ends the connection by force. All callers share one ending, which begins after the first has returned. */
export function abort(session: AcpSession): Promise<void> {
  if (session.ended) return Promise.resolve();
  session.terminationTask ??= Promise.resolve()
    .then(() => terminateProcess(session))
    .catch(() => finish(session));
  return session.terminationTask;
}

async function terminateProcess(session: AcpSession): Promise<void> {
  if (session.ended) return;
  const { child, closed } = session;
  session.closing = true;
  denyAllPermissions(session);
  if (isSharedRuntimeChannel(child)) {
    // What ignores a cancel may be a tool that nobody knows of: no part of the runtime can be trusted.
    // A channel that has ended leaves none behind, and the runtime may be another one by now.
    if (!hasEnded(child)) child.corvaneTerminateRuntime();
  } else {
    child.stdin.end();
    void stopProcessTree(child, ACP_END_WAIT_MS);
  }
  if (!(await waitFor(closed.promise, 2 * ACP_END_WAIT_MS))) finish(session);
}

/** Ends the session in peace, and by force when the agent doesn't let it. */
export async function close(session: AcpSession): Promise<void> {
  abortCloudAttachmentDeliveries(session);
  if (!session.ended) {
    if (!session.closing) await closeInPeace(session);
    if (!(await waitFor(session.closed.promise, ACP_END_WAIT_MS))) await abort(session);
  }
  await session.personalSkillCleanupTask;
}

async function closeInPeace(session: AcpSession): Promise<void> {
  const { sessionId } = session;
  session.closing = true;
  denyAllPermissions(session);
  if (sessionId !== "") {
    const limit = { milliseconds: ACP_CLOSE_REQUEST_TIMEOUT_MS };
    await request(session, "session/close", { sessionId }, limit).catch(() => undefined);
  }
  closeAcpChannel(session.child);
}
