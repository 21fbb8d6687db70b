import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type {
  WorkbenchLaunchHistory,
  WorkbenchLaunchHistoryRequest,
  WorkbenchLaunchSummary,
  WorkbenchOrchestrationLaunch,
  WorkbenchOrchestrationMessage,
  WorkbenchOrchestrationReceipt,
} from "@corvane/client-sdk/orchestrations/launches.ts";
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";

/** How a conversation starts orchestrations and follows them. */
export interface WorkbenchOrchestrations {
  /** The ids of the uploaded copies. */
  readonly prepareAttachments: (
    directory: WorkbenchDirectory,
    attachmentIds: readonly string[],
    desensitizationEnabled?: boolean,
    desensitizationContextId?: string,
  ) => Promise<readonly string[]>;
  readonly send: (
    sessionId: string,
    message: WorkbenchOrchestrationMessage,
  ) => Promise<WorkbenchOrchestrationReceipt>;
  /** The latest first. */
  readonly load: (sessionId: string) => Promise<readonly WorkbenchOrchestrationLaunch[]>;
  /** Part of all that the conversation has started. */
  readonly history: (
    sessionId: string,
    request: WorkbenchLaunchHistoryRequest,
  ) => Promise<WorkbenchLaunchHistory>;
  readonly cancel: (sessionId: string, runId: string) => Promise<unknown>;
  readonly subscribe: (sessionId: string, changed: () => void) => () => void;
  /** Of at most 100 sessions, by their ids. */
  readonly loadSummaries: (
    sessionIds: readonly string[],
  ) => Promise<Readonly<Record<string, WorkbenchLaunchSummary>>>;
  /** `changed` is called without a session when runs of any may have changed. */
  readonly subscribeList: (changed: (sessionId?: string) => void) => () => void;
}

/** What a message is for, if it mentions orchestrations and nobody else who could work on it. */
export function addressedOrchestrations(prompt: string): readonly string[] {
  const mentions = [...prompt.matchAll(MENTION_TOKEN)]
    .map(([, , type = "", id = ""]) => ({ type: type.toUpperCase(), id: id.toLowerCase() }))
    .filter(({ type }) => type !== "MEMBER");
  return mentions.every(({ type }) => type === "ORCHESTRATION")
    ? [...new Set(mentions.map(({ id }) => id))]
    : [];
}
