/*
 * Defines what the recorder's interface needs from its host: the operations on recordings, their
 * analysis and their publishing, along with the small types these pass around. Components receive
 * the actions as an object and so do not depend on how a platform carries them out.
 */
import type { WorkflowRecorderAnalysis } from "@corvane/client-sdk/workflowRecorder/analysis.ts";
import type {
  WorkflowRecorderSession,
  WorkflowRecorderStart,
} from "@corvane/client-sdk/workflowRecorder/recording.ts";
import type { WorkbenchPermission } from "../workbench/types.ts";
import type { ReportAnalysisProgress } from "./analysisProgress.ts";

/**
 * First part of the data keys for recordings. Starting one invalidates [RECORDER, "list"], so a
 * reader of the list has to use the same key.
 */
export const RECORDER = "workflowRecorder";

export interface Microphone {
  /**
   * May be "" or "default"; the start dialog leaves such entries out of its picker.
   */
  readonly deviceId: string;
  readonly label: string;
}

export interface PermissionDecision {
  readonly sessionId: string;
  readonly requestId: string;
  readonly optionId: string;
}

type Recording = Promise<WorkflowRecorderSession>;

/** What the recorder can do on this computer. Ids are those of recordings unless they say otherwise. */
export interface WorkflowRecorderActions {
  readonly list: () => Promise<readonly WorkflowRecorderSession[]>;
  /**
   * Without a device id the default microphone is meant.
   */
  readonly start: (input: WorkflowRecorderStart, microphoneDeviceId?: string) => Recording;
  readonly pause: (id: string) => Recording;
  readonly resume: (id: string) => Recording;
  readonly stop: (id: string) => Recording;
  readonly discard: (id: string) => Promise<void>;
  readonly updateDetails: (
    id: string,
    title: string,
    objective: string,
    notes: string,
    transcript: string,
  ) => Recording;
  /**
   * The callback has the type that showAnalysisProgress hands to its analyze function, so it can
   * be passed straight through.
   */
  readonly analyze: (id: string, includeFrames: boolean, onProgress: ReportAnalysisProgress) => Recording;
  /** Takes up an analysis that no page waits for any more. */
  readonly resumeAnalysis: (
    recording: WorkflowRecorderSession,
    onProgress: ReportAnalysisProgress,
  ) => Recording;
  /** Fails when no model can analyse a recording. */
  readonly checkModel: (includeFrames: boolean) => Promise<void>;
  readonly stopRun: (workbenchSessionId: string) => Promise<void>;
  readonly permissions: (workbenchSessionId: string) => Promise<readonly WorkbenchPermission[]>;
  readonly decidePermission: (decision: PermissionDecision) => Promise<void>;
  readonly publish: (
    id: string,
    analysis: WorkflowRecorderAnalysis,
  ) => Promise<{ readonly session: WorkflowRecorderSession; readonly skillId: string }>;
  /**
   * Returns the text at once, so forms can use it directly as their error resolver.
   */
  readonly errorMessage: (failure: unknown) => string;
}
