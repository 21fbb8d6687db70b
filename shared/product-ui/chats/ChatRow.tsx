import type { Translate } from "@corvane/localization";
import BellOff from "lucide-react/icons/bell-off";
import Pin from "lucide-react/icons/pin";
import { memo, type ReactNode } from "react";
import { cn } from "../components/cn.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { useChatDraft } from "./composer/drafts.ts";
import { outgoingStateKey, useUnsentMessage, type Outbox } from "./composer/outbox.ts";
import { draftAttachmentSummary, previewText } from "./messages/content.ts";

const MAX_SHOWN_COUNT = 99;

export const unreadText = (count: number): string =>
  count > MAX_SHOWN_COUNT ? `${MAX_SHOWN_COUNT}+` : String(count);

/** The server counts no further than a thousand. */
export const unreadLabel = (count: number, t: Translate): string =>
  count > 999 ? t("groupChat.unread.many") : t("groupChat.unread.count", { count });

interface ChatRowProps {
  readonly chatId: string;
  readonly avatar: ReactNode;
  readonly title: string;
  /** When something was last written. */
  readonly time: string | undefined;
  readonly lastLine: string;
  readonly draftKey: string;
  readonly outbox: Pick<Outbox, "subscribe" | "getSnapshot">;
  readonly unreadCount: number;
  /** An unread message mentions the reader. */
  readonly mentioned?: boolean;
  readonly muted: boolean;
  readonly pinned?: boolean;
  readonly active: boolean;
  readonly onOpen: (chatId: string) => void;
}

/** A chat in a list: of the messages page and of the drawer. */
export const ChatRow = memo(function ChatRow(props: ChatRowProps) {
  const { chatId, avatar, title, time, lastLine, draftKey, unreadCount, muted, active } = props;
  const [t, format] = [useTranslate(), useFormat()];
  const draft = useChatDraft(draftKey);
  const unsent = useUnsentMessage(props.outbox, chatId);
  const started = active
    ? ""
    : [previewText(draft.text, "literal", t), draftAttachmentSummary(draft.fileNames, t)]
        .filter(Boolean)
        .join(" ");
  return (
    <button
      type="button"
      data-chat-id={chatId}
      aria-current={active || undefined}
      className={cn(
        "flex h-13 w-full items-center gap-2.5 rounded-md px-2.5 text-left focus-visible:-outline-offset-2",
        active ? "bg-accent-soft" : "hover:bg-fill/60",
      )}
      onClick={() => props.onOpen(chatId)}
    >
      {avatar}
      <span className="min-w-0 grow">
        <span className="flex items-center gap-2">
          <bdi className={cn("min-w-0 grow truncate", unreadCount > 0 && !muted && "font-medium")}>
            {title}
          </bdi>
          {time && (
            <span className="shrink-0 text-xs text-muted group-focus-within/row:invisible group-hover/row:invisible">
              {format.listTime(time)}
            </span>
          )}
        </span>
        <span className="flex h-5 items-center gap-1.5 text-sm text-muted has-[>:only-child:empty]:hidden">
          <span className="min-w-0 grow truncate">
            {unsent ? (
              <>
                <span className={cn(unsent.state === "FAILED" && "text-danger-ink")}>
                  {t(outgoingStateKey(unsent.state === "FAILED" ? unsent : { ...unsent, state: "WAITING" }))}
                </span>
                {` · ${previewText(unsent.content, "literal", t, unsent.fileNames)}`}
              </>
            ) : started ? (
              <span className="text-danger-ink">{t("groupChat.list.draft", { text: started })}</span>
            ) : (
              <>
                {props.mentioned && <span className="text-accent-ink">{t("groupChat.list.mentioned")} </span>}
                {lastLine}
              </>
            )}
          </span>
          {muted && <BellOff aria-label={t("groupChat.preference.muted")} className="size-3.5 shrink-0" />}
          {unreadCount > 0 ? (
            <span
              data-unread
              aria-label={unreadLabel(unreadCount, t)}
              className={cn(
                "min-w-5 shrink-0 rounded-full px-1.5 text-center text-xs/5 font-medium tabular-nums",
                muted ? "bg-fill-strong text-muted" : "bg-accent text-on-accent",
              )}
            >
              {unreadText(unreadCount)}
            </span>
          ) : (
            props.pinned && (
              <Pin aria-label={t("groupChat.preference.pinned")} className="size-3.5 shrink-0" />
            )
          )}
        </span>
      </span>
    </button>
  );
});
