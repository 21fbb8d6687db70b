/*
 * Checks an edit of a work item, sends it, and attaches an origin assertion when the edit would
 * start an execution. The input is first reduced to a validated body, which then serves the
 * execution test, the signed intent and the request alike. The current item is read only if the
 * body could start an execution. Failures anywhere along this path leave as coded errors with
 * their cause.
 */
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { requestEnum, requestText, requestTextAllowEmpty } from "@corvane/client-sdk/validation/checks.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { privacySettingErrorCode } from "@corvane/client-sdk/workItems/errorCodes.ts";
import {
  updateMayStartExecution,
  updateStartsExecution,
  workItemUpdateIntent,
} from "@corvane/client-sdk/workItems/intents.ts";
import type { WorkItemDetail, WorkItemUpdateInput } from "@corvane/client-sdk/workItems/records.ts";
import { normalizeWorkItemDetail } from "@corvane/client-sdk/workItems/responses.ts";
import { normalizeWorkItemSchedule } from "@corvane/client-sdk/workItems/schedule.ts";
import { parseTaskCollaborationOptions } from "@corvane/client-sdk/workItems/taskCollaboration.ts";
import {
  MAX_ACCEPTANCE_CRITERIA,
  MAX_ACCEPTANCE_CRITERION,
  MAX_WORK_DESCRIPTION,
  MAX_WORK_TITLE,
  parseWorkExecutionLocation,
  WORK_ITEM_STATUSES,
  WORK_PRIORITIES,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import { desktopWorkItemMutationErrorCode } from "../../shared/workItems/errors.ts";
import { desktopRequestIntentDigest } from "../runtimeIdentity/digests.ts";
import {
  INPUT_INVALID,
  readDetail,
  requireUuid,
  requireVersion,
  type WorkItemContext,
  type WorkItemsCore,
} from "./context.ts";

export async function readCurrent(
  { client, bearer, tenantId }: WorkItemContext,
  workItemId: string,
): Promise<WorkItemDetail> {
  const item = normalizeWorkItemDetail(await client.getWorkItem(workItemId, bearer), tenantId);
  // Guards callers against an answer about a different item.
  if (item.id !== workItemId) throw new Error("DESKTOP_WORK_ITEMS_SCOPE_DENIED");
  return item;
}

/**
 * Only undefined counts as not given; null and empty text still reach the check.
 */
const ifGiven = <Value, Result>(value: Value | undefined, check: (value: Value) => Result) =>
  value === undefined ? undefined : check(value);

function refuseIf(isInvalid: unknown, what: string): void {
  if (isInvalid) throw new Error(`DESKTOP_WORK_ITEMS_${what}_INVALID`);
}

function requestOptionalDate(value: string | undefined, endOfDay: boolean): string | undefined {
  // An empty date is refused here, while undefined goes on to the normalizer.
  refuseIf(value === "", "DATE");
  try {
    return normalizeWorkItemSchedule(value, endOfDay);
  } catch (cause) {
    throw new Error("DESKTOP_WORK_ITEMS_DATE_INVALID", { cause });
  }
}

function updateBody(input: WorkItemUpdateInput) {
  const { projectId, assignee, assignees, clearAssignee, clearStartDate, clearDueDate } = input;
  for (const id of [projectId, assignee?.id, ...(assignees ?? []).map((each) => each.id)])
    ifGiven(id, requireUuid);
  const title = ifGiven(input.title, (value) => requestText(value, MAX_WORK_TITLE, INPUT_INVALID));
  const description = ifGiven(input.description, (value) =>
    requestTextAllowEmpty(value, MAX_WORK_DESCRIPTION, INPUT_INVALID),
  );
  const status = ifGiven(input.status, (value) => requestEnum(value, WORK_ITEM_STATUSES, INPUT_INVALID));
  const priority = ifGiven(input.priority, (value) => requestEnum(value, WORK_PRIORITIES, INPUT_INVALID));
  // An empty assignees list is still truthy, so it conflicts with clearing just as a filled one
  // does.
  refuseIf(clearAssignee && (assignee ?? assignees), "ASSIGNEE_PATCH");
  const startDate = requestOptionalDate(input.startDate, false);
  const dueDate = requestOptionalDate(input.dueDate, true);
  refuseIf(clearStartDate && startDate, "START_DATE_PATCH");
  refuseIf(clearDueDate && dueDate, "DUE_DATE_PATCH");
  // The dates are compared as text, which relies on both having the same sortable format. Equal
  // values pass.
  refuseIf(startDate && dueDate && startDate > dueDate, "DATE_RANGE");
  refuseIf((input.acceptanceCriteria?.length ?? 0) > MAX_ACCEPTANCE_CRITERIA, "ACCEPTANCE");
  // Clear flags that are false become undefined, so only a true flag asks for clearing.
  return present({
    status,
    taskCollaboration: ifGiven(input.taskCollaboration, parseTaskCollaborationOptions),
    executionLocationPreference: ifGiven(input.executionLocationPreference, parseWorkExecutionLocation),
    title,
    description,
    priority,
    assignee,
    assignees,
    clearAssignee: clearAssignee || undefined,
    desensitizationEnabled: input.desensitizationEnabled,
    projectId,
    clearStartDate: clearStartDate || undefined,
    startDate,
    clearDueDate: clearDueDate || undefined,
    dueDate,
    userTexts: input.userTexts,
    acceptanceCriteria: input.acceptanceCriteria?.map((criterion) =>
      requestText(criterion, MAX_ACCEPTANCE_CRITERION, INPUT_INVALID),
    ),
  });
}

export async function updateWorkItem(
  { context, executionOrigin }: WorkItemsCore,
  workspaceId: string,
  workItemId: string,
  expectedVersion: number,
  input: WorkItemUpdateInput,
): Promise<WorkItemDetail> {
  try {
    const call = await context(workspaceId, workItemId);
    requireVersion(expectedVersion);
    const body = updateBody(input);
    // The assertion is added beside the body at sending time, so the intent below is computed
    // without it. The same body must be used in both places.
    const send = (originAssertion?: OriginAssertion) =>
      call.client.updateWorkItem(workItemId, expectedVersion, { ...body, originAssertion }, call.bearer);
    // The first test needs only the body and spares a read for edits that cannot start an
    // execution. The second compares the body with the current item.
    const needsOrigin =
      updateMayStartExecution(body) && updateStartsExecution(await readCurrent(call, workItemId), body);
    // Still a promise here in both branches. With an assertion, send runs as the callback that
    // receives it; without one it runs directly.
    const updated = needsOrigin
      ? executionOrigin.withOriginAssertion(
          workspaceId,
          workItemUpdateIntent(desktopRequestIntentDigest, workspaceId, workItemId, expectedVersion, body),
          send,
        )
      : send();
    // Both awaits must stay inside the try. Returning the reader's promise without awaiting it
    // would let its rejection skip the mapping below.
    return await readDetail(await updated, call);
  } catch (cause) {
    // Any edit that mentions the privacy setting, even to turn it off, gets its codes from the
    // privacy mapping, whatever other fields it changes.
    const toCode =
      input.desensitizationEnabled === undefined ? desktopWorkItemMutationErrorCode : privacySettingErrorCode;
    throw new Error(toCode(cause), { cause });
  }
}
