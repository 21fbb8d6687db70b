import type { AvailableModelProviderRecord } from "../controlPlane/operations/models.ts";
import type { OrganizationRecord } from "../controlPlane/operations/organizations.ts";
import type { RunnerDevice } from "../controlPlane/operations/runnerDevices.ts";
import type {
  ExecutionMessage,
  ExecutionRecord,
  ExecutionState,
  ExecutionUsage,
} from "../executions/records.ts";
import type { AgentRunPage, StoredReplyEvaluation, WorkerStatistics } from "./activity.ts";
import type { DirectoryPage } from "./directory.ts";
import type { EmployeeMemoryOverview } from "./memory.ts";
import type { OwnedSkill } from "./ownedSkills.ts";
import type { Agent, AgentCategory, AgentRelease, McpServerRecord, WorkerSummary } from "./workers.ts";

export const AGENT_SURFACES = ["agents", "digitalEmployees"] as const;
export type AgentSurface = (typeof AGENT_SURFACES)[number];

export type AgentModelProvider = AvailableModelProviderRecord & { readonly enabled: boolean };

export interface AgentExecutionLocationPolicy {
  readonly mode: "REQUESTER_RUNTIME_CV_AGENT_ONLY" | "MEMBER_SELECTABLE";
  readonly allowCrossComputerExecution: boolean;
  readonly requesterPolicyEnforced: boolean;
}

export interface FormChoices {
  readonly actorId: string;
  /** Missing when it can't be read. */
  readonly executionLocationPolicy?: AgentExecutionLocationPolicy;
  /** The member's own, and those that others show to the workspace. */
  readonly runtimeDevices: readonly RunnerDevice[];
  readonly modelProviders: readonly AgentModelProvider[];
  /** Archived ones too. */
  readonly categories: readonly AgentCategory[];
  readonly mcpServers: readonly McpServerRecord[];
  readonly organizations: readonly OrganizationRecord[];
}

export interface AgentEditorOptions extends FormChoices {
  /** For employees: the active workers, but the one being edited, as supervisors and direct reports. */
  readonly workers: readonly WorkerSummary[];
}

/** What the control plane has on one worker. Releases, memory and evaluations need "UPDATE". */
export interface WorkerDetails {
  /** Its supervisor and its direct reports. */
  readonly directoryWorkers: readonly Agent[];
  readonly skills: readonly OwnedSkill[];
  /** Its releases, newest first. */
  readonly selectedHistory: readonly AgentRelease[];
  readonly selectedRuns?: AgentRunPage;
  readonly selectedStatistics?: WorkerStatistics;
  readonly selectedMemory?: EmployeeMemoryOverview;
  /** The latest, newest first. */
  readonly selectedEvaluations?: readonly StoredReplyEvaluation[];
}

export interface AgentsData extends FormChoices, WorkerDetails {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly currentRole: string;
  /** The selected worker, or else the first page of the directory; lists ask for their own pages. */
  readonly agents: readonly Agent[];
  readonly digitalEmployeePage?: DirectoryPage;
  readonly selectedAgent?: Agent;
}

export type AgentStatus = Pick<
  Agent,
  "id" | "lifecycle" | "onlineState" | "activeExecutions" | "version" | "updatedAt"
>;

export type AgentStatusResult =
  | { readonly ok: true; readonly agents: readonly AgentStatus[] }
  | { readonly ok: false; readonly message: string };

/** The counts are by organization id. */
export interface OrganizationTopology {
  readonly squads: readonly [];
  readonly squadCounts: Readonly<Record<string, number>>;
  readonly digitalEmployees: readonly [];
  readonly digitalEmployeeCounts: Readonly<Record<string, number>>;
}

export interface AgentTestSnapshot {
  readonly state: ExecutionState;
  readonly waitsForModel?: boolean | undefined;
  readonly awaySince?: string | undefined;
  readonly omissions?: ExecutionRecord["omissions"];
  readonly fencingToken?: number;
  readonly progressSummary: string;
  readonly resultSummary: string;
  readonly runtimeId?: string;
  readonly queueReason?: ExecutionRecord["queueReason"];
  readonly computer?: ExecutionRecord["computer"];
  readonly failureCode?: string | undefined;
  readonly failureOperatorAction?: string | undefined;
  readonly failureMessage?: string | undefined;
  readonly cancelReason?: string | undefined;
  readonly startedAt?: string | undefined;
  readonly lastActivityAt: string;
  readonly usage?: ExecutionUsage;
  readonly messages: readonly ExecutionMessage[];
}

export type ModelDiscoveryResult = { readonly models: readonly string[] } & (
  | { readonly ok: true; readonly requestId: string; readonly status: "PENDING" | "RUNNING" | "COMPLETED" }
  | { readonly ok: false; readonly message: string }
);

export type LifecycleResult = { readonly ok: true } | { readonly ok: false; readonly code?: string };
