import type { WorkflowRecorderAnalysis } from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import type {
  WorkflowRecorderSession,
  WorkflowRecorderStart,
} from "@corvane/client-sdk/workflowRecorder/recording.ts";
import { buildWorkflowRecorderSkillPackage } from "@corvane/client-sdk/workflowRecorder/skillPackage.ts";
import type { SkillUploadFile } from "@corvane/client-sdk/skills/files.ts";
import type { SkillSummary } from "@corvane/client-sdk/skills/pageModels.ts";
import type { Locale } from "@corvane/localization";
import type { WorkflowRecorderActions } from "@corvane/product-ui/workflowRecorder/types.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { mapPermission } from "../workbench/mapping.ts";
import { analysisPurpose, analyzeRecording, resumeAnalysis } from "./analyzeRecording.ts";
import { desktopWorkflowCaptureManager as captures } from "./captureManager.ts";

interface RecorderContext {
  readonly bridge: DesktopBridgeApi;
  readonly workspaceId: string;
  readonly locale: Locale;
  /** Into the user's own skills. A repeated import, also of what was edited since, changes the same skill. */
  readonly importSkill: (
    recordingId: string,
    files: readonly SkillUploadFile[],
  ) => Promise<Pick<SkillSummary, "id">>;
  readonly startCapture: (
    input: WorkflowRecorderStart,
    microphoneDeviceId?: string,
  ) => Promise<WorkflowRecorderSession>;
  readonly errorMessage: (failure: unknown) => string;
}

const toBase64 = (text: string) => new TextEncoder().encode(text).toBase64();

/** Whatever this window records is controlled here; recordings of an earlier page only at the host. */
export function createRecorderActions({
  bridge,
  workspaceId,
  locale,
  importSkill,
  startCapture,
  errorMessage,
}: RecorderContext): WorkflowRecorderActions {
  const { modelProviders, workbench, workflowRecorder } = bridge;

  async function publish(id: string, analysis: WorkflowRecorderAnalysis) {
    const recording = (await workflowRecorder.list(workspaceId)).find((each) => each.id === id);
    if (!recording) throw new Error("WORKFLOW_RECORDER_SESSION_NOT_FOUND");
    const reviewed = await workflowRecorder.saveAnalysis(
      workspaceId,
      id,
      analysis,
      recording.analysisRawResponse ?? "",
    );
    const files = buildWorkflowRecorderSkillPackage(reviewed, analysis, locale).map(
      ({ path, mediaType, content }) => ({ name: path, path, mediaType, content: toBase64(content) }),
    );
    const { id: skillId } = await importSkill(id, files);
    const session = await workflowRecorder.markPublished(workspaceId, id, skillId);
    return { session, skillId };
  }

  return {
    list: () => workflowRecorder.list(workspaceId),
    start: startCapture,
    pause: async (id) => (await captures.pause(id)) ?? workflowRecorder.pause(workspaceId, id),
    resume: async (id) => (await captures.resume(id)) ?? workflowRecorder.resume(workspaceId, id),
    stop: async (id) => (await captures.stop(id)) ?? workflowRecorder.stop(workspaceId, id, 0, ""),
    async discard(id) {
      if (!(await captures.discard(id))) await workflowRecorder.discard(workspaceId, id);
    },
    updateDetails: (...details) => workflowRecorder.updateDetails(workspaceId, ...details),
    analyze: (id, includeFrames, onProgress) =>
      analyzeRecording(bridge, workspaceId, id, includeFrames, onProgress, locale),
    resumeAnalysis: (recording, onProgress) =>
      resumeAnalysis(bridge, workspaceId, recording, onProgress, locale),
    async checkModel(includeFrames) {
      await modelProviders.resolvePurpose(workspaceId, analysisPurpose(includeFrames));
    },
    stopRun: workbench.stop,
    permissions: async (runId) => (await workbench.permissions(runId)).map(mapPermission),
    decidePermission: workbench.resolvePermission,
    publish,
    errorMessage,
  };
}
