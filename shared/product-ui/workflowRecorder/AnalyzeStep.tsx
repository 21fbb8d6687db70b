/*
 * Shows the step in which a recording is analyzed, either as a form that starts a run or as the
 * progress of one. AnalyzeStep chooses between the two from the progress followed under the
 * recording's id and from the recording's stored state, so either alone is enough to show a run.
 * The form starts nothing itself: it hands the choice about frames to onAnalyze. While the model
 * is at work and the run's session id is known, RunningAnalysis adds a stop button and
 * RunPermissions, which polls for requests and answers them one at a time.
 */
import type { WorkflowRecorderSession } from "@corvane/client-sdk/workflowRecorder/recording.ts";
import Sparkles from "lucide-react/icons/sparkles";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { ProgressBar } from "../components/feedback/ProgressBar.tsx";
import { Switch } from "../components/forms/Switch.tsx";
import { PageBody } from "../components/layout/Page.tsx";
import { SettingsRow } from "../components/layout/Settings.tsx";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { PermissionRequestCard } from "../workbench/conversation/PermissionCard.tsx";
import { useAnalysisProgress, type AnalysisProgress } from "./analysisProgress.ts";
import { workflowRecorderErrorKey } from "./errors.ts";
import { RECORDER, type WorkflowRecorderActions } from "./types.ts";

const PERMISSION_POLL_MS = 2000;

interface RunProps {
  readonly actions: WorkflowRecorderActions;
  /** The workbench session that studies the recording. */
  readonly runId: string;
}

/** Nobody else would see what the run asks for. */
function RunPermissions({ actions, runId }: RunProps) {
  const t = useTranslate();
  // The query and the mutation share this key, so a decision makes the list of requests load again
  // without waiting for the next poll. With the run id in it, the requests of two runs stay apart.
  const key = [RECORDER, "permissions", runId] as const;
  const { data: requests = [] } = useQuery({
    key,
    load: () => actions.permissions(runId),
    pollMs: PERMISSION_POLL_MS,
  });
  const decide = useMutation(actions.decidePermission, { errors: actions.errorMessage, invalidates: [key] });
  // Requests are answered from the front of the list. With three pending, the first is shown and
  // `waiting` is 2; with none, `request` is undefined and nothing is rendered. The card is keyed
  // by request id, so the next request starts with a fresh card.
  const [request] = requests;
  return (
    request && (
      <>
        <p className="text-sm text-muted">{t("workflowRecorder.analyze.permissionHint")}</p>
        <PermissionRequestCard
          key={request.requestId}
          request={request}
          waiting={requests.length - 1}
          readers="own"
          resolving={decide.pendingInputs[0]?.optionId}
          onDecide={({ id }) =>
            decide.mutate({ sessionId: runId, requestId: request.requestId, optionId: id })
          }
        />
      </>
    )
  );
}

/**
 * `runId` may be absent here, unlike in RunPermissions: progress can be shown before the session
 * that does the work is known. The bar takes a fraction, so a percent of 55 is passed as 0.55.
 */
function RunningAnalysis({
  actions,
  runId,
  progress: { stage, percent },
}: Partial<RunProps> & Pick<RunProps, "actions"> & { readonly progress: AnalysisProgress }) {
  const t = useTranslate();
  const stop = useMutation(actions.stopRun, { errors: actions.errorMessage });
  const label = t(`workflowRecorder.stage.${stage}`);
  // Both conditions are needed: stopping and permissions work on the session id, and they are
  // offered in the model stage alone. The test for undefined also narrows `runId` to a string
  // wherever this flag is checked.
  const isStoppable = runId !== undefined && stage === "modelAnalyzing";
  return (
    <>
      <div role="status" className="rounded-lg border border-line p-4">
        <div className="mb-3 flex min-h-8 flex-wrap items-center gap-3">
          <p className="grow font-medium whitespace-nowrap">{label}</p>
          {isStoppable && (
            <Button busy={stop.isPending} onClick={() => stop.mutate(runId)}>
              {t("workflowRecorder.analyze.cancel")}
            </Button>
          )}
        </div>
        <ProgressBar aria-label={label} value={percent / 100} />
      </div>
      {isStoppable && <RunPermissions actions={actions} runId={runId} />}
    </>
  );
}

interface AnalyzeStepProps {
  readonly actions: WorkflowRecorderActions;
  readonly recording: WorkflowRecorderSession;
  readonly onAnalyze: (includeFrames: boolean) => void;
  /**
   * When undefined, the warning about the model appears without a button.
   */
  readonly onConfigureModels: (() => void) | undefined;
}

export function AnalyzeStep({ actions, recording, onAnalyze, onConfigureModels }: AnalyzeStepProps) {
  const t = useTranslate();
  const { id, frameCount, state, analysis, analysisWorkbenchSessionId } = recording;
  const progress = useAnalysisProgress(id);
  // This keeps the user's wish, which is not always what can be done; `includeFrames` below is
  // what counts.
  const [wantsFrames, setWantsFrames] = useState(true);
  // A recording without frames gives false whatever the wish, so the switch is off and disabled,
  // and onAnalyze and the model check both receive false.
  const includeFrames = wantsFrames && frameCount > 0;
  // The answer may differ with and without frames, so the flag is part of the key and flipping the
  // switch asks again. No answer counts as fresh, and nothing is asked while progress is being
  // followed. An error here warns but does not disable the button that starts the analysis.
  const model = useQuery({
    key: [RECORDER, "model", includeFrames],
    load: () => actions.checkModel(includeFrames),
    enabled: !progress,
    staleMs: 0,
  });
  // The stored state covers a run that has no progress here: it is then shown in the model stage
  // at 55 percent. The session id is passed on in this state alone, so an id left on a recording
  // in another state offers nothing to stop.
  const isAnalyzing = state === "analyzing";
  return (
    <PageBody narrow className="[&>div]:gap-4">
      {progress || isAnalyzing ? (
        <RunningAnalysis
          actions={actions}
          progress={progress ?? { stage: "modelAnalyzing", percent: 55 }}
          {...(isAnalyzing && analysisWorkbenchSessionId && { runId: analysisWorkbenchSessionId })}
        />
      ) : (
        <>
          <p>{t("workflowRecorder.analyze.description")}</p>
          {recording.failureCode !== undefined && state === "ready" && (
            <Alert tone="warning">{t(workflowRecorderErrorKey(new Error(recording.failureCode)))}</Alert>
          )}
          {model.error !== undefined && (
            <Alert
              tone="warning"
              action={
                onConfigureModels && (
                  <Button size="compact" onClick={onConfigureModels}>
                    {t("workflowRecorder.configureModels")}
                  </Button>
                )
              }
            >
              {actions.errorMessage(model.error)}
            </Alert>
          )}
          <div className="rounded-lg border border-line">
            <SettingsRow
              label={t("workflowRecorder.analyze.frames")}
              description={t(
                frameCount > 0 ? "workflowRecorder.analyze.framesHint" : "workflowRecorder.analyze.noFrames",
              )}
            >
              <Switch disabled={frameCount === 0} checked={includeFrames} onCheckedChange={setWantsFrames} />
            </SettingsRow>
          </div>
          <div className="flex items-center gap-3">
            <Button
              tone={analysis ? "secondary" : "primary"}
              icon={Sparkles}
              onClick={() => onAnalyze(includeFrames)}
            >
              {t(analysis ? "workflowRecorder.analyze.again" : "workflowRecorder.analyze")}
            </Button>
            {analysis && <p className="text-sm text-muted">{t("workflowRecorder.analyze.againHint")}</p>}
          </div>
        </>
      )}
    </PageBody>
  );
}
