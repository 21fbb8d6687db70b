import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StopNotice } from "@corvane/client-sdk/transcript/statusNotices.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { DirectorySelection } from "../../shared/directories/types.ts";
import type { ScopeIdentity, WorkspaceApiScope } from "../identity/workspaceScope.ts";
import type { ExecutionOrigin } from "../hostProgram/executionOrigin.ts";
import type { UnaskedWorkbenchRequest } from "../workbench/ports.ts";
import type { SessionListFilter } from "../workbench/sessionStore.ts";

export type AutomationScope = WorkspaceApiScope;

/** Which directory an automation's conversations work in on this desktop. It never leaves it. */
export interface AutomationWorkspaceConversationBinding {
  readonly workspaceId: string;
  readonly actorId: string;
  readonly automationId: string;
  readonly directory: string;
  readonly bookmark: string;
}

export interface AutomationBindingStore {
  load(
    workspaceId: string,
    actorId: string,
    automationId: string,
  ): Promise<AutomationWorkspaceConversationBinding | undefined>;
  list(workspaceId: string, actorId: string): Promise<AutomationWorkspaceConversationBinding[]>;
  save(binding: AutomationWorkspaceConversationBinding): Promise<void>;
  delete(workspaceId: string, actorId: string, automationId: string): Promise<void>;
}

/** The user's workbench, which checks its owner with every call. */
export interface ConversationWorkbench {
  getSession(sessionId: string): Promise<StoredWorkbenchSession>;
  listSessions(
    workspaceId: string,
  ): Promise<readonly Pick<StoredWorkbenchSession, "directory" | "directoryBookmark">[]>;
  /** Those that this computer holds. */
  findSessions(
    workspaceId: string,
    filter: Pick<SessionListFilter, "ids"> | Pick<SessionListFilter, "states">,
  ): Promise<readonly Pick<StoredWorkbenchSession, "id" | "state" | "updatedAt">[]>;
  createSession(request: UnaskedWorkbenchRequest): Promise<Pick<StoredWorkbenchSession, "id" | "title">>;
  stop(sessionId: string, notice: StopNotice): Promise<void>;
}

/** What the conversations of automations need of this desktop. */
export interface WorkspaceConversationRuntime {
  readonly workbench: ConversationWorkbench;
  readonly directories: {
    approve(selection: DirectorySelection, owner: WorkbenchOwnerScope): void | Promise<void>;
    /** The directory of this name, which is made when it is missing. */
    createManagedAndApprove(owner: WorkbenchOwnerScope, name: string): Promise<DirectorySelection>;
  };
  readonly store: AutomationBindingStore;
}

export interface AutomationsSetup {
  readonly identity: ScopeIdentity;
  readonly workspaceClient: (workspaceId: string) => ControlPlaneClient;
  readonly baseUrl: string;
  readonly executionOrigin: ExecutionOrigin;
  readonly conversations?: WorkspaceConversationRuntime;
  /** Whether the workspace has rules for an agent's steps, as its models have last told. */
  readonly hasStepRules: (workspaceId: string) => boolean;
  readonly now?: () => number;
  readonly random?: () => number;
}
