/*
 * Holds the fixed tables of people and kinds of requests, and works out from them what a person
 * sees of a request. A stored request has nothing but ids, which the functions here look up each
 * time, so an id changed in a table no longer fits the requests stored with the old one. The
 * buttons depend on the task's kind first, then on the request's step and the table of people.
 */
import type { OfficeRequest, Task } from "./state.ts";

/** The kinds of requests that the company handles on the site, and its people. */

export interface Employee {
  readonly id: string;
  readonly name: string;
  readonly position: string;
}

export const employees: readonly Employee[] = [
  { id: "1001", name: "林悦", position: "产品部经理" },
  { id: "1002", name: "陈伟", position: "财务主管" },
  { id: "1003", name: "赵敏", position: "人力资源经理" },
  { id: "1004", name: "王磊", position: "软件工程师" },
];

/**
 * An id that no employee has comes back as it is, so there is always something to show.
 */
export const employeeName = (id: string): string => employees.find((each) => each.id === id)?.name ?? id;

export interface Field {
  readonly key: string;
  readonly label: string;
  readonly type?: "TEXT" | "MULTILINE" | "NUMBER" | "DATE" | "OPTION" | "IMAGES";
  readonly options?: readonly string[];
  /** The step at which it can be filled in. */
  readonly editableAt?: string;
}

export interface Node {
  readonly id: string;
  readonly name: string;
  readonly approverId: string;
}

export interface Workflow {
  readonly id: string;
  readonly name: string;
  readonly fields: readonly Field[];
  readonly tables: readonly {
    readonly key: string;
    readonly label: string;
    readonly columns: readonly { readonly key: string; readonly label: string }[];
  }[];
  readonly nodes: readonly Node[];
  /** What a step asks before it lets a request pass. */
  readonly question?: (request: OfficeRequest) => string | undefined;
  /** Whether the approver chooses the next step. */
  readonly choosesNext?: boolean;
}

const LARGE_AMOUNT = 50_000;

export const workflows: readonly Workflow[] = [
  {
    id: "31",
    name: "费用报销",
    fields: [
      { key: "reason", label: "报销事由", type: "MULTILINE" },
      { key: "department", label: "部门" },
      { key: "amount", label: "报销金额（元）", type: "NUMBER" },
      { key: "approvedAmount", label: "核定金额（元）", type: "NUMBER", editableAt: "finance" },
      { key: "receipts", label: "票据", type: "IMAGES" },
    ],
    tables: [
      {
        key: "items",
        label: "费用明细",
        columns: [
          { key: "date", label: "日期" },
          { key: "kind", label: "类别" },
          { key: "amount", label: "金额" },
        ],
      },
    ],
    nodes: [
      { id: "manager", name: "部门经理审批", approverId: "1001" },
      { id: "finance", name: "财务审批", approverId: "1002" },
    ],
  },
  {
    id: "32",
    name: "请假申请",
    fields: [
      { key: "kind", label: "假别", type: "OPTION", options: ["年假", "病假", "事假"] },
      { key: "from", label: "开始日期", type: "DATE" },
      { key: "to", label: "结束日期", type: "DATE" },
      { key: "days", label: "天数", type: "NUMBER" },
      { key: "reason", label: "请假事由", type: "MULTILINE" },
    ],
    tables: [],
    nodes: [
      { id: "manager", name: "部门经理审批", approverId: "1001" },
      { id: "hr", name: "人事备案", approverId: "1003" },
    ],
  },
  {
    id: "33",
    name: "采购申请",
    fields: [
      { key: "purpose", label: "采购用途", type: "MULTILINE" },
      { key: "supplier", label: "供应商" },
      { key: "amount", label: "预算金额（元）", type: "NUMBER" },
    ],
    tables: [
      {
        key: "goods",
        label: "采购清单",
        columns: [
          { key: "name", label: "物品" },
          { key: "count", label: "数量" },
          { key: "price", label: "单价" },
        ],
      },
    ],
    nodes: [
      { id: "manager", name: "部门经理审批", approverId: "1001" },
      { id: "finance", name: "财务审核", approverId: "1002" },
      { id: "hr", name: "行政审核", approverId: "1003" },
    ],
    choosesNext: true,
    // Asks only above the limit: 50,000 passes without a question and 50,001 doesn't. A missing
    // amount becomes NaN, which is greater than nothing, so no question is asked then either.
    question: ({ values }) =>
      Number(values["amount"]) > LARGE_AMOUNT
        ? "预算超过 50,000 元，提交后将通知总经理。确认继续吗？"
        : undefined,
  },
  {
    id: "34",
    name: "制度传阅",
    fields: [{ key: "content", label: "正文", type: "MULTILINE" }],
    tables: [],
    nodes: [{ id: "reading", name: "传阅", approverId: "1003" }],
  },
  {
    id: "35",
    name: "合同会签",
    fields: [
      { key: "partner", label: "合同对方" },
      { key: "amount", label: "合同金额（元）", type: "NUMBER" },
      { key: "terms", label: "主要条款", type: "MULTILINE" },
    ],
    tables: [],
    nodes: [{ id: "legal", name: "会签", approverId: "1003" }],
  },
];

/**
 * Throws for an unknown id instead of giving undefined, so nodeName and buttonsOf can use the
 * result unchecked. A stored request whose workflow is gone from the table fails here.
 */
export function workflowOf(id: string): Workflow {
  const workflow = workflows.find((each) => each.id === id);
  if (!workflow) throw new Error(`No workflow ${id}`);
  return workflow;
}

/**
 * A nodeId that is none of the workflow's steps counts as the end, and the request is then shown
 * as 已归档.
 */
export const nodeName = (request: OfficeRequest): string =>
  workflowOf(request.workflowId).nodes.find(({ id }) => id === request.nodeId)?.name ?? "已归档";

const peopleBut = (id: string) =>
  employees.filter((each) => each.id !== id).map(({ id, name }) => ({ id, name }));

/** The buttons of a person's task. */
export function buttonsOf(request: OfficeRequest, { kind, employeeId }: Task): readonly object[] {
  // Readers and those asked for an opinion get their single button before anything is looked up,
  // so neither the workflow nor the step matters to them.
  if (kind === 60) return [{ id: "read", type: "MARK_READ", name: "已阅", feedback: "NONE" }];
  if (kind === 10) return [{ id: "reply", type: "CONSUL_REPLY", name: "回复意见", feedback: "REQUIRED" }];
  const candidates = peopleBut(employeeId);
  // A field without editableAt never equals the step. For workflow 31 this is true at finance,
  // because of approvedAmount, and false at manager, so just the finance step gets the button 保存.
  const isEditable = workflowOf(request.workflowId).fields.some(
    ({ editableAt }) => editableAt === request.nodeId,
  );
  // What remains is kind 0, the approver. The candidates leave out the task's own person: 1001 can
  // turn to 1002, 1003 or 1004. The task's state plays no part here, so a finished task would get
  // the same buttons.
  return [
    { id: "submit", type: "SUBMIT", name: "同意", feedback: "OPTIONAL" },
    { id: "reject", type: "REJECT", name: "退回", feedback: "REQUIRED" },
    ...(isEditable ? [{ id: "save", type: "SAVE_FORM", name: "保存", feedback: "NONE" }] : []),
    { id: "annotate", type: "ANNOTATE", name: "批注", feedback: "REQUIRED" },
    { id: "transfer", type: "TRANSFER", name: "转办", feedback: "OPTIONAL", candidates },
    { id: "add-review", type: "ADD_REVIEW", name: "征求意见", feedback: "OPTIONAL", candidates },
    { id: "cc", type: "CC", name: "抄送", feedback: "OPTIONAL", candidates },
  ];
}
