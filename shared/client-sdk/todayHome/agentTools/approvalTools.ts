import { createTranslator, type Translate } from "@corvane/localization";
import type {
  AutoApprovalEntry,
  AutoApprovalMutation,
  AutoApprovalQuestion,
  AutoApprovalSettings,
} from "../../externalTodos/autoApproval.ts";
import { requirementText } from "../../externalTodos/ruleText.ts";
import type { UsersOwn } from "../../toolCalls/usersOwn.ts";
import { answerCard, ruleChangeCard, scanCard } from "./actionCards.ts";
import { readApprovalAnswer, readApprovalChange, readApprovalQuery, readAuthorization } from "./inputs.ts";
import type { TodayHomeApprovalPort } from "./ports.ts";
import { AS_DATA, requireRead, requireUnchanged } from "./todoTools.ts";
import { CHANGES, defineHomeTool, localeOf, READS, type HomeTool, type ToolCall } from "./turn.ts";

const PAGE_SIZE = 20;
const MAX_PAGE_SIZE = 100;
const MAX_TEXT = 2000;

const rulesChanged = () => new Error("TODAY_HOME_RULES_CHANGED");

function approvalTool<Input>(
  usersOwn: UsersOwn,
  read: (input: unknown) => Input,
  run: (approvals: TodayHomeApprovalPort, input: Input, call: ToolCall) => Promise<unknown>,
): HomeTool {
  return defineHomeTool(usersOwn, read, async (input, call) => {
    const { autoApproval } = call.ports;
    if (!autoApproval) throw new Error("TODAY_HOME_TOOL_UNAVAILABLE");
    return { ...AS_DATA, result: await run(autoApproval, input, call) };
  });
}

async function requireRules(
  approvals: TodayHomeApprovalPort,
  applicationId: string,
  version?: number,
): Promise<AutoApprovalSettings> {
  const { applications } = await approvals.load();
  const found = applications.find((each) => each.applicationId === applicationId);
  if (!found) throw new Error("TODAY_HOME_INPUT_INVALID");
  if (version !== undefined && found.version !== version) throw rulesChanged();
  return found;
}

async function findQuestion(
  approvals: TodayHomeApprovalPort,
  requestId: string,
): Promise<AutoApprovalQuestion> {
  for (let page = 1; ; page += 1) {
    const { items, total } = await approvals.questions(page, MAX_PAGE_SIZE);
    const found = items.find((each) => each.requestId === requestId);
    if (found) return found;
    if (items.length === 0 || page * MAX_PAGE_SIZE >= total) throw new Error("TODAY_HOME_QUESTION_CLOSED");
  }
}

/**
 * Rules hold for ids and comparisons, and an agent could write anything beside them. They get the names that
 * their system gives them.
 */
async function nameRules(
  approvals: TodayHomeApprovalPort,
  { applicationId, entries: known }: AutoApprovalSettings,
  value: AutoApprovalMutation,
  t: Translate,
): Promise<AutoApprovalMutation> {
  const isKnown = (entry: AutoApprovalEntry) =>
    known.some((each) => JSON.stringify(each) === JSON.stringify(entry));
  const nameEntry = async (entry: AutoApprovalEntry): Promise<AutoApprovalEntry> => {
    if (isKnown(entry)) return entry;
    const ids = entry.workflows.map(({ id }) => id);
    const { workflows, nodes, fields } = await approvals.names(applicationId, ids);
    return {
      ...entry,
      workflows: ids.map((id) => ({ id, name: workflows.get(id) ?? id })),
      nodes: entry.nodes.map(({ id }) => ({ id, name: nodes.get(id) ?? id })),
      requirements: entry.requirements.map((requirement) => {
        const named = requirement.fields.map(({ key }) => ({ key, label: fields.get(key) ?? key }));
        const text = requirementText({ ...requirement, fields: named }, t).slice(0, MAX_TEXT);
        return { ...requirement, fields: named, text };
      }),
    };
  };
  return { ...value, entries: await Promise.all(value.entries.map(nameEntry)) };
}

export const approvalTools = {
  corvane_read_auto_approval: approvalTool(
    READS,
    readApprovalQuery,
    async (approvals, { applicationId, query = "", page = 1 }, { input }) => {
      if (applicationId === undefined)
        return { settings: await approvals.load(), questions: await approvals.questions(page, PAGE_SIZE) };
      const { locale = "zh-CN" } = input.context;
      return approvals.workflows(applicationId, { query, page, pageSize: PAGE_SIZE, locale, status: "ALL" });
    },
  ),
  corvane_update_auto_approval: approvalTool(
    CHANGES,
    readApprovalChange,
    async (approvals, { applicationId, version, value }, call) => {
      const before = await requireRules(approvals, applicationId, version);
      const after = await nameRules(approvals, before, value, createTranslator(localeOf(call)));
      const card = ruleChangeCard(before.systemName, before, after, localeOf(call));
      if (!card) return { unchanged: true };
      await call.requireClick(card);
      await requireRules(approvals, applicationId, version);
      return approvals.save(applicationId, version, after);
    },
  ),
  corvane_scan_auto_approval: approvalTool(
    CHANGES,
    readAuthorization,
    async (approvals, { applicationId }, call) => {
      const rules = await requireRules(approvals, applicationId);
      await call.requireClick(scanCard(rules.systemName, rules, localeOf(call)));
      await requireRules(approvals, applicationId, rules.version);
      return approvals.scan(applicationId);
    },
  ),
  corvane_answer_approval_question: approvalTool(
    CHANGES,
    readApprovalAnswer,
    async (approvals, { requestId, response }, call) => {
      const { todos } = call.ports;
      if (!todos) throw new Error("TODAY_HOME_TOOL_UNAVAILABLE");
      return call.once(`answer ${requestId}`, async () => {
        const question = await findQuestion(approvals, requestId);
        const todo = await todos.readTodo(question.todoId);
        const detail = await todos.readTodoForm(question.todoId);
        requireRead(question.todoId, detail, call);
        await call.requireClick(answerCard(question, response, { todo, detail }, localeOf(call)));
        await requireUnchanged(todos, todo);
        return approvals.answer(requestId, response);
      });
    },
  ),
};
