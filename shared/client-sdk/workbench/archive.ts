/*
 * Turns a conversation's history into one Markdown document. The entries are first narrowed to the
 * messages worth keeping; each then becomes a heading with author and time, its text, and a list
 * of its attachments. The title and the time of capture go in front, and empty parts are removed
 * at the end, so no step has to care about missing text or files.
 */
import { defaultLocale, isSupportedLocale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { answerAsFile } from "../structuredViews/markdownHtml.ts";
import { literalAsFile } from "../text/fileMarkdown.ts";
import { withMentionNames } from "../text/literalText.ts";
import { visibleExecutionReply } from "../workItems/executionReply.ts";

interface HistoryRow {
  readonly sequence: number;
  readonly at: number;
  readonly kind: string;
  readonly actor?: { readonly name: string };
  readonly text?: string;
  readonly messagePhase?: string;
  readonly attachments?: readonly { readonly name: string; readonly mediaType: string }[];
}

export interface WorkbenchArchiveInput {
  readonly title: string;
  readonly capturedAt: number;
  readonly entries: readonly HistoryRow[];
  readonly locale?: string;
  /** The link of each attachment that is archived along, by `workbenchArchiveMediaKey`. */
  readonly media?: ReadonlyMap<string, string>;
}

export interface WorkbenchConversationArchive {
  readonly bodyMarkdown: string;
  readonly messageCount: number;
  readonly attachmentCount: number;
  readonly capturedAt: string;
}

/**
 * The index counts from 0 within one entry: the second attachment of entry 7 has the key "7:1".
 * Whoever fills `media` must number the attachments in the same order.
 */
export const workbenchArchiveMediaKey = (sequence: number, index: number): string => `${sequence}:${index}`;

/**
 * Line breaks become spaces first, as they would end a heading or list item early. Then Markdown's
 * own characters are escaped: `a_b` becomes `a\_b`.
 */
const inline = (text: string) => text.replace(/\s+/g, " ").replace(/[\\`*_[\]<>]/g, "\\$&");

/** What the user and the agents said, as Markdown. Thoughts, tool calls and withdrawn drafts are left out. */
export async function renderWorkbenchConversationArchive(
  input: WorkbenchArchiveInput,
): Promise<WorkbenchConversationArchive> {
  const t = createTranslator(isSupportedLocale(input.locale) ? input.locale : defaultLocale);
  // `toISOString` throws a RangeError for a time that isn't a valid date, so one bad `at` further
  // down also fails the whole archive.
  const capturedAt = new Date(input.capturedAt).toISOString();
  const messages = input.entries.filter(
    ({ kind, messagePhase }) =>
      kind === "user-message" || (kind === "agent-message" && messagePhase !== "discarded"),
  );
  const sections: string[] = [];
  for (const { sequence, at, kind, actor, text = "", attachments = [] } of messages) {
    // Others get their turn between the messages of a long conversation.
    await new Promise((resolve) => setTimeout(resolve));
    const isUser = kind === "user-message";
    const author = actor?.name ?? t(isUser ? "conversationArchive.user" : "conversationArchive.agent");
    // A file without a link is still listed by name; an image with one is embedded by the leading
    // "!".
    const files = attachments.map(({ name, mediaType }, index) => {
      const link = input.media?.get(workbenchArchiveMediaKey(sequence, index));
      return link === undefined
        ? `- ${inline(name)}`
        : `- ${mediaType.startsWith("image/") ? "!" : ""}[${inline(name)}](${link})`;
    });
    sections.push(
      `## ${inline(author)} · ${new Date(at).toISOString()}`,
      isUser ? literalAsFile(withMentionNames(text)) : answerAsFile(visibleExecutionReply(text)),
      files.join("\n"),
    );
  }
  const heading = [
    input.title && `# ${inline(input.title)}`,
    `> ${t("conversationArchive.capturedAt", { time: capturedAt })}`,
  ];
  // The count covers the attachments of the kept messages, whether or not they have a link.
  return {
    bodyMarkdown: `${[...heading, ...sections].filter(Boolean).join("\n\n")}\n`,
    messageCount: messages.length,
    attachmentCount: messages.reduce((count, { attachments = [] }) => count + attachments.length, 0),
    capturedAt,
  };
}
