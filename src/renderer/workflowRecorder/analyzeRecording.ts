/*
 * Has an agent run turn a recording into a proposal and sees to it that a failed run costs as
 * little as possible. `analyzeRecording` picks model and directory, stages the evidence, starts
 * the run and ties it to the recording; `resumeAnalysis` finds a run that is already tied to it.
 * Both then hand over to `finishAnalysis`, which waits, parses and saves, or falls back. Progress
 * is reported along the way, and errors reach the caller unless the recorded actions could be
 * saved instead.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isWorkspaceModelProvider } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { WorkflowRecorderAnalysis } from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import { parseWorkflowRecorderAnalysis } from "@corvane/client-sdk/workflowRecorder/answer.ts";
import { buildWorkflowRecorderAnalysisPrompt } from "@corvane/client-sdk/workflowRecorder/prompt.ts";
import type {
  WorkflowRecorderAnalysisEvidence,
  WorkflowRecorderSession,
} from "@corvane/client-sdk/workflowRecorder/recording.ts";
import {
  buildWorkflowRecorderSemanticReplayFallback,
  isWorkflowRecorderReplay,
} from "@corvane/client-sdk/workflowRecorder/semanticReplay.ts";
import type { Locale } from "@corvane/localization";
import type { ReportAnalysisProgress } from "@corvane/product-ui/workflowRecorder/analysisProgress.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { SUCCESS_STATES, waitForAnalysis } from "./waitForAnalysis.ts";

const ANALYSIS_TIMEOUT_MS = 300_000;
const ANALYSIS_FRAME_TIMEOUT_EXTENSION_MS = 10_000;
const ANALYSIS_MAX_TIMEOUT_MS = 420_000;
/** The host sends no more key frames to an analysis. */
const MAX_FRAMES = 8;

export type AnalysisBridge = Pick<
  DesktopBridgeApi,
  "directories" | "modelProviders" | "workbench" | "workflowRecorder"
>;

interface AnalysisContext {
  readonly bridge: AnalysisBridge;
  readonly workspaceId: string;
  /** As it was before the analysis. */
  readonly recording: WorkflowRecorderSession;
  readonly onProgress: ReportAnalysisProgress;
  readonly locale: Locale;
}

const ignore = () => undefined;

export const analysisPurpose = (usesFrames: boolean) =>
  usesFrames ? "WORKSPACE_VISION" : "WORKSPACE_UTILITY";

/**
 * Each frame adds 10 seconds to the 300: the 8 that are sent at most give 380. The upper bound of
 * 420 would be reached at 12.
 */
const allowedTime = (frames: number) =>
  Math.min(ANALYSIS_MAX_TIMEOUT_MS, ANALYSIS_TIMEOUT_MS + frames * ANALYSIS_FRAME_TIMEOUT_EXTENSION_MS);

/**
 * The last message marked as final wins. Without one the last that wasn't discarded is taken, even
 * a commentary, and with no message at all the answer is empty.
 */
function readAnswer(history: readonly StructuredHistoryEntry[]): string {
  const messages = history.filter((entry) => entry.kind === "agent-message");
  const answer =
    messages.findLast(({ messagePhase }) => messagePhase === "final_answer") ??
    messages.findLast(({ messagePhase }) => messagePhase !== "discarded");
  return answer?.text.trim() ?? "";
}

/**
 * Waits for the run and saves what it proposes. Without a usable proposal the one from before stays, or
 * else the recorded actions become the proposal.
 */
async function finishAnalysis(
  { bridge: { workbench, workflowRecorder }, workspaceId, recording, onProgress, locale }: AnalysisContext,
  run: StoredWorkbenchSession,
  frames: number,
  loadEvidence: () => Promise<WorkflowRecorderAnalysisEvidence>,
): Promise<WorkflowRecorderSession> {
  // Lives outside the `try` so that the fallback and the stored failure can keep the raw answer.
  // It stays empty if the run fails before its history is read.
  let answer = "";
  const save = (analysis: WorkflowRecorderAnalysis, rawResponse: string) => {
    onProgress({ stage: "savingResult", percent: 98 });
    return workflowRecorder.saveAnalysis(workspaceId, recording.id, analysis, rawResponse);
  };
  try {
    onProgress({ stage: "modelAnalyzing", percent: 55 });
    const ended = await waitForAnalysis(workbench, workspaceId, run, onProgress, allowedTime(frames));
    // A run can also end by failing or being cancelled. Throwing sends these the same way as an
    // answer that can't be parsed.
    if (!SUCCESS_STATES.has(ended.state)) throw new Error("WORKFLOW_RECORDER_ANALYSIS_FAILED");
    onProgress({ stage: "parsingResult", percent: 90 });
    answer = readAnswer(await workbench.history(run.id));
    onProgress({ stage: "parsingResult", percent: 95 });
    // The `await` matters: without it a failed save would leave the function past the `catch`
    // below, and nothing would be kept or marked as failed.
    return await save(parseWorkflowRecorderAnalysis(answer), answer);
  } catch (failure) {
    const isTimeout = failureText(failure).includes("TIMEOUT");
    // Or a retry would leave two runs going.
    if (isTimeout) await workbench.stop(run.id).catch(ignore);
    const earlier = recording.analysis;
    // A replay built from the actions doesn't count as an earlier proposal; it is built anew
    // instead.
    const keepsEarlier = earlier !== undefined && !isWorkflowRecorderReplay(earlier);
    try {
      if (keepsEarlier) {
        // Saved with its own raw answer, not the new one. There is no return here, so the code
        // goes on to report the failure, whereas a saved replay ends the analysis as a success.
        await save(earlier, recording.analysisRawResponse ?? "");
      } else {
        // Loaded only when needed: a fresh analysis has it at hand, but a resumed one must
        // interrupt the analysis to get it.
        const { session, events } = await loadEvidence();
        const replay = buildWorkflowRecorderSemanticReplayFallback(session, events, locale);
        if (replay) {
          onProgress({ stage: "parsingResult", percent: 95 });
          return await save(replay, answer);
        }
      }
    } catch (error) {
      // An error of the fallback is only logged, so that the caller gets the failure that led
      // here.
      console.error("WORKFLOW_RECORDER_SEMANTIC_REPLAY_FALLBACK_FAILED", error);
    }
    // Only a recording that is still being analysed takes it.
    const code = `WORKFLOW_RECORDER_ANALYSIS_${isTimeout ? "TIMEOUT" : "FAILED"}`;
    await workflowRecorder.failAnalysis(workspaceId, recording.id, code, answer).catch(ignore);
    throw failure;
  }
}

/** Has an agent turn a recording into the proposal of a skill. */
export async function analyzeRecording(
  bridge: AnalysisBridge,
  workspaceId: string,
  recordingId: string,
  includeFrames: boolean,
  onProgress: ReportAnalysisProgress,
  locale: Locale,
): Promise<WorkflowRecorderSession> {
  const { directories, modelProviders, workbench, workflowRecorder } = bridge;
  onProgress({ stage: "preparing", percent: 5 });
  const recording = (await workflowRecorder.list(workspaceId)).find(({ id }) => id === recordingId);
  if (!recording) throw new Error("WORKFLOW_RECORDER_SESSION_NOT_FOUND");
  // The model for images is asked for only if frames are wanted and the recording has some.
  const purpose = analysisPurpose(includeFrames && recording.frames.length > 0);
  const { provider, model } = await modelProviders.resolvePurpose(workspaceId, purpose);
  if (!isWorkspaceModelProvider(provider)) throw new Error("MODEL_PURPOSE_NOT_AVAILABLE");
  const directory = await directories.pick();
  // Model and directory are settled before anything is staged or started, so leaving here needs no
  // cleanup.
  if (!directory) throw new Error("WORKFLOW_RECORDER_DIRECTORY_SELECTION_CANCELLED");
  const place = { workspaceId, directory: directory.path, directoryBookmark: directory.bookmark };

  onProgress({ stage: "preparingEvidence", percent: 15 });
  const evidence = await workflowRecorder.prepareAnalysis(workspaceId, recordingId, includeFrames);
  onProgress({ stage: "uploadingEvidence", percent: 30 });
  const staged = await workbench.stageAttachments({ ...place, files: evidence.files });

  onProgress({ stage: "startingModel", percent: 45 });
  const attachmentIds = staged.map(({ id }) => id);
  // Declared outside the `try` so that the `catch` can tell a run that never started from one that
  // started but couldn't be tied to the recording. Only the latter has to be stopped.
  let run: StoredWorkbenchSession | undefined;
  try {
    run = await workbench.run({
      ...place,
      prompt: buildWorkflowRecorderAnalysisPrompt(locale),
      userText: "",
      mode: "DEFAULT",
      approvalPolicy: "on-request",
      model: { provider, model },
      attachmentIds,
    });
    await workflowRecorder.beginAnalysis(workspaceId, recordingId, run.id);
  } catch (failure) {
    if (run) await workbench.stop(run.id).catch(ignore);
    // The recording doesn't know of them, and couldn't take them along.
    await workbench.discardAttachments({ ...place, attachmentIds }).catch(ignore);
    throw failure;
  }
  // Counts the images that were really handed out, not the frames recorded, since only these
  // lengthen the wait.
  const frames = evidence.files.filter(({ mediaType }) => mediaType.startsWith("image/")).length;
  const context = { bridge, workspaceId, recording, onProgress, locale };
  return finishAnalysis(context, run, frames, async () => evidence);
}

/** Goes on with an analysis that the page was waiting for when it was reloaded. */
export async function resumeAnalysis(
  bridge: AnalysisBridge,
  workspaceId: string,
  recording: WorkflowRecorderSession,
  onProgress: ReportAnalysisProgress,
  locale: Locale,
): Promise<WorkflowRecorderSession> {
  const { workbench, workflowRecorder } = bridge;
  const { id, analysisWorkbenchSessionId: runId = "" } = recording;
  // Stores no answer, as none has been read at this point.
  const fail = () => workflowRecorder.failAnalysis(workspaceId, id, "WORKFLOW_RECORDER_ANALYSIS_FAILED");
  const run = (await workbench.list(workspaceId, runId)).find((each) => each.id === runId);
  // A run that is gone is no error for the caller, who gets the recording back as the host returns
  // it after marking the failure.
  if (!run) return fail();
  // The files that were sent aren't at hand after a reload, so their number is estimated: 20
  // recorded frames count as 8.
  const frames = Math.min(MAX_FRAMES, recording.frames.length);
  return finishAnalysis({ bridge, workspaceId, recording, onProgress, locale }, run, frames, async () => {
    // Evidence is given out only between two analyses.
    await fail();
    // Without frames, because the replay is built from the session and its events alone.
    const evidence = await workflowRecorder.prepareAnalysis(workspaceId, id, false);
    // Reopened under the same run, since what follows, a saved replay or a stored failure, belongs
    // to an analysis that is under way.
    await workflowRecorder.beginAnalysis(workspaceId, id, runId);
    return evidence;
  });
}
