/*
 * Works out which actions a to-do offers, as bare names or as full options, and reads the targets
 * that a submission may ask for. Both action functions go through the same checks in the same
 * order: marking as read only, nothing on offer, the entries given, and last the names alone. A
 * change to one sequence has to be made in the other, or names and options disagree.
 */
import { isRecord, isString } from "../validation/values.ts";
import type {
  ExternalTodoWorkflowDetail,
  WorkflowAction,
  WorkflowActionKind,
  WorkflowActionOption,
  WorkflowTarget,
} from "./workflow.ts";

type ActionFacts = Pick<
  ExternalTodoWorkflowDetail,
  | "workflowAuthorizationRequired"
  | "markReadMode"
  | "actions"
  | "allowedActions"
  | "handlingState"
  | "actionPermissionSource"
  | "processingMode"
>;

/** Platforms that name only actions, without their entries: these can be done without one. */
const NAMED_KINDS: { readonly [Action in WorkflowAction]?: WorkflowActionKind } = {
  MARK_READ: "MARK_READ",
  SUBMIT: "SUBMIT",
  REJECT: "REJECT",
  CONSUL_REPLY: "REPLY",
  ANNOTATE: "INSTRUCTION",
};

/**
 * The last resort, when neither entries nor allowed actions are given. A mode that isn't listed
 * offers nothing.
 */
const MODE_ACTIONS: {
  readonly [Mode in ExternalTodoWorkflowDetail["processingMode"]]?: readonly WorkflowAction[];
} = {
  APPROVAL: ["SUBMIT", "REJECT"],
  READ: ["MARK_READ"],
  ARCHIVED: ["MARK_READ"],
};

const onlyMarksRead = ({ workflowAuthorizationRequired, markReadMode }: ActionFacts) =>
  workflowAuthorizationRequired && markReadMode === "LOCAL_ONLY";

const offersNothing = ({ handlingState, actionPermissionSource, processingMode }: ActionFacts) =>
  handlingState === "UNKNOWN" || actionPermissionSource === "UNAVAILABLE" || processingMode === "UNAVAILABLE";

/**
 * An entry with a blank id is left out, and without entries there is nothing to mark.
 */
const localMarks = ({ actions = [] }: ActionFacts) =>
  actions.filter(
    ({ id, action, kind }) => action === "MARK_READ" && kind === "MARK_READ" && id.trim() !== "",
  );

const namesOf = (options: readonly WorkflowActionOption[]) => [
  ...new Set(options.map(({ action }) => action)),
];

/** What a member can do with a to-do at the step that it has reached. */
export function externalTodoActionNames(detail: ActionFacts): readonly WorkflowAction[] {
  // Comes before offersNothing, so marking as read remains possible even when the handling state
  // is "UNKNOWN".
  if (onlyMarksRead(detail)) return namesOf(localMarks(detail));
  if (offersNothing(detail)) return [];
  // An empty list counts as an answer too and doesn't fall through to the allowed actions.
  if (detail.actions) return namesOf(detail.actions);
  return detail.allowedActions ?? MODE_ACTIONS[detail.processingMode] ?? [];
}

export function externalTodoActionOptions(detail: ActionFacts): readonly WorkflowActionOption[] {
  if (onlyMarksRead(detail)) return localMarks(detail);
  if (offersNothing(detail)) return [];
  if (detail.actions) return detail.actions;
  // A name without a kind in NAMED_KINDS is dropped here, though externalTodoActionNames still
  // lists it. The empty id shows that no entry stands behind the option.
  return externalTodoActionNames(detail).flatMap((action) => {
    const kind = NAMED_KINDS[action];
    return kind ? [{ id: "", action, kind }] : [];
  });
}

/** Whom or where a submission can go to next, when its result asks for that. */
export function readSubmitTargets(result: unknown): readonly WorkflowTarget[] | undefined {
  // Undefined means that no choice is asked for; an empty list means that one is, but no usable
  // targets came.
  if (!isRecord(result) || result["completed"] !== false) return undefined;
  const { outcome, submitTargets } = result;
  if (outcome !== undefined && outcome !== "SELECT_TARGET") return undefined;
  if (!Array.isArray(submitTargets)) return [];
  return submitTargets
    .filter(isRecord)
    .flatMap(({ id, name }) => (isString(id) && isString(name) ? [{ id, name }] : []));
}
