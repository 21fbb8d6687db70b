/*
 * Connects the desktop controller to the ports through which the shared work item UI reads and
 * acts, and fills in the ids of workspace and item. Most calls are passed straight on; decisions
 * about executions go through a common runner that also refreshes the attention state. Both the
 * execution and the collaboration port subscribe to the same item, but each picks out its own
 * events and decides how much of the page has to be read again.
 */
import {
  payloadString,
  routeWorkItemExecutionEvent,
  WORK_ITEM_AGGREGATE,
} from "@corvane/client-sdk/realtime/events.ts";
import type {
  CollaborationPort,
  DelegationPort,
  ExecutionPort,
} from "@corvane/product-ui/workItems/detail/ports.ts";
import { desktopExecutionRealtimeState, subscribeDesktopWorkItem } from "../../realtime/subscriptions.ts";
import { desktopHumanReplyAttachments } from "../humanInputPorts.ts";
import { runDesktopExecutionDecision } from "../mutationRunners.ts";
import { reportFailure, type DetailTarget } from "./actionContext.ts";
import { fail } from "./formFields.ts";

export interface PortContext extends DetailTarget {
  /** Reads the whole detail again. */
  readonly reload: () => void;
  readonly reloadResources: () => void;
  readonly reloadIfChanged: () => unknown;
  readonly onExecutionAttentionChange: () => unknown;
}

export function executionPort(page: PortContext): ExecutionPort {
  const { controller, workspaceId, workItemId, reload } = page;
  // Kept as a tuple, so that it can be spread into the leading parameters of the controller's
  // methods.
  const item = [workspaceId, workItemId] as const;
  /** The host returns the codes that the card has to distinguish. */
  const decide = (decision: string, id: string, send: () => Promise<unknown>) =>
    runDesktopExecutionDecision(
      async () => {
        const code = await send();
        // A refusal can arrive as a resolved value instead of a rejection. Throwing it makes the
        // runner see a failure; an empty string or a value of another type counts as success.
        if (typeof code === "string" && code !== "") fail(code);
      },
      page.onExecutionAttentionChange,
      (failure) =>
        reportFailure("DESKTOP_WORK_EXECUTION_ATTENTION_REFRESH_FAILED", failure, page, { id, decision }),
    );
  return {
    refresh: (logVersions) => controller.loadExecutionActivity(...item, logVersions),
    messages: (...values) => controller.loadExecutionMessages(...item, ...values),
    cancel: (...values) => controller.cancelExecution(...item, ...values),
    cancelAll: (reason) => controller.cancelAllExecutions(...item, reason),
    retry: (...values) => controller.retryExecution(...item, ...values),
    // Approvals are addressed by workspace and approval id alone, whereas the human requests below
    // also need the item.
    approval: (id) => controller.loadExecutionApproval(workspaceId, id),
    approvalFiles: (id) => controller.loadExecutionApprovalFiles(workspaceId, id),
    reauthorizeApproval: (id) => controller.reauthorizeExecutionApproval(workspaceId, id),
    approve: (id, scope) => decide("approve", id, () => controller.approveExecution(workspaceId, id, scope)),
    deny: (id, reason, mode) =>
      decide("deny", id, () => controller.denyExecution(workspaceId, id, reason, mode)),
    humanRequest: (id) => controller.loadExecutionHumanRequest(...item, id),
    loadDraft: (id) => controller.loadExecutionHumanRequestDraft(...item, id),
    saveDraft: (...values) => controller.saveExecutionHumanRequestDraft(...item, ...values),
    resolveHumanRequest: (id, ...answer) =>
      decide("human-request", id, () => controller.resolveExecutionHumanRequest(...item, id, ...answer)),
    humanReplyAttachments: desktopHumanReplyAttachments(controller, ...item),
    subscribe(notify, onState) {
      // Without an argument `notify` reports no particular event. It is combined with a reload
      // where the item itself has changed or events may have been missed.
      const reloadAll = () => {
        notify();
        reload();
      };
      return subscribeDesktopWorkItem({
        workspaceId,
        workItemId,
        onEvent(event) {
          const { aggregateType, aggregateId, eventType, occurredAt, payload } = event;
          // An execution event has the attempt as its aggregate, so the item it belongs to must be
          // taken from the payload. Such an event is handed on with its details and does not
          // reload the item; events of other items are ignored.
          if (aggregateType === WORK_ITEM_AGGREGATE && aggregateId === workItemId) reloadAll();
          else if (aggregateType === "execution" && payloadString(event, "workItemId") === workItemId)
            notify({
              route: routeWorkItemExecutionEvent(eventType),
              attemptId: aggregateId,
              occurredAt,
              payload,
            });
        },
        onSnapshotBarrier() {
          notify();
          // The barrier also arrives when nothing has happened, so the item is reloaded only if it
          // has changed. This catches changes made between the first read and the start of the
          // subscription.
          void page.reloadIfChanged();
        },
        onGap: reloadAll,
        onState: (state) => onState?.(desktopExecutionRealtimeState(state)),
      });
    },
  };
}

/** These change the item's files, its labels or the state of its relatives. */
const CHANGES_RESOURCES =
  /^(?:ATTACHMENT_|LABEL_|DELEGATION_|RELATIVE_|COMMENT_(?:CREATED|REPLIED|UPDATED|DELETED)$)/;

export const collaborationPort = ({
  controller,
  workspaceId,
  workItemId,
  reload,
  reloadResources,
}: PortContext): CollaborationPort => ({
  refresh: (...cursors) => controller.loadCollaboration(workspaceId, workItemId, ...cursors),
  subscribe: (notify, onGap) =>
    subscribeDesktopWorkItem({
      workspaceId,
      workItemId,
      onGap,
      onEvent(event) {
        if (event.aggregateType !== "work_item_collaboration" || event.aggregateId !== workItemId) return;
        notify(event);
        // A linked or unlinked child changes the detail itself, so everything is read again; for
        // the types in the pattern the resources are enough. There the end of the name is fixed
        // only for comments: "COMMENT_CREATED" matches, a longer name starting with it does not,
        // while anything that starts with "LABEL_" does.
        if (event.eventType === "WORK_CHILD_LINKED" || event.eventType === "WORK_CHILD_UNLINKED") reload();
        else if (CHANGES_RESOURCES.test(event.eventType)) reloadResources();
      },
    }),
});

/**
 * Only the list of delegations belongs to the item. The other calls name their target through
 * their own arguments and need just the workspace.
 */
export const delegationPort = ({ controller, workspaceId, workItemId }: DetailTarget): DelegationPort => ({
  page: (...values) => controller.pageDelegations(workspaceId, workItemId, ...values),
  loadPlan: (planId) => controller.loadDelegationPlan(workspaceId, planId),
  accept: (...values) => controller.acceptDelegation(workspaceId, ...values),
  cancel: (...values) => controller.cancelDelegation(workspaceId, ...values),
  rework: (...values) => controller.reworkDelegation(workspaceId, ...values),
});
