/*
 * Turns the JSON listing of a command-line tool's skills into a discovery result. The listing as a
 * whole must be well formed or the parse fails, while a single entry with an unfit name is dropped
 * without an error. Titles depend on the locale, and long texts are cut.
 */
import type { McpToolDiscovery } from "@corvane/client-sdk/connectors/records.ts";
import { isString, parseJson, textOf, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { DISCOVERY_PROTOCOL, fail } from "../codes.ts";

const MAX_SKILLS = 100;

const FEISHU_SKILL_TITLES_ZH = new Map<string, string>([
  ["lark-approval", "飞书审批"],
  ["lark-apps", "妙搭应用"],
  ["lark-attendance", "飞书考勤"],
  ["lark-base", "飞书多维表格"],
  ["lark-calendar", "飞书日历"],
  ["lark-contact", "飞书通讯录"],
  ["lark-doc", "飞书云文档"],
  ["lark-drive", "飞书云空间"],
  ["lark-event", "飞书事件订阅"],
  ["lark-im", "飞书即时通讯"],
  ["lark-mail", "飞书邮箱"],
  ["lark-markdown", "飞书 Markdown"],
  ["lark-meeting", "飞书视频会议"],
  ["lark-minutes", "飞书妙记"],
  ["lark-note", "飞书会议笔记"],
  ["lark-okr", "飞书 OKR"],
  ["lark-openapi-explorer", "飞书 OpenAPI 探索"],
  ["lark-shared", "飞书授权与配置"],
  ["lark-sheets", "飞书电子表格"],
  ["lark-skill-maker", "飞书能力扩展"],
  ["lark-slides", "飞书幻灯片"],
  ["lark-task", "飞书任务"],
  ["lark-vc", "飞书视频会议"],
  ["lark-vc-agent", "飞书会议机器人"],
  ["lark-whiteboard", "飞书画板"],
  ["lark-wiki", "飞书知识库"],
  ["lark-workflow-meeting-summary", "会议纪要整理"],
  ["lark-workflow-standup-report", "日程待办摘要"],
]);

const isSkillName = textOf(/^lark-[a-z0-9-]{1,80}$/);
/**
 * A value that isn't a string becomes empty text, and spaces are trimmed before the length is
 * measured.
 */
const clipped = (value: unknown, max: number) => (isString(value) ? value.trim().slice(0, max) : "");

/**
 * The fixed title wins, then the text before the description's first colon, ASCII or full-width,
 * then the name. A label that is empty or longer than 40 characters is passed over.
 */
function chineseTitle(name: string, description: string): string {
  const label = /^([^:：]*)[:：]/.exec(description)?.[1]?.trim();
  return FEISHU_SKILL_TITLES_ZH.get(name) ?? (label && label.length <= 40 ? label : name);
}

/** The tool's own skills are shown as the connector's tools. */
export function parseFeishuSkillDiscovery(text: string, locale: string): McpToolDiscovery {
  const listing = parseJson(text);
  const skills = valueAt(listing, "skills");
  if (valueAt(listing, "ok") !== true || !Array.isArray(skills)) fail(DISCOVERY_PROTOCOL);
  // The cut comes before the filter, so dropped entries use up places too: after 100 unfit names,
  // a good one in place 101 is never seen.
  const tools = skills.slice(0, MAX_SKILLS).flatMap((skill: unknown) => {
    const name = valueAt(skill, "name");
    if (!isSkillName(name)) return [];
    const description = clipped(valueAt(skill, "description"), 4_000);
    // Empty help spreads to nothing below, so x-cli-help is present only when there is text for
    // it.
    const help = clipped(valueAt(skill, "metadata", "cliHelp"), 500);
    return {
      name,
      title: locale === "zh-CN" ? chineseTitle(name, description) : name,
      description,
      inputSchema: { type: "object", additionalProperties: true, ...(help && { "x-cli-help": help }) },
    };
  });
  // A listing without a usable skill is still ready, with an empty list.
  return { status: "ready", tools };
}
