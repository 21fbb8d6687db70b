import type { WorkbenchByteFile, WorkbenchNativeFile } from "./files.ts";
import type {
  WorkbenchModelSelection,
  WorkbenchReasoningEffort,
} from "@corvane/client-sdk/workbench/models.ts";
import type {
  WorkbenchApprovalPolicy,
  WorkbenchDirectoryBinding,
  WorkbenchExecutionLocation,
  WorkbenchRunMode,
} from "@corvane/client-sdk/workbench/sessions.ts";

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

/** The payload of `workbench:run`. */
export interface WorkbenchRunInput extends WorkbenchAttachmentRequest {
  readonly prompt: string;
  readonly directoryBinding?: WorkbenchDirectoryBinding;
  readonly assistantConversation?: true;
  /** The batch of channel questions that this message answers. */
  readonly expectedClarificationId?: string;
  readonly meetingId?: string;
  /** The id wanted for a new session. */
  readonly sessionId?: string;
  readonly resumeSessionId?: string;
  readonly mode?: WorkbenchRunMode;
  readonly approvalPolicy?: WorkbenchApprovalPolicy;
  readonly model?: WorkbenchModelSelection;
  readonly reasoningEffort?: WorkbenchReasoningEffort;
  readonly attachmentIds?: readonly string[];
  readonly speechFileReferences?: readonly WorkbenchSpeechFileReference[];
  readonly mcpServerIds?: readonly string[];
  readonly executionLocation?: WorkbenchExecutionLocation;
  readonly delivery?: WorkbenchDelivery;
  /** The user agreed to send text that looks like a credential. */
  readonly sensitivePromptConfirmed?: boolean;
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
  | { readonly action: "edit"; readonly objective: string };
