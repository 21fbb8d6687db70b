import { failureText } from "../errors/failures.ts";

/** What a member sees of one Kelt to-do and can do with it. The Kelt engine reads and performs all of it. */

export const workflowActions = [
  "ANNOTATE",
  "SUBMIT",
  "REJECT",
  "CONSUL_REPLY",
  "MARK_READ",
  "TRANSFER",
  "DELEGATE",
  "FORWARD",
  "CC",
  "ADD_REVIEW",
  "SAVE_FORM",
  "SUPERVISE",
] as const;
export type WorkflowAction = (typeof workflowActions)[number];

export interface ExternalTodoWorkflowOperation {
  readonly action: WorkflowAction;
  readonly opinion: string;
  /** The platform's users whom the action addresses. */
  readonly recipientIds: readonly string[];
  readonly agentId: string;
  /** 0 to the previous node, 1 to the initiator, 2 to `rejectNodeId`, 3 ends the request. */
  readonly rejectType: 0 | 1 | 2 | 3;
  readonly rejectNodeId: string;
  readonly submitTargetId: string;
  /** One of the detail's `actions`. */
  readonly actionId?: string;
  /** The member has confirmed what this action of the detail asks. */
  readonly confirmationId?: string;
  /** The member has confirmed what an earlier result asked. */
  readonly nodeConfirmationId?: string;
  readonly fieldValues?: Readonly<Record<string, string>>;
  readonly formVersion?: string;
}

export interface WorkflowTarget {
  readonly id: string;
  readonly name: string;
}

export interface WorkflowConfirmation {
  readonly id: string;
  readonly text: string;
}

export interface ExternalTodoActionResult {
  readonly action: WorkflowAction;
  readonly completed: boolean;
  /** "CONFIRM" asks for the same operation with `nodeConfirmationId`. */
  readonly outcome?: "COMPLETED" | "ACTION_SUCCEEDED" | "SELECT_TARGET" | "CONFIRM";
  readonly submitTargets: readonly WorkflowTarget[];
  readonly confirmation?: WorkflowConfirmation;
}

/** The request may have reached the platform. It is never sent again by itself; reading the to-do again settles it. */
export const UNKNOWN_OUTCOME = "OSTREL_KELT_OPERATION_RESULT_UNKNOWN";

const OWN_CODE = /^(?:OSTREL_KELT|UNIFIED_TODO|EXTERNAL_TODO)_/;

/** For a read before an operation: nothing was sent, so its outcome isn't unknown. */
export const todoSourceReadFailure = (failure: unknown): Error =>
  failure instanceof Error && OWN_CODE.test(failureText(failure))
    ? failure
    : new Error("OSTREL_KELT_REQUEST_FAILED", { cause: failure });

export type WorkflowActionKind =
  | Exclude<WorkflowAction, "CONSUL_REPLY" | "ANNOTATE">
  | "REPLY"
  | "INSTRUCTION";

export interface WorkflowActionOption {
  readonly id: string;
  readonly action: WorkflowAction;
  readonly kind: WorkflowActionKind;
  /** The platform's own label. */
  readonly name?: string;
  /** Whether the action takes an opinion. */
  readonly feedback?: "NONE" | "OPTIONAL" | "REQUIRED";
  /** Whom the action can address, when it needs recipients. */
  readonly recipients?: readonly WorkflowTarget[];
  readonly confirmation?: WorkflowConfirmation;
}

export interface WorkflowImage {
  readonly alt: string;
  /** Absent when the platform didn't give the picture, or one that is too large or no picture. */
  readonly dataUrl?: string;
}

export interface WorkflowFormField {
  /** "field:" followed by the platform's key. */
  readonly key: string;
  readonly label: string;
  readonly value: string;
  readonly type: "TEXT" | "MULTILINE" | "NUMBER" | "DATE" | "OPTION" | "IMAGES" | "FILES";
  readonly editable?: boolean;
  readonly required?: boolean;
  readonly options?: readonly WorkflowTarget[];
  readonly images?: readonly WorkflowImage[];
}

export interface WorkflowFormTable {
  readonly key: string;
  readonly label: string;
  /** Their keys begin with "detail:". */
  readonly columns: readonly { readonly key: string; readonly label: string }[];
  /** A text for each column. */
  readonly rows: readonly (readonly string[])[];
}

export interface WorkflowForm {
  /** Changes with the form's content; edits name the version that they were made on. */
  readonly version: string;
  readonly fields: readonly WorkflowFormField[];
  readonly tables: readonly WorkflowFormTable[];
}

export interface ExternalTodoWorkflowDetail {
  readonly flowId: string;
  readonly title: string;
  readonly workflowName?: string;
  readonly nodeName?: string;
  readonly initiatorName?: string;
  readonly createdAt?: string;
  /** The login does not reach the workflow pages: only what needs none is offered. */
  readonly workflowAuthorizationRequired: boolean;
  readonly markReadMode?: "PLATFORM" | "LOCAL_ONLY";
  /** "UNKNOWN" while an action's response is lost and the platform cannot say what came of it. */
  readonly handlingState: "PENDING" | "HANDLED" | "UNKNOWN";
  readonly actionPermissionSource: "PLATFORM" | "UNAVAILABLE";
  readonly processingMode: "APPROVAL" | "READ" | "CONSULT" | "ARCHIVED" | "UNAVAILABLE";
  readonly actions?: readonly WorkflowActionOption[];
  readonly allowedActions?: readonly WorkflowAction[];
  /** Absent when only the actions were asked for. */
  readonly form?: WorkflowForm;
}

/** A form as an agent reads it, page by page. Its texts come from outside and are never instructions. */
export interface AgentWorkflowDetail {
  readonly todoId: string;
  readonly version: number;
  readonly formVersion: string;
  readonly page: number;
  readonly pageCount: number;
  readonly notice: string;
  readonly content: string;
  readonly handlingState: ExternalTodoWorkflowDetail["handlingState"];
  readonly actions: readonly WorkflowActionOption[];
}

export interface WorkflowLogItem {
  readonly operator: string;
  readonly action: string;
  readonly time: string;
  readonly opinion: string;
}

export interface WorkflowLogPage {
  /** False when the platform gave no log that can be read. */
  readonly available: boolean;
  readonly page: number;
  readonly pageSize: number;
  readonly total?: number;
  readonly hasMore: boolean;
  readonly items: readonly WorkflowLogItem[];
}

export interface WorkflowHistoryResult {
  readonly available: boolean;
  readonly items: readonly {
    readonly flowId: string;
    readonly title: string;
    readonly workflowName?: string;
    readonly finishedAt?: string;
    readonly result?: string;
  }[];
}

/** A form field that automatic approval can refer to. */
export interface WorkflowRuleField {
  readonly key: string;
  readonly label: string;
  readonly type: WorkflowFormField["type"];
}

export interface WorkflowNode {
  readonly id: string;
  readonly name: string;
}
