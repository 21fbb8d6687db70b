/*
 * Draws one received chat message as a grid row: avatar or time on the left, then name, quotation,
 * origin notes, body, files and whatever the caller renders below. A SYSTEM message leaves early
 * as a centred notice. For other messages the parsed content decides between a task card, a record
 * card, an announcement card and foldable text. The row keeps no state itself: selection, activity
 * and the quoted message come in as props, and clicks go out through callbacks. The avatar and the
 * one-line quotation are exported, so that other views can show a sender or an answered message
 * the same way.
 */
import { readContent, withMentionTokens } from "@corvane/client-sdk/messages/content.ts";
import { resultTextWithoutFiles } from "@corvane/client-sdk/workItems/delegationArtifacts.ts";
import { messageTextKind } from "@corvane/client-sdk/text/textKind.ts";
import type { Translate } from "@corvane/localization";
import { formatDate } from "@corvane/localization/intl.ts";
import CornerUpLeft from "lucide-react/icons/corner-up-left";
import Forward from "lucide-react/icons/forward";
import { memo, type ReactNode } from "react";
import { cn } from "../../components/cn.ts";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { IdentityAvatar } from "../../components/identity/IdentityAvatar.tsx";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useChatScope, type ChatMessage } from "../types.ts";
import { AnnouncementCard, RecordCard, TaskCard } from "./cards.tsx";
import { noticeText, previewText } from "./content.ts";
import { MessageActions, type MessageCommands } from "./MessageActions.tsx";
import { MessageFiles } from "./MessageFiles.tsx";
import { MessageText } from "./MessageText.tsx";
import { ReadReceipt } from "./ReadReceipt.tsx";
import { messageTimeLabel } from "./timeLabel.ts";

/**
 * Both avatars get the sender's id and name. They differ in the picture: the member avatar takes a
 * finished URL, the identity avatar takes the object id together with the function that turns it
 * into one.
 */
export function SenderAvatar({
  message,
}: {
  readonly message: Pick<
    ChatMessage,
    "senderId" | "senderName" | "senderType" | "senderAvatarType" | "senderAvatarObjectId"
  >;
}) {
  const { avatarHref } = useChatScope();
  const { senderId, senderName, senderType, senderAvatarObjectId: avatarObjectId } = message;
  // The avatar type goes before the sender type. A message with senderType "AGENT" and
  // senderAvatarType "MEMBER" is drawn with the member avatar; without an avatar type the sender
  // type decides.
  const type = message.senderAvatarType ?? senderType;
  return type === "MEMBER" ? (
    <ProductMemberAvatar
      actorId={senderId}
      label={senderName}
      avatarUrl={avatarObjectId && avatarHref(avatarObjectId)}
    />
  ) : (
    <IdentityAvatar
      identityType={type}
      stableId={senderId}
      label={senderName}
      avatarObjectId={avatarObjectId}
      avatarHref={avatarHref}
    />
  );
}

/**
 * Files come either as full attachments or as bare names, so a quotation can also be made from a
 * source that knows no more than the names.
 */
type Quoted = Pick<ChatMessage, "senderName" | "senderType" | "textKind" | "content" | "recalledAt"> &
  ({ readonly attachments: ChatMessage["attachments"] } | { readonly attachmentNames: readonly string[] });

/**
 * Gives "sender: preview" in one line, worded by the translation.
 */
export function quotedText(message: Quoted, t: Translate): string {
  const { senderName, content, recalledAt } = message;
  // Has to come first: a recalled message is quoted by this sentence alone, without its content or
  // file names.
  if (recalledAt) return t("groupChat.message.recalled", { name: senderName });
  // The "in" test tells the two shapes apart. Attachments with the fileName "a.txt" become
  // ["a.txt"], the same form as attachmentNames, which previewText needs.
  const names =
    "attachments" in message ? message.attachments.map(({ fileName }) => fileName) : message.attachmentNames;
  return t("common.labelled", {
    label: senderName,
    text: previewText(content, messageTextKind(message), t, names),
  });
}

/**
 * Chooses the drawing by the kind of the parsed content. Task and record return before the
 * mentions are handled, because they carry an id or a record in place of text.
 */
function Body({ message }: { readonly message: ChatMessage }) {
  const { content, mentions, senderType, attachments, forwardedFrom, unfolded } = message;
  const isAgent = senderType === "AGENT";
  const parsed = readContent(content);
  if (parsed.kind === "task") return <TaskCard taskId={parsed.taskId} />;
  if (parsed.kind === "record") return <RecordCard record={parsed.record} />;
  // Mentions become tokens before the text goes to the announcement card or to MessageText, which
  // both expect them in that form.
  const written = withMentionTokens(parsed.text, mentions);
  if (parsed.kind === "announcement") return <AnnouncementCard text={written} />;
  // Agents end with a list of their files, which stand below as cards, also where somebody has forwarded it.
  const listsFiles = isAgent || forwardedFrom !== undefined;
  // The attachments are passed along so that the list can be matched with the files of this
  // message. A text that a person wrote and nobody forwarded stays as it is.
  const text = listsFiles ? resultTextWithoutFiles(written, attachments) : written;
  // Nothing is drawn for an empty text, for example when a message has only files or when the file
  // list was all it said. MessageText would otherwise leave an empty block above the files.
  return text === "" ? undefined : (
    <MessageText text={text} kind={messageTextKind(message)} folds={!unfolded} />
  );
}

interface MessageRowProps {
  readonly message: ChatMessage;
  /** Of what it says. */
  readonly bodyId?: string;
  /** The same sender goes on: name and avatar stand above. */
  readonly continues: boolean;
  /** Below the pointer, or with the focus. */
  readonly active: boolean;
  /** Undefined unless messages are being selected. */
  readonly selected: boolean | undefined;
  /** The message that it answers, once known. */
  readonly quoted: Quoted | undefined;
  readonly commands: MessageCommands;
  /**
   * Gets the whole message, from the checkbox as well as from a click elsewhere in the row.
   */
  readonly onToggle: (message: ChatMessage) => void;
  /**
   * Gets the id from replyTo, not the quoted message, so it is also called when quoted is still
   * undefined and the button only says that an earlier message was answered.
   */
  readonly onOpenQuoted: (messageId: string) => void;
  /** Work that the message started, or what was suggested for it. */
  readonly renderBelow?: ((message: ChatMessage) => ReactNode) | undefined;
}

const NOTICE = "mx-auto max-w-120 px-6 py-1 text-center text-sm text-balance text-muted wrap-anywhere";

/**
 * The memo compares props by identity. A changed message must arrive as a new object or the row
 * keeps its old look, and callbacks that are created anew at each render of the parent make every
 * row draw again.
 */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const {
    message,
    bodyId,
    continues,
    active,
    selected,
    quoted,
    commands,
    onToggle,
    onOpenQuoted,
    renderBelow,
  } = props;
  // Both hooks stand above the return for SYSTEM messages, since React needs the same hooks in the
  // same order at each render.
  const [t, locale] = [useTranslate(), useLocale()];
  // The receipt stands beside the name when the row has a header, and among the actions when it
  // continues a group and has none. A recalled message shows it in neither place, and loses its
  // quotation and writtenAt line as well.
  const { id, senderType, senderName, createdAt, recalledAt, replyTo, receipt, attachments } = message;
  // Each of these is optional and adds its own line above the body.
  const { forwardedFrom, writtenAt } = message;
  // Notices return before the grid, so they get no avatar, checkbox or actions, even while
  // messages are being selected.
  if (senderType === "SYSTEM")
    return (
      <p id={bodyId} className={NOTICE}>
        {noticeText(message, t)}
      </p>
    );
  const time = messageTimeLabel(createdAt, locale, t);
  // Compared with undefined, because false means that selection is on and this message is not
  // chosen. A plain truth test would take the checkbox away from each unchosen row.
  const isSelecting = selected !== undefined;
  // Children fill the grid in order, so a continuing row keeps its time in place, only invisible,
  // until it is active; without it the text would slip into the narrow column. While selecting,
  // the content is inert and a click on it reaches the row. Clicks within a label are left out
  // there, since the checkbox reports its own change and two calls for one click would cancel out.
  // A context without a title shows the first 8 characters of its id. The key on the actions gives
  // them fresh state for another message.
  return (
    <div
      className={cn(
        "relative grid grid-cols-[2rem_minmax(0,1fr)] gap-x-2.5 px-6",
        continues ? "py-0.5" : "pt-2 pb-0.5",
        isSelecting && "grid-cols-[1.25rem_2rem_minmax(0,1fr)]",
        selected ? "bg-accent-soft" : active && "bg-fill/50",
      )}
      // Anywhere in the row, since the message itself is inert then.
      onClick={
        isSelecting ? ({ target }) => (target as Element).closest("label") || onToggle(message) : undefined
      }
    >
      {isSelecting && (
        <Checkbox
          checked={selected}
          aria-label={t(
            selected ? "groupChat.multiSelect.unselectMessage" : "groupChat.multiSelect.selectMessage",
            { name: senderName, time },
          )}
          aria-describedby={bodyId}
          className="mt-1"
          onCheckedChange={() => onToggle(message)}
        />
      )}
      {continues ? (
        <time
          dateTime={createdAt}
          className={cn(
            "justify-self-end text-xs/6 whitespace-nowrap text-muted tabular-nums",
            !active && "invisible",
          )}
        >
          {formatDate(createdAt, locale, { hour: "2-digit", minute: "2-digit" })}
        </time>
      ) : (
        <SenderAvatar message={message} />
      )}
      <div inert={isSelecting} className="min-w-0">
        {!continues && (
          <p className="flex h-5 items-center gap-2">
            <bdi className="truncate font-medium">{senderName}</bdi>
            <time dateTime={createdAt} className="shrink-0 text-xs text-muted">
              {time}
            </time>
            {receipt && !recalledAt && <ReadReceipt receipt={receipt} />}
          </p>
        )}
        {replyTo !== undefined && !recalledAt && (
          <button
            type="button"
            className="my-0.5 flex max-w-full items-center gap-1.5 rounded-sm text-sm text-muted hover:text-ink"
            onClick={() => onOpenQuoted(replyTo)}
          >
            <CornerUpLeft aria-hidden="true" className="size-3.5 shrink-0" />
            <span className="truncate">
              {quoted ? quotedText(quoted, t) : t("groupChat.message.earlier")}
            </span>
          </button>
        )}
        {writtenAt !== undefined && !recalledAt && (
          <p className="text-sm text-muted">
            {t("groupChat.message.writtenAt", { time: messageTimeLabel(writtenAt, locale, t) })}
          </p>
        )}
        {forwardedFrom !== undefined && (
          <p className="flex items-center gap-1.5 text-sm text-muted">
            <Forward aria-hidden="true" className="size-3.5 shrink-0" />
            <span className="truncate">{t("groupChat.message.forwardedFrom", { name: forwardedFrom })}</span>
          </p>
        )}
        <div id={bodyId}>
          {recalledAt ? (
            <p className="text-muted">{t("groupChat.message.recalled", { name: senderName })}</p>
          ) : (
            <Body message={message} />
          )}
          <MessageFiles files={attachments} />
        </div>
        {message.contexts?.map(({ kind, id: contextId, title }) => (
          <p key={contextId} className="mt-1 text-sm text-muted">
            {t(`chat.context.${kind}`, { title: title ?? contextId.slice(0, 8) })}
          </p>
        ))}
        {message.problem && <p className="mt-0.5 text-sm text-danger-ink">{message.problem}</p>}
        {renderBelow?.(message)}
      </div>
      {active && !isSelecting && (
        <MessageActions key={id} message={message} commands={commands}>
          {continues && receipt && !recalledAt && <ReadReceipt receipt={receipt} />}
        </MessageActions>
      )}
    </div>
  );
});
