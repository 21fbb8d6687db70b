import { createHash } from "node:crypto";
import type { StepFile } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import { stepText, type StepText } from "@corvane/client-sdk/toolCalls/stepText.ts";
import { isOneOf, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { workbenchToolKinds } from "@corvane/client-sdk/workbench/history.ts";
import type { Locale, Translate } from "@corvane/localization";
import { formatMessage, type MessageValues } from "@corvane/localization/messageFormat.ts";
import type { Message } from "@corvane/localization/messages/define.ts";
import { scheduleMessages } from "@corvane/localization/messages/schedule.ts";
import { toolPermissionMessages } from "@corvane/localization/messages/toolPermission.ts";

/** This program is a single file, without the tables of all messages. */
const messages = new Map<string, Message>(Object.entries({ ...toolPermissionMessages, ...scheduleMessages }));

/** All that a tool call will do, as its card shows it in a conversation. */
export function permissionText(
  name: string,
  { toolCallId, title, kind: given, rawInput: input }: ValueRecord,
  locale: Locale,
): StepText {
  const t: Translate = (key: string, values?: MessageValues) => {
    const message = messages.get(key);
    return message ? formatMessage(message, locale, values) : key;
  };
  const kind = isOneOf(given, workbenchToolKinds) ? given : "other";
  const call = { id: String(toolCallId), name, title: String(title), kind, input };
  return stepText(call, t, locale);
}

/** Of what doesn't fit, only the size is shown. */
export function shownWithin(length: number, files: readonly StepFile[]): StepFile[] {
  let left = length;
  return files.map((file) => {
    const { name, content, known = "" } = file;
    if (!isString(content)) return file;
    left -= content.length + known.length;
    if (left >= 0) return file;
    return {
      name,
      content: Buffer.byteLength(content),
      sha256: createHash("sha256").update(content).digest("hex"),
    };
  });
}
