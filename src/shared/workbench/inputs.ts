import type { WorkbenchByteFile, WorkbenchNativeFile } from "./files.ts";
import type {
  WorkbenchModelSelection,
  WorkbenchReasoningEffort,
} from "@corvane/client-sdk/workbench/models.ts";

/** A working directory and the grant that the directory picker issued for it. */
export interface WorkbenchDirectoryRequest {
  readonly workspaceId: string;
  readonly directory: string;
  readonly directoryBookmark: string;
}

export interface WorkbenchResourceRequest extends WorkbenchDirectoryRequest {
  readonly path: string;
}

export interface WorkbenchAttachmentRequest extends WorkbenchDirectoryRequest {
  readonly desensitizationContextId?: string;
  readonly desensitizationEnabled?: boolean;
}

export interface WorkbenchAttachmentStageRequest extends WorkbenchAttachmentRequest {
  readonly files: readonly WorkbenchByteFile[];
}

export interface WorkbenchNativeAttachmentRequest extends WorkbenchAttachmentRequest {
  readonly file: WorkbenchNativeFile;
}

/** How a message reaches a turn that is still running. */
export const workbenchDeliveries = ["steer", "queue", "followup"] as const;
export type WorkbenchDelivery = (typeof workbenchDeliveries)[number];

/** A transcription job that was started for an audio attachment before the message was sent. */
export interface WorkbenchSpeechFileReference {
  readonly attachmentId: string;
  readonly jobId: string;
}

export interface WorkbenchAttachmentSelection extends WorkbenchDirectoryRequest {
  readonly attachmentIds: readonly string[];
}

export interface WorkbenchRecoveryRequest {
  readonly sessionId: string;
  readonly directory: string;
  readonly directoryBookmark: string;
  readonly desensitizationContextId?: string;
  readonly assistantConversation?: true;
  readonly model?: WorkbenchModelSelection;
  readonly reasoningEffort?: WorkbenchReasoningEffort;
}

export interface WorkbenchPermissionDecision {
  readonly sessionId: string;
  readonly requestId: string;
  readonly optionId: string;
}

export type WorkbenchGoalControl =
  | { readonly action: "pause" }
  /** `userText` is what the user has typed of the new objective. */
  | { readonly action: "edit"; readonly objective: string; readonly userText: string };
