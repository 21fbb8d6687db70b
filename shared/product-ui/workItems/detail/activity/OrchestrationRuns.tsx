import { isFinishedRunStatus, runExecutionState } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { WorkOrchestrationRun } from "@corvane/client-sdk/workItems/collaboration.ts";
import {
  linkedArtifacts,
  resultTextWithoutFiles,
} from "@corvane/client-sdk/workItems/delegationArtifacts.ts";
import ListTree from "lucide-react/icons/list-tree";
import Workflow from "lucide-react/icons/workflow";
import { useEffect, useState } from "react";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { OrchestrationStateBadge } from "../../../executions/ExecutionStateBadge.tsx";
import { Omissions } from "../../../executions/Omissions.tsx";
import { ResultValueView } from "../../../executions/ResultValueView.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { OrchestrationRunDetails } from "../../../orchestrations/runs/lazyRunDetails.ts";
import { useWorkItemPorts } from "../ports.ts";
import { useDetailScope } from "../scope.ts";

function OrchestrationRun({
  run,
  commentId,
}: {
  readonly run: WorkOrchestrationRun;
  readonly commentId: string | undefined;
}) {
  const t = useTranslate();
  const { subscribeOrchestrationEvents } = useWorkItemPorts();
  const [isOpen, setOpen] = useState(false);
  const { collaboration } = useDetailScope();
  const { runId, status, completedNodeCount: done, nodeCount: total } = run;
  const followedId = isFinishedRunStatus(status) ? undefined : runId;
  useEffect(() => {
    if (!followedId) return;
    return subscribeOrchestrationEvents({ type: "orchestration_run", id: followedId }, () =>
      collaboration.refreshComment(commentId),
    );
  }, [followedId, commentId, subscribeOrchestrationEvents, collaboration]);
  const result = run.outputPayload ?? run.resultSummary;
  return (
    <div className="grid grid-cols-1 gap-2 rounded-lg border border-line px-3 py-2">
      <p className="flex items-center gap-2 text-sm">
        <Workflow aria-hidden="true" className="size-4 text-muted" />
        <span className="grow">{t("work.collaboration.orchestrationRun", { done, total })}</span>
        <OrchestrationStateBadge state={run.executionState ?? runExecutionState(status)} />
        {runId && (
          <IconButton
            size="compact"
            icon={ListTree}
            label={t("orchestration.run.details")}
            onClick={() => setOpen(true)}
          />
        )}
      </p>
      {run.errorMessage && <p className="text-sm text-danger-ink">{run.errorMessage}</p>}
      {result && <ResultValueView value={resultTextWithoutFiles(result, linkedArtifacts(result))} />}
      <Omissions omissions={run.omissions} />
      {isOpen && runId && <OrchestrationRunDetails runId={runId} onClose={() => setOpen(false)} />}
    </div>
  );
}

export const OrchestrationRuns = ({
  runs = [],
  commentId,
}: {
  readonly runs: readonly WorkOrchestrationRun[] | undefined;
  readonly commentId?: string;
}) =>
  runs.map((run) => (
    <OrchestrationRun key={run.runId ?? run.orchestrationId} run={run} commentId={commentId} />
  ));
