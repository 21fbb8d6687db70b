import {
  digitalPartnerAvatars,
  digitalPartnerPersonalities,
  type DigitalPartnerAvatar,
  type DigitalPartnerPersonality,
} from "@corvane/client-sdk/agents/digitalPartner.ts";
import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import type {
  CompanionMatter,
  CompanionMemoryKind,
} from "@corvane/client-sdk/digitalCompanion/memory/vocabulary.ts";
import type { TodayMessageContext } from "@corvane/client-sdk/todayHome/messageReferences.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type {
  WorkbenchContextUsage,
  WorkbenchModelSelection,
  WorkbenchReasoningEffort,
} from "@corvane/client-sdk/workbench/models.ts";
import type {
  WorkbenchApprovalPolicy,
  WorkbenchQueuedMessage,
  WorkbenchRunMode,
  WorkbenchSessionState,
} from "@corvane/client-sdk/workbench/sessions.ts";
import type { WorkbenchDelivery, WorkbenchSpeechFileReference } from "../workbench/inputs.ts";

export const desktopDigitalCompanionAvatars = digitalPartnerAvatars;
export const desktopDigitalCompanionPersonalities = digitalPartnerPersonalities;

/** The most memories that a companion keeps active. */
export const DIGITAL_COMPANION_MEMORY_LIMIT = 2000;
/** The most memories that belong together. An import of more comes in parts. */
export const DIGITAL_COMPANION_MEMORY_IMPORT_LIMIT = 200;
/** Room for the longest list, in any script. */
export const DIGITAL_COMPANION_MEMORY_IMPORT_MAX_BYTES = 8 * 1024 * 1024;

/** What the user sets; the name and the mission are trimmed and never empty. */
export interface DigitalCompanionUpdate {
  /** Whether the companion stands on the desktop. */
  readonly enabled: boolean;
  readonly name: string;
  readonly mission: string;
  readonly personality: DigitalPartnerPersonality;
  readonly avatar: DigitalPartnerAvatar;
}

/** The companion as pages see it. */
export interface DigitalCompanionSnapshot extends DigitalCompanionUpdate {
  readonly workspaceId: string;
  readonly tenantId: string;
  readonly actorId: string;
  readonly memoryLearningEnabled: boolean;
  /** What it remembers in this workspace: pinned first, then the newest. */
  readonly memories: readonly DigitalCompanionMemory[];
  /** The control plane doesn't answer, so `memories` is empty. */
  readonly isMemoryUnavailable?: true;
  /** Where its conversations work, for the workbench's requests about their files. */
  readonly runtimeDirectory: string;
  readonly runtimeDirectoryBookmark: string;
  /** The conversation that its chat window shows. */
  readonly sessionId?: string;
  readonly updatedAt: string;
}

export type CompanionHistoryEntry = StructuredHistoryEntry & TodayMessageContext;

/** Without a session it is empty. */
export interface DigitalCompanionConversation {
  readonly sessionId?: string;
  readonly state?: WorkbenchSessionState;
  readonly queuedMessages?: readonly WorkbenchQueuedMessage[];
  readonly model?: WorkbenchModelSelection;
  readonly mcpServerIds?: readonly string[];
  readonly reasoningEffort?: WorkbenchReasoningEffort;
  readonly history: readonly CompanionHistoryEntry[];
  readonly hasMoreBefore?: boolean;
}

export interface CompanionConversationSummary {
  readonly id: string;
  readonly archived: boolean;
  readonly title: string;
  readonly preview: string;
  readonly prompt: string;
  readonly mode: WorkbenchRunMode;
  readonly approvalPolicy: WorkbenchApprovalPolicy;
  readonly state: WorkbenchSessionState;
  readonly queuedMessages?: readonly WorkbenchQueuedMessage[];
  readonly model?: WorkbenchModelSelection;
  readonly mcpServerIds?: readonly string[];
  readonly reasoningEffort?: WorkbenchReasoningEffort;
  readonly contextUsage?: WorkbenchContextUsage;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface DigitalCompanionSendOptions {
  /** What the user has typed of the prompt. */
  readonly userText: string;
  readonly clientMessageId?: string;
  readonly writtenAt?: number;
  readonly mode?: WorkbenchRunMode;
  /** Each page says it: whoever writes there is asked, unless they have chosen otherwise. */
  readonly approvalPolicy: WorkbenchApprovalPolicy;
  readonly attachmentIds?: readonly string[];
  readonly mcpServerIds?: readonly string[];
  readonly reasoningEffort?: WorkbenchReasoningEffort;
  readonly sessionId?: string;
  readonly delivery?: WorkbenchDelivery;
  readonly speechFileReferences?: readonly WorkbenchSpeechFileReference[];
  readonly desensitizationEnabled?: boolean;
  readonly desensitizationContextId?: string;
  readonly sensitivePromptConfirmed?: boolean;
  readonly responseStyle?: "concise";
  /** What the home page shows; the service parses it. */
  readonly homeContext?: unknown;
}

/** A turn that is repeated takes everything else from the first one. */
export interface DigitalCompanionRecoveryOptions extends Pick<
  DigitalCompanionSendOptions,
  "homeContext" | "responseStyle" | "reasoningEffort"
> {
  readonly model?: WorkbenchModelSelection;
}

/** What the companion has remembered, noticed or forgotten for one message of a conversation. */
export interface CompanionMemoryChange {
  readonly kind: "remembered" | "noticed" | "forgotten";
  /** The message's. */
  readonly sequence: number;
  /** Without earlier versions, which nobody saw. */
  readonly memories: readonly { readonly id: string; readonly content: string }[];
  /** What has become of it: only what is `done` can be undone, and no longer what is `settled`. */
  readonly state: "done" | "settled" | "undone" | "replaced" | "lapsed";
  /** The end of a remembered fact's lifetime. */
  readonly until?: string;
}

export interface DigitalCompanionMemoryEdit {
  readonly summary: string;
  readonly content: string;
  readonly pinned: boolean;
}

export interface DigitalCompanionMemoryChange extends CompanionMatter {
  readonly id: string;
  readonly kind: CompanionMemoryKind;
  readonly summary: string;
  readonly content: string;
}

/** One entry of an import file, numbered from 1. A blocked one shows none of its text. */
export interface MemoryImportCandidate {
  readonly index: number;
  readonly kind: CompanionMemoryKind;
  readonly scope: DigitalCompanionMemory["scope"];
  readonly status: "ready" | "imported" | "blocked" | "duplicate" | "capacity" | "excluded";
  readonly reason?: (typeof memoryImportReasons)[number];
  readonly summary?: string;
  readonly content?: string;
  readonly duplicateMemoryId?: string;
}

export const memoryImportReasons = [
  "credential",
  "sensitive",
  "governed",
  "instruction",
  "unsafe",
  "duplicate",
  "historical",
  "capacity",
  "excluded",
] as const;

export interface MemoryImportPreview {
  readonly importId: string;
  readonly fileName: string;
  readonly totalCount: number;
  readonly blockedCount: number;
  readonly importableCount: number;
  readonly duplicateCount: number;
  readonly capacitySkippedCount: number;
  readonly accountCount: number;
  readonly workspaceCount: number;
  readonly candidates: readonly MemoryImportCandidate[];
}

export interface MemoryImportCounts {
  readonly importedCount: number;
  readonly duplicateCount: number;
  readonly blockedCount: number;
  readonly capacitySkippedCount: number;
}

export interface MemoryImportOutcome extends MemoryImportCounts {
  readonly importId: string;
  readonly fileName: string;
  readonly totalCount: number;
  readonly excludedCount: number;
  readonly candidates: readonly MemoryImportCandidate[];
}

export interface MemoryImportResult extends MemoryImportCounts {
  readonly snapshot: DigitalCompanionSnapshot;
  readonly outcome: MemoryImportOutcome;
}

/** What the companion's preview window shows. */
export type DigitalCompanionPreviewRequest =
  | { readonly kind: "file"; readonly name: string; readonly path: string }
  | { readonly kind: "browser"; readonly title: string; readonly url: string };

export interface CompanionChatWindowState {
  readonly maximized: boolean;
}
