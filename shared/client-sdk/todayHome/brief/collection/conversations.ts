/*
 * Turns a conversation's history into three views for a brief: a short transcript, an excerpt for
 * the member's side and the latest messages. The transcript and the messages take in only user
 * messages and final answers. The transcript and the excerpt are built from entries whose text
 * carries a time if they are from an earlier day, while the messages come from the entries as
 * given.
 */
import { MENTION_TOKEN } from "../../../messages/mentionTokens.ts";
import { timesForModels } from "../../../schedules/day.ts";
import { previewText } from "../../../text/shorten.ts";
import { typedText, type StructuredHistoryEntry } from "../../../workbench/history.ts";
import { buildTodayProfileConversationExcerpt } from "../../conversationExcerpt.ts";
import type { TodayBriefConversationMessage, TodayBriefConversationSource } from "../materials.ts";

const MAX_MESSAGES = 12;
const MAX_TEXT = 1200;

const MAX_LINES = 12;
const MAX_TRANSCRIPT = 4000;
const LENGTHS = { user: 700, assistant: 550 };

type Said = Extract<StructuredHistoryEntry, { readonly kind: "user-message" | "agent-message" }>;

/**
 * An agent message without a phase counts as a final answer.
 */
const isSaid = (entry: StructuredHistoryEntry): entry is Said =>
  entry.kind === "user-message" ||
  (entry.kind === "agent-message" && (entry.messagePhase ?? "final_answer") === "final_answer");

const roleOf = ({ kind }: Said) => (kind === "user-message" ? "user" : "assistant");

/** The last things said, in their order: an answer means little without its question. */
export function todayBriefConversationTranscript(entries: readonly StructuredHistoryEntry[]): string {
  const lines = entries.filter(isSaid).flatMap((entry) => {
    const role = roleOf(entry);
    // Mention tokens are replaced before shortening, so that the cut can't leave half of one.
    const text = previewText(entry.text.replace(MENTION_TOKEN, "@$1"), LENGTHS[role]).trim();
    return text ? `${role}: ${text}` : [];
  });
  const latest = lines.slice(-MAX_LINES);
  // Drops the oldest lines until the rest fits. Twelve lines of 500 characters come to 6011 with
  // their line breaks; eight still make 4007, so seven remain.
  while (latest.join("\n").length > MAX_TRANSCRIPT) latest.shift();
  return latest.join("\n");
}

/**
 * By the time zone of the machine that runs this.
 */
const dayOf = ({ at }: Said) => new Date(at).toDateString();

/** What was said before the conversation's last day tells when: its "tomorrow" is another one. */
function withEarlierTimes(entries: readonly StructuredHistoryEntry[]): readonly StructuredHistoryEntry[] {
  const last = entries.findLast(isSaid);
  const timeOf = timesForModels();
  return entries.map((entry) => {
    if (!last || !isSaid(entry) || dayOf(entry) === dayOf(last)) return entry;
    // Empty text stays empty; a bare time would otherwise pass the later test for text and show up
    // as something said.
    const withTime = (text: string) => text && `[${timeOf(entry.at)}] ${text}`;
    const text = withTime(entry.text);
    return entry.kind === "user-message"
      ? { ...entry, text, userText: withTime(typedText(entry)) }
      : { ...entry, text };
  });
}

/** What the member and the agent said to each other; the steps between are no part of it. */
export function projectTodayBriefConversationHistory(
  entries: readonly StructuredHistoryEntry[],
): Pick<TodayBriefConversationSource, "excerpt" | "userExcerpt" | "messages"> {
  const dated = withEarlierTimes(entries);
  const { userExcerpt } = buildTodayProfileConversationExcerpt(dated);
  const excerpt = todayBriefConversationTranscript(dated);
  const messages = entries.filter(isSaid).flatMap((entry): TodayBriefConversationMessage[] => {
    const text = previewText(entry.text.trim(), MAX_TEXT);
    return text ? [{ role: roleOf(entry), text }] : [];
  });
  return {
    ...(excerpt && { excerpt }),
    ...(userExcerpt && { userExcerpt }),
    ...(messages.length > 0 && { messages: messages.slice(-MAX_MESSAGES) }),
  };
}
