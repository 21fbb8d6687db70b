import { absentOr, hasFields, isBoolean, isOneOf, isUuid } from "../validation/values.ts";

const MAX_COLLABORATORS = 10;

/** Agents that take part in an item beside its assignees: they answer the comments that address nobody. */
export interface TaskCollaborationOptions {
  readonly workerIds: readonly string[];
  /** They also start on the item as soon as it is created. */
  readonly immediateExecution: boolean;
  /** That start waits until the item's attachments have been uploaded. */
  readonly attachmentsPending?: boolean | undefined;
}

const optionFields = {
  workerIds: (value: unknown) =>
    Array.isArray(value) && value.length <= MAX_COLLABORATORS && value.every(isUuid),
  immediateExecution: isBoolean,
  attachmentsPending: absentOr(isBoolean),
};

export function parseTaskCollaborationOptions(value: unknown): TaskCollaborationOptions {
  if (!hasFields(value, optionFields)) throw new Error("WORK_TASK_COLLABORATION_INVALID");
  return taskCollaborationWire(value as unknown as TaskCollaborationOptions);
}

export const taskCollaborationWire = (options: TaskCollaborationOptions): TaskCollaborationOptions => ({
  workerIds: [...new Set(options.workerIds.map((id) => id.toLowerCase()))],
  immediateExecution: options.immediateExecution,
  attachmentsPending: options.attachmentsPending === true,
});

export function taskCollaborationIntent(options: TaskCollaborationOptions): string {
  const { workerIds, immediateExecution, attachmentsPending } = taskCollaborationWire(options);
  return `${workerIds.join("|")};${immediateExecution};${attachmentsPending}`;
}

/**
 * Whether a comment without mentions starts the item's agents. Where it doesn't say, it does unless the item is inactive.
 */
export interface TaskExecutionIntent {
  readonly mode: "AUTO" | "COMMENT_ONLY";
}

export function parseTaskExecutionIntent(value: unknown): TaskExecutionIntent {
  if (!hasFields(value, { mode: (mode) => isOneOf(mode, ["AUTO", "COMMENT_ONLY"]) })) {
    throw new Error("WORK_EXECUTION_INTENT_INVALID");
  }
  return { mode: value["mode"] as TaskExecutionIntent["mode"] };
}

export const taskExecutionIntentDigest = ({ mode }: TaskExecutionIntent): string => mode;
