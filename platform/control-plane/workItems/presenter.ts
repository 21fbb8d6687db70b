/*
 * Shapes stored work items into what a caller receives, either as a full detail or as a lighter
 * list row. `detail` and `row` both build on `shown`, which resolves names, statuses and allowed
 * actions. The lookups behind them are memoized inside `presenter`, so one instance serves one
 * caller and must not outlive the request, or it would go on giving old names and rights.
 */
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import { COMPUTER_AWAY, WAITING_FOR_MODEL } from "@corvane/client-sdk/executions/status.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { WorkMonitorItem } from "@corvane/client-sdk/workItems/monitor.ts";
import type { WorkItemAssignee, WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import type { WorkActor } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { agentDirectory } from "../agents/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { findProjectRecord } from "../projects/services.ts";
import { findAppearance, hasRole } from "../workspaces/membership.ts";
import { labelIdsOf, labelTable } from "./labels.ts";
import { countSubtasks, mayMoveFrom } from "./relatives.ts";
import { partInRequest } from "./requests.ts";
import type { WorkItem } from "./services.ts";
import { userTextsOf } from "./userTexts.ts";

const LISTED_DESCRIPTION_LENGTH = 200;

/** With the name that it had when it was stored, for the time after it is gone. */
export type NamedActor = WorkActor & { readonly name?: string | undefined };

export const isWorker = ({ type }: WorkActor<string>): boolean =>
  isOneOf(type, ["AGENT", "DIGITAL_EMPLOYEE"]);

/**
 * Taking any part in a request rules out deletion, even for the creator or an administrator.
 */
export const mayDelete = ({ actorId, role }: WorkspaceCaller, item: WorkItem): boolean =>
  !partInRequest({ actorId, role }, item) && (item.createdBy === actorId || hasRole(role, "ADMIN"));

function memoized<Value>(load: (id: string) => Value): (id: string) => Value {
  const loaded = new Map<string, Value>();
  return (id) => {
    // Tests with `has` because a load may return `undefined`; an id that was not found is thus not
    // looked up again.
    if (!loaded.has(id)) loaded.set(id, load(id));
    return loaded.get(id) as Value;
  };
}

/** Turns records into one request's responses, looking each name up once. */
export function presenter(plane: ControlPlane, caller: WorkspaceCaller) {
  const member = memoized((id) => findAppearance(plane, caller.workspaceId, id));
  const worker = memoized((id) => plane.service(agentDirectory).find(caller, id));
  const project = memoized((id) => findProjectRecord(plane, caller, id));
  const isOpen = memoized((id) => mayMoveFrom(plane, caller, id));
  const label = memoized((id) => labelTable.get(plane, caller, id));

  function actor({ type, id, name }: NamedActor): WorkItemAssignee {
    // A member or worker that is no longer found gives `undefined` here. The stored name is then
    // shown with the status REMOVED. Other types have no lookup, so their stored name counts as
    // current.
    const current =
      type === "MEMBER" ? member(id)?.displayName : isWorker({ type, id }) ? worker(id)?.name : name;
    const displayName = (current ?? name)?.slice(0, 100);
    return {
      type,
      id,
      displayType: type,
      displayName,
      memberStatus: current === undefined ? "REMOVED" : "ACTIVE",
    };
  }

  /** An archived agent never begins. */
  const assignee = (of: NamedActor): WorkItemAssignee => ({
    ...actor(of),
    ...(isWorker(of) && worker(of.id)?.lifecycle === "ARCHIVED" && { memberStatus: "ARCHIVED" }),
  });

  function allowedActions(item: WorkItem, isArchived: boolean): string[] {
    // This comes before the part in the request, so a viewer who is asked something gets no
    // actions either.
    if (caller.role === "VIEWER" || isArchived) return [];
    const move = isOpen(item.projectId ?? "") ? ["MOVE"] : [];
    switch (partInRequest(caller, item)) {
      case "asked":
        return ["UPDATE", ...move, "COMMENT", item.humanDecision ? "DECIDE" : "ANSWER"];
      case "administrator":
        return ["ASSIGN", "COMMENT"];
      case "other":
        return ["COMMENT"];
      case undefined:
        return ["UPDATE", ...move, "COMMENT", ...(mayDelete(caller, item) ? ["DELETE"] : [])];
    }
  }

  // Takes three internal fields out of the response. `item` is the remainder, so the helpers
  // called below do not see those fields either.
  function shown({
    userTexts: _userTexts,
    workersSince: _since,
    deciderId: _deciderId,
    ...item
  }: WorkItem): WorkItemDetail {
    // An item without a project, or with one that is not found, gets no project name and does not
    // count as archived.
    const { name, status } = (item.projectId && project(item.projectId)) || {};
    const assignees = item.assignees.map(assignee);
    const { humanDecision, awaitedActorIds } = item;
    // Hides the outer `isOpen` within this function. A PENDING decision is dropped when
    // `awaitedActorIds` is missing, while one already settled stays visible.
    const isOpen = awaitedActorIds !== undefined;
    const creator = actor({ type: "MEMBER", id: item.createdBy });
    return {
      ...item,
      // One that nobody waits for any more asks nothing.
      humanDecision: isOpen || humanDecision?.status !== "PENDING" ? humanDecision : undefined,
      manualRank: item.number,
      assignee: assignees[0],
      assignees,
      projectName: name,
      creatorLabel: creator.displayName,
      creatorStatus: creator.memberStatus,
      allowedActions: allowedActions(item, status === "ARCHIVED"),
    };
  }

  /** An edit goes on from what was typed before. */
  const detail = (item: WorkItem): WorkItemDetail => ({
    ...shown(item),
    collaborators: item.taskCollaboration?.workerIds.map((id) => assignee({ type: "AGENT", id })),
    userTexts: userTextsOf(plane, caller, item),
  });

  function row(item: WorkItem): WorkMonitorItem {
    const { id } = item;
    // Among unfinished executions, one that awaits somebody wins over the others, then the lowest
    // position: RUNNING at position 5 and AWAITING_INPUT at 9 give AWAITING_INPUT. A running one
    // whose computer is away reports that before waiting for a model. With none unfinished the
    // state is NULL, which becomes `undefined` below.
    const { executionState, ...counts } = plane.sql.get`SELECT
      (SELECT count(*) FROM work_timeline WHERE work_item_id = ${id} AND type = 'COMMENT') AS commentCount,
      (SELECT CASE WHEN state <> 'RUNNING' THEN state
          WHEN record ->> 'awaySince' IS NOT NULL THEN ${COMPUTER_AWAY}
          WHEN record ->> 'waitsForModel' THEN ${WAITING_FOR_MODEL}
          ELSE state END
        FROM executions WHERE work_item_id = ${id} AND record ->> 'finishedAt' IS NULL
        ORDER BY state GLOB 'AWAITING_*' DESC, position LIMIT 1) AS executionState` as {
      executionState: string | null;
      commentCount: number;
    };
    // Taken out so that the decision can be put back without its prompt, which a list row does not
    // carry.
    const { humanDecision, ...listed } = shown(item);
    return {
      ...listed,
      humanDecision: humanDecision && { ...humanDecision, prompt: undefined },
      ...counts,
      childCount: countSubtasks(plane, caller, item),
      description: previewText(item.description, LISTED_DESCRIPTION_LENGTH),
      labels: labelIdsOf(plane, id).map(label),
      executionState: executionState ?? undefined,
    };
  }

  // Uses the same memoized lookups as `actor`, so an avatar costs no further query for someone
  // already named.
  const avatarOf = (of: WorkActor) =>
    (isWorker(of) ? worker(of.id)?.avatarObjectId : member(of.id)?.avatarId) ?? undefined;

  return { actorId: caller.actorId, actor, detail, row, avatarOf };
}

export type Presenter = ReturnType<typeof presenter>;
