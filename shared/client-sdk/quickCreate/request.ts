/*
 * Turns the raw input of quick creation into a create request, and reads the existing item out of
 * a failure that reports a duplicate. Texts are cleaned before they are measured, then the
 * vocabulary and ids are checked, and the assignees are split into those assigned now and one left
 * for later. A failed check throws an error whose message is a code. Empty texts and ids mean that
 * nothing was given.
 */
import type { WorkItemCreateRequest } from "../controlPlane/operations/workItemCreation.ts";
import { failureCode, failureField } from "../errors/failures.ts";
import { trimText } from "../text/trimText.ts";
import { isOneOf, isString, isUuid, present, toPlainText } from "../validation/values.ts";
import { normalizeWorkItemSchedule } from "../workItems/schedule.ts";
import { parseTaskCollaborationOptions } from "../workItems/taskCollaboration.ts";
import {
  MAX_ACCEPTANCE_CRITERIA,
  MAX_ACCEPTANCE_CRITERION,
  MAX_WORK_DESCRIPTION,
  MAX_WORK_TITLE,
  parseWorkExecutionLocationOverride,
  WORK_ACTOR_TYPES,
  WORK_ITEM_STATUSES,
  WORK_PRIORITIES,
} from "../workItems/vocabulary.ts";
import type { QuickCreateAssignee, QuickCreateDuplicate, QuickCreateInput } from "./records.ts";

function refuse(code: string): never {
  throw new Error(code);
}

/**
 * `toWellFormed` replaces a lone surrogate, such as half an emoji, with U+FFFD, because UTF-8
 * cannot carry it.
 */
const clean = (text: string) => trimText(toPlainText(text).toWellFormed());

/** Blank lines don't count. */
export const acceptanceCriteriaOf = (lines: readonly string[]): string[] => lines.map(clean).filter(Boolean);

/**
 * Both limits are inclusive. The lines must have been cleaned already, since nothing is trimmed
 * here.
 */
export const isWithinAcceptanceLimit = (criteria: readonly string[]): boolean =>
  criteria.length <= MAX_ACCEPTANCE_CRITERIA &&
  criteria.every(({ length }) => length <= MAX_ACCEPTANCE_CRITERION);

/**
 * The single worker counts only when the list is empty. One bad id or type refuses the whole
 * input.
 */
function assigneesOf({ assignees = [], workerId, workerType }: QuickCreateInput): QuickCreateAssignee[] {
  const given = assignees.length > 0 || workerId === "" ? assignees : [{ id: workerId, type: workerType }];
  const checked = given.map(({ id, type }) =>
    isUuid(id) && isOneOf(type, WORK_ACTOR_TYPES)
      ? { type, id: id.toLowerCase() }
      : refuse("DESKTOP_QUICK_CREATE_ASSIGNEE_INVALID"),
  );
  // Ids are in lower case by now, so spellings that differ only in case fall together. A Map keeps
  // the first position but the last value: A as an agent, B, then A as a squad gives A as a squad,
  // then B.
  return [...new Map(checked.map((assignee) => [assignee.id, assignee])).values()];
}

/** The assignee whose assignment a deferred creation leaves to the finalisation. */
export const deferredAssigneeOf = <Assignee extends QuickCreateAssignee>(assignees: readonly Assignee[]) =>
  assignees.find(({ type }) => type !== "MEMBER");

/** Normalises as the control plane does, so that both sides compute the intent digest from the same values. */
export function createQuickWorkItemRequest(input: QuickCreateInput): WorkItemCreateRequest {
  // Cleaning can leave a tab at the start, which the replacement turns into a space, hence the
  // second trim.
  const title = clean(input.title).replace(/\s+/g, " ").trim();
  // In agent mode the prompt comes first and a blank line separates it from the description. Empty
  // parts are dropped before joining, so a prompt alone gets no trailing separator.
  const description = (input.mode === "agent" ? [input.prompt, input.description] : [input.description])
    .map(clean)
    .filter(Boolean)
    .join("\n\n");
  // Agent mode needs a title as well as some text; manual mode needs only the title.
  if (title === "" || (input.mode === "agent" && description === ""))
    refuse("QUICK_CREATE_REQUIREMENT_REQUIRED");
  if (title.length > MAX_WORK_TITLE || description.length > MAX_WORK_DESCRIPTION)
    refuse("QUICK_CREATE_TEXT_TOO_LONG");
  const criteria = acceptanceCriteriaOf(input.acceptanceCriteria ?? []);
  if (!isWithinAcceptanceLimit(criteria)) refuse("WORK_ACCEPTANCE_LIMIT_EXCEEDED");
  const [status, priority] = [input.status || "TODO", input.priority || "NONE"];
  if (!isOneOf(status, WORK_ITEM_STATUSES) || !isOneOf(priority, WORK_PRIORITIES))
    refuse("QUICK_CREATE_INPUT_INVALID");
  const reference = (id: string) =>
    id === "" ? undefined : isUuid(id) ? id.toLowerCase() : refuse("QUICK_CREATE_INPUT_INVALID");

  const chosen = assigneesOf(input);
  const isConversation = input.conversationExecution === true;
  // `deferConversationExecution` has an effect only in a conversation, `deferAssignee` in either
  // case. If only members are chosen, nobody is deferred, whatever the flags say.
  const defers =
    input.deferAssignee === true || (isConversation && input.deferConversationExecution === true);
  const deferred = defers ? deferredAssigneeOf(chosen) : undefined;
  // Comparing by identity works because `deferredAssigneeOf` returns an element of `chosen`. From
  // member M and agents A and B, A is deferred while M and B are assigned now.
  const assignees = chosen.filter((assignee) => assignee !== deferred);
  const { taskCollaboration, executionLocationOverride: override } = input;
  // When somebody is deferred, the conversation flag moves into `deferredExecution`. Left at the
  // top level too, it would make `requiresExecutionOrigin` ask for an origin already at creation.
  return present({
    title,
    description: description || undefined,
    userTexts: input.userTexts,
    descriptionKind: (description && input.descriptionKind) || undefined,
    status,
    priority,
    assignees: assignees.length > 0 ? assignees : undefined,
    projectId: reference(input.projectId),
    parentId: reference(input.parentId),
    startDate: normalizeWorkItemSchedule(input.startDate),
    dueDate: normalizeWorkItemSchedule(input.dueDate, true),
    acceptanceCriteria: criteria.length > 0 ? criteria : undefined,
    originType: input.isQuoted ? "QUOTATION" : undefined,
    desensitizationEnabled: input.desensitizationEnabled || undefined,
    conversationExecution: (isConversation && !deferred) || undefined,
    executionLocationPreference: input.executionLocationPreference,
    taskCollaboration: taskCollaboration && parseTaskCollaborationOptions(taskCollaboration),
    executionLocationOverride: override && parseWorkExecutionLocationOverride(override),
    deferredExecution: deferred && { assignee: deferred, conversationExecution: isConversation },
    development: input.development,
    orchestrationEntryInput: input.orchestrationEntryInput,
  });
}

export const DUPLICATE_CODE = "WORK_ITEM_DUPLICATE_ACTIVE";

/**
 * Gives undefined for other failures, and also for a duplicate whose details are incomplete, so
 * the caller still has to handle that failure.
 */
export function readQuickCreateDuplicate(failure: unknown): QuickCreateDuplicate | undefined {
  if (failureCode(failure) !== DUPLICATE_CODE) return undefined;
  const details = failureField(failure, "details");
  const [id, identifier, title] = ["id", "identifier", "title"].map((key) => failureField(details, key));
  return isUuid(id) && isString(identifier) && isString(title) ? { id, identifier, title } : undefined;
}
