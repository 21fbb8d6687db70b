/*
 * Turns the raw text of a work message into the line that a notification shows. Shared tasks,
 * forwarded records and owner notices return early with a label or a summary. Announcements and
 * execution results are unwrapped and then go the way of ordinary text, which is flattened as
 * markdown or as a literal line.
 */
import { literalLine } from "../text/literalText.ts";
import { markdownToPlainText } from "../text/markdownText.ts";
import type { TextKind } from "../text/textKind.ts";
import { inWrittenOrder } from "@corvane/localization/writtenOrder.ts";
import { readJsonRenderBlockHeading } from "../structuredViews/blocks.ts";
import {
  FORWARDED_RECORD_PREFIX,
  parseExecutionResultMarker,
  parseGroupChatAnnouncement,
  parseOwnerNotice,
  SHARED_TASK_PREFIX,
} from "./markers.ts";
import { MENTION_TOKEN } from "./mentionTokens.ts";

const UNVERIFIED_NOTICE = /^提示：企业知识证据校验暂不可用，以下内容未被标记为已验证结论。\s*/;

/** The body of a toast or native notification for a work message. The labels are translated texts. */
export function workMessageNotificationDisplayBody(
  message: string,
  attachmentOnly: string,
  forwardedRecord: string,
  taskCard = forwardedRecord,
  hiddenSummary = attachmentOnly,
  allMembers?: string,
  kind: TextKind = "markdown",
): string {
  const trimmed = message.trim();
  // The prefix alone decides, so a card whose JSON would be refused still shows the label and not
  // its raw payload.
  if (trimmed.startsWith(SHARED_TASK_PREFIX)) return taskCard;
  if (trimmed.startsWith(FORWARDED_RECORD_PREFIX)) return forwardedRecord;
  const notice = parseOwnerNotice(trimmed);
  if (notice) return notice.summary ?? hiddenSummary;
  // This has to go before the two parsers below, which match from the very start of the text.
  const body = trimmed.replace(UNVERIFIED_NOTICE, "");
  const announcement = parseGroupChatAnnouncement(body)?.content;
  const result = parseExecutionResultMarker(body)?.summary;
  const written = (announcement ?? result ?? body).replace(MENTION_TOKEN, (token, _name, type: string) =>
    allMembers && type.toLowerCase() === "all" ? `@${allMembers}` : token,
  );
  // People write announcements, and models results.
  const isMarkdown = announcement === undefined && (result !== undefined || kind === "markdown");
  if (!isMarkdown) return inWrittenOrder(literalLine(written)) || attachmentOnly;
  const { text, codeBlocks } = markdownToPlainText(written);
  // Code counts only when there is no prose around it: a lone block titled "Sales" is announced as
  // "Sales".
  const blocks = codeBlocks.map(({ value, language }) => {
    const heading = readJsonRenderBlockHeading(value, language);
    return heading ? (heading.title ?? "") : value;
  });
  // Nothing isolates the text of a system notification.
  return inWrittenOrder(text) || blocks.join(" ").replace(/\s+/g, " ").trim() || attachmentOnly;
}
