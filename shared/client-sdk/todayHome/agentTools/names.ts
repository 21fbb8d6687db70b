import { isOneOf } from "../../validation/values.ts";

/** What agents can do on the member's home page, in the home's own conversation and in the workbench. */

export const CORVANE_TODAY_HOME_TOOL_METHOD = "corvane/session/today_home_tool";

export const TODAY_HOME_TOOL_NAMES = [
  "corvane_read_visible_page",
  "corvane_read_card",
  "corvane_read_home_settings",
  "corvane_update_card_preferences",
  "corvane_update_brief_preferences",
  "corvane_update_information_preference",
  "corvane_update_brief_schedule",
  "corvane_read_brief_editions",
  "corvane_list_reminders",
  "corvane_create_reminder",
  "corvane_update_reminder",
  "corvane_delete_reminder",
  "corvane_list_todos",
  "corvane_read_todo",
  "corvane_read_todo_workflow",
  "corvane_search_todo_history",
  "corvane_list_reject_targets",
  "corvane_process_todo",
  "corvane_authorize_todo",
  "corvane_read_auto_approval",
  "corvane_update_auto_approval",
  "corvane_scan_auto_approval",
  "corvane_answer_approval_question",
] as const;

export type TodayHomeToolName = (typeof TODAY_HOME_TOOL_NAMES)[number];

export const isTodayHomeToolName = (name: unknown): name is TodayHomeToolName =>
  isOneOf(name, TODAY_HOME_TOOL_NAMES);

/** Models and runtimes put a server's name in front ("mcp__corvane__read_todo") or leave out ours. */
export function normalizeTodayHomeToolName(name: unknown): string {
  if (typeof name !== "string") return "";
  const plain =
    name
      .trim()
      .toLowerCase()
      .replaceAll("-", "_")
      .split(/__|[.:/]/)
      .at(-1) ?? "";
  return plain.startsWith("corvane_") ? plain : `corvane_${plain}`;
}
