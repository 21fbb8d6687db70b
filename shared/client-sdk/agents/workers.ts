import { isRecord, isString, isUuid } from "../validation/values.ts";
import type { CommandVariables } from "./commandVariables.ts";

/** A worker is an agent or a digital employee. Times are ISO 8601. */

export const WORKER_KINDS = ["AGENT", "DIGITAL_EMPLOYEE"] as const;
export type WorkerKind = (typeof WORKER_KINDS)[number];

export const DELEGATION_POLICIES = ["DISABLED", "AUTHORIZED_ONLY", "DIRECT_REPORTS"] as const;
export type DelegationPolicy = (typeof DELEGATION_POLICIES)[number];

export const THINKING_LEVELS = ["NONE", "MINIMAL", "LOW", "MEDIUM", "HIGH", "XHIGH", "MAX"] as const;
export const WORKER_VISIBILITIES = ["PRIVATE", "WORKSPACE"] as const;
export type WorkerVisibility = (typeof WORKER_VISIBILITIES)[number];

export const runtimeProtocols = [
  "CV_AGENT",
  "ANTIGRAVITY",
  "CLAUDE_CODE",
  "CODEBUDDY",
  "CODEX",
  "CURSOR_AGENT",
  "GEMINI",
  "GITHUB_COPILOT_CLI",
  "HERMES",
  "KIMI",
  "KIRO_CLI",
  "OPENCLAW",
  "OPENCODE",
  "PI",
] as const;

export const environmentKeyPattern = /^[A-Z_][A-Z0-9_]{0,127}$/;
export const secretReferencePattern =
  /^(vault|secret|keychain|env-ref):\/\/[A-Za-z0-9._~:/?#@!$&'()*+,;=%-]+$/;
/** Stands for a stored reference; sending it back keeps that reference. */
export const maskedSecretReference = "••••••••";

/** Secrets belong in environment references, never in parameters. */
export const namesSecret = (parameterKey: string): boolean =>
  /secret|token|password|credential|apikey/i.test(parameterKey.replace(/[_-]/g, ""));

/** "UPDATE" covers skills, releases, budget, knowledge and memory too. */
export type WorkerAction =
  | "VIEW"
  | "USE"
  | "UPDATE"
  | "MANAGE_PERMISSIONS"
  | "ARCHIVE"
  | "RESTORE"
  | "DELETE";

export interface AgentConfiguration {
  /** The runtime protocol, not the model's provider. Only "CV_AGENT" can run. */
  readonly provider: string;
  /** Without one, the workspace's default model. */
  readonly model?: string | undefined;
  readonly thinkingLevel?: string | undefined;
  readonly runtimeId?: string | undefined;
  /** Like references and parameters, empty for those who may not edit the worker. */
  readonly instructions: string;
  readonly description: string;
  /** "WORKSPACE" exactly when its permissions have a grant for the whole workspace. */
  readonly visibility: WorkerVisibility;
  readonly concurrencyLimit: number;
  readonly environmentReferences: Readonly<Record<string, string>>;
  /** Who has set each of them. Writes ignore it. */
  readonly variableAuthors?: Readonly<Record<string, string>> | undefined;
  readonly parameters: Readonly<Record<string, string>>;
  /** MCP server ids. */
  readonly toolServerReferences: readonly string[];
}

/** Costs are whole units of the currency, and 0 sets no limit. */
export interface AgentBudget {
  readonly monthlyCostBudget: number;
  readonly perRunCostBudget: number;
  readonly currency: string;
  readonly latencyBudgetMillis: number;
}

export interface WorkerVersion {
  readonly id: string;
  readonly version: number;
}

/** Enough to show a worker or to pick it. */
export interface WorkerSummary extends WorkerVersion {
  readonly name: string;
  readonly workerKind: WorkerKind;
  readonly lifecycle: "ACTIVE" | "ARCHIVED";
  /** Empty for agents, like `responsibilities`. */
  readonly roleTitle: string;
  readonly avatarObjectId?: string | undefined;
  /** Added by the host. */
  readonly avatarUrl?: string;
  readonly supervisorWorkerId?: string | undefined;
  readonly activeExecutions: number;
  readonly allowedActions: readonly WorkerAction[];
  readonly onlineState?: OnlineState | undefined;
}

export type OnlineState = "ONLINE" | "BUSY" | "OFFLINE" | "DISABLED";

/** As lists of all workers have it, without the instructions. */
export interface DescribedWorker extends WorkerSummary {
  readonly description: string;
  readonly runtimeId?: string | undefined;
}

/** A worker as the control plane sends it. */
export interface AgentRecord extends WorkerSummary {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly ownerId: string;
  readonly responsibilities: string;
  readonly delegationPolicy: DelegationPolicy;
  readonly directReportWorkerIds: readonly string[];
  readonly organizationId?: string | undefined;
  readonly categoryId?: string | undefined;
  readonly configuration: AgentConfiguration;
  /** What its commands read of the caller's computer. Older control planes don't tell. */
  readonly commandVariables?: CommandVariables | undefined;
  /** A model judges what the digital employee says before anybody reads that. Older control planes don't tell. */
  readonly repliesAreJudged?: boolean | undefined;
  /** The provider configuration that offered `model` when it was chosen. */
  readonly modelConfigurationId?: string | undefined;
  readonly modelProvider?: string | undefined;
  readonly modelResolutionState: "WORKSPACE_DEFAULT" | "RESOLVED" | "MODEL_RESELECTION_REQUIRED";
  /** Its enabled skills. */
  readonly skillIds: readonly string[];
  readonly budget?: AgentBudget | undefined;
  /** The number of its latest release; 0 before the first. */
  readonly releaseNumber: number;
  readonly onlineState: OnlineState;
  readonly runCount: number;
  /** Empty before its first run. */
  readonly lastActivityAt: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** A worker as services and screens use it. */
export type Agent = Omit<AgentRecord, "configuration"> & AgentConfiguration;

export function parseAgent(record: AgentRecord): Agent {
  const { configuration, ...fields } = record;
  if (!isUuid(fields.id) || !isString(fields.name) || !isRecord(configuration)) {
    throw new Error("AGENT_RESPONSE_INVALID");
  }
  return { ...fields, ...record.configuration };
}

export const CATEGORY_VISIBILITIES = ["WORKSPACE", "RESTRICTED"] as const;

export interface AgentCategoryInput {
  readonly name: string;
  readonly parentId?: string | undefined;
  readonly visibility: (typeof CATEGORY_VISIBILITIES)[number];
  readonly memberViewerIds: readonly string[];
  readonly workerViewerIds: readonly string[];
}

export interface AgentCategory extends AgentCategoryInput, WorkerVersion {
  readonly lifecycle: "ACTIVE" | "ARCHIVED";
  readonly canManage: boolean;
}

/** A worker's configuration as it was published. Restoring one publishes it again. */
export interface AgentRelease {
  readonly id: string;
  readonly number: number;
  readonly changeSummary: string;
  readonly configuration: AgentConfiguration;
  readonly workerVersion: number;
  readonly restoredFromNumber?: number | undefined;
  readonly publishedBy: string;
  readonly createdAt: string;
}

/** What stands in the way of archiving an employee. */
export interface DigitalEmployeeArchiveImpact {
  readonly version: number;
  readonly activeExecutions: number;
  /** Its active direct reports that the caller may see. */
  readonly reports: readonly WorkerSummary[];
  /** Whether the caller may give all of its direct reports another supervisor. */
  readonly canResolve: boolean;
  readonly supervisorCandidates: readonly WorkerSummary[];
}

export type DigitalEmployeeArchiveResolution = { readonly reports: readonly WorkerVersion[] } & (
  | { readonly action: "CLEAR" }
  | { readonly action: "REASSIGN"; readonly supervisorWorkerId: string }
);

export const LIFECYCLE_OPERATIONS = ["batch-archive", "batch-delete", "delete"] as const;
export type LifecycleOperation = (typeof LIFECYCLE_OPERATIONS)[number];

export const DISPATCH_MODES = ["SHADOW", "CONFIRM", "AUTO_LOW_RISK", "FROZEN"] as const;
export const RISK_LEVELS = ["LOW", "MEDIUM", "HIGH", "CRITICAL"] as const;
export type RiskLevel = (typeof RISK_LEVELS)[number];

export interface DelegationLimits {
  readonly dispatchMode: (typeof DISPATCH_MODES)[number];
  readonly maxRiskLevel: RiskLevel;
  readonly maxDepth: number;
  readonly maxFanout: number;
  readonly maxParallel: number;
  readonly maxTokens: number;
  readonly maxCost: number;
  readonly currency: string;
  readonly maxToolCalls: number;
  /** An ISO 8601 duration, such as "PT30M". */
  readonly maxWallClock: string;
}

/** Until it is first configured it holds the defaults and no version. */
export interface DelegationCapability extends DelegationLimits {
  readonly employeeId: string;
  readonly version?: number;
}

export const MCP_TRANSPORTS = ["STDIO", "SSE", "STREAMABLE_HTTP"] as const;

export interface McpServerInput {
  readonly name: string;
  readonly transport?: (typeof MCP_TRANSPORTS)[number] | undefined;
  /** A program's absolute path, or the server's URL. */
  readonly command: string;
  readonly arguments: readonly string[];
  readonly environmentReferences: Readonly<Record<string, string>>;
  readonly timeoutMs: number;
}

/** Its references are masked. */
export interface McpServerRecord extends McpServerInput, WorkerVersion {
  /** The catalog entry that a member's own connector was made from. */
  readonly catalogId?: string | undefined;
  readonly transport: (typeof MCP_TRANSPORTS)[number];
  readonly ownerActorId: string;
  readonly lifecycle: "ACTIVE" | "ARCHIVED";
  readonly canManage: boolean;
}

/** A worker that is reached through an employee's direct reports or through a squad, at that version. */
export type InvocationContext =
  | { readonly rootWorkerId: string; readonly rootVersion: number }
  | { readonly squadId: string; readonly squadVersion: number };
