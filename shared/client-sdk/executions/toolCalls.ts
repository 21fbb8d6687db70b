/*
 * Turns a logged tool name and its content into what a screen shows of a call: a kind, a header, a
 * label, and the text and failure of its result. One table of name patterns serves both sets of
 * kinds, and a name that fits no row falls back to "GENERIC" or "other". The header made by
 * toToolCall carries the parsed content as its input, from which executionToolLabel later takes a
 * file name.
 */
import type { Translate } from "@corvane/localization";
import { toolActionLabel } from "../toolCalls/labels.ts";
import type { ToolCallHeader } from "../toolCalls/names.ts";
import { isRecord, isString, parseJson, valueAt } from "../validation/values.ts";
import type { ExecutionMessage } from "./records.ts";

export type ExecutionToolKind =
  | "BROWSER"
  | "WEB"
  | "COMMAND"
  | "IMAGE"
  | "READ_FILES"
  | "SEARCH_FILES"
  | "VALIDATE"
  | "WAIT"
  | "WRITE_FILES"
  | "GENERIC";

/** A log keeps only a tool's name. The last column is the kind by which conversations word a call. */
const KINDS: readonly (readonly [RegExp, ExecutionToolKind, ToolCallHeader["kind"]])[] = [
  [/^browser_/, "BROWSER", "fetch"],
  [/^web_/, "WEB", "fetch"],
  [/^run_command$/, "COMMAND", "execute"],
  [/^(?:generate_image|generate_video|analyze_media|view_pages)$/, "IMAGE", "other"],
  [/^(?:read_file|list_files|skill_read|skill_list)$/, "READ_FILES", "read"],
  [/^search_/, "SEARCH_FILES", "search"],
  [/^(?:finish$|validate)/, "VALIDATE", "other"],
  [/^(?:wait|sleep)/, "WAIT", "other"],
  [/^delete_file$/, "WRITE_FILES", "delete"],
  [/^run_script$/, "WRITE_FILES", "other"],
  [/^(?:write_file|write_document|edit_file|copy_file|export_pdf|attachment_upload)$/, "WRITE_FILES", "edit"],
];

/**
 * The first row that fits wins. A missing name is tested as "", which no pattern matches.
 */
const rowOf = (tool = "") => KINDS.find(([pattern]) => pattern.test(tool));

export const executionToolKind = (tool: string | undefined): ExecutionToolKind =>
  rowOf(tool)?.[1] ?? "GENERIC";

/** In place of the name, when the agent has called a tool that doesn't exist. */
const NO_TOOL = "unknown";

export function toToolCall({
  seq,
  tool = "",
  content,
}: Pick<ExecutionMessage, "seq" | "tool" | "content">): ToolCallHeader {
  // With an empty name no row fits either, so a call to a tool that doesn't exist gets the kind
  // "other".
  const name = tool === NO_TOOL ? "" : tool;
  return {
    id: String(seq),
    name,
    title: name,
    kind: rowOf(name)?.[2] ?? "other",
    input: parseJson(content),
  };
}

export function executionToolLabel(call: ToolCallHeader, t: Translate): string {
  const name = valueAt(call.input, "fileName");
  return call.name === "attachment_upload" && isString(name)
    ? t("work.execution.tool.deliver", { name })
    : toolActionLabel(call, t);
}

export function readToolResult({ content }: ExecutionMessage): { failed: boolean; text: string } {
  const result = parseJson(content);
  if (!isRecord(result)) return { failed: false, text: content };
  // Only the exact status "failed" counts as a failure. A record without a string as its text is
  // shown as the raw content.
  return { failed: result["status"] === "failed", text: isString(result["text"]) ? result["text"] : content };
}
