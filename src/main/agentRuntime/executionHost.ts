import type {
  KeltToolName,
  KeltToolResult,
  OstrelLocalProfile,
  OstrelSite,
} from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import type {
  WorkMessageAttachmentReference,
  WorkMessageSendRequest,
  WorkMessageSendResult,
} from "@corvane/client-sdk/messages/workMessageSends.ts";
import type { Environment } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import type { ConfirmAction } from "@corvane/client-sdk/todayHome/agentTools/ports.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { MessageAttachment } from "../../shared/groupChats/attachments.ts";
import type { ModelAccess } from "@corvane/client-sdk/agentRuntime/modelSettings.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { MediaGenerationOperation } from "@corvane/client-sdk/media/clients.ts";
import type { McpResolver } from "../connectors/ports.ts";
import type { DesktopKnowledgeCenterService } from "../knowledge/service.ts";
import type { DesktopAutopilotsService } from "../automations/service.ts";
import type { DesktopAgentsService } from "../agents/service.ts";
import type { DesktopDigitalCompanionService } from "../digitalCompanion/service.ts";
import type { WorkspaceModelRequest } from "../modelProviders/gatewayResolver.ts";
import type { WorkbenchWikiTools } from "../personalWiki/workbenchTools.ts";
import type { DesktopSkillsService } from "../skills/service.ts";
import type { WorkbenchSkillPort } from "../skills/workbenchPort.ts";
import type { AgentDelegate } from "./delegates.ts";
import type { CloudFile } from "./sessionUpdate.ts";

/** What one turn's calls to the office platform share. */
export interface KeltTurnSelection {
  readonly sourceSessionId: string;
  /** Says in the conversation that a login window has opened. */
  readonly onOpened: () => void;
  /** Of the call under way. Undefined where nobody can click, or sign in. */
  confirm?: ConfirmAction | undefined;
  /** Set by the first call that chooses one; later calls of the turn stay there. */
  site?: OstrelSite;
}

type KeltCallEnd = [
  locale: Locale | undefined,
  /** Fails once the turn is over. */
  assertCurrent: () => void,
  selection: KeltTurnSelection,
];

/** The office platform Kelt, with the member's login. */
export interface KeltTool {
  invoke?(
    workspaceId: string,
    actorId: string,
    name: KeltToolName,
    input: ValueRecord,
    ...rest: KeltCallEnd
  ): Promise<KeltToolResult>;
  importProfile?(
    workspaceId: string,
    actorId: string,
    profile: OstrelLocalProfile,
    applicationId: string | undefined,
    ...rest: KeltCallEnd
  ): Promise<KeltToolResult>;
}

export interface CloudSkillMaterializationRequest {
  readonly skillId: string;
  readonly expectedVersion: number;
  readonly layer: "PERSONAL" | "WORKSPACE" | "ASSIGNED";
  readonly workerId?: string;
  readonly workerKind?: AgentDelegate["workerKind"];
  readonly squadInvocation?: object;
}

export interface DeliveredCloudAttachment {
  /** Of the local copy. */
  readonly uri: string;
  readonly name: string;
  readonly mediaType: string;
  readonly size: number;
  readonly cloudFile?: CloudFile;
}

/** The cloud computer that an agent's tools work on. */
export interface CloudSandboxConnection {
  /** Copies files of the sandbox into the session's local directory. */
  deliverAttachments?(
    cwd: string,
    paths: readonly string[],
    signal?: AbortSignal,
  ): Promise<readonly DeliveredCloudAttachment[]>;
  /** Copies a skill's files into the sandbox. */
  materializeSkill?(
    request: CloudSkillMaterializationRequest,
  ): Promise<{ readonly cloudSkillDirectory: string; readonly runtimePreparation?: string }>;
  readonly workingDirectory: string;
  ensureReady(): Promise<void>;
}

export interface MediaGenerationTool {
  invoke(
    workspaceId: string,
    actorId: string,
    operation: MediaGenerationOperation,
    signal: AbortSignal,
  ): Promise<unknown>;
}

/** The turns of the home page; one belongs to a workspace and a directory. */
export interface TodayHomeTool {
  hasTurn(workspaceId: string, directory: string, token: string): boolean;
  clearTurn(workspaceId: string, token: string): void;
  continueTurn(
    workspaceId: string,
    directory: string,
    token: string,
    prompt: string,
    history: readonly unknown[],
  ): void | Promise<void>;
  setWorkbenchTurn?(
    workspaceId: string,
    prompt: string,
    directory: string,
    actorId: string,
    locale: string | undefined,
  ): Promise<string>;
  invokeForModel?(
    workspaceId: string,
    name: string,
    input: ValueRecord,
    directory: string,
    token: string,
    /** Where it is missing, whatever needs the member's click isn't done. */
    confirm?: ConfirmAction,
  ): Promise<unknown>;
  /** The turn is about a to-do that nobody may act on, so no other tool may either. */
  isReadOnlyTurn?(workspaceId: string, directory: string, token: string): boolean;
  /** Whether an outside system with to-dos is connected, and whether its to-dos can be handled by rules. */
  offersTodos?(workspaceId: string): boolean;
  offersAutoApproval?(workspaceId: string): boolean;
}

/** What agents may do with what the user's companion remembers. */
export type CompanionMemoryTool = Pick<
  DesktopDigitalCompanionService,
  | "searchWorkbenchMemories"
  | "addWorkbenchMemory"
  | "deleteWorkbenchMemory"
  | "previewWorkbenchMemoryImport"
  | "importWorkbenchMemory"
>;

export type PersonalSkillInstaller = Partial<
  WorkbenchSkillPort & Pick<DesktopSkillsService, "prepareImport">
>;

export type AgentDelegateExecutor = Pick<
  DesktopAgentsService,
  | "resolve"
  | "resolveSquads"
  | "executeMention"
  | "continueMention"
  | "rejoinMention"
  | "decideMentionApproval"
  | "loadMentionApprovalFiles"
  | "createEmployeeReplyGate"
  | "prepareDigitalEmployeeContext"
  | "readAssignedSkill"
>;

export type DigitalEmployeeCreator = Pick<
  DesktopAgentsService,
  | "createDigitalEmployeeFromWorkbench"
  | "previewEmployeeOrchestration"
  | "startEmployeeOrchestrationFromWorkbench"
>;

export type KnowledgeTool = Pick<DesktopKnowledgeCenterService, "invoke" | "invokeOpenly">;

export type AutomationCreator = Pick<
  DesktopAutopilotsService,
  "createAutomationFromWorkbench" | "listConnectorsFromWorkbench" | "manageAutomationFromWorkbench"
>;

export interface ModelGateway {
  open(
    request: WorkspaceModelRequest & {
      readonly usageSource?: string | undefined;
      readonly usageContext?: object;
    },
  ): Promise<ModelAccess & { close(): Promise<void> }>;
}

/** Writes to the chats for the workers of a conversation. */
export interface WorkMessageSender {
  uploadWorkMessageAttachment(
    workspaceId: string,
    owner: WorkbenchOwnerScope,
    file: MessageAttachment,
  ): Promise<WorkMessageAttachmentReference>;
  sendWorkMessage(
    workspaceId: string,
    owner: WorkbenchOwnerScope,
    request: WorkMessageSendRequest,
  ): Promise<WorkMessageSendResult>;
}

/** Who reads the answers: the user in the application, the user also on their phone, or everybody in a room. */
export type ConversationReaders = "user" | "phone" | "room";

/**
 * Whose work an agent's session does, where, and with which of the client's tools. A tool that isn't
 * there is neither offered to the agent nor served.
 */
export interface AgentExecutionHost {
  readonly workspaceId: string;
  readonly owner?: WorkbenchOwnerScope;
  readonly readers: ConversationReaders;
  readonly hasChatFiles?: boolean | undefined;
  readonly cwd: string;
  readonly directoryBookmark?: string;
  readonly cloudSandbox?: CloudSandboxConnection;
  /** Of the computer on which commands run, as far as it is the user's own. */
  readonly environment?: Environment;
  readonly executor?: Partial<AgentDelegateExecutor>;
  readonly modelGateway?: ModelGateway;
  readonly usageSource?: string;
  readonly mcpResolver?: McpResolver;
  readonly personalSkillInstaller?: PersonalSkillInstaller;
  readonly digitalEmployeeCreator?: Partial<DigitalEmployeeCreator>;
  readonly automationCreator?: Partial<AutomationCreator>;
  readonly workMessageSender?: WorkMessageSender;
  readonly personalWikiTool?: WorkbenchWikiTools;
  readonly companionMemoryTool?: CompanionMemoryTool;
  readonly knowledgeTool?: KnowledgeTool;
  readonly mediaGenerationTool?: MediaGenerationTool;
  readonly keltTool?: KeltTool;
  readonly todayHomeTool?: TodayHomeTool;
  readonly todayHomeTurnToken?: string;
}
