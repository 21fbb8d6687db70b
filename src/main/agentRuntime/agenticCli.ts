import type {
  AgenticCliDetection,
  AvailableCommand,
  ReadyAgenticCli,
  RuntimeCapabilities,
} from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchExecutionLocation,
} from "@corvane/client-sdk/workbench/sessions.ts";
import type { AgentSessionHandle } from "./agentSession.ts";
import type { ConversationReaders } from "./executionHost.ts";

export type { AgenticCliDetection, ReadyAgenticCli };

export interface AgenticCliRequest {
  readonly verifiedCli: ReadyAgenticCli;
  /** The working directory, which the user has authorised. */
  readonly cwd: string;
}

export interface AgenticOpenRequest extends AgenticCliRequest {
  readonly workspaceId?: string;
  readonly mcpServerIds?: readonly string[];
  readonly executionLocation?: WorkbenchExecutionLocation;
  /** The conversation that a cloud computer is for. */
  readonly cloudSessionId?: string;
  /** The runtime's own session to go on with. */
  readonly loadSessionId?: string;
  readonly model?: WorkbenchModelSelection;
  readonly reasoningEffort?: string;
  readonly directoryBookmark?: string;
  readonly todayHomeTurnToken?: string;
  readonly readers: ConversationReaders;
  /** Its turns can open the files of the chat that they answer. */
  readonly hasChatFiles?: true | undefined;
  /** Fires when nobody wants the session any more. */
  readonly signal?: AbortSignal;
}

/** The workbench's only way to the agent runtime. */
export interface AgenticCliPort {
  detect(): Promise<AgenticCliDetection>;
  open(request: AgenticOpenRequest): Promise<AgentSessionHandle>;
  commands(request: AgenticCliRequest): Promise<readonly AvailableCommand[]>;
  capabilities(request: AgenticCliRequest): Promise<RuntimeCapabilities>;
  /** The ids of what goes on running for a conversation, after one of them was stopped if that is wanted. */
  keptCommands(
    request: AgenticCliRequest & { readonly agenticSessionId: string; readonly stop?: string | undefined },
  ): Promise<readonly string[]>;
  /** Ends them, and the connectors that the conversation holds. */
  endKeptWork(agenticSessionId: string): void;
  listPersonalSkillCommands(workspaceId: string): Promise<readonly AvailableCommand[]>;
  /** Has the runtime remember a stored conversation, and gives its session to load. */
  restoreSessionContext(session: StoredWorkbenchSession): Promise<string>;
  /** Removes what the runtime keeps for a deleted conversation: its logs and saved command outputs. */
  removeSessionContext(session: Pick<StoredWorkbenchSession, "id" | "agenticSessionId">): Promise<void>;
  openModelSetup(request: AgenticCliRequest): Promise<void>;
}
