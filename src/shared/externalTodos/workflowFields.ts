/*
 * Builds the arguments for opening a to-do, paging through its workflow log and acting on it.
 * Simple fields come from the contract's readers; rules that need a range or a second field are
 * added by replacing `take`, which reads the payload and refuses it as a whole when a rule is
 * broken.
 */
import {
  workflowActions,
  type ExternalTodoWorkflowOperation,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import { isTextList, present } from "@corvane/client-sdk/validation/values.ts";
import {
  flag,
  integer,
  oneOf,
  optional,
  parsed,
  spread,
  text,
  type Argument,
  type Field,
} from "../ipc/contract.ts";
import { readRecord, readString, refusePayload } from "../ipc/payload.ts";

export const actionsOnly = optional(flag("actionsOnly"));

const markRead = optional(flag("markReadOnOpen"));

/** Whoever asks only for the actions doesn't open the to-do. */
export const markReadOnOpen: Field<"markReadOnOpen", boolean | undefined> = {
  ...markRead,
  take: (payload) => {
    const marks = markRead.take(payload);
    // Both flags true is refused. When `markReadOnOpen` is false or absent, `actionsOnly` isn't
    // looked at here, and the value passes as it is.
    return marks && actionsOnly.take(payload) ? refusePayload() : marks;
  },
};

const LOG_PAGE_SIZES = [10, 20, 50, 100];

const integerWhere = <const Key extends string>(key: Key, test: (value: number) => boolean) => {
  const field = integer(key);
  return {
    ...field,
    take: (payload: unknown) => {
      const value = field.take(payload);
      // The test runs on what the integer reader has already accepted, so it needs to check only
      // the range.
      return test(value) ? value : refusePayload();
    },
  } satisfies Field<Key, number>;
};

export const workflowLogQuery = spread(
  integerWhere("page", (page) => page >= 1 && page <= 1_000_000),
  integerWhere("pageSize", (size) => LOG_PAGE_SIZES.includes(size)),
);

/**
 * Zero is a valid type: `find` returns 0 for it, and `??` lets that pass where `||` would refuse
 * it.
 */
const rejectTypes = [0, 1, 2, 3] as const;

const operationFields = spread(
  oneOf("action", workflowActions),
  text("opinion"),
  parsed("recipientIds", (value): readonly string[] =>
    isTextList(value) && value.length <= 100 ? value : refusePayload(),
  ),
  text("agentId"),
  parsed("rejectType", (value) => rejectTypes.find((type) => type === value) ?? refusePayload()),
  text("rejectNodeId"),
  text("submitTargetId"),
  optional(text("actionId")),
  optional(text("confirmationId")),
  optional(text("nodeConfirmationId")),
  optional(
    parsed("fieldValues", (value) => {
      const values = readRecord(value);
      return Object.fromEntries(Object.keys(values).map((key) => [key, readString(values, key)]));
    }),
  ),
  optional(text("formVersion")),
);

/** Form edits come with the version of the form that they were made on, or not at all. */
export const workflowOperation: Argument<ExternalTodoWorkflowOperation> = {
  ...operationFields,
  put: (payload, operation) => operationFields.put(payload, present(operation)),
  take: (payload) => {
    const operation = operationFields.take(payload);
    const hasValues = operation.fieldValues !== undefined;
    // Both or neither: an empty `fieldValues` record still counts as present, so it needs a
    // `formVersion` too.
    return hasValues === (operation.formVersion !== undefined) ? operation : refusePayload();
  },
};
