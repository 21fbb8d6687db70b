/*
 * Gives the short texts of an approval: a label for its action, and a summary drawn from the JSON
 * of its tool call. An action without a label shows as itself, while a target that can't be
 * summarized gives undefined.
 */
import { createFormatter, type Locale, type MessageKey, type Translate } from "@corvane/localization";
import { hasControlCharacter, isString, parseJson, valueAt } from "../validation/values.ts";

const MAX_DISPLAY_LENGTH = 300;

const ACTION_KEYS = new Map<string, MessageKey>([
  ["TOOL", "work.approval.action.command"],
  ["command_execution", "work.approval.action.command"],
  ["FILESYSTEM", "work.approval.action.file"],
  ["file_change", "work.approval.action.file"],
  ["NETWORK", "work.approval.action.network"],
  ["PUBLISH", "work.approval.action.publish"],
  ["PRODUCTION", "work.approval.action.production"],
]);

export function approvalActionLabel(action: string, t: Translate): string {
  const key = ACTION_KEYS.get(action);
  return key ? t(key) : action;
}

function displayText(value: unknown): string | undefined {
  const text = isString(value) ? value.trim() : "";
  // Text that is too long is dropped whole, not cut, so nobody approves on the strength of half a
  // title.
  return text !== "" && text.length <= MAX_DISPLAY_LENGTH && !hasControlCharacter(text) ? text : undefined;
}

export function summarizeApprovalToolTarget(target: string, locale: Locale): string | undefined {
  const call = parseJson(target);
  const name = valueAt(call, "name");
  const argument = (key: string) => valueAt(call, "arguments", key);
  if (name === "work_item_child_create") return displayText(argument("title"));
  if (name === "work_item_delegate_to_direct_report") return displayText(argument("delegateName"));
  const paths = argument("paths");
  if (name !== "attach_files" || !Array.isArray(paths)) return undefined;
  // Paths that can't be displayed are left out, and an empty list text becomes undefined like any
  // other missing summary.
  return createFormatter(locale).list(paths.flatMap((path) => displayText(path) ?? [])) || undefined;
}
