/*
 * Describes what the detail screen needs from its surroundings, as types that a host fulfils with
 * one `WorkItemPorts` object. The host puts that object into the context, and components take it
 * out with `useWorkItemPorts`. Commands travel as form data, made by `toForm`, and come back as a
 * `WorkActionResult`; live data is read with a port's `refresh` and kept current through its
 * `subscribe`. Little here runs: `toForm`, the context and its hook.
 */
import type { StepFile } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import type { ExecutionMessagePage } from "@corvane/client-sdk/executions/records.ts";
import type { OrchestrationEventSubscriber } from "@corvane/client-sdk/orchestrations/events.ts";
import type { routeWorkItemExecutionEvent } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type {
  AgentTrigger,
  CommentPreview,
  WorkCollaborationSnapshot,
} from "@corvane/client-sdk/workItems/collaboration.ts";
import type {
  DelegationPlan,
  WorkDelegation,
  WorkDelegationPage,
} from "@corvane/client-sdk/workItems/delegations.ts";
import type {
  LogVersions,
  WorkItemApprovalDetails,
  WorkItemExecution,
  WorkItemHumanRequest,
  WorkItemRetryResult,
} from "@corvane/client-sdk/workItems/executions.ts";
import type {
  WorkItemDetail,
  WorkItemFile,
  WorkItemParentRelation,
} from "@corvane/client-sdk/workItems/records.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import type { WorkExecutionLocationOverride } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { createContext, use, type ComponentType } from "react";
import type { KnowledgeChoice } from "../../knowledge/references/choice.ts";
import type { ActorSource } from "../../actors/selection.ts";
import type { SendBehavior } from "../../composer/MessageEditor.tsx";
import type { ReplyDraftPort } from "../../executions/useReplyDraft.ts";
import type { HumanReplyAttachmentPort } from "../humanInputPorts.ts";
import type { CloudPreparationPort } from "../cloudPreparation.ts";

/** All that the detail screen can do. Each port is bound to the one work item. */

export interface WorkActionResult
  extends
    Partial<Pick<WorkItemResources, "labels" | "children" | "dependencies">>,
    Partial<Pick<WorkItemDetail, "version" | "taskCollaboration">> {
  /**
   * A failure is told here and not by an exception, so callers have to look at it before they use
   * the other fields.
   */
  readonly kind: "success" | "error";
  /**
   * Present in both cases, as `useCollaborationCommand` may show it after a success as well as
   * after an error.
   */
  readonly message: string;
  /** Null: the item has none any more. */
  readonly parent?: WorkItemParentRelation | null | undefined;
  readonly preview?: CommentPreview | undefined;
  readonly agentTriggers?: readonly AgentTrigger[] | undefined;
  /** A workspace href to open. */
  readonly destination?: string;
}

/** Never rejects. */
export type WorkFormAction = (
  previous: WorkActionResult | undefined,
  form: FormData,
) => Promise<WorkActionResult>;

/**
 * An undefined field is allowed, so that callers can pass optional values without removing the key
 * first.
 */
export type FormFields = Readonly<Record<string, string | number | readonly string[] | undefined>>;

/**
 * A list becomes several entries of one name, and undefined or an empty list none at all. `{
 * labels: ["a", "b"], version: 3, parentId: undefined }` gives labels=a, labels=b and version=3.
 * Zero and the empty string are kept, since only null and undefined are replaced.
 */
export function toForm(fields: FormFields): FormData {
  const form = new FormData();
  for (const [name, values] of Object.entries(fields))
    for (const value of [values ?? []].flat()) form.append(name, String(value));
  return form;
}

/**
 * The execution feed begins with "connecting" and stays there until `onState` reports something
 * else.
 */
export type ConnectionKind = "online" | "connecting" | "reconnecting" | "degraded";

export interface ExecutionNotice extends Pick<EventEnvelopeV1, "occurredAt" | "payload"> {
  /**
   * Only "append-messages" lets the execution feed use the payload directly; with other routes it
   * reads the runs again.
   */
  readonly route: ReturnType<typeof routeWorkItemExecutionEvent>;
  /**
   * The same id as that of a `WorkItemExecution`: the feed files pushed messages under this one
   * and loaded logs under the run's, and both have to meet in one log.
   */
  readonly attemptId: string;
}

export interface ExecutionPort extends ReplyDraftPort {
  /**
   * Takes the length of each held log by attempt id. `{ r1: 2 }` says that r1's messages 1 and 2
   * are here, so its log in the answer may begin with 3, but not later, or the feed can't attach
   * it. A run left out of the answer stays in the feed.
   */
  readonly refresh: (logVersions: LogVersions) => Promise<readonly WorkItemExecution[]>;
  /**
   * `afterSeq` is exclusive: 2 asks for messages from 3 on. A page that begins later ends the
   * loading of the log.
   */
  readonly messages: (attemptId: string, afterSeq: number) => Promise<ExecutionMessagePage>;
  readonly cancel: (attemptId: string, reason: string) => Promise<unknown>;
  readonly cancelAll: (reason: string) => Promise<unknown>;
  readonly retry: (
    attemptId: string,
    reason: string,
    override: WorkExecutionLocationOverride,
    resultsReviewed: boolean,
  ) => Promise<WorkItemRetryResult>;
  /**
   * From here to `resolveHumanRequest` the ids are those of approvals or requests, not of
   * attempts. All are plain strings, so the compiler won't notice a mix-up.
   */
  readonly approval: (approvalId: string) => Promise<WorkItemApprovalDetails>;
  readonly approvalFiles: (approvalId: string) => Promise<readonly StepFile[]>;
  readonly reauthorizeApproval: (approvalId: string) => Promise<unknown>;
  readonly approve: (approvalId: string, scope: "ONCE" | "TASK") => Promise<void>;
  readonly deny: (approvalId: string, reason: string, mode?: "REVISION") => Promise<void>;
  readonly humanRequest: (requestId: string) => Promise<WorkItemHumanRequest>;
  readonly resolveHumanRequest: (requestId: string, response: string, userText: string) => Promise<void>;
  readonly humanReplyAttachments: HumanReplyAttachmentPort;
  /** Without a notice, anything may have changed. */
  readonly subscribe: (
    notify: (notice?: ExecutionNotice) => void,
    onState?: (kind: ConnectionKind) => void,
  ) => () => void;
}

export interface CollaborationPort {
  /**
   * Without a cursor it reads the newest comments; the cursor that came with a page leads to the
   * one before it.
   */
  readonly refresh: (commentCursor?: string, timelineCursor?: string) => Promise<WorkCollaborationSnapshot>;
  /**
   * Lost events are told by a callback of their own, whereas an `ExecutionPort` calls `notify`
   * without a notice.
   */
  readonly subscribe: (notify: (event: EventEnvelopeV1) => void, onGap: () => void) => () => void;
}

/**
 * One signature serves all three decisions, so a text has to be passed for accepting too.
 */
type DelegationDecision = (
  delegationId: string,
  expectedVersion: number,
  text: string,
) => Promise<WorkDelegation>;

export interface DelegationPort extends Readonly<Record<"accept" | "cancel" | "rework", DelegationDecision>> {
  readonly page: (page: number, pageSize: number) => Promise<WorkDelegationPage>;
  readonly loadPlan: (planId: string) => Promise<DelegationPlan>;
}

/**
 * The schema of stored comment drafts lists the same three fields, so a field added here has to be
 * added there too.
 */
export type AttachedFile = Pick<WorkItemFile, "id" | "fileName" | "mediaType">;

export interface FileCardsProps {
  readonly workItemId: string;
  readonly files: readonly AttachedFile[];
  readonly commentId?: string;
  readonly onRemove?: (file: AttachedFile) => void;
}

export interface UnstartedWorkersProps {
  readonly workerIds: readonly string[];
  /** The item's. */
  readonly version: number;
}

export interface KnowledgePickerProps {
  /** False refuses them, and the picker stays open. */
  readonly onPick: (documents: readonly KnowledgeChoice[]) => boolean;
  readonly onClose: () => void;
}

export interface WorkItemPorts {
  /**
   * Both actions resolve even when they fail, which is why `useCollaborationCommand` awaits its
   * one without a catch.
   */
  readonly workItemAction: WorkFormAction;
  readonly collaborationAction: WorkFormAction;
  readonly executions: ExecutionPort;
  readonly collaboration: CollaborationPort;
  readonly delegations: DelegationPort;
  readonly isCloudAvailable: boolean;
  readonly cloudPreparation: CloudPreparationPort;
  readonly actors: ActorSource;
  readonly subscribeOrchestrationEvents: OrchestrationEventSubscriber;
  /** Answers the orchestration that has created the item. */
  readonly answerTask: (response: string) => Promise<unknown>;
  readonly loadProjects: (
    query: string,
  ) => Promise<readonly { readonly id: string; readonly name: string }[]>;
  readonly loadRelationCandidates: (query: string) => Promise<readonly WorkItemDetail[]>;
  readonly uploadCommentFile: (file: File) => Promise<AttachedFile>;
  /**
   * Capitalised, as are the other components here, so that it can be destructured and used as a
   * JSX tag; a lower-case name would mean a built-in element.
   */
  readonly FileCards: ComponentType<FileCardsProps>;
  /** Says which of an item's agents have not begun, and starts them. */
  readonly UnstartedWorkers: ComponentType<UnstartedWorkersProps>;
  readonly KnowledgePicker: ComponentType<KnowledgePickerProps>;
  /** A referenced document by its title, which opens it. */
  readonly KnowledgeReference: ComponentType<{ readonly reference: string }>;
  /** Reads the item and all that surrounds it again. */
  readonly reload: () => void;
  readonly onNavigate: (href: string) => void;
  /**
   * Takes an item's id, whereas `onNavigate` takes an href.
   */
  readonly onOpenWorkItemDetail: (workItemId: string) => void;
  readonly sendBehavior: SendBehavior;
}

/**
 * The default is undefined and not an empty object, so that the hook can tell when no provider is
 * above it. A new object as its value renders all readers again, so a host does well to keep it
 * stable.
 */
export const ProductWorkItemProvider = createContext<WorkItemPorts | undefined>(undefined);

export function useWorkItemPorts(): WorkItemPorts {
  const ports = use(ProductWorkItemProvider);
  // Fails at the first render without a provider, and spares callers from checking for undefined.
  if (!ports) throw new Error("WORK_ITEM_PROVIDER_MISSING");
  return ports;
}
