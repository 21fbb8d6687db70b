import type { TextKind } from "../text/textKind.ts";
import type { TaskCollaborationOptions } from "../workItems/taskCollaboration.ts";
import type { WorkItemUserTexts } from "../workItems/userTexts.ts";
import type {
  WorkActor,
  WorkExecutionLocation,
  WorkExecutionLocationOverride,
} from "../workItems/vocabulary.ts";
import type { WorkDevelopmentInput } from "./development.ts";

export const QUICK_CREATE_MODES = ["agent", "manual"] as const;
export type QuickCreateMode = (typeof QUICK_CREATE_MODES)[number];

export type QuickCreateAssignee = WorkActor;

export interface QuickCreateOrchestrationEntryInput {
  readonly orchestrationId: string;
  readonly snapshotId: string;
  readonly input: string;
  readonly fields: Readonly<Record<string, string>>;
}

/** Texts that the user left out are empty. */
export interface QuickCreateInput {
  readonly mode: QuickCreateMode;
  readonly prompt: string;
  readonly workerId: string;
  readonly workerType: string;
  readonly assignees?: readonly QuickCreateAssignee[] | undefined;
  readonly title: string;
  readonly description: string;
  /** In agent mode, the prompt is the description. */
  readonly userTexts?: WorkItemUserTexts | undefined;
  /** Of what the item says, when it began with somebody else's text. */
  readonly descriptionKind?: TextKind | undefined;
  readonly acceptanceCriteria?: readonly string[] | undefined;
  /** The texts are not only the user's own words. */
  readonly isQuoted?: boolean | undefined;
  readonly status: string;
  readonly priority: string;
  readonly startDate: string;
  readonly dueDate: string;
  readonly projectId: string;
  readonly parentId: string;
  readonly taskCollaboration?: TaskCollaborationOptions | undefined;
  readonly executionLocationPreference?: WorkExecutionLocation | undefined;
  readonly executionLocationOverride?: WorkExecutionLocationOverride | undefined;
  readonly development?: WorkDevelopmentInput | undefined;
  readonly desensitizationEnabled?: boolean | undefined;
  /** The first agent or squad is assigned, and all are started, by a later finalisation. */
  readonly deferAssignee?: boolean | undefined;
  /** The agent works on the item while it stays with people. */
  readonly conversationExecution?: boolean | undefined;
  readonly deferConversationExecution?: boolean | undefined;
  readonly orchestrationEntryInput?: QuickCreateOrchestrationEntryInput | undefined;
  /** Also the creation key of a finalisation. */
  readonly idempotencyKey?: string | undefined;
}

export interface QuickCreateDuplicate {
  readonly id: string;
  readonly identifier: string;
  readonly title: string;
}

export type QuickCreateResult =
  | {
      readonly kind: "created";
      readonly id: string;
      readonly identifier: string;
      readonly version: number;
      readonly createdBy?: string | undefined;
    }
  | ({ readonly kind: "duplicate" } & QuickCreateDuplicate);

/** Somebody who is to work on an item and has not begun. */
export interface PendingStart {
  readonly creationKey: string;
  readonly assignee: QuickCreateAssignee;
  readonly assigneeName: string;
  readonly conversationExecution: boolean;
  readonly executionLocationOverride?: WorkExecutionLocationOverride | undefined;
  readonly canFinalize: boolean;
}

/** What an item's agents still wait for. */
export interface WorkExecutionPreparation {
  readonly workItemId: string;
  readonly expectedVersion: number;
  /** Of the item's files as they are now. */
  readonly attachmentGenerationDigest: string;
  readonly development?: WorkDevelopmentInput | undefined;
  /** Waits for the files of the item's creator, who alone starts it. Absent when nothing does. */
  readonly pending?: PendingStart | undefined;
  /** The others, whom the caller can start each alone. Older control planes don't tell them. */
  readonly unstarted?: readonly PendingStart[] | undefined;
}
