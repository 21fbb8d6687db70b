/*
 * Turns a conversation's history into the messages of a shared page. The history is walked in
 * segments that are split at user messages; tool calls and commentary gather as steps in one
 * pending list, and the next message added takes them along. Tool calls go through `toStep`, which
 * redacts the input first, words the label from that redacted copy, and then redacts label and
 * output again. Length limits come last, after redaction.
 */
import type { Translate } from "@corvane/localization";
import { MENTION_TOKEN } from "../messages/mentionTokens.ts";
import { toolActionLabel } from "../toolCalls/labels.ts";
import { toolCallName } from "../toolCalls/names.ts";
import { toolCallOutputText } from "../toolCalls/results.ts";
import { shellCommandText } from "../toolCalls/shellCommands.ts";
import { buildSegmentItems } from "../transcript/displayItems.ts";
import { splitAtUserMessages } from "../transcript/entryPasses.ts";
import { buildTurnItems, finalAnswerFromFinishCall } from "../transcript/turnItems.ts";
import { itemEntries } from "../transcript/types.ts";
import { isRecord, isString } from "../validation/values.ts";
import type {
  AgentMessageEntry,
  StructuredHistoryEntry,
  UserMessageEntry,
  WorkbenchToolCall,
} from "../workbench/history.ts";
import { redactShareJson, redactShareText } from "./redaction.ts";
import type { ConversationShareMessage, ConversationShareStep } from "./types.ts";

/**
 * Counted in UTF-16 units, without the ellipsis: a text of 5000 becomes 4000 and "…". A cut
 * through a surrogate pair leaves a replacement character instead of half a pair.
 */
const MAX_DETAIL_LENGTH = 4000;

export interface ShareOptions {
  /** The agent's steps, with their commands and outputs. */
  readonly process: boolean;
  /**
   * When false, messages that had attachments are still shared, with both attachment lists empty.
   */
  readonly files: boolean;
  /** Whoever opens the link would take what is written so far for the whole answer. */
  readonly isActive: boolean;
}

/** Cuts only after redaction: half a secret is no longer recognised. */
const clip = (text: string | undefined) =>
  text && text.length > MAX_DETAIL_LENGTH
    ? `${text.slice(0, MAX_DETAIL_LENGTH).toWellFormed()}…`
    : text || undefined;

/**
 * An object is redacted as JSON text and parsed again, which covers nested values too. If any part
 * of this fails, the step goes out without its input rather than with an unredacted one.
 */
function redactedInput({ input }: WorkbenchToolCall): unknown {
  if (!isRecord(input)) return isString(input) ? redactShareText(input) : undefined;
  try {
    return JSON.parse(redactShareJson(JSON.stringify(input)));
  } catch {
    // Too deep to check, so it is not published.
    return undefined;
  }
}

/** Nobody else reads what the companion remembers, and these steps' labels and inputs tell as much as their results. */
const isMemoryStep = (call: WorkbenchToolCall) => toolCallName(call)?.startsWith("memory_") === true;

function toStep(original: WorkbenchToolCall, t: Translate): ConversationShareStep {
  const call = { ...original, input: redactedInput(original) };
  const header = {
    label: clip(redactShareText(toolActionLabel(call, t))) ?? "",
    failed: call.status === "failed" || undefined,
  };
  // It finds again what the memory has told.
  if (toolCallName(call) === "search_history") return header;
  // Without an input, `JSON.stringify` gives undefined, and `clip` turns empty text into
  // undefined, so a step has no empty fields.
  return {
    ...header,
    input: clip(call.kind === "execute" ? shellCommandText(call) : JSON.stringify(call.input, undefined, 2)),
    output: clip(redactShareText(toolCallOutputText(call) ?? "")),
  };
}

/** A conversation as it may leave the machine: redacted, and without the agent's thoughts. */
export function toConversationShareMessages(
  history: readonly StructuredHistoryEntry[],
  t: Translate,
  options: ShareOptions,
): ConversationShareMessage[] {
  const messages: ConversationShareMessage[] = [];
  // Steps that still wait for a message to carry them.
  let process: ConversationShareStep[] = [];
  const add = ({
    kind,
    text,
    attachments = [],
  }: Pick<UserMessageEntry | AgentMessageEntry, "kind" | "text" | "attachments">) => {
    // Names and ids come from this one list, so their positions match.
    const files = options.files ? attachments : [];
    messages.push({
      role: kind === "user-message" ? "user" : "assistant",
      text: redactShareText(text.replace(MENTION_TOKEN, "@$1")),
      attachments: files.map(({ name, mediaType, size }) => ({
        name: redactShareText(name),
        mediaType,
        size,
      })),
      attachmentIds: files.map(({ id }) => id),
      ...(process.length > 0 && { process }),
    });
    // A new array, not an emptied one: the message just added still holds the old one.
    process = [];
  };
  for (const segment of splitAtUserMessages(history)) {
    const entries = buildSegmentItems(segment).flatMap(itemEntries);
    for (const entry of entries) {
      // Commentary with attachments counts as a message, since a step has no place for files.
      const isCommentary =
        entry.kind === "agent-message" && entry.messagePhase === "commentary" && !entry.attachments?.length;
      if (entry.kind === "user-message" || (entry.kind === "agent-message" && !isCommentary)) add(entry);
      else if (options.process && isCommentary)
        process.push({ label: clip(redactShareText(entry.text)) ?? "" });
      else if (
        options.process &&
        entry.kind === "tool" &&
        entry.toolCall.kind !== "think" &&
        !isMemoryStep(entry.toolCall)
      )
        process.push(toStep(entry.toolCall, t));
    }
    // Commentary that was added for its attachments is no answer, so the finish call is still
    // consulted.
    const hasAnswer = entries.some(
      (entry) => entry.kind === "agent-message" && entry.messagePhase !== "commentary",
    );
    const text = hasAnswer ? "" : (finalAnswerFromFinishCall(buildTurnItems(entries))?.message.text ?? "");
    // Also empties the pending steps, so that they don't slip into the next segment. A request
    // followed by two tool calls and no answer gives the user's message, then an assistant message
    // with empty text and two steps.
    if (text || process.length > 0) add({ kind: "agent-message", text });
  }
  // No steps are pending here, so the note carries none.
  if (options.isActive && messages.length > 0)
    add({ kind: "agent-message", text: t("conversationShare.unfinished") });
  return messages;
}
