/*
 * Lists the recordings beside the details of one of them and opens the dialog that starts a new
 * one. The list query feeds everything: from its data come the selection, the polling rate and
 * whether a new recording may start. While some recording is still changing, the list is polled. A
 * recording that is stored as being analyzed but is not followed here is picked up again by an
 * effect, which reloads the list when the wait ends.
 */
import type { WorkflowRecorderSession } from "@corvane/client-sdk/workflowRecorder/recording.ts";
import Video from "lucide-react/icons/video";
import { useEffect, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { ListHeader } from "../components/layout/Page.tsx";
import { SplitView } from "../components/layout/SplitView.tsx";
import { ListRow } from "../components/lists/ListRow.tsx";
import { writeDraft } from "../data/drafts.ts";
import { useShownRecord } from "../components/lists/useShownRecord.ts";
import { useInvalidate } from "../data/invalidation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useStableCallback } from "../data/useStableCallback.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { isBeingAnalyzed, showAnalysisProgress } from "./analysisProgress.ts";
import { recordingDrafts } from "./drafts.ts";
import { RecordingDetail } from "./RecordingDetail.tsx";
import { StartRecordingDialog } from "./StartRecordingDialog.tsx";
import { StateBadge } from "./StateBadge.tsx";
import { RECORDER, type Microphone, type WorkflowRecorderActions } from "./types.ts";

const LIST_WIDTH = 280;
/** Something may change without this page's doing, as from the floating window. */
const LIVE_POLL_MS = 3000;

/**
 * A paused recording still counts, because it can be resumed; the button for a new recording stays
 * disabled until it has ended.
 */
const isRecording = ({ state }: WorkflowRecorderSession) => state === "recording" || state === "paused";
/**
 * These states can change without a click on this page, so they are the ones that keep the list
 * polling.
 */
const isMoving = (recording: WorkflowRecorderSession) =>
  isRecording(recording) || recording.state === "processing" || recording.state === "analyzing";

interface ProductWorkflowRecorderPageProps {
  readonly actions: WorkflowRecorderActions;
  /** Names the account and the workspace, with which unsaved texts go. */
  readonly draftScope: string;
  readonly microphones: readonly Microphone[];
  readonly speechRecognitionAvailable: boolean;
  readonly onBack: () => void;
  readonly onOpenSkill: (skillId: string) => void;
  readonly onConfigureModels?: (() => void) | undefined;
}

export function ProductWorkflowRecorderPage({
  actions,
  draftScope,
  microphones,
  speechRecognitionAvailable,
  onBack,
  onOpenSkill,
  onConfigureModels,
}: ProductWorkflowRecorderPageProps) {
  const t = useTranslate();
  const format = useFormat();
  const invalidate = useInvalidate();
  // The user's explicit choice. Undefined does not mean an empty pane: a recording is still shown
  // if there is one, and SplitView is told "nothingChosen".
  const [selectedId, setSelectedId] = useState<string>();
  const [isStarting, setStarting] = useState(false);
  // Held in state because the query needs the interval before the data that decide it are
  // available.
  const [pollMs, setPollMs] = useState<number | false>(false);
  const recordings = useQuery({ key: [RECORDER, "list"], load: actions.list, pollMs });
  const all = recordings.data ?? [];
  const ids = all.map(({ id }) => id);
  // The chosen id is looked up among the listed ones first, so the id of a recording that has
  // since disappeared counts as no choice.
  const shown = useShownRecord({ chosenId: ids.find((id) => id === selectedId), ids });
  // Falls back to the first recording, so this is undefined only while the list is empty or not
  // loaded.
  const selected = all.find(({ id }) => id === shown.id) ?? all[0];

  const nextPollMs = all.some(isMoving) && LIVE_POLL_MS;
  // Setting state during rendering makes React render again at once with the new interval. The
  // comparison is essential, as without it this would loop. One paused recording turns false into
  // 3000; once nothing is moving it goes back to false.
  if (nextPollMs !== pollMs) setPollMs(nextPollMs);

  // A reload of the window ends the wait for an analysis, but not the analysis.
  const resume = useStableCallback(async (recording: WorkflowRecorderSession) => {
    try {
      // Following the run under the recording's id is what lets the detail view show its progress.
      await showAnalysisProgress(recording.id, (report) => actions.resumeAnalysis(recording, report));
      // Reached only if the analysis succeeded. Corrections made to an earlier proposal would
      // otherwise hide the new one; after a failure they are kept.
      writeDraft(recordingDrafts(draftScope, recording.id).review, undefined);
    } catch {
      // The recording says what became of it.
    } finally {
      // Runs after success and failure alike, since the outcome is read from the reloaded
      // recording.
      await invalidate([RECORDER, "list"]);
    }
  });
  // Stored as analyzing, yet not followed here. Only the first such recording is taken; others can
  // follow in later renders, once this one no longer matches.
  const abandoned = all.find(({ id, state }) => state === "analyzing" && !isBeingAnalyzed(id));
  useEffect(() => {
    // Checked again because the effect runs after the render, and by then something else may have
    // begun to follow the same run.
    if (abandoned && !isBeingAnalyzed(abandoned.id)) void resume(abandoned);
  }, [abandoned, resume]);

  // Used in the list's header when there are recordings and in the empty state when there are
  // none. It stays disabled until the list has loaded, as before that a running recording could
  // not be noticed.
  const record = (
    <Button
      tone="primary"
      icon={Video}
      disabled={recordings.data === undefined || all.some(isRecording)}
      onClick={() => setStarting(true)}
    >
      {t("workflowRecorder.record")}
    </Button>
  );
  const list = (
    <nav aria-label={t("workflowRecorder.title")} className="flex min-h-0 grow flex-col">
      <ListHeader
        title={t("workflowRecorder.recordings")}
        action={all.length > 0 && record}
        onBack={onBack}
      />
      <div className="flex min-h-0 grow flex-col overflow-y-auto px-2 pb-2">
        <AsyncView query={recordings} errors={actions.errorMessage} empty={null}>
          {(items) =>
            items.map((recording) => (
              <ListRow
                key={recording.id}
                title={recording.title}
                description={format.date(recording.createdAt)}
                meta={<StateBadge recording={recording} />}
                active={recording === selected}
                onOpen={() => setSelectedId(recording.id)}
              />
            ))
          }
        </AsyncView>
      </div>
    </nav>
  );
  // RecordingDetail is keyed by id, so the chosen step and the draft names of one recording never
  // carry over to another.
  return (
    <div data-slot="page" className="flex h-full min-h-0">
      <SplitView
        startWidth={LIST_WIDTH}
        start={list}
        {...(selected && {
          onBack: selectedId === undefined ? "nothingChosen" : () => setSelectedId(undefined),
        })}
      >
        {selected ? (
          <RecordingDetail
            key={selected.id}
            actions={actions}
            recording={selected}
            draftScope={draftScope}
            onOpenSkill={onOpenSkill}
            onConfigureModels={onConfigureModels}
            onDiscarded={() => setSelectedId(undefined)}
          />
        ) : (
          recordings.data && (
            <EmptyState
              icon={Video}
              title={t("workflowRecorder.empty")}
              description={t("workflowRecorder.emptyHint")}
              action={record}
            />
          )
        )}
      </SplitView>
      {isStarting && (
        <StartRecordingDialog
          actions={actions}
          microphones={microphones}
          speechRecognitionAvailable={speechRecognitionAvailable}
          onStarted={({ id }) => {
            // The list may not contain the new id yet. The choice is kept all the same and takes
            // effect once a reload brings the recording in.
            setSelectedId(id);
            setStarting(false);
          }}
          onClose={() => setStarting(false)}
        />
      )}
    </div>
  );
}
