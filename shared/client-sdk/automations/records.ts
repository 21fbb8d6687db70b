import type { Page } from "../agents/directory.ts";
import type { WorkbenchModelOption } from "../modelProviders/options.ts";
import type { AutomationDefinition, AutomationExecutorKind } from "./definition.ts";
import type { AutomationProfile } from "./profile.ts";
import type { AutomationRun, AutomationRunFailure } from "./runs.ts";

/** Members see the automations whose results they may read, administrators that there are others. Only the creator changes and starts one, in whose name it runs. */
export const AUTOMATION_ACTIONS = ["UPDATE", "RUN", "DISABLE", "DELETE"] as const;
export type AutomationAction = (typeof AUTOMATION_ACTIONS)[number];

export interface AutomationExecutor {
  readonly kind: AutomationExecutorKind;
  readonly id: string;
  /** "AUTOMATION" is only a model, made for this automation. */
  readonly source: "AGENT" | "DIGITAL_EMPLOYEE" | "SQUAD" | "ORCHESTRATION" | "AUTOMATION";
  /** A model's name for "AUTOMATION". Empty once it is gone, and for those who may not see it. */
  readonly name: string;
}

/** One mark in the row of recent runs. */
export type AutomationRunTick = Pick<
  AutomationRun,
  "id" | "status" | "isRejected" | "waitsForModel" | "awaySince" | "createdAt"
> & {
  /** Its result lacks something. */
  readonly isIncomplete?: boolean | undefined;
};

export interface AutomationRecord extends Omit<
  AutomationDefinition,
  "executorKind" | "executorId" | "idempotencyKey"
> {
  readonly id: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly version: number;
  readonly executorKind: AutomationExecutorKind;
  readonly executorId: string;
  readonly executor: AutomationExecutor;
  readonly enabled: boolean;
  /** Why it switched itself off; absent while it is enabled, and when somebody has switched it off. */
  readonly pause?: (AutomationRunFailure & { readonly pausedAt: string }) | undefined;
  /** Whether its creator lets it act in their name. Without that, its runs fail. */
  readonly runAuthorized: boolean;
  /** Whether secrets for its webhook have been issued. New ones end them. */
  readonly hasWebhookSecrets: boolean;
  /** Absent while nothing is planned. */
  readonly nextRunAt?: string | undefined;
  /** The latest ten, newest first. */
  readonly recentRuns: readonly AutomationRunTick[];
  readonly createdBy: string;
  readonly createdByName?: string | undefined;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly allowedActions: readonly AutomationAction[];
  /** Its reader, an administrator, sees only whose it is and when it runs. The title then names its creator. */
  readonly isPrivate?: true | undefined;
}

/** A record with its description taken apart. */
export interface Automation extends AutomationRecord {
  readonly runbook: string;
  readonly profile?: AutomationProfile | undefined;
}

export const AUTOMATION_STATUS_FILTERS = ["ALL", "ENABLED", "DISABLED"] as const;
export const AUTOMATION_PAGE_SIZES = [10, 20, 50, 100] as const;

export interface AutomationPageQuery {
  /** Searched in titles and runbooks. */
  readonly q: string;
  readonly status: (typeof AUTOMATION_STATUS_FILTERS)[number];
  /** From 1. */
  readonly page: number;
  readonly pageSize: number;
}

/** Those that have switched themselves off come first, then the newest. */
export type AutomationPage = Page<Automation>;

export interface AutomationWebhookDelivery {
  readonly id: string;
  readonly receivedAt: string;
  /** Why it started no run. */
  readonly failureCode?: string | undefined;
  readonly replayCount: number;
  /** The beginning of its body. */
  readonly excerpt: string;
}

export interface AutomationDetail {
  readonly automation: Automation;
  /** The latest 200, newest first. */
  readonly runs: readonly AutomationRun[];
  /** For its creator, the latest 20, newest first. */
  readonly deliveries: readonly AutomationWebhookDelivery[];
}

export interface AutomationExecutorOption extends AutomationExecutor {
  readonly roleTitle?: string | undefined;
}

export interface AutomationOption {
  readonly id: string;
  readonly name: string;
  readonly avatarUrl?: string | undefined;
}

export interface AutomationCreationOptions {
  /** Filled only when somebody is to be found by name; pages load theirs with `loadActorPage`. */
  readonly executors: readonly AutomationExecutorOption[];
  /** The default model first. */
  readonly models: readonly WorkbenchModelOption[];
  readonly subscribers: readonly AutomationOption[];
  readonly projects: readonly AutomationOption[];
  /** The member's computers, by logical runtime. */
  readonly runtimes: readonly (AutomationOption & { readonly online: boolean })[];
}

/** An example to start from, in the member's language. */
export interface AutomationTemplate {
  readonly id: string;
  readonly title: string;
  readonly runbook: string;
  readonly schedule: string;
}

export interface AutomationsData {
  readonly templates: readonly AutomationTemplate[];
  readonly creationOptions: AutomationCreationOptions;
  readonly canCreate: boolean;
  /** Without an automation's id. */
  readonly automationPage?: AutomationPage;
  /** Absent when the automation doesn't exist. */
  readonly detail?: AutomationDetail;
  /** Whether its directory may be used on this desktop. */
  readonly workspaceConversationDirectoryAuthorized?: boolean;
}

export const canCreateAutomation = (role: string): boolean => role !== "VIEWER" && role !== "";
