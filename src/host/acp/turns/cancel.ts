import { abortAgentRuns } from "../reverseRequests/activeRequests.ts";
import { ACP_CANCEL_GRACE_MS } from "../protocol.ts";
import type { AcpSession } from "../state.ts";
import { abort } from "../connection/termination.ts";
import { notify } from "../connection/wire.ts";

/**
 * Sends a cancel notification, which has no response. If its turn goes on all the same, the connection is
 * ended with everything that still works on it.
 */
export function cancel(session: AcpSession, reason?: DOMException): void {
  const { turn, sessionId } = session;
  session.cancellations += 1;
  abortAgentRuns(session, reason);
  if (turn) {
    turn.context = {
      ...turn.context,
      readConversationArchive: undefined,
      transcribeAudio: undefined,
      analyzeMedia: undefined,
    };
  }
  if (session.ended || sessionId === "") return;
  notify(session, "session/cancel", { sessionId });
  // Without a turn there is nothing that would have to end.
  if (!turn?.isSent) return;
  session.cancelWatchdog ??= setTimeout(() => {
    session.cancelWatchdog = undefined;
    void abort(session);
  }, ACP_CANCEL_GRACE_MS);
}
