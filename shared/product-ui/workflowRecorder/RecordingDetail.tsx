/*
 * Shows one recording with the actions its state allows, and owns the mutations that save,
 * analyze, publish and discard it. A live recording gets just the header with its controls; any
 * other gets the tabs for describing, analyzing and reviewing. Unsaved details and corrections to
 * the proposal live in two drafts, which the steps write and the mutations clear when they
 * succeed. Each mutation has the list of recordings reloaded, and the new state that arrives
 * through the `recording` prop then decides the step and the buttons.
 */
import {
  isWorkflowRecorderAnalysis,
  type WorkflowRecorderAnalysis,
} from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import type {
  WorkflowRecorderSession,
  WorkflowRecorderState,
} from "@corvane/client-sdk/workflowRecorder/recording.ts";
import { isWorkflowRecorderReplay } from "@corvane/client-sdk/workflowRecorder/semanticReplay.ts";
import Pause from "lucide-react/icons/pause";
import Play from "lucide-react/icons/play";
import Sparkles from "lucide-react/icons/sparkles";
import Square from "lucide-react/icons/square";
import Trash2 from "lucide-react/icons/trash-2";
import Video from "lucide-react/icons/video";
import { useEffect, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { PageHeader } from "../components/layout/Page.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../components/overlays/useConfirm.tsx";
import { readDraft, useDraft, writeDraft } from "../data/drafts.ts";
import { useInvalidate } from "../data/invalidation.ts";
import { useDraftMutation } from "../data/useDraftMutation.ts";
import { useMutation } from "../data/useMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { showAnalysisProgress, useAnalysisProgress } from "./analysisProgress.ts";
import { AnalyzeStep } from "./AnalyzeStep.tsx";
import { DescribeStep } from "./DescribeStep.tsx";
import { detailsSchema, dropDrafts, recordingDrafts, reviewSchema, type RecordingDetails } from "./drafts.ts";
import { PublishedProposal } from "./review/PublishedProposal.tsx";
import { ReviewStep } from "./review/ReviewStep.tsx";
import { StateBadge } from "./StateBadge.tsx";
import { RECORDER, type WorkflowRecorderActions } from "./types.ts";

type Step = "describe" | "analyze" | "review";

/**
 * States that are missing here, such as "ready" and "failed", have no step of their own: they open
 * on "analyze" while a run is being followed and on "describe" otherwise.
 */
const FIRST_STEP: Readonly<Partial<Record<WorkflowRecorderState, Step>>> = {
  analyzing: "analyze",
  review: "review",
  published: "review",
};

/**
 * Includes "processing", when capture has ended but there is nothing yet to describe or analyze.
 */
const isLive = ({ state }: WorkflowRecorderSession) =>
  state === "recording" || state === "paused" || state === "processing";

interface RecordingDetailProps {
  readonly actions: WorkflowRecorderActions;
  readonly recording: WorkflowRecorderSession;
  readonly draftScope: string;
  readonly onOpenSkill: (skillId: string) => void;
  readonly onConfigureModels: (() => void) | undefined;
  /**
   * Called after the recording has been discarded, so the parent can drop its selection.
   */
  readonly onDiscarded: () => void;
}

/** While it is recorded there is only this to do. */
function LiveControls({
  actions,
  recording: { id, state },
}: Pick<RecordingDetailProps, "actions" | "recording">) {
  const t = useTranslate();
  const options = { errors: actions.errorMessage, invalidates: [[RECORDER, "list"]] } as const;
  const pause = useMutation(actions.pause, options);
  const resume = useMutation(actions.resume, options);
  const stop = useMutation(actions.stop, options);
  const isPaused = state === "paused";
  // One button serves both commands, so its busy mark has to come from the mutation that fits the
  // current state.
  const toggle = isPaused ? resume : pause;
  // Covers the request to stop as well as the processing that follows it. Stop shows as busy
  // throughout, and pausing is disabled.
  const isBusy = state === "processing" || stop.isPending;
  return (
    <>
      <Button
        icon={isPaused ? Play : Pause}
        busy={toggle.isPending}
        disabled={isBusy}
        onClick={() => toggle.mutate(id)}
      >
        {t(isPaused ? "workflowRecorder.resume" : "workflowRecorder.pause")}
      </Button>
      <Button tone="primary" icon={Square} busy={isBusy} onClick={() => stop.mutate(id)}>
        {t("workflowRecorder.stop")}
      </Button>
    </>
  );
}

/** Give it the recording's id as its `key`. */
export function RecordingDetail({
  actions,
  recording,
  draftScope,
  onOpenSkill,
  onConfigureModels,
  onDiscarded,
}: RecordingDetailProps) {
  const t = useTranslate();
  const invalidate = useInvalidate();
  const confirmDeletion = useConfirmDeletion();
  const { id, title, state, publishedSkillId } = recording;
  const stage = useAnalysisProgress(id)?.stage;
  // The choice of a tab is stored with the state in which it was made and holds only while that
  // state lasts. If the user picks "describe" while "ready" and the state becomes "analyzing", the
  // two no longer match and FIRST_STEP leads to "analyze".
  const [chosen, setChosen] = useState<{ readonly step: Step; readonly state: WorkflowRecorderState }>();
  // Progress may still be there in its "completed" stage; that no longer counts as busy, so the
  // buttons come back.
  const isBusy = stage !== undefined && stage !== "completed";
  // Each new state leads on to its own step.
  const step =
    chosen?.state === state ? chosen.step : (FIRST_STEP[state] ?? (isBusy ? "analyze" : "describe"));

  // Computed once per mount. This is why the component needs the id as its key: with another
  // recording in the same instance, the texts would go into the wrong drafts.
  const [drafts] = useState(() => recordingDrafts(draftScope, id));
  const corrected = useDraft(drafts.review, reviewSchema);
  // The user's corrections come before the stored proposal until it is published. From then on the
  // stored one is shown, even if a draft is left over.
  const analysis = state === "published" ? recording.analysis : (corrected ?? recording.analysis);

  const options = { errors: actions.errorMessage, invalidates: [[RECORDER, "list"]] } as const;
  // Used by the form and by `analyze`. The draft is cleared only on success, so a failed save
  // loses none of the text.
  const save = useDraftMutation(
    drafts.details,
    (details: RecordingDetails) =>
      actions.updateDetails(id, details.title, details.objective, details.notes, details.transcript),
    {
      ...options,
      successMessage: t("workflowRecorder.saved"),
      onSuccess: () => writeDraft(drafts.details, undefined),
    },
  );
  const analyze = useMutation(
    async (includeFrames: boolean) => {
      // The agent reads what is stored.
      const details = readDraft(drafts.details, detailsSchema);
      // Unsaved details are stored first. If that yields nothing, the run is not started, and
      // undefined tells onSuccess that there was no analysis. Without a draft the run starts
      // directly.
      if (details && !(await save.run(details))) return undefined;
      // Reports pass through showAnalysisProgress under this id, which is where
      // useAnalysisProgress gets the stage for this component and for AnalyzeStep.
      return showAnalysisProgress(id, (report) => actions.analyze(id, includeFrames, report));
    },
    {
      ...options,
      onSuccess(analyzed) {
        // To the mutation, an attempt that ended at the save has also succeeded. Without this
        // check it would announce an analysis and delete the corrections.
        if (!analyzed) return;
        // A replay is also a result, but it is announced with a warning in place of the success
        // message.
        if (analyzed.analysis && isWorkflowRecorderReplay(analyzed.analysis))
          productToast.warning(t("workflowRecorder.review.replay"));
        else productToast.success(t("workflowRecorder.notice.analyzed"));
        // The corrections belong to the previous proposal and would otherwise be shown instead of
        // the new one.
        writeDraft(drafts.review, undefined);
      },
    },
  );
  // Publishes the proposal as it is shown, corrections included, because the button passes
  // `analysis`. The review draft is cleared only on success, so a failed attempt can be repeated.
  const publish = useDraftMutation(
    drafts.review,
    (proposal: WorkflowRecorderAnalysis) => actions.publish(id, proposal),
    {
      ...options,
      successMessage: t("workflowRecorder.published"),
      onSuccess: () => writeDraft(drafts.review, undefined),
    },
  );
  const discard = useMutation(actions.discard, {
    ...options,
    onSuccess() {
      // Both drafts go with the recording; nothing else would remove them once it is gone. On
      // failure they stay.
      dropDrafts(drafts);
      onDiscarded();
    },
  });

  async function askToDiscard(): Promise<void> {
    // The extra text about analyses appears only if a session has studied this recording.
    const analyses = recording.analysisWorkbenchSessionId && t("workflowRecorder.discardAnalyses");
    if (await confirmDeletion(t("workflowRecorder.discardNamed", { title }), analyses)) discard.mutate(id);
  }

  // The host has named the run by the time that the agent begins.
  useEffect(() => {
    // The reload brings in the run's session id and the "analyzing" state, without which
    // AnalyzeStep can offer neither the stop button nor the permission requests.
    if (stage === "modelAnalyzing") void invalidate([RECORDER, "list"]);
  }, [stage, invalidate]);

  // The buttons follow the stored state and, for the most part, also wait until no run is being
  // followed. Publishing needs the "review" state and a proposal that passes
  // isWorkflowRecorderAnalysis; a replay or incomplete correction that fails this check leaves the
  // button disabled. The analyze button starts no run, it merely opens that step.
  const header = (
    <PageHeader
      title={title}
      meta={<StateBadge recording={recording} />}
      actions={
        <>
          {isLive(recording) && <LiveControls actions={actions} recording={recording} />}
          {state === "review" && analysis && !isBusy && (
            <Button
              tone="primary"
              className="whitespace-nowrap"
              busy={publish.isPending}
              disabled={!isWorkflowRecorderAnalysis(analysis)}
              onClick={() => publish.mutate(analysis)}
            >
              {t("workflowRecorder.publish")}
            </Button>
          )}
          {(state === "ready" || state === "failed") && step === "describe" && !isBusy && (
            <Button tone="primary" icon={Sparkles} onClick={() => setChosen({ step: "analyze", state })}>
              {t("workflowRecorder.analyze")}
            </Button>
          )}
          {publishedSkillId !== undefined && (
            <Button tone="primary" onClick={() => onOpenSkill(publishedSkillId)}>
              {t("workflowRecorder.openSkill")}
            </Button>
          )}
          {state !== "processing" && state !== "analyzing" && !isBusy && (
            <ActionMenu size="default" busy={discard.isPending}>
              <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void askToDiscard()}>
                {t("workflowRecorder.discard")}
              </DropdownMenuItem>
            </ActionMenu>
          )}
        </>
      }
    />
  );
  // This return has to stay below all hooks, since React requires the same hooks in every render
  // and a recording stops being live while mounted.
  if (isLive(recording)) {
    return (
      <>
        {header}
        <EmptyState
          icon={Video}
          title={t(`workflowRecorder.state.${state}`)}
          description={t("workflowRecorder.recordingHint")}
        />
      </>
    );
  }
  // The proposal can be edited under the same conditions under which it can be published: in
  // "review" with no run going on. Otherwise PublishedProposal shows it, for example while a new
  // analysis is under way. Each edit writes the whole proposal to the review draft, which comes
  // back here as `analysis`.
  return (
    <>
      {header}
      <Tabs
        aria-label={title}
        value={step}
        onValueChange={(next) => setChosen({ step: next, state })}
        tabs={(["describe", "analyze", "review"] as const).map((value) => ({
          value,
          label: t(`workflowRecorder.step.${value}`),
          disabled: value === "analyze" && state === "published",
        }))}
      >
        {step === "describe" && <DescribeStep recording={recording} draftKey={drafts.details} save={save} />}
        {step === "analyze" && (
          <AnalyzeStep
            actions={actions}
            recording={recording}
            onAnalyze={analyze.mutate}
            onConfigureModels={onConfigureModels}
          />
        )}
        {step === "review" &&
          (!analysis ? (
            <EmptyState icon={Sparkles} title={t("workflowRecorder.review.none")} />
          ) : state === "review" && !isBusy ? (
            <ReviewStep analysis={analysis} onChange={(proposal) => writeDraft(drafts.review, proposal)} />
          ) : (
            <PublishedProposal analysis={analysis} />
          ))}
      </Tabs>
    </>
  );
}
