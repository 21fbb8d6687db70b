import type { WorkflowRecorderAnalysis } from "./analysis.ts";
import type { WorkflowRecorderStoredEvent } from "./events.ts";

export const WORKFLOW_RECORDER_STATES = [
  "recording",
  "paused",
  "processing",
  "ready",
  "analyzing",
  "review",
  "published",
  "failed",
] as const;

export type WorkflowRecorderState = (typeof WORKFLOW_RECORDER_STATES)[number];

/** The `failureCode` of a recording that was under way when the application ended. */
export const RECORDING_INTERRUPTED = "WORKFLOW_RECORDER_INTERRUPTED";

/** How much a chunk of video holds. */
export const RECORDER_CHUNK_MS = 1000;
export const MAX_RECORDER_CHUNK_BYTES = 4 * 1024 * 1024;
export const MAX_RECORDER_FRAME_BYTES = 2 * 1024 * 1024;
export const MAX_RECORDER_VIDEO_BYTES = 250 * 1024 * 1024;

export interface WorkflowRecorderStart {
  /** 1 to 200 characters. */
  readonly title: string;
  /** At most 4000 characters. */
  readonly objective: string;
  readonly microphoneEnabled: boolean;
  readonly speechRecognitionEnabled: boolean;
}

/** A JPEG picture of the screen at one moment. */
export interface WorkflowRecorderFrame {
  /** From 1. */
  readonly sequence: number;
  readonly timestampMs: number;
  /** Below the recording's folder. */
  readonly path: string;
  readonly sha256: string;
  readonly size: number;
}

/** A recording, as its folder on this computer says. */
export interface WorkflowRecorderSession extends WorkflowRecorderStart {
  readonly schemaVersion: 1;
  readonly id: string;
  readonly workspaceId: string;
  /** At most 20000 characters. */
  readonly notes: string;
  readonly state: WorkflowRecorderState;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly startedAt: string;
  readonly durationMs: number;
  readonly chunkCount: number;
  readonly videoBytes: number;
  readonly frameCount: number;
  readonly eventCount: number;
  /** At most 100000 characters. */
  readonly transcript: string;
  readonly frames: readonly WorkflowRecorderFrame[];
  readonly stoppedAt?: string;
  readonly videoSha256?: string;
  readonly failureCode?: string;
  readonly analysisWorkbenchSessionId?: string;
  /** Each conversation that has analysed it. Recordings of earlier releases know only the last one. */
  readonly analysisWorkbenchSessionIds?: readonly string[];
  readonly analysis?: WorkflowRecorderAnalysis;
  readonly analysisRawResponse?: string;
  readonly publishedSkillId?: string;
}

export interface WorkflowRecorderEvidenceFile {
  readonly name: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array;
}

/** What an agent studies: the timeline, and key frames if they were asked for. */
export interface WorkflowRecorderAnalysisEvidence {
  readonly session: WorkflowRecorderSession;
  readonly events: readonly WorkflowRecorderStoredEvent[];
  readonly files: readonly WorkflowRecorderEvidenceFile[];
}
