import type {
  AutoApprovalAdminMutation,
  AutoApprovalMutation,
  AutoApprovalRun,
  AutoApprovalScanSummary,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import type { ModelSelection } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import type { ControlPlane } from "../../module.ts";
import { recordTable, type StoredRecord, type WorkspaceScope } from "../../storage/records.ts";

/** What makes an agent judge as it does. */
export interface JudgingAgent {
  readonly instructions: string;
  /** The workspace's utility model when absent. */
  readonly model?: ModelSelection;
}

interface Administration extends Omit<AutoApprovalAdminMutation, "confirmedAgent"> {
  readonly applicationId: string;
  /** As administrators have named or confirmed it: whoever edits the agent doesn't change decisions. */
  readonly agent?: JudgingAgent;
}

/** What administrators allow for one application. */
export const administrationTable = recordTable<Administration>({
  name: "auto_approval_administration",
  aggregateType: "auto_approval_administration",
  notFoundCode: "AUTO_APPROVAL_NOT_FOUND",
});

export type StoredAdministration = StoredRecord<Administration>;

interface Ownership {
  readonly actorId: string;
  readonly applicationId: string;
}

interface LastScan {
  /** Of what the member has chosen: scans change the record as well, and must not get in the way. */
  readonly settingsVersion?: number;
  readonly lastScan?: AutoApprovalScanSummary & { readonly finishedAt: string };
  /** When the next scan by itself is due, in milliseconds. */
  readonly nextScanAt?: number;
}

/** A member's own rules for one application. */
export const settingsTable = recordTable<AutoApprovalMutation & Ownership & LastScan>({
  name: "auto_approval_settings",
  aggregateType: "auto_approval_settings",
  notFoundCode: "AUTO_APPROVAL_NOT_FOUND",
  event: ({ actorId }) => ({ targetUserId: actorId }),
});
export type StoredSettings = StoredRecord<AutoApprovalMutation & Ownership & LastScan>;

export type RunFields = Omit<AutoApprovalRun, "id" | "question"> &
  Ownership & {
    /** What the to-do was when it was judged: the same one is judged once. */
    readonly sourceVersion: number;
    /** The step that it had reached. */
    readonly nodeId?: string;
    /** The form that was judged, at its step: what follows holds for no other. */
    readonly formVersion?: string | undefined;
    /** The sum that the form is about. */
    readonly amount?: string | undefined;
    /** Under which the platform remembers the action. */
    readonly operationId?: string;
    readonly entryId: string;
    readonly opinion: string;
    /** The member has said that they decide on it themselves. */
    readonly isMembers?: boolean;
  };
export type StoredRun = StoredRecord<RunFields>;

export const runTable = recordTable<RunFields>({
  name: "auto_approval_runs",
  aggregateType: "auto_approval_run",
  notFoundCode: "AUTO_APPROVAL_RUN_NOT_FOUND",
  event: ({ actorId }) => ({ targetUserId: actorId }),
});

const newest = { descending: true } as const;

export const findSettings = (plane: ControlPlane, scope: WorkspaceScope, owner: Ownership) =>
  settingsTable.list(plane, scope, { where: { ...owner } }, 1)[0];

export const findAdministration = (plane: ControlPlane, scope: WorkspaceScope, applicationId: string) =>
  administrationTable.list(plane, scope, { where: { applicationId } }, 1)[0];

export const findRunOf = (
  plane: ControlPlane,
  scope: WorkspaceScope,
  where: Pick<RunFields, "todoId" | "sourceVersion">,
) => runTable.list(plane, scope, { where, ...newest }, 1)[0];

export const changeRun = (plane: ControlPlane, run: StoredRun, change: Partial<RunFields>): StoredRun =>
  runTable.update(plane, run, { id: run.id, tag: null, eventType: "AutoApprovalRunChanged" }, change);

export const toRun = (run: StoredRun): AutoApprovalRun => ({
  id: run.id,
  todoId: run.todoId,
  title: run.title,
  workflowTypeId: run.workflowTypeId,
  ...(run.workflowName && { workflowName: run.workflowName }),
  status: run.status,
  ...(run.judgment && { judgment: run.judgment }),
  ...(run.action && { action: run.action }),
  startedAt: run.startedAt,
  ...(run.finishedAt && { finishedAt: run.finishedAt }),
  ...(run.code && { code: run.code }),
  judgments: run.judgments,
  ...(run.status === "AWAITING_INPUT" && {
    question: {
      requestId: run.id,
      todoId: run.todoId,
      title: run.title,
      ...(run.amount && { amount: run.amount }),
      judgments: run.judgments.filter(({ result }) => result === "HUMAN" || result === "UNKNOWN"),
      askedAt: run.updatedAt,
    },
  }),
});
