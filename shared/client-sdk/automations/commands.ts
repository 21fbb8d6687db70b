import type { AutomationDefinition, AutomationDefinitionPatch } from "./definition.ts";
import type { AutomationRetryMode } from "./runs.ts";

/** The directory that the user has chosen for the conversations, as the picker returns it. */
export interface LocalDirectorySelection {
  readonly path: string;
  readonly bookmark: string;
}

/** Only a model, in place of an agent. */
export interface QuickExecutorInput {
  readonly title: string;
  readonly runbook: string;
  readonly modelProvider: string;
  readonly modelId: string;
  readonly idempotencyKey: string;
}

interface Target {
  readonly automationId: string;
}
interface VersionedTarget extends Target {
  readonly version: number;
}

/** Each command's fields besides its `type`. */
export interface AutopilotCommands {
  CREATE: {
    readonly definition: AutomationDefinition;
    readonly workspaceSlug: string;
    readonly localDirectory?: LocalDirectorySelection;
    readonly quickExecutor?: QuickExecutorInput;
  };
  UPDATE: VersionedTarget & {
    readonly patch: AutomationDefinitionPatch;
    readonly localDirectory?: LocalDirectorySelection;
  };
  SET_ENABLED: VersionedTarget & { readonly enabled: boolean };
  AUTHORIZE_RUN: Target;
  TRIGGER: Target & { readonly payload: string };
  RETRY: Target & { readonly runId: string; readonly mode: AutomationRetryMode };
  ISSUE_WEBHOOK: Target;
  ROTATE_WEBHOOK: Target;
  REPLAY_WEBHOOK: Target & { readonly deliveryId: string };
  DELETE: VersionedTarget & { readonly workspaceSlug: string };
}

export type AutopilotCommandType = keyof AutopilotCommands;

export type AutopilotCommand<Type extends AutopilotCommandType = AutopilotCommandType> = {
  [Each in Type]: { readonly type: Each } & AutopilotCommands[Each];
}[Type];

/** Shown once. */
export interface AutomationWebhookCredential {
  readonly token: string;
  /** Signs each call, as the README of the control plane says. */
  readonly signingSecret: string;
  readonly issuedAt: string;
  readonly endpoint: string;
}

export interface AutopilotCommandResult {
  readonly kind: "success" | "error";
  /** In the user's language. */
  readonly message: string;
  /** Of an error, which its message doesn't name. */
  readonly code?: string;
  /** The route to go to. */
  readonly destination?: string;
  readonly webhookCredential?: AutomationWebhookCredential;
  /** The conversation that a manual start has opened. */
  readonly workspaceConversation?: { readonly sessionId: string; readonly title: string };
}

/** A run's conversation on this desktop. */
export interface AutomationWorkspaceConversation {
  readonly sessionId: string;
  readonly title: string;
  /** Whether this call has started it, or a turn in it. */
  readonly created: boolean;
}

export interface AutomationRecoveryResult {
  readonly conversations: readonly AutomationWorkspaceConversation[];
  readonly pendingRuns: readonly {
    readonly runId: string;
    readonly workItemId: string;
    readonly reason: string;
  }[];
  readonly directoryAuthorizationRequired: boolean;
}
