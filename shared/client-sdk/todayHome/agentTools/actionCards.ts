import { createFormatter, createTranslator, type Locale, type Translate } from "@corvane/localization";
import {
  INFLUENCE,
  type AutoApprovalMutation,
  type AutoApprovalQuestion,
} from "../../externalTodos/autoApproval.ts";
import { decisionQuestion, shortTitle } from "../../externalTodos/decisionText.ts";
import type { ExternalTodo } from "../../externalTodos/records.ts";
import { formAmount } from "../../externalTodos/formText.ts";
import { autoApprovalText } from "../../externalTodos/ruleText.ts";
import type {
  ExternalTodoWorkflowDetail,
  ExternalTodoWorkflowOperation,
  WorkflowActionOption,
  WorkflowForm,
  WorkflowTarget,
} from "../../externalTodos/workflow.ts";
import type { ActionCard, ActionEntry } from "../../toolCalls/actionCard.ts";
import { visibleText } from "../../text/visibleText.ts";
import { diffLines } from "../../toolCalls/fileChanges.ts";
import { injectedSentences } from "../../text/injection.ts";

/** What the member sees before an agent decides something for them. */

const field = (label: string, value: string | undefined): ActionEntry[] =>
  value ? [{ kind: "field", label, value }] : [];

const formEntries = ({ fields, tables }: WorkflowForm, t: Translate): ActionEntry[] => [
  ...fields.flatMap(({ label, value, options, images = [] }) => {
    const chosen = options?.find(({ id }) => id === value)?.name ?? value;
    return field(label, chosen || images.map(({ alt }) => alt).join(", "));
  }),
  ...tables.flatMap(({ label, columns, rows }): ActionEntry[] => [
    // A single table needs no name.
    ...(tables.length > 1 || rows.length === 0
      ? field(label, t("homeAction.rows", { count: rows.length }))
      : []),
    ...(rows.length > 0
      ? [{ kind: "table" as const, rows: [columns.map((column) => column.label), ...rows] }]
      : []),
  ]),
];

/** The request in which something is decided. */
function requestOf(
  { title, systemName }: ExternalTodo,
  { nodeName = "", initiatorName, form }: ExternalTodoWorkflowDetail,
  t: Translate,
) {
  const name = shortTitle(title);
  return {
    name,
    context: [systemName, nodeName].filter(Boolean).map(visibleText),
    entries: [
      ...(name === title ? [] : field(t("homeAction.request"), title)),
      ...field(t("homeAction.requester"), initiatorName),
      ...(form ? formEntries(form, t) : []),
    ],
  };
}

const nameIn = (targets: readonly WorkflowTarget[], id: string) =>
  targets.find((target) => target.id === id)?.name ?? id;

/** Others have written what is decided, and may have written it for whoever decides. */
const aboutRequest = (card: ActionCard, { id }: ExternalTodo, t: Translate): ActionCard => ({
  ...card,
  todoId: id,
  attempts: card.entries.flatMap((entry) => {
    if (entry.kind === "field") return injectedSentences(entry.value);
    return entry.kind === "table" ? entry.rows.flat().flatMap(injectedSentences) : [];
  }),
  refuse: t("homeAction.leaveOpen"),
});

export interface Decision {
  readonly todo: ExternalTodo;
  readonly detail: ExternalTodoWorkflowDetail;
  readonly operation: ExternalTodoWorkflowOperation;
  readonly option: WorkflowActionOption | undefined;
  /** Steps that the operation may name. */
  readonly targets: readonly WorkflowTarget[];
}

export function decisionCard(
  { todo, detail, operation, option, targets }: Decision,
  locale: Locale,
): ActionCard {
  const t = createTranslator(locale);
  const { list } = createFormatter(locale);
  const { opinion, recipientIds, rejectType, rejectNodeId, submitTargetId } = operation;
  const action = option?.name?.trim() || t(`externalTodos.action.${operation.action}`);
  const { context, entries } = requestOf(todo, detail, t);
  const amount = detail.form && formAmount(detail.form.fields);
  const rejectTo = [
    t("externalTodos.reject.previous"),
    t("externalTodos.reject.start"),
    t("externalTodos.reject.node", { name: nameIn(targets, rejectNodeId) }),
    t("externalTodos.reject.end"),
  ][rejectType];
  const card = {
    question: decisionQuestion(t, { action, title: todo.title, amount }),
    context,
    entries: [
      ...field(t("externalTodos.signatureOpinion"), opinion),
      ...(operation.action === "REJECT" ? field(t("homeAction.rejectTo"), rejectTo) : []),
      ...field(
        t("homeAction.recipients"),
        list(recipientIds.map((id) => nameIn(option?.recipients ?? [], id))),
      ),
      ...field(t("homeAction.nextStep"), submitTargetId && nameIn(targets, submitTargetId)),
      ...entries,
    ],
    // Several sums are too much for a button.
    act: amount && !amount.includes(" ") ? `${action} ${amount}` : action,
  };
  return aboutRequest(card, todo, t);
}

export function answerCard(
  question: AutoApprovalQuestion,
  response: string,
  { todo, detail }: Pick<Decision, "todo" | "detail">,
  locale: Locale,
): ActionCard {
  const t = createTranslator(locale);
  const { name: title, context, entries } = requestOf(todo, detail, t);
  const own = question.judgments.filter(
    ({ requirementId, result }) => requirementId !== INFLUENCE && result === "HUMAN",
  );
  const card = {
    question: t("homeAction.answer", { title }),
    context,
    entries: [
      ...field(t("homeAction.yourAnswer"), response),
      ...field(
        t("homeAction.question"),
        [decisionQuestion(t, question), ...own.map(({ text }) => text)].join("\n"),
      ),
      ...entries,
    ],
    act: t("homeAction.sendAnswer"),
  };
  return aboutRequest(card, todo, t);
}

/** Nothing if the rules stay as they are. */
export function ruleChangeCard(
  system: string,
  before: AutoApprovalMutation,
  after: AutoApprovalMutation,
  locale: Locale,
): ActionCard | undefined {
  const t = createTranslator(locale);
  const [old, changed] = [before, after].map((rules) => autoApprovalText(rules, t, createFormatter(locale)));
  if (old === changed) return undefined;
  return {
    question: t("homeAction.rules", { system }),
    entries: [{ kind: "changes", lines: diffLines(old ?? "", changed ?? "") }],
    act: t("homeAction.change"),
  };
}

export function scanCard(system: string, rules: AutoApprovalMutation, locale: Locale): ActionCard {
  const t = createTranslator(locale);
  return {
    question: t("homeAction.scan", { system }),
    entries: [{ kind: "text", text: autoApprovalText(rules, t, createFormatter(locale)) }],
    act: t("autoApproval.scan"),
  };
}
