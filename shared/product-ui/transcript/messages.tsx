/*
 * Draws what the user and the agent have said. Both components first put the mask for secrets into
 * the user's language; then the user's text loses its embedded payloads and may be folded, while
 * the agent's goes to the Markdown renderer with the files it may link to. The footer they share
 * copies the masked text in full, even when less of it is on screen.
 */
import { findEmbeddedPayloadRanges } from "@corvane/client-sdk/messages/embeddedPayloads.ts";
import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { linkedFiles } from "@corvane/client-sdk/text/fileLinks.ts";
import { collectAttachmentLinkIds } from "@corvane/client-sdk/text/markdownText.ts";
import type {
  AgentMessageEntry,
  UserMessageEntry,
  WorkbenchMessageAttachment,
} from "@corvane/client-sdk/workbench/history.ts";
import { platformCopyPath } from "@corvane/client-sdk/workbench/messageAttachments.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isWorkbenchSteeringMessageId } from "@corvane/client-sdk/workbench/messageIds.ts";
import { createContext, memo, use, useMemo, useState, type ReactNode } from "react";
import { AttachmentList } from "../attachments/AttachmentList.tsx";
import { CopyButton } from "../components/buttons/CopyButton.tsx";
import { cn } from "../components/cn.ts";
import { MentionChip } from "../components/text/MentionChip.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { AgentMarkdown } from "./AgentMarkdown.tsx";
import { FoldButton, isLongerThan } from "./FoldButton.tsx";
import { SaveReplyButton } from "./SaveReplyButton.tsx";
import { useMaskedText } from "./useMaskedText.ts";

const FOLDED_LENGTH = 1200;
const FOLDED_LINES = 14;
/** More than the lines of a folded message can show; a pasted text may be a megabyte. */
const MAX_CLAMPED_LENGTH = 4000;

/** Its room is always kept, so that nothing moves when it appears. */
function MessageFooter({
  text,
  isMarkdown,
  at,
  hidden,
  className,
  children,
}: {
  readonly text: string;
  readonly isMarkdown?: boolean;
  readonly at: number;
  readonly hidden?: boolean;
  readonly className: string;
  readonly children?: ReactNode;
}) {
  const format = useFormat();
  return (
    <div
      className={cn(
        "flex h-7 items-center gap-1 text-xs text-muted opacity-0 transition-opacity select-none group-hover/message:opacity-100 focus-within:opacity-100",
        className,
      )}
    >
      {!hidden && <CopyButton text={text} isMarkdown={isMarkdown} />}
      {!hidden && children}
      {!hidden && <time>{format.dateTime(at)}</time>}
    </div>
  );
}

/** Where the side of the page tells who speaks. */
export const SpeakerHeading = ({ children }: { readonly children: string }) => (
  <h3 className="sr-only select-none">{children}</h3>
);

/**
 * Splitting by a pattern with groups puts the groups into the result, so the parts repeat in
 * fours. One mention gives five parts: 0 and 4 are plain text, 1 becomes the chip, and 2 and 3
 * come out as false, which React doesn't draw. Another group in the pattern would need another
 * divisor here.
 */
function renderMentions(text: string): ReactNode {
  // The pattern's three groups follow each stretch of plain text.
  return text
    .split(MENTION_TOKEN)
    .map((part, index) =>
      index % 4 === 0 ? part : index % 4 === 1 && <MentionChip key={index}>@{part}</MentionChip>,
    );
}

/**
 * Cuts from the last range to the first, so that the offsets still to be used stay right: with
 * ranges 2–5 and 8–10, cutting 2–5 first would move the other by three. This needs ranges in
 * ascending order. A message that is nothing but payload keeps its text instead of showing empty.
 */
const withoutPayloads = (text: string) =>
  trimText(
    findEmbeddedPayloadRanges(text).reduceRight(
      (rest, { start, end }) => rest.slice(0, start) + rest.slice(end),
      text,
    ),
  ) || text;

export type NotedMessage = Pick<UserMessageEntry, "text" | "at" | "messageId"> & {
  readonly attachments?: UserMessageEntry["attachments"];
};

/** What a surface has to say above a message of the user's. */
export const MessageNoteContext = createContext<((message: NotedMessage) => ReactNode) | undefined>(
  undefined,
);

interface UserMessageProps {
  readonly message: NotedMessage;
  /**
   * A new function at each render would defeat the memo around `UserMessage`.
   */
  readonly renderText?: ((text: string) => ReactNode) | undefined;
}

export const UserMessage = memo(function UserMessage({
  message,
  renderText = renderMentions,
}: UserMessageProps) {
  const t = useTranslate();
  const [isUnfolded, setUnfolded] = useState(false);
  const note = use(MessageNoteContext);
  // Masked before the payloads are looked for, since their offsets hold only for the string they
  // were found in. The footer copies this one, payloads included.
  const whole = useMaskedText(message.text);
  const text = withoutPayloads(whole);
  const isLong = isLongerThan(text, FOLDED_LENGTH, FOLDED_LINES);
  // While folded, `renderText` gets 4000 UTF-16 units at most; the cut may halve a surrogate pair,
  // which `toWellFormed` then replaces. Without text, as when only files were sent, there is no
  // bubble.
  return (
    <div data-slot="user-message" className="group/message ml-auto flex max-w-[85%] flex-col items-end">
      <SpeakerHeading>{t("desktop.workbench.transcript.you")}</SpeakerHeading>
      {isWorkbenchSteeringMessageId(message.messageId) && (
        <span className="mb-1 text-xs text-muted">{t("desktop.workbench.transcript.steering")}</span>
      )}
      <div className="mb-1 flex max-w-full flex-col items-end empty:hidden">{note?.(message)}</div>
      <AttachmentList attachments={message.attachments} className="mb-2 justify-end" />
      {text && (
        <div className="max-w-full rounded-xl bg-fill px-3.5 py-2">
          <div className={cn("leading-6 whitespace-pre-wrap", isLong && !isUnfolded && "line-clamp-10")}>
            {renderText(isLong && !isUnfolded ? text.slice(0, MAX_CLAMPED_LENGTH).toWellFormed() : text)}
          </div>
          {isLong && <FoldButton isUnfolded={isUnfolded} onChange={setUnfolded} />}
        </div>
      )}
      <MessageFooter text={whole} at={message.at} className="flex-row-reverse" />
    </div>
  );
});

/** With files that it only links to, such as those that an orchestration has given to the agent. */
function linkableFiles(text: string, attachments: readonly WorkbenchMessageAttachment[] = []) {
  // The attachment's id is put in lower case to match the link's, so a file that is both attached
  // and linked is listed once.
  const others = linkedFiles(text).filter(
    (file) => !attachments.some(({ id }) => id.toLowerCase() === file.id),
  );
  // Files known only from a link carry an empty media type and size 0, so neither field can be
  // relied on in this list.
  return [
    ...attachments,
    ...others.map((file) => ({ ...file, path: platformCopyPath(file), mediaType: "", size: 0 })),
  ];
}

interface AgentMessageProps {
  readonly message: AgentMessageEntry;
  readonly streaming: boolean;
}

export const AgentMessage = memo(function AgentMessage({ message, streaming }: AgentMessageProps) {
  const { at, attachments, messagePhase } = message;
  const text = useMaskedText(message.text);
  // Stays undefined without attachments. Otherwise it keeps a file that the text already links to
  // from being listed again below it.
  const linked = attachments && collectAttachmentLinkIds(text);
  const linkable = useMemo(() => linkableFiles(text, attachments), [text, attachments]);
  // `useSaidAnswers` and the scrolling code find answers by `data-slot` and `data-phase`. The
  // Markdown has to stay the first child, because its text is what gets announced.
  return (
    <div data-slot="agent-message" data-phase={messagePhase} className="group/message py-1.5">
      <AgentMarkdown text={text} streaming={streaming} attachments={linkable} />
      <AttachmentList
        attachments={attachments?.filter(({ id }) => !linked?.has(id.toLowerCase()))}
        className="mt-2"
      />
      {messagePhase !== "commentary" && (
        <MessageFooter text={text} isMarkdown at={at} hidden={streaming} className="-mb-1.5 -ml-1.5">
          <SaveReplyButton text={text} attachments={attachments} />
        </MessageFooter>
      )}
    </div>
  );
});
