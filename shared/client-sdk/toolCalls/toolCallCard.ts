import type { MessageKey, Translate } from "@corvane/localization";
import { readJsonRecord } from "../text/embeddedJson.ts";
import { isString, isTextList, type ValueRecord } from "../validation/values.ts";
import type { ActionCard, ActionEntry } from "./actionCard.ts";
import { changedFields, toolCallDiff } from "./fileChanges.ts";
import { readToolProtocol, type ToolCallHeader } from "./names.ts";
import { shellCommandText } from "./shellCommands.ts";

/** A longer title is no name of an act, but what somebody else has written. */
const MAX_TITLE_LENGTH = 200;

const ACTS = new Map<string | undefined, MessageKey>([
  ["send_work_message", "toolPermission.act.send"],
  ["create_automation", "toolPermission.act.turnOn"],
  ["create_digital_employee", "toolPermission.act.create"],
  ["start_orchestration", "toolPermission.act.run"],
  ["skill_install", "toolPermission.act.install"],
  ["write_file", "toolPermission.act.write"],
  ["wiki_write", "toolPermission.act.save"],
  ["wiki_import", "toolPermission.act.save"],
  ["wiki_archive", "toolPermission.act.save"],
  ["kelt_api_request", "toolPermission.act.send"],
]);

const ACTS_OF_KINDS = new Map<string, MessageKey>([
  ["execute", "toolPermission.act.run"],
  ["edit", "toolPermission.act.edit"],
  ["delete", "toolPermission.act.delete"],
  ["read", "toolPermission.act.read"],
  ["fetch", "toolPermission.act.open"],
]);

/** The fields of the product's own tools. */
const FIELDS = new Map<string, MessageKey>([
  ["path", "toolPermission.field.path"],
  ["name", "toolPermission.field.name"],
  ["title", "toolPermission.field.title"],
  ["folder", "toolPermission.field.folder"],
  ["recipient", "toolPermission.field.recipient"],
  ["employeeId", "toolPermission.field.employeeId"],
  ["runbook", "toolPermission.field.runbook"],
  ["schedule", "toolPermission.field.schedule"],
  ["timezone", "toolPermission.field.timezone"],
  ["seconds", "toolPermission.field.seconds"],
  ["all", "toolPermission.field.all"],
  ["source", "toolPermission.field.source"],
]);

/** What others will read. */
const TEXTS = new Map<string | undefined, string>([
  ["send_work_message", "content"],
  ["wiki_write", "markdown"],
]);

const valueText = (value: unknown): string =>
  isString(value) ? value : isTextList(value) ? value.join("\n") : JSON.stringify(value, undefined, 2);

function question(call: ToolCallHeader, command: string, title: string, t: Translate): string {
  const { protocolName, connectionName } = readToolProtocol(call);
  if (command) {
    const count = command.trim().split("\n").length;
    return count > 1 ? t("toolPermission.ask.script", { count }) : t("toolPermission.ask.command");
  }
  if (protocolName === "kelt_api_request") return t("toolPermission.ask.kelt");
  if (!title) return t("toolPermission.ask.step");
  return t(connectionName ? "toolPermission.ask.connector" : "toolPermission.ask", { title });
}

/** All that a tool call does, for who must allow it. */
export function toolCallCard(call: ToolCallHeader, t: Translate): ActionCard {
  const { protocolName, connectionName } = readToolProtocol(call);
  const command = call.kind === "execute" ? shellCommandText(call) : "";
  const isName = call.title.length <= MAX_TITLE_LENGTH && !call.title.includes("\n");
  const title = isName ? call.title : "";
  const asked = question(call, command, title, t);
  const diff = toolCallDiff(call);
  const entries: ActionEntry[] = [];
  if (!isName && !command) entries.push({ kind: "text", text: call.title });
  if (command) entries.push({ kind: "command", text: command });
  if (diff) entries.push({ kind: "changes", lines: diff });
  const fields: ValueRecord = readJsonRecord(call.input) ?? {};
  const shown = new Set(changedFields(call));
  if (command) shown.add(Object.hasOwn(fields, "command") ? "command" : "cmd");
  for (const [name, value] of Object.entries(fields)) {
    if (shown.has(name) || value === undefined) continue;
    const text = valueText(value);
    const key = connectionName ? undefined : FIELDS.get(name);
    // The question has it.
    if (key && title && isString(value) && asked.includes(value)) continue;
    if (TEXTS.get(protocolName) === name) entries.push({ kind: "text", text });
    else if (name === "files" && protocolName === "send_work_message" && isTextList(value))
      entries.push(...value.map((path) => ({ kind: "file", path }) as const));
    else entries.push({ kind: "field", label: key ? t(key) : name, value: text });
  }
  const act = ACTS.get(protocolName) ?? (connectionName ? undefined : ACTS_OF_KINDS.get(call.kind));
  return { question: asked, entries, act: t(act ?? "toolPermission.act.allow") };
}
