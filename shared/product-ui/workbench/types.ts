import type { MemoryOffer } from "@corvane/client-sdk/agents/memory.ts";
import type { ManagedMcpProviderId } from "@corvane/client-sdk/connectors/managed.ts";
import type {
  AvailableCommand,
  RuntimeCapabilities,
  WorkbenchPermissionOption,
} from "@corvane/client-sdk/workbench/agent.ts";
import type { ApprovalStep } from "@corvane/client-sdk/executions/approvalCard.ts";
import type { ActionCard } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import type { WorkbenchMessageAttachment, WorkbenchToolCall } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchModelOption } from "@corvane/client-sdk/modelProviders/options.ts";
import type {
  WorkbenchModelSelection,
  WorkbenchReasoningEffort,
} from "@corvane/client-sdk/workbench/models.ts";
import type { WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import type { WorkbenchPromptSuggestionRequest } from "@corvane/client-sdk/workbench/promptSuggestions.ts";
import type { WorkbenchSearchResult } from "@corvane/client-sdk/workbench/search.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchApprovalPolicy,
  WorkbenchExecutionLocation,
  WorkbenchRunMode,
  WorkbenchSessionContext,
  WorkbenchQueuedMessage,
} from "@corvane/client-sdk/workbench/sessions.ts";
import type { SpeechFileJob } from "@corvane/client-sdk/workbench/mediaTools.ts";
import type { ConversationSharing } from "@corvane/client-sdk/sharing/types.ts";
import type { SkillGuidanceSummary } from "@corvane/client-sdk/skills/pageModels.ts";
import type {
  WorkbenchSection,
  WorkbenchUiRequest,
  WorkbenchUiResult,
} from "@corvane/client-sdk/workbench/ui.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { GivenSearch } from "../components/forms/useSearchWords.ts";
import type { FunctionComponent, ReactNode, Ref } from "react";
import type { WorkbenchRunInput } from "../../../src/shared/workbench/payloads.ts";
import type { SendBehavior } from "../composer/MessageEditor.tsx";
import type { MentionRoster } from "../composer/suggestions.ts";
import type { FileRedaction } from "../desensitization/fileState.ts";
import type { DictationController } from "../dictation/controller.ts";
import type { PreviewPaneProps, PreviewTarget, ResourceActions } from "../preview/types.ts";
import type { HistoryActions } from "../transcript/types.ts";
import type { WorkbenchOrchestrations } from "./orchestrations.ts";

export interface LocalWorkbenchSession extends Pick<
  StoredWorkbenchSession,
  | "id"
  | "title"
  | "titleStatus"
  | "prompt"
  | "desensitizationEnabled"
  | "mcpServerIds"
  | "executionLocation"
  | "goalObjective"
  | "approvalPolicy"
  | "model"
  | "reasoningEffort"
  | "contextUsage"
  | "queuedMessages"
  | "state"
  | "createdAt"
  | "updatedAt"
> {
  readonly sessionContext: WorkbenchSessionContext | null;
  readonly mode: WorkbenchRunMode;
  readonly directory: WorkbenchDirectory;
  /** The project that a conversation was saved to. */
  readonly projectDirectory?: WorkbenchDirectory;
}

export interface WorkbenchPermission {
  readonly sessionId: string;
  readonly requestId: string;
  readonly options: readonly WorkbenchPermissionOption[];
  readonly requestedAt: number;
  /** The delegate that asks. */
  readonly actor?: { readonly name: string };
  readonly toolCall: Pick<WorkbenchToolCall, "id" | "title" | "kind" | "name" | "input">;
  /** Made from the call if there is none. */
  readonly card?: ActionCard;
  readonly step?: ApprovalStep;
}

export type WorkbenchDetection =
  | { readonly kind: "ready"; readonly version: string }
  | {
      readonly kind: "unverified" | "missing" | "version-mismatch";
      readonly reason?: "timeout";
      readonly installed?: string;
      readonly required?: string;
    };

export type AssistantNavigationState = "running" | "approval" | "waiting_input";

export interface RecoverySettings {
  readonly assistantConversation?: boolean;
  readonly model?: WorkbenchModelSelection;
  readonly reasoningEffort?: WorkbenchReasoningEffort;
}

/** What is sent to the host, with the folder as the page knows it. */
export type WorkbenchRunRequest = Omit<
  WorkbenchRunInput,
  "workspaceId" | "directory" | "directoryBookmark" | "directoryBinding" | keyof RecoverySettings
> &
  Required<Pick<WorkbenchRunInput, "mode" | "approvalPolicy" | "executionLocation" | "attachmentIds">> &
  RecoverySettings & { readonly directory: WorkbenchDirectory };

export type GoalControl =
  | { readonly action: "pause" }
  | { readonly action: "edit"; readonly objective: string; readonly userText: string };

export type CloudSandbox<Place = { readonly directory: WorkbenchDirectory }> =
  | { readonly state: "unavailable" }
  | ({
      readonly state: "ready";
      readonly desktopUrl: string;
      readonly desktopState: string;
      readonly interactive: boolean;
    } & Place);

export interface SearchResult extends WorkbenchSearchResult {
  readonly assistantHost?: "LOCAL" | "CLOUD";
}

type Session = Promise<LocalWorkbenchSession>;
type Directory = Promise<WorkbenchDirectory | null>;
/** A staged file, with how it was redacted if it was. */
export type StagedAttachment = WorkbenchMessageAttachment & {
  readonly redaction?: FileRedaction;
  /** It has to be chosen again before it can be sent. */
  readonly isMissing?: boolean;
  /** Of the transcription that the user has asked for. */
  readonly speechJobId?: string;
};
/** While files are redacted, one after the other. */
export interface StagingProgress {
  readonly onJob: (jobId: string) => void;
  /** For each file as soon as it is staged. */
  readonly onStaged: (attachments: readonly StagedAttachment[]) => void;
}
type Attachments = Promise<readonly StagedAttachment[]>;

interface SessionPage {
  readonly items: readonly LocalWorkbenchSession[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
}

/** Everything that leaves the screen. A missing action hides its control; a cancelled picker yields null. */
export interface WorkbenchActions extends HistoryActions, ResourceActions {
  /** All, only the named one, which may be gone, or those that have changed since then. */
  readonly list: (sessionId?: string, changedSince?: number) => Promise<readonly LocalWorkbenchSession[]>;
  /** For long lists: what this computer holds, newest first. What other devices hold comes with `list`. */
  readonly listPage?: (page: number, pageSize: number) => Promise<SessionPage>;
  /** Whether a task is among those of this screen. */
  readonly isListed?: (sessionId: string) => boolean;
  readonly run: (request: WorkbenchRunRequest) => Session;
  readonly errorMessage: (error: unknown) => string;

  readonly archivedPage?: (
    ids: readonly string[],
    page: number,
    pageSize: number,
    query: string,
  ) => Promise<SessionPage>;
  readonly search?: (query: string) => Promise<readonly SearchResult[]>;
  readonly outputs?: (sessionId: string) => Promise<WorkbenchOutputSnapshot>;
  /** One that has gone on after its answer. */
  readonly stopCommand?: (sessionId: string, commandId: string) => Promise<unknown>;
  readonly permissions?: (sessionId: string) => Promise<readonly WorkbenchPermission[]>;
  readonly resolvePermission?: (decision: {
    sessionId: string;
    requestId: string;
    optionId: string;
  }) => Promise<unknown>;
  readonly recover?: (
    sessionId: string,
    directory: WorkbenchDirectory | undefined,
    settings?: RecoverySettings,
  ) => Promise<LocalWorkbenchSession | null>;
  readonly stop?: (sessionId: string) => Promise<unknown>;
  /** What is left of a queue that nothing sends any more. The host drops those that are kept here. */
  readonly returnQueuedMessages?: (
    sessionId: string,
    keptIds: readonly string[],
  ) => Promise<readonly WorkbenchQueuedMessage[]>;
  /** Which of these messages the host has, in this session or in one that began with it. */
  readonly receivedMessages?: (
    sessionId: string | undefined,
    clientMessageIds: readonly string[],
  ) => Promise<readonly string[]>;
  readonly controlGoal?: (sessionId: string, control: GoalControl) => Session;
  readonly renameSession?: (sessionId: string, title: string) => Session;
  readonly updateApprovalPolicy?: (sessionId: string, policy: WorkbenchApprovalPolicy) => Session;
  readonly saveSessionToProject?: (sessionId: string, project: WorkbenchDirectory) => Session;
  readonly deleteSession?: (sessionId: string) => Promise<unknown>;
  /** What its agent has left running, such as a server. */
  readonly endKeptWork?: (sessionId: string) => Promise<unknown>;
  readonly openSessionDirectory?: (sessionId: string) => Promise<unknown>;

  readonly pickDirectory?: () => Directory;
  readonly resolveProjectDirectory?: (directory: WorkbenchDirectory) => Directory;
  readonly authorizeProjectDirectory?: (directory: WorkbenchDirectory) => Directory;
  readonly createConversationDirectory?: () => Promise<WorkbenchDirectory>;
  readonly deleteProject?: (directory: WorkbenchDirectory) => Promise<unknown>;
  readonly endKeptWorkOfProject?: (directory: WorkbenchDirectory) => Promise<unknown>;
  readonly detect?: () => Promise<WorkbenchDetection>;
  readonly commands?: (
    directory: WorkbenchDirectory,
    refresh?: boolean,
  ) => Promise<readonly AvailableCommand[]>;
  readonly capabilities?: (directory: WorkbenchDirectory) => Promise<RuntimeCapabilities>;
  readonly configureModel?: (directory: WorkbenchDirectory) => Promise<unknown>;
  readonly cloudSandbox?: () => Promise<CloudSandbox>;

  readonly pickAttachments?: (
    directory: WorkbenchDirectory,
    desensitizationEnabled?: boolean,
    contextId?: string,
  ) => Attachments;
  readonly validateAttachments?: (
    directory: WorkbenchDirectory,
    files: readonly File[],
    desensitizationEnabled?: boolean,
  ) => Promise<void>;
  readonly stageAttachments?: (
    directory: WorkbenchDirectory,
    files: readonly File[],
    desensitizationEnabled?: boolean,
    contextId?: string,
    progress?: StagingProgress,
  ) => Attachments;
  /** Removes the copies of attachments that were never sent. */
  readonly discardAttachments?: (directory: WorkbenchDirectory, ids: readonly string[]) => Promise<void>;
  /** The ids of those that have to be chosen again before they can be sent. */
  readonly missingAttachments?: (
    directory: WorkbenchDirectory,
    ids: readonly string[],
    desensitizationEnabled?: boolean,
    desensitizationContextId?: string,
  ) => Promise<readonly string[]>;
  /** Whether files of this context leave only redacted. */
  readonly saveRedaction?: (contextId: string, enabled: boolean) => Promise<unknown>;
  /** The same for a session, which remembers it. */
  readonly updateRedaction?: (sessionId: string, enabled: boolean) => Session;
  readonly readResource?: (
    directory: WorkbenchDirectory,
    path: string,
    signal?: AbortSignal,
  ) => Promise<File>;

  /** Writes down what is said in a staged recording. */
  readonly speechFiles?: {
    readonly start: (
      directory: WorkbenchDirectory,
      attachmentId: string,
      desensitizationEnabled?: boolean,
    ) => Promise<SpeechFileJob>;
    readonly read: (jobId: string) => Promise<SpeechFileJob>;
    readonly retry: (jobId: string) => Promise<SpeechFileJob>;
  };

  readonly optimizePrompt?: (
    prompt: string,
    model: Pick<WorkbenchModelOption, "provider" | "model">,
    locale: Locale,
  ) => Promise<string>;
  readonly suggestPrompt?: (request: WorkbenchPromptSuggestionRequest) => Promise<string | null>;
  readonly mcpConnectors?: () => Promise<readonly { readonly id: string; readonly name: string }[]>;
  readonly skillPins?: {
    readonly load: () => Promise<readonly string[]>;
    readonly save: (keys: readonly string[]) => Promise<readonly string[] | undefined>;
  };
  readonly skillGuidance?: {
    readonly load: () => Promise<SkillGuidanceSummary>;
    readonly openPersonal: () => void;
  };
  readonly sharing?: ConversationSharing;
  /** What digital employees may remember of the user's messages. Only the statements of an answer are shared. */
  readonly memoryOffers?: {
    readonly load: (sessionId: string) => Promise<readonly MemoryOffer[]>;
    readonly answer: (
      sessionId: string,
      sourceSequence: number,
      statements: readonly string[],
    ) => Promise<unknown>;
  };
  readonly squadMemberAvatarUrl?: (squadId: string, workerId: string) => string;
  readonly orchestrations?: WorkbenchOrchestrations;
  /** The window's one recording. Both answer false when nothing came of it. */
  readonly meetingRecording?: {
    /** Answers the meeting's id. */
    readonly start: () => Promise<string | false>;
    readonly stop: () => Promise<boolean>;
    /** How the recording goes, and later what came of it. */
    readonly Indicator?: FunctionComponent<{ readonly meetingId: string; readonly onRemove: () => void }>;
  };
  readonly ui?: {
    readonly pending: (sessionId: string) => Promise<readonly WorkbenchUiRequest[]>;
    readonly resolve: (sessionId: string, requestId: string, result: WorkbenchUiResult) => Promise<unknown>;
  };
}

/** What the page around the conversation can have it do. */
export interface WorkbenchControls {
  /** Sends it while what stands in the composer stays. `userText` is what counts as the user's own words. */
  readonly send: (text: string, userText: string) => void;
  readonly reveal: (sequence: number) => void;
  readonly handOver: () => Promise<void>;
}

export interface ProductLocalWorkbenchPageProps {
  /** Keep its identity stable. */
  readonly actions: WorkbenchActions;
  /** Under which drafts, projects and preferences are stored. Key the screen by it. */
  readonly projectMemoryScope: string;
  readonly modelOptions: readonly WorkbenchModelOption[];
  /** False until these could be read, as without a connection. */
  readonly knowsModels?: boolean | undefined;
  /** Reads them, or waits until they are read: for a message that is sent before. */
  readonly loadModels?: (() => Promise<unknown>) | undefined;
  /** Opened whenever it changes. Null starts with a new task; without it the last open task returns. */
  readonly initialSessionId?: string | null | undefined;
  readonly initialMcpServerId?: string | undefined;
  /** The new task begins with this connector's skill. */
  readonly initialCliConnectorId?: ManagedMcpProviderId | undefined;
  readonly givenSearch?: GivenSearch | undefined;
  readonly onSessionChange?: (sessionId: string | undefined) => void;

  readonly executionLocations?: readonly WorkbenchExecutionLocation[];
  /** Shows the cloud as a choice that this workspace doesn't have. */
  readonly isCloudRefused?: boolean;
  readonly defaultExecutionLocation?: WorkbenchExecutionLocation;
  readonly defaultApprovalPolicy?: WorkbenchApprovalPolicy;
  readonly sendBehavior?: SendBehavior;
  readonly roster?: MentionRoster | undefined;
  readonly dictation?: DictationController | undefined;
  readonly renderBrowserPage?: PreviewPaneProps["renderBrowserPage"];
  readonly newTaskBrandMark?: ReactNode;
  /** Pages that open in place of the conversation, each with an entry in the task list. */
  readonly sections?: { readonly [Name in WorkbenchSection]?: ReactNode };
  /** What the assistant does while its conversation isn't shown. */
  readonly assistantNavigationState?: AssistantNavigationState | undefined;
  readonly onActivateAssistantSearchResult?: (result: SearchResult) => void;
  /** Opens what a connector's tool may do without asking. */
  readonly onConfigureTool?: (connectionName: string, operationName: string) => void;
  /** Opens a to-do of another system, while the conversation stays as it is. */
  readonly onOpenTodo?: (todoId: string) => void;
  readonly onConfigureModels?: (() => void) | undefined;
  readonly onConfigureSpeech?: (() => void) | undefined;
  /** Leaves the full-window workbench. */
  readonly onExit?: () => void;

  /** "conversation" shows the one session `fixedSessionId`, without the task list. */
  readonly layout?: "workbench" | "conversation";
  readonly fixedSessionId?: string;
  readonly initialDirectory?: WorkbenchDirectory;
  readonly assistantConversation?: boolean;
  /** Takes the conversation's buttons, in place of a header of its own. */
  readonly conversationToolbarTarget?: Element | null;
  readonly toolbarActions?: ReactNode;
  /** Replaces the welcome of a conversation that has not begun. */
  readonly conversationEmpty?: ReactNode;
  readonly composerAutoFocus?: boolean;
  /** Beside other content: without the settings, files and sharing of a task. */
  readonly compact?: boolean;
  /** In the composer, after the button for files. */
  readonly composerTools?: ReactNode;
  /** Invites the first message. */
  readonly composerPlaceholder?: string | undefined;
  readonly controls?: Ref<WorkbenchControls>;
  readonly sharingDisabled?: boolean;
  /** Shows files elsewhere than in the screen's own pane. */
  readonly onPreviewRequest?: (target: PreviewTarget, directory: WorkbenchDirectory | undefined) => void;
}
