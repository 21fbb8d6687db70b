import { isOneOf, isRecord, isString } from "../validation/values.ts";

/** Each kind with its default title. */
const STEP_TITLES = {
  CREATE_TASK: "创建任务",
  SEND_MESSAGE: "发送消息",
  CALL_MCP: "调用 MCP 工具",
  CALL_WEBHOOK: "调用 Webhook",
  APPROVAL: "审批",
  RUN_AGENT: "运行智能体",
} as const;

type AutomationStepKind = keyof typeof STEP_TITLES;
const STEP_KINDS = Object.keys(STEP_TITLES) as AutomationStepKind[];
const MAX_TITLE_LENGTH = 80;

export interface AutomationWorkflowStep {
  readonly id: string;
  readonly kind: AutomationStepKind;
  readonly title: string;
  readonly approvalRequired: boolean;
}

const textOr = (value: unknown, fallback: string): string =>
  isString(value) && value.trim() !== "" ? value : fallback;

/** Undefined for a draft of no known kind. */
export function automationStepFromDraft(
  draft: unknown,
  position: number,
): AutomationWorkflowStep | undefined {
  const { id, kind, title, approvalRequired } = isRecord(draft) ? draft : {};
  if (!isOneOf(kind, STEP_KINDS)) return undefined;
  return {
    id: textOr(id, `step-${position + 1}`),
    kind,
    title: textOr(title, STEP_TITLES[kind]).slice(0, MAX_TITLE_LENGTH),
    approvalRequired: approvalRequired === true || kind === "APPROVAL",
  };
}
