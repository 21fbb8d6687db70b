/*
 * Translates the platform's detail of a form into what clients show and send back: versions,
 * confirmation ids, actions, fields and tables. workflowDetail puts the whole together, with
 * readForm loading pictures along the way. The ids and keys made here return with a later
 * operation or are looked up by rules, so both directions must build them alike. formVersionOf is
 * the base: it goes into the form and into the hash of each confirmation.
 */
import { createHash } from "node:crypto";
import type {
  ExternalTodoWorkflowDetail,
  WorkflowAction,
  WorkflowActionKind,
  WorkflowActionOption,
  WorkflowForm,
} from "@corvane/client-sdk/externalTodos/workflow.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { KeltConnection } from "./connection.ts";
import { workflowImages } from "./ostrelKeltWorkflowImages.ts";
import type { PlatformButton, PlatformDetail, PlatformField } from "./protocol.ts";
import { taskKind } from "./workflowActions.ts";

/** What a form offers at the step that it has reached. */

const RENAMED_KINDS: Partial<Record<WorkflowAction, WorkflowActionKind>> = {
  ANNOTATE: "INSTRUCTION",
  CONSUL_REPLY: "REPLY",
};

/**
 * Names the form at the step that it has reached. What somebody decides on one holds for no other, also if the
 * same person approves at both steps.
 */
export const formVersionOf = ({ nodeId = "", formVersion }: PlatformDetail): string =>
  `${nodeId}:${formVersion}`;

/**
 * ANNOTATE becomes INSTRUCTION and CONSUL_REPLY becomes REPLY; the rest, such as SUBMIT, keep
 * their name. The cast hides it from the compiler if an action has no kind of that name.
 */
const kindOf = (action: WorkflowAction) => RENAMED_KINDS[action] ?? (action as WorkflowActionKind);

/** Bound to the question and to the state of the form on which it was asked. */
export const confirmationId = (detail: PlatformDetail, ...asked: readonly string[]): string =>
  createHash("sha256")
    .update(JSON.stringify([detail.requestId, formVersionOf(detail), ...asked]))
    .digest("hex");

/**
 * The button's id is part of the hash, so agreeing to one button doesn't count for another with
 * the same question.
 */
export const buttonConfirmationId = (detail: PlatformDetail, { id, confirmation }: PlatformButton): string =>
  confirmationId(detail, "action", id, confirmation ?? "");

export const actionOptions = (detail: PlatformDetail): readonly WorkflowActionOption[] =>
  (detail.buttons ?? []).map((button) =>
    present({
      id: button.id,
      action: button.type,
      kind: kindOf(button.type),
      name: button.name,
      feedback: button.feedback,
      recipients: button.candidates,
      confirmation: button.confirmation
        ? { id: buttonConfirmationId(detail, button), text: button.confirmation }
        : undefined,
    }),
  );

export function processingMode({
  isFinished,
  isremark,
}: PlatformDetail): ExternalTodoWorkflowDetail["processingMode"] {
  if (isremark === undefined) return isFinished ? "ARCHIVED" : "UNAVAILABLE";
  // One or two digits go to taskKind as a number. "-1", "100" or an empty text are UNAVAILABLE.
  return /^\d{1,2}$/.test(isremark) ? taskKind(Number(isremark)) : "UNAVAILABLE";
}

async function readForm(connection: KeltConnection, detail: PlatformDetail): Promise<WorkflowForm> {
  // One loader for the whole form, because it counts pictures and bytes across calls. A loader for
  // each field would start the limits afresh each time.
  const load = workflowImages(connection);
  const fields = [];
  // Fields are handled one after another, so earlier ones draw on the picture allowance first; the
  // pictures within a field load together. Taking files out here keeps the platform's file ids
  // from being copied along with the rest of the field.
  for (const { files = [], options, key, ...field } of detail.fields) {
    const hasImages = field.type === "IMAGES" && files.length > 0;
    fields.push(
      present({
        ...field,
        key: `field:${key}`,
        value: field.type === "FILES" ? files.map(({ name }) => name).join("\n") : field.value,
        options,
        images: hasImages ? await Promise.all(files.map(load)) : undefined,
      }),
    );
  }
  // Rows pass through unchanged. They are matched to columns by position, so the order of columns
  // has to stay.
  const tables = detail.tables.map(({ columns, ...table }) => ({
    ...table,
    columns: columns.map(({ key, label }) => ({ key: columnKey(table.key, key), label })),
  }));
  return { version: formVersionOf(detail), fields, tables };
}

/**
 * Gives "detail:items.what" for column "what" of table "items". readForm and formValues share it,
 * so that a rule's key finds the same column that the form shows.
 */
const columnKey = (table: string, column: string) => `detail:${table}.${column}`;

/** Pictures and files by their names. */
const fieldText = ({ value, files = [] }: PlatformField): string =>
  value || files.map(({ name }) => name).join(", ");

/** By the keys that rules refer to. */
export const formValues = ({ fields, tables }: PlatformDetail) => ({
  fields: Object.fromEntries(fields.map((field) => [`field:${field.key}`, fieldText(field)])),
  rows: tables.flatMap((table) =>
    table.rows.map((row) =>
      Object.fromEntries(
        table.columns.map(({ key }, index) => [columnKey(table.key, key), row[index] ?? ""]),
      ),
    ),
  ),
});

/**
 * With actionsOnly the form is left out, which also saves the picture downloads. An uncertain
 * operation outweighs the pending state and withholds the actions. An empty list of buttons still
 * counts as the platform's word on permissions; a missing one makes the source UNAVAILABLE.
 */
export async function workflowDetail(
  connection: KeltConnection,
  detail: PlatformDetail,
  isUncertain: boolean,
  actionsOnly: boolean,
): Promise<ExternalTodoWorkflowDetail> {
  const isPending = detail.isremark !== undefined;
  return present({
    flowId: detail.requestId,
    title: detail.requestName,
    workflowName: detail.workflowName,
    nodeName: detail.nodeName,
    initiatorName: detail.creatorName,
    createdAt: detail.createTime,
    workflowAuthorizationRequired: false,
    markReadMode: "PLATFORM",
    handlingState: isUncertain ? "UNKNOWN" : isPending ? "PENDING" : "HANDLED",
    actionPermissionSource: detail.buttons ? "PLATFORM" : "UNAVAILABLE",
    processingMode: processingMode(detail),
    actions: isUncertain ? [] : actionOptions(detail),
    form: actionsOnly ? undefined : await readForm(connection, detail),
  }) as ExternalTodoWorkflowDetail;
}

/** For a login that doesn't reach the workflow pages: the to-do can only be ticked off in the product. */
export const detailWithoutWorkflow = (todo: {
  readonly flowId: string;
  readonly title: string;
}): ExternalTodoWorkflowDetail => ({
  flowId: todo.flowId,
  title: todo.title,
  workflowAuthorizationRequired: true,
  markReadMode: "LOCAL_ONLY",
  handlingState: "PENDING",
  actionPermissionSource: "UNAVAILABLE",
  processingMode: "UNAVAILABLE",
  actions: [{ id: "local-read", action: "MARK_READ", kind: "MARK_READ", feedback: "NONE" }],
});
