/*
 * Shows one direct chat as a scrolling log: the messages, then the text being sent, then the
 * answer under way with its stop button. The scroll handler notes in a ref whether the reader is
 * near the end, and a layout effect goes to the end after new content only if so. What is shown
 * comes from the props, and loading earlier messages or stopping an answer is left to the
 * callbacks.
 */
import type { ConversationMessage, DirectChatPageData } from "@corvane/client-sdk/conversations/records.ts";
import { downloadContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { useLayoutEffect, useRef } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { AttachmentDownloadLink } from "../components/files/AttachmentDownloadLink.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { AgentMarkdown } from "../transcript/AgentMarkdown.tsx";

interface MessagesProps {
  readonly data: DirectChatPageData;
  readonly workspaceId: string;
  readonly workerName: string;
  readonly ownName: string;
  /** Written, and not accepted yet. */
  readonly sending: string | undefined;
  /**
   * Receives nextBeforeSequence from the data. The button is tied to that being defined, so a
   * sequence of 0 would still show it.
   */
  readonly onShowEarlier: (beforeSequence: number) => void;
  readonly onStop: (streamId: string) => void;
}

/**
 * With a content height of 1000, a visible height of 400 and a scrollTop of 530, 70 pixels remain,
 * and the list still follows.
 */
const NEAR_END_PX = 80;

export function Messages(props: MessagesProps) {
  const { data, workspaceId, workerName, ownName, sending, onShowEarlier, onStop } = props;
  const t = useTranslate();
  const list = useRef<HTMLDivElement>(null);
  // A ref, since a change of it needs no new render. It starts true so that the first layout goes
  // to the newest message.
  const followsEnd = useRef(true);
  const { messages, pending, nextBeforeSequence } = data;
  // Only the latest progress entry is shown. Without a pending answer, or before its first entry,
  // this is undefined and the line names the worker alone.
  const progress = pending?.progress.at(-1)?.content;

  // Whoever has scrolled up keeps their place.
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the list isn't seen at its old position
    // first. The browser clamps scrollTop to the greatest possible offset, which is the end.
    if (followsEnd.current && list.current) list.current.scrollTop = list.current.scrollHeight;
  }, [messages, sending, progress]);

  // The user's text stays plain with its line breaks; other roles are rendered as Markdown. A
  // failure reason is shown only if it has whitespace or a character outside printable ASCII:
  // "Quota used up" appears, while "QUOTA_EXCEEDED" gives way to the translated text. A context
  // without a title of its own borrows the one with the same id from the page data.
  const message = ({
    id,
    role,
    text,
    state,
    createdAt,
    attachments,
    context,
    failureReason,
  }: ConversationMessage) => (
    <li key={id} className="space-y-1">
      <p className="flex items-baseline gap-2">
        <bdi className="font-medium">{role === "USER" ? ownName : workerName}</bdi>
        <RelativeTime value={createdAt} className="text-xs text-muted" />
      </p>
      {role === "USER" ? (
        <p dir="auto" className="break-words whitespace-pre-wrap">
          {text}
        </p>
      ) : (
        text && <AgentMarkdown text={text} readOnly />
      )}
      {state === "CANCELLED" && <p className="text-sm text-muted">{t("chat.cancelled")}</p>}
      {state === "FAILED" && (
        <p className="text-sm text-danger-ink">
          {failureReason && /\s|[^\x20-\x7e]/.test(failureReason) ? failureReason : t("chat.failed")}
        </p>
      )}
      {context.map(({ id: contextId, title }) => (
        <p key={contextId} className="text-sm text-muted">
          {title ?? data.contexts.find((each) => each.id === contextId)?.title}
        </p>
      ))}
      {attachments.length > 0 && (
        <div className="flex flex-wrap gap-2 pt-1">
          {attachments.map((file) => (
            <AttachmentDownloadLink
              key={file.id}
              attachment={file}
              attachmentDownloadLabel={file.fileName}
              attachmentUrl={({ fileName }) => downloadContentUrl(workspaceId, file.id, fileName)}
            />
          ))}
        </div>
      )}
    </li>
  );
  // The tabIndex lets keyboard users focus the log and scroll it.
  return (
    <div
      ref={list}
      role="log"
      tabIndex={0}
      aria-label={t("chat.title")}
      className="min-h-0 grow overflow-y-auto px-6 py-4"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // The effect's own scrolling ends up here too. It leaves a remainder near 0, so following
        // stays on.
        followsEnd.current = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
      }}
    >
      <div className="mx-auto max-w-200">
        {nextBeforeSequence !== undefined && (
          <div className="pb-4 text-center">
            <Button size="compact" onClick={() => onShowEarlier(nextBeforeSequence)}>
              {t("chat.earlier")}
            </Button>
          </div>
        )}
        <ul className="space-y-5">
          {messages.map(message)}
          {sending !== undefined && (
            <li className="space-y-1 text-muted">
              <p className="flex items-center gap-2">
                <bdi className="font-medium">{ownName}</bdi>
                <span className="text-xs">{t("chat.sending")}</span>
              </p>
              <p dir="auto" className="break-words whitespace-pre-wrap">
                {sending}
              </p>
            </li>
          )}
          {pending && (
            <li className="flex items-center gap-2 text-sm text-muted">
              <Spinner />
              <span className="min-w-0 truncate">
                {t("chat.answering", { name: workerName })}
                {progress && ` · ${progress}`}
              </span>
              <Button size="compact" tone="ghost" onClick={() => onStop(pending.streamId)}>
                {t("chat.stop")}
              </Button>
            </li>
          )}
        </ul>
      </div>
    </div>
  );
}
