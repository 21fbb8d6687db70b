import type { DetectedTool, RunnerDevice } from "../controlPlane/operations/runnerDevices.ts";

export const RUNTIME_VISIBILITIES = ["PRIVATE", "WORKSPACE"] as const;
export type RuntimeVisibility = (typeof RUNTIME_VISIBILITIES)[number];

export const runtimeDeletionModes = ["REFUSE_REFERENCES", "ARCHIVE_REFERENCES", "DELETE_REFERENCES"] as const;
export type RuntimeDeletionMode = (typeof runtimeDeletionModes)[number];

export const MAX_RUNTIME_REMARK_LENGTH = 120;
export const MAX_CLOUD_SLOTS = 1024;
export const TARGET_VERSION_PATTERN = /^v?\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?$/;
export const USAGE_TIME_ZONE = "Asia/Shanghai";

/** The longest allowed text of each field, in the order of the checks. */
export const CLOUD_RUNTIME_TEXTS = [
  ["fleetName", 120],
  ["nodeName", 120],
  ["provider", 80],
  ["region", 120],
  ["providerNodeReference", 240],
] as const;

export type CloudRuntimeInput = Readonly<Record<(typeof CLOUD_RUNTIME_TEXTS)[number][0], string>> & {
  readonly slots: number;
};

export interface RuntimeView {
  readonly id: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly ownerActorId: string;
  readonly name: string;
  readonly remark: string;
  readonly visibility: RuntimeVisibility;
  readonly runnerVersion: string;
  /** "CURRENT" or "REQUESTED". */
  readonly updateState: string;
  readonly status: string;
  readonly totalSlots: number;
  readonly availableSlots: number;
  /** Its load. The slots don't show it: a computer offers all of them or none, whatever it runs. */
  readonly activeExecutions: number;
  readonly version: number;
  readonly updatedAt: string;
  /** Of "READ", "USE" and "MANAGE", and "UPDATE" where the computer follows a request for a version. */
  readonly allowedActions: readonly string[];
}

/** It is listed as a runtime too, under the same id. */
export interface RuntimeFleetNode {
  readonly id: string;
  readonly name: string;
  readonly providerNodeReference: string;
  readonly slots: number;
}

export interface RuntimeFleet {
  readonly id: string;
  readonly name: string;
  readonly provider: string;
  readonly region: string;
  readonly nodes: readonly RuntimeFleetNode[];
}

export interface RuntimeUsageHour {
  readonly localDate: string;
  readonly localHour: number;
  readonly offset: string;
  readonly provider: string;
  readonly model: string;
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly cacheReadTokens: number;
  readonly cacheWriteTokens: number;
  readonly elapsedMillis: number;
  readonly cost: number;
  readonly cacheSavings: number;
  readonly currency: string;
  readonly unpricedTokens: number;
  readonly costComplete: boolean;
}

export interface RuntimeUsage {
  readonly runtimeId: string;
  readonly totalTokens: number;
  readonly elapsedMillis: number;
  readonly cost: number;
  readonly currency: string;
  readonly from: string;
  readonly to: string;
  readonly unpricedTokens: number;
  readonly costComplete: boolean;
  readonly unpricedModels: readonly string[];
  readonly toolHours: readonly RuntimeUsageHour[];
}

export interface ServingAgent {
  readonly id: string;
  readonly name: string;
  readonly workerKind: "AGENT" | "DIGITAL_EMPLOYEE";
  readonly activeExecutions: number;
}

export interface RuntimeAgent extends ServingAgent {
  readonly onlineState: string;
  readonly runtimeId: string;
  readonly provider?: string;
}

export interface RuntimeInventory {
  readonly runtimes: readonly RuntimeView[];
  readonly runnerDevices: readonly RunnerDevice[];
}

/** What the control plane can do with runtimes. */
export interface RuntimeCapabilities {
  /** Whether a registered cloud runtime ever comes online. */
  readonly cloudRuntimes: boolean;
}

export interface RuntimeOverview extends RuntimeInventory, RuntimeCapabilities {
  /** By actor id. */
  readonly runtimeOwnerNames: Readonly<Record<string, string>>;
  readonly fleets: readonly RuntimeFleet[];
  readonly runtimeUsage: readonly RuntimeUsage[];
  readonly runtimeAgents: readonly RuntimeAgent[];
  readonly currentRole?: string;
}

/** What a runtime's end would interrupt or remove. */
export interface RuntimeUses {
  /** Unfinished ones, also those that still wait for it. */
  readonly executions: number;
  /** The names of the agents and employees that are set to run on it. */
  readonly workers: readonly string[];
}

export interface RuntimeDeletionPlan extends Partial<RuntimeUses> {
  /** The deletion sends it back. */
  readonly confirmation: string;
}

export interface RuntimeDetail {
  readonly runtime: RuntimeView;
  readonly runnerDevice?: RunnerDevice;
  readonly selectedTool?: DetectedTool;
  readonly ownerName: string;
  readonly servingAgents: readonly ServingAgent[];
  readonly usage: RuntimeUsage;
}
