import { addedData } from "@corvane/client-sdk/text/addedText.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { SpeechFileOperation } from "@corvane/client-sdk/media/clients.ts";
import {
  createMediaAnalysisTool,
  createWorkbenchSpeechTool,
  MEETING_HEADING,
  type SpeechFileJob,
} from "@corvane/client-sdk/workbench/mediaTools.ts";
import { hasExplicitWorkbenchDelegate, messageTargets } from "@corvane/client-sdk/workbench/mentions.ts";
import type { WorkbenchRunInput } from "../../../shared/workbench/payloads.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { invokeDesensitizationOperation, prepareDesensitizationFile } from "../../desensitization/gateway.ts";
import type { DesktopWorkbench } from "../desktopWorkbench.ts";
import type { ResolvedWorkbenchAttachment } from "../filePorts.ts";
import type { WorkbenchMediaTools, WorkbenchRequest } from "../ports.ts";

/** The services that a run draws on. Only the workbench is required. */
export interface WorkbenchRunServices {
  /** Behind its owner-access wrapper. */
  readonly workbench: Pick<DesktopWorkbench, "createSession" | "getSession" | "history">;
  readonly digitalCompanion?: {
    workbenchRuntimeContext?(
      workspaceId: string,
      prompt: string,
      resumeSessionId?: string,
    ): Promise<string | undefined>;
    trackWorkbenchSession?(workspaceId: string, sessionId: string): void | Promise<void>;
  };
  readonly meetings?: {
    isWorkbenchMeetingQuestion(prompt: string): boolean;
    /** Returns the evidence for the question, as a JSON value. Each item of a list is a part of its own. */
    readWorkbenchMeetingContext(
      workspaceId: string,
      meetingId: string,
      prompt: string,
      signal: AbortSignal,
    ): Promise<unknown>;
  };
}

/** What agents' media tools draw on. */
export interface WorkbenchMediaServices {
  readonly workbench: Pick<DesktopWorkbench, "prepareOrchestrationAttachments">;
  readonly agents?: {
    /** Returns one cloud file id per file. */
    uploadWorkbenchAttachments?(
      workspaceId: string,
      files: readonly ResolvedWorkbenchAttachment[],
    ): Promise<readonly string[]>;
  };
  readonly modelProviders?: {
    speechFile?(workspaceId: string, operation: SpeechFileOperation): Promise<SpeechFileJob>;
    analyzeMedia?(
      workspaceId: string,
      options: Readonly<Record<string, unknown>>,
      signal: AbortSignal,
    ): Promise<{ readonly text: string }>;
  };
}

const ATTACHMENT_UNAVAILABLE = "WORKBENCH_ATTACHMENT_UNAVAILABLE";
const MEETING_UNAVAILABLE =
  "用户指的是本会话关联的会议，本轮未能读取其内容。请说明当前无法核实，勿根据其他会话或旧资料补写。若本条消息与会议无关，请忽略以上说明。";

/** Handles `workbench:run`: adds what only the host may supply, and submits the message. */
export async function runWorkbenchRequest(
  services: WorkbenchRunServices,
  input: WorkbenchRunInput,
): Promise<StoredWorkbenchSession> {
  const { workspaceId, prompt, resumeSessionId } = input;
  const persona = (await isForCompanion(services, input))
    ? services.digitalCompanion?.workbenchRuntimeContext?.(workspaceId, prompt, resumeSessionId)
    : undefined;
  const trustedContextTask = persona?.then((text) => text || undefined);
  // The workbench awaits it, unless it refuses the message before that.
  trustedContextTask?.catch(() => undefined);
  const session = await services.workbench.createSession(
    present({
      ...input,
      trustedContextTask,
      attachmentContextTask: meetingContextTask(services, input),
    }),
  );
  try {
    if (!input.assistantConversation)
      await services.digitalCompanion?.trackWorkbenchSession?.(input.workspaceId, session.id);
  } catch {
    // The turn has started, whether or not the companion follows it.
  }
  return session;
}

/** The companion stays out of conversations with an assistant or with any other agent. */
async function isForCompanion(
  { workbench, digitalCompanion }: WorkbenchRunServices,
  { userText, resumeSessionId, assistantConversation }: WorkbenchRunInput,
): Promise<boolean> {
  if (
    !digitalCompanion?.workbenchRuntimeContext ||
    assistantConversation ||
    hasExplicitWorkbenchDelegate(userText)
  )
    return false;
  if (resumeSessionId === undefined) return true;
  if ((await workbench.getSession(resumeSessionId)).legacyWorkerId) return false;
  const history = await workbench.history(resumeSessionId);
  return !history.some((entry) => entry.kind === "user-message" && messageTargets(entry).length > 0);
}

function required<Service>(service: Service | undefined, code = "IPC_CAPABILITY_UNAVAILABLE"): Service {
  if (service === undefined) throw new Error(code);
  return service;
}

/** Text on its way to the agent is desensitised under the policy of the request. */
async function prepareText(
  input: WorkbenchRunInput,
  fileName: string,
  text: string,
  signal: AbortSignal,
): Promise<string> {
  signal.throwIfAborted();
  const file = { fileName, mediaType: "text/plain", bytes: new TextEncoder().encode(text) };
  const { bytes } = await prepareDesensitizationFile(
    input.workspaceId,
    file,
    input.desensitizationEnabled,
    input.desensitizationContextId,
  );
  signal.throwIfAborted();
  return new TextDecoder().decode(bytes);
}

/** Uploads each attachment of the request at most once; a failed upload is tried again by the next call. */
function mediaUploader({ workbench, agents }: WorkbenchMediaServices, input: WorkbenchRunInput) {
  const uploads = new Map<string, Promise<string>>();
  async function upload(attachmentId: string, signal: AbortSignal): Promise<string> {
    const uploadFiles = required(
      required(agents).uploadWorkbenchAttachments?.bind(agents),
      ATTACHMENT_UNAVAILABLE,
    );
    const files = await workbench.prepareOrchestrationAttachments({
      ...input,
      attachmentIds: [attachmentId],
    });
    signal.throwIfAborted();
    const fileIds = await uploadFiles(input.workspaceId, files);
    signal.throwIfAborted();
    return required(fileIds.length === 1 ? fileIds[0] : undefined, ATTACHMENT_UNAVAILABLE);
  }
  return async (attachmentId: string, signal: AbortSignal): Promise<string> => {
    if (!input.attachmentIds?.includes(attachmentId)) throw new Error(ATTACHMENT_UNAVAILABLE);
    const pending =
      uploads.get(attachmentId) ??
      // The agent asks for it later, outside the request whose redaction policy holds.
      invokeDesensitizationOperation("workbench:media", () => upload(attachmentId, signal), {
        desensitizationContextId: input.desensitizationContextId,
      }).catch((error: unknown) => {
        uploads.delete(attachmentId);
        throw error;
      });
    uploads.set(attachmentId, pending);
    return pending;
  };
}

/** For every message with files, wherever it comes from: the agent is told to use them. */
export function mediaTools(services: WorkbenchMediaServices, input: WorkbenchRunInput): WorkbenchMediaTools {
  const { workspaceId, attachmentIds = [], speechFileReferences = [] } = input;
  if (attachmentIds.length === 0) return {};
  const { modelProviders } = services;
  const uploadMedia = mediaUploader(services, input);
  const speechFile = (code?: string) =>
    required(required(modelProviders).speechFile?.bind(modelProviders), code);
  const shared = {
    attachments: attachmentIds.map((id) => ({
      id,
      speechJobId: speechFileReferences.find(({ attachmentId }) => attachmentId === id)?.jobId,
    })),
    prepareText: (text: string, attachmentId: string, signal: AbortSignal) =>
      prepareText(input, `${attachmentId}.txt`, text, signal),
  };
  const transcribeAudio = createWorkbenchSpeechTool({
    ...shared,
    start: async (attachmentId, signal) =>
      speechFile("SPEECH_FILE_PROVIDER_UNSUPPORTED")(workspaceId, {
        action: "start",
        fileId: await uploadMedia(attachmentId, signal),
      }),
    operation: async (operation) => speechFile()(workspaceId, operation),
  });
  const analyzeMedia = createMediaAnalysisTool({
    ...shared,
    transcribe: transcribeAudio,
    async analyze({ attachmentId, retry: _retry, ...options }, signal, model = input.model) {
      const analyze = required(
        required(modelProviders).analyzeMedia?.bind(modelProviders),
        "MEDIA_ANALYSIS_RUNTIME_UNAVAILABLE",
      );
      return analyze(
        workspaceId,
        { ...options, ...model, fileId: await uploadMedia(attachmentId, signal) },
        signal,
      );
    },
  });
  return { transcribeAudio, analyzeMedia };
}

/** Fails only by an abort: whatever else goes wrong, the agent is told that the meeting could not be read. */
function meetingContextTask(
  { meetings }: WorkbenchRunServices,
  input: WorkbenchRunInput,
): WorkbenchRequest["attachmentContextTask"] {
  const { workspaceId, meetingId, prompt } = input;
  if (meetingId === undefined || !meetings?.isWorkbenchMeetingQuestion(prompt)) return undefined;
  return async (signal) => {
    try {
      const evidence = await meetings.readWorkbenchMeetingContext(workspaceId, meetingId, prompt, signal);
      const lines = [evidence].flat().map((part) => addedData(part));
      const text = await prepareText(input, "meeting-context.txt", lines.join("\n"), signal);
      return `${MEETING_HEADING}\n${text}`;
    } catch {
      signal.throwIfAborted();
      return MEETING_UNAVAILABLE;
    }
  };
}
