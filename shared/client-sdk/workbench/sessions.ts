import { ownerScope, type WorkbenchOwnerScope } from "../identity/sessionScope.ts";
import type { StructuredHistoryEntry, WorkbenchMessageAttachment } from "./history.ts";
import type { WorkbenchContextUsage, WorkbenchModelSelection, WorkbenchReasoningEffort } from "./models.ts";
import type { WorkbenchOutputSnapshot } from "./outputs.ts";

export const SESSION_SCHEMA_VERSION = 2;

/**
 * "waiting_external" waits for something outside, such as the model's connection; "blocked" to
 * "budget_limited" are states of a goal; "restored" was brought back to rest on the user's request.
 */
export const workbenchSessionStates = [
  "starting",
  "running",
  "recovering",
  "stopping",
  "paused",
  "waiting_input",
  "waiting_external",
  "blocked",
  "usage_limited",
  "budget_limited",
  "completed",
  "completed_degraded",
  "cancelled",
  "failed",
  "restored",
] as const;
export type WorkbenchSessionState = (typeof workbenchSessionStates)[number];

/** States that only a live runtime session can hold. */
export const TRANSIENT_WORKBENCH_SESSION_STATES: ReadonlySet<WorkbenchSessionState> = new Set([
  "starting",
  "running",
  "recovering",
  "stopping",
]);

/** How a conversation's history came about: the last is the form before there were schema versions. */
export const workbenchProtocolSources = ["acp", "cloud-sandbox", "legacy-stdio"] as const;
export type WorkbenchProtocolSource = (typeof workbenchProtocolSources)[number];

export const workbenchRunModes = ["DEFAULT", "PLAN", "GOAL", "GRAPH"] as const;
export type WorkbenchRunMode = (typeof workbenchRunModes)[number];

export const workbenchApprovalPolicies = ["always", "on-request", "never"] as const;
export type WorkbenchApprovalPolicy = (typeof workbenchApprovalPolicies)[number];

export const workbenchExecutionLocations = ["local", "cloud"] as const;
export type WorkbenchExecutionLocation = (typeof workbenchExecutionLocations)[number];

/** The part of the product that a conversation belongs to; without one it is the workbench's. */
export const workbenchExperiences = ["workbench", "digital-companion"] as const;
export type WorkbenchExperience = (typeof workbenchExperiences)[number];

/** Whether a conversation works in a project of the user's or in a directory of its own. */
export const workbenchDirectoryBindings = ["project", "conversation"] as const;
export type WorkbenchDirectoryBinding = (typeof workbenchDirectoryBindings)[number];

export const workbenchTitleStatuses = [
  "generating",
  "provisional",
  "generated",
  "fallback",
  "manual",
] as const;
export type WorkbenchTitleStatus = (typeof workbenchTitleStatuses)[number];

/** What a conversation in the cloud is about. */
export interface WorkbenchSessionContext {
  readonly projectPath: string | null;
  readonly executionLocation: WorkbenchExecutionLocation;
  readonly mode: WorkbenchRunMode;
  readonly dedicated: boolean;
}

export interface WorkbenchProjectLink {
  readonly directory: string;
  readonly directoryBookmark: string;
}

/** Waits for the running turn to end. */
export interface WorkbenchQueuedMessage {
  readonly id: string;
  readonly prompt: string;
  /** What the user has typed of the prompt. */
  readonly userText: string;
  readonly attachments?: readonly WorkbenchMessageAttachment[];
  readonly createdAt: number;
}

/** A conversation as it is stored and handed between the host's services. */
export interface StoredWorkbenchSession {
  readonly schemaVersion: typeof SESSION_SCHEMA_VERSION;
  readonly protocolSource: WorkbenchProtocolSource;
  readonly id: string;
  /** The agent that an old direct conversation was held with. */
  readonly legacyWorkerId?: string;
  readonly sessionContext?: WorkbenchSessionContext | null;
  /** The agent runtime's own name for the conversation. */
  readonly agenticSessionId?: string;
  readonly mcpServerIds: readonly string[];
  readonly executionLocation: WorkbenchExecutionLocation;
  /** Runs on this machine and is mirrored to the cloud. */
  readonly cloudSynced?: true;
  /** A projection of a session that only the cloud holds; never stored locally. */
  readonly remoteRecord?: true;
  /** A remote record that an orchestration run wrote. */
  readonly orchestrationRecord?: true;
  /** The cloud version that a remote record was projected from. */
  readonly cloudSnapshotUpdatedAt?: number;
  readonly workspaceId: string;
  readonly ownerScope?: WorkbenchOwnerScope;
  readonly experience?: WorkbenchExperience;
  readonly directory: string;
  /** The directory's access grant, as it was given when the user chose it. */
  readonly directoryBookmark: string;
  readonly directoryBinding: WorkbenchDirectoryBinding;
  /** The project that the conversation was saved to. */
  readonly projectLink?: WorkbenchProjectLink;
  readonly title?: string;
  readonly titleStatus?: WorkbenchTitleStatus;
  /** Of the latest turn, as are its attachments, the mode and the model. */
  readonly prompt: string;
  readonly desensitizationEnabled?: boolean;
  readonly promptAttachments?: readonly WorkbenchMessageAttachment[];
  readonly queuedMessages?: readonly WorkbenchQueuedMessage[];
  readonly goalObjective?: string;
  readonly mode?: WorkbenchRunMode;
  readonly approvalPolicy: WorkbenchApprovalPolicy;
  /** Only of "never", which older versions also kept where nobody had chosen it. */
  readonly isPolicyChosen?: true;
  readonly model?: WorkbenchModelSelection;
  readonly reasoningEffort?: WorkbenchReasoningEffort;
  readonly contextUsage?: WorkbenchContextUsage;
  readonly state: WorkbenchSessionState;
  /** Milliseconds since the epoch. */
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly history: readonly StructuredHistoryEntry[];
  readonly outputs?: WorkbenchOutputSnapshot;
}

/** How a conversation keeps what people have chosen. */
export const chosenPolicy = (approvalPolicy: WorkbenchApprovalPolicy) => ({
  approvalPolicy,
  isPolicyChosen: approvalPolicy === "never" ? (true as const) : undefined,
});

/** The page may differ from the requested one: an out-of-range request returns the last page. */
export interface WorkbenchSessionPage {
  /** Without their histories and outputs, like every list of conversations. */
  readonly items: readonly StoredWorkbenchSession[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
}

const ROOM_CONVERSATION_PREFIX = "message-";

/** The SHA-256 digest of this names a member's conversation for a chat room, and its folder. */
export const roomKey = (owner: WorkbenchOwnerScope, roomId: string): string =>
  JSON.stringify([ownerScope(owner), roomId]);

/** Rooms don't go on with their first conversations, without the "2": these had read what only their sender may know. */
export const roomConversationId = (room: string): string => `${ROOM_CONVERSATION_PREFIX}2-${room}`;

/** Whether a conversation answers the messages of a chat room, whose members all read what it says. */
export const isRoomConversation = (sessionId: string): boolean =>
  sessionId.startsWith(ROOM_CONVERSATION_PREFIX);
