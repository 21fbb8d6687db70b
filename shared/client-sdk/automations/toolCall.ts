import { readJsonRecord } from "../text/embeddedJson.ts";
import { toolCallName, type ToolCallHeader } from "../toolCalls/names.ts";
import { isString, present } from "../validation/values.ts";

const CREATE_TOOLS = ["corvane_create_automation", "create_automation"];
const MANAGE_TOOL = "change_automation";

export interface AutomationToolCall {
  readonly action: unknown;
  readonly title?: string;
  readonly schedule?: string;
  readonly timezone?: string;
  readonly once?: true;
}

/** What an agent's call does to the user's automations; undefined for calls of other tools. */
export function readAutomationToolCall(call: ToolCallHeader): AutomationToolCall | undefined {
  const name = toolCallName(call) ?? "";
  const creates = CREATE_TOOLS.includes(name);
  if (!creates && name !== MANAGE_TOOL) return undefined;
  const input = readJsonRecord(call.input) ?? {};
  const textOf = (key: string) => (isString(input[key]) ? input[key] : undefined);
  return present({
    action: creates ? "create" : input["action"],
    title: textOf("title"),
    schedule: textOf("schedule"),
    timezone: textOf("timezone"),
    once: input["once"] === true || undefined,
  });
}
