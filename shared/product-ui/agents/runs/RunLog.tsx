/*
 * Follows one execution and draws its log. The caller supplies loadAfter, which fetches what comes
 * after a given sequence number; useRunProgress adds that to the messages it holds and returns the
 * full list as query state, which RunLog renders. Loads are repeated on execution events, and by
 * polling until the state is terminal.
 */
import type { AgentTestSnapshot } from "@corvane/client-sdk/agents/pageData.ts";
import { isTerminalExecutionState, type ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import { linkedArtifacts } from "@corvane/client-sdk/workItems/delegationArtifacts.ts";
import { useRef, useState } from "react";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { useQuery, type AsyncState } from "../../data/useQuery.ts";
import { ExecutionLog } from "../../executions/ExecutionLog.tsx";
import { QueueNotice } from "../../executions/QueueNotice.tsx";
import { AGENTS, useAgentsScreen } from "../context.ts";

/** In case events are lost. */
const POLL_MS = 3000;

type Progress = Pick<
  AgentTestSnapshot,
  | "state"
  | "waitsForModel"
  | "awaySince"
  | "omissions"
  | "messages"
  | "failureMessage"
  | "queueReason"
  | "computer"
>;

/** Follows one execution, reading only the messages that it does not hold yet. Key its component by the attempt. */
export function useRunProgress(
  attemptId: string,
  loadAfter: (afterSeq: number) => Promise<Progress>,
  version?: string,
) {
  const { onExecutionChanges } = useAgentsScreen();
  // Kept outside the query data so that overlapping loads add to one list, and a new version in
  // the key does not fetch the whole log again.
  const known = useRef<readonly ExecutionMessage[]>([]);
  const [hasEnded, setEnded] = useState(false);
  return useQuery({
    key: [AGENTS, "run", attemptId, version],
    async load() {
      const progress = await loadAfter(known.current.at(-1)?.seq ?? 0);
      // Another load may have added some meanwhile.
      const lastSeq = known.current.at(-1)?.seq ?? 0;
      // Suppose two loads both start after seq 5 and the first adds 6 and 7. When the second
      // returns 6, 7 and 8, lastSeq is 7 and only 8 is added. This relies on messages arriving in
      // ascending seq order.
      known.current = [...known.current, ...progress.messages.filter(({ seq }) => seq > lastSeq)];
      // A terminal state turns polling off, and a later load that reports a non-terminal one turns
      // it on again.
      setEnded(isTerminalExecutionState(progress.state));
      return { ...progress, messages: known.current };
    },
    keepPrevious: true,
    invalidateOn: [onExecutionChanges(attemptId)],
    pollMs: !hasEnded && POLL_MS,
  });
}

export function RunLog({
  workItemId,
  progress,
}: {
  readonly workItemId?: string | undefined;
  readonly progress: AsyncState<Progress>;
}) {
  const { renderPendingInput } = useAgentsScreen();
  // Files are taken from the last final response; without one, the empty text stands in. The
  // failure message is shown only when the log has no ERROR message, so that a failure is not
  // reported twice.
  return (
    <AsyncView
      query={progress}
      errors={{ fallback: "agents.test.loadFailed" }}
      skeleton={<Skeleton className="w-1/2" />}
    >
      {({ state, messages, omissions, failureMessage, queueReason, computer }) => (
        <div className="grid min-w-0 gap-3 *:min-w-0">
          <QueueNotice execution={{ queueReason, computer }} />
          <ExecutionLog
            showFinalResponse
            messages={messages}
            live={state === "RUNNING"}
            omissions={omissions}
            files={linkedArtifacts(messages.findLast(({ kind }) => kind === "FINAL_RESPONSE")?.content ?? "")}
          />
          {state.startsWith("AWAITING_") && renderPendingInput(messages, workItemId)}
          {failureMessage && !messages.some(({ kind }) => kind === "ERROR") && (
            <Alert>{failureMessage}</Alert>
          )}
        </div>
      )}
    </AsyncView>
  );
}
