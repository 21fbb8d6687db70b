import { connectorCallTitle } from "../connectors/connectorName.ts";
import type { Locale, Translate } from "@corvane/localization";
import type { GovernanceApproval } from "../governance/approvals.ts";
import type { ActionCard, ActionEntry } from "../toolCalls/actionCard.ts";
import { readableConnection, readToolProtocol, type ToolCallHeader } from "../toolCalls/names.ts";
import { stepFileEntry, type StepFile } from "../toolCalls/stepFiles.ts";
import type { StepSetting } from "../toolCalls/stepText.ts";
import { toolCallCard } from "../toolCalls/toolCallCard.ts";
import { isRecord, isString, parseJson, valueAt } from "../validation/values.ts";
import { approvalActionLabel, summarizeApprovalToolTarget } from "./approvalTexts.ts";
import { CONNECTOR_START_ACTION, OWN_LOGINS_ACTION } from "./records.ts";
import { executionToolKind, executionToolLabel, toToolCall } from "./toolCalls.ts";

export interface ApprovalStep {
  readonly action: string;
  readonly target: string;
  readonly settings?: readonly StepSetting[] | undefined;
  /** What is in the files that it uses, once that has been loaded. */
  readonly files?: readonly StepFile[] | undefined;
  readonly reason?: string | undefined;
}

/** The local runtime names its tool as the action. */
const TOOL_ACTIONS = new Map<string, string>([
  ["COMMAND", "TOOL"],
  ["WRITE_FILES", "FILESYSTEM"],
  ["WEB", "NETWORK"],
  ["BROWSER", "NETWORK"],
]);

const kindOf = (action: string) => TOOL_ACTIONS.get(executionToolKind(action)) ?? action;
const isCommand = (action: string) => ["TOOL", "command_execution"].includes(kindOf(action));

/** A run sends what its own card would show, with the question first. */
const QUESTION = /^([^\n]{1,250}[?？])(?:\n([^]*))?$/;

function entriesOf({ action, target }: ApprovalStep, t: Translate, locale: Locale): ActionEntry[] {
  const call = parseJson(target);
  const [name, input] = [valueAt(call, "name"), valueAt(call, "arguments")];
  if (isString(name) && isRecord(input)) {
    const header: ToolCallHeader = { id: "", name, title: name, kind: "other", input };
    return [...toolCallCard(header, t, locale).entries];
  }
  return [{ kind: isCommand(action) ? "command" : "text", text: target }];
}

/** What a step of a run will do, for who must approve it. Others are told only what kind of step it is. */
export function approvalCard(request: ApprovalStep, t: Translate, locale: Locale): ActionCard {
  if (request.action === OWN_LOGINS_ACTION)
    return { question: t("executionStatus.ownLogins"), act: t("work.approval.allowForRun"), entries: [] };
  if (request.target !== "") {
    const card = wholeCard(request, t, locale);
    const files = request.files?.map((file) => stepFileEntry(file, t, locale)) ?? [];
    return { ...card, entries: [...card.entries, ...files] };
  }
  const title = executionToolLabel(toToolCall({ seq: 0, tool: request.action, content: "" }), t);
  return { question: t("toolPermission.ask", { title }), act: title, entries: [] };
}

function wholeCard(request: ApprovalStep, t: Translate, locale: Locale): ActionCard {
  const { action, target, settings = [], reason } = request;
  const header = toToolCall({ seq: 0, tool: action, content: "" });
  const context = [summarizeApprovalToolTarget(target, locale), reason].filter((text) => text !== undefined);
  const { act } = toolCallCard(header, t, locale);
  if (isCommand(action)) {
    const input = { command: target };
    const card = toolCallCard({ ...header, kind: "execute", input }, t, locale);
    const fields = settings.map((each) => ({ kind: "field", ...each }) as const);
    return { ...card, context, entries: [...card.entries, ...fields] };
  }
  const [, question, rest = ""] = QUESTION.exec(target) ?? [];
  if (question) return { question, act, context, entries: rest ? [{ kind: "text", text: rest }] : [] };
  const title = approvalActionLabel(kindOf(action), t);
  return {
    question: t("toolPermission.ask", { title }),
    act,
    context,
    entries: entriesOf(request, t, locale),
  };
}

/** Whether more than an administrator's line belongs to the step. */
export const namesFiles = ({ sideEffects }: Pick<GovernanceApproval, "sideEffects">): boolean =>
  /\(SHA-256 [0-9a-f]+\)$/.test(sideEffects);

/**
 * The same for an administrator, who gets it on one line after the agent's and its requester's names. What is in its
 * files comes with the whole `step`.
 */
export function reviewedApprovalCard(
  { resourceId, sideEffects }: Pick<GovernanceApproval, "resourceId" | "sideEffects">,
  t: Translate,
  locale: Locale,
  step?: ApprovalStep,
): ActionCard {
  const [, who, line = sideEffects] = /^(.*?\)): (.*)$/.exec(sideEffects) ?? [];
  const given = step ?? { action: resourceId, target: line.replaceAll(" ⏎ ", "\n") };
  const card = approvalCard(given, t, locale);
  return { ...card, context: [...(who === undefined ? [] : [who]), ...(card.context ?? [])] };
}

/** What "for this run" covers: all further calls of the same tool. Undefined where each needs its own answer. */
export function approvalScopeLabel(action: string, t: Translate, locale: Locale): string | undefined {
  if (action === CONNECTOR_START_ACTION || action === OWN_LOGINS_ACTION) return undefined;
  if (isCommand(action)) return t("work.approval.allCommands");
  const header = toToolCall({ seq: 0, tool: action, content: "" });
  const { connectionName, operationName = "" } = readToolProtocol(header);
  const connector = connectionName && readableConnection(connectionName);
  const called = connector ? connectorCallTitle(`${connector}: ${operationName}`, t) : operationName;
  const name = called || toolCallCard(header, t, locale).act;
  return t("work.approval.allOf", { name });
}
