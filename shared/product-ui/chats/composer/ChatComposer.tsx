import { withoutMentionTokens } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { userTextOf } from "@corvane/client-sdk/text/namedAddresses.ts";
import {
  othersText,
  ownText,
  placeUserText,
  textSince,
  withoutGaps,
} from "@corvane/client-sdk/text/ownText.ts";
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import ArrowUp from "lucide-react/icons/arrow-up";
import AtSign from "lucide-react/icons/at-sign";
import CornerUpLeft from "lucide-react/icons/corner-up-left";
import Paperclip from "lucide-react/icons/paperclip";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { useImperativeHandle, useRef, type ReactNode, type Ref } from "react";
import { keepFiles, knownFiles, useKeptFiles } from "../../attachments/keptFiles.ts";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { takeFiles } from "../../attachments/takeFiles.ts";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { Tooltip } from "../../components/overlays/Tooltip.tsx";
import { MessageEditor, type MessageEditorHandle, type SendBehavior } from "../../composer/MessageEditor.tsx";
import type { MentionRoster } from "../../composer/suggestions.ts";
import { useDraftFocus } from "../../composer/useDraftFocus.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { DraftFiles } from "./DraftFiles.tsx";
import { changeChatDraft, readChatDraft, useChatDraft } from "./drafts.ts";
import { EmojiMenu } from "./EmojiMenu.tsx";

export const MAX_CHAT_FILES = 20;

export interface ChatComposerHandle {
  focus(): void;
  addFiles(files: readonly File[]): void;
  /** What a model suggests. */
  suggest(text: string): void;
}

export interface ComposedMessage {
  readonly content: string;
  /** What of it was typed. */
  readonly userText: string;
  readonly replyTo?: string | undefined;
  readonly files: readonly File[];
}

export interface ChatComposerProps {
  readonly ref?: Ref<ChatComposerHandle>;
  /** Names the account and the conversation: the draft belongs to both. */
  readonly draftKey: string;
  readonly placeholder: string;
  readonly sendBehavior: SendBehavior;
  readonly maxLength: number;
  readonly roster?: MentionRoster | undefined;
  /** Off where messages can't hold any. */
  readonly takesFiles?: boolean;
  /** The line of the message that is answered, by its id. */
  readonly quote?: ((messageId: string) => string) | undefined;
  readonly autoFocus?: boolean;
  /** Further items of the "+" menu. */
  readonly menuItems?: ReactNode;
  /** Above the text, such as what the message refers to. */
  readonly context?: ReactNode;
  /** Beside the send button. */
  readonly actions?: ReactNode;
  /** What has to be asked first stays in the field meanwhile, and if the answer is false. */
  readonly onSend: (message: ComposedMessage) => void | Promise<boolean>;
  /** ↑ in an empty composer. */
  readonly onEnterMessages?: () => void;
}

/** Where messages are written, on the messages page and in the drawer alike. Sending never makes anybody wait. */
export function ChatComposer(props: ChatComposerProps) {
  const { draftKey, placeholder, roster, takesFiles = true, quote, menuItems, maxLength } = props;
  const t = useTranslate();
  const editor = useRef<MessageEditorHandle>(null);
  const { text, userText = userTextOf({ text }), replyTo } = useChatDraft(draftKey);
  const files = useKeptFiles(draftKey);
  const focusEvents = useDraftFocus(editor, draftKey, props.autoFocus ?? true);

  function changeFiles(next: readonly File[]) {
    void keepFiles(draftKey, next);
    changeChatDraft(draftKey, { fileNames: next.map(({ name }) => name) });
  }
  function addFiles(added: readonly File[]) {
    if (!takesFiles) return;
    const kept = knownFiles(draftKey);
    changeFiles([...kept, ...takeFiles(added, { count: MAX_CHAT_FILES, taken: kept.length }, t)]);
    editor.current?.focus();
  }
  useImperativeHandle(props.ref, () => ({
    focus: () => editor.current?.focus(),
    suggest: (suggestion) => editor.current?.insert(suggestion, othersText(suggestion).userText),
    addFiles,
  }));

  const excess = trimText(text).length - maxLength;
  const isEmpty = text.trim() === "" && files.length === 0;
  function submit() {
    if (isEmpty || excess > 0) return;
    const clear = () => {
      changeFiles(knownFiles(draftKey).filter((each) => !files.includes(each)));
      const { text: now, userText: typed = "" } = readChatDraft(draftKey);
      changeChatDraft(draftKey, {
        ...textSince(text, placeUserText({ text: now, userText: typed })),
        replyTo: undefined,
      });
    };
    const isSent = props.onSend({
      content: trimText(text),
      userText: withoutGaps({ text, userText }),
      replyTo,
      files,
    });
    if (isSent) void isSent.then((sent) => sent && clear());
    else clear();
    editor.current?.focus();
  }
  /** Whom the reply was to call goes with it, as long as nothing is said to them. */
  function cancelReply() {
    const said = withoutMentionTokens(text) === "" ? ownText("") : { text, userText };
    changeChatDraft(draftKey, { ...said, replyTo: undefined });
  }
  const attach = () => void pickFiles().then((picked) => picked && addFiles(picked));

  return (
    <div
      data-slot="chat-composer"
      {...focusEvents}
      className="shrink-0 rounded-xl border border-edge/50 bg-raised shadow-raised transition-colors has-[[role=textbox]:focus]:border-accent-ink"
    >
      {replyTo !== undefined && (
        <p className="flex items-center gap-2 pt-2 pr-2 pl-3.5 text-sm text-muted">
          <CornerUpLeft aria-hidden="true" className="size-3.5 shrink-0" />
          <span className="grow truncate">{quote?.(replyTo)}</span>
          <IconButton
            size="compact"
            icon={X}
            label={t("groupChat.composer.cancelReply")}
            onClick={cancelReply}
          />
        </p>
      )}
      {props.context}
      <DraftFiles files={files} onChange={changeFiles} />
      <MessageEditor
        key={draftKey}
        ref={editor}
        label={placeholder}
        placeholder={placeholder}
        className="max-h-[min(16rem,30vh)] min-h-10 px-3.5 pt-2.5 pb-0.5"
        value={text}
        userText={userText}
        callsWhoIsPasted
        onValueChange={(value, typed) => changeChatDraft(draftKey, { text: value, userText: typed })}
        sendBehavior={props.sendBehavior}
        roster={roster}
        onSubmit={submit}
        onPasteFiles={takesFiles ? addFiles : undefined}
        onKeyDown={(event) => {
          if (event.key === "ArrowUp" && text === "") {
            event.preventDefault();
            props.onEnterMessages?.();
          } else if (event.key === "Escape" && replyTo !== undefined) {
            event.stopPropagation();
            cancelReply();
          }
        }}
      />
      <div className="flex items-center gap-0.5 p-1.5 pt-0">
        {takesFiles && !menuItems && (
          <IconButton icon={Paperclip} label={t("groupChat.composer.attach")} onClick={attach} />
        )}
        {menuItems && (
          <DropdownMenu>
            <Tooltip content={t("common.add")}>
              <DropdownMenuTrigger
                icon={Plus}
                aria-label={t("common.add")}
                className="text-muted hover:text-ink"
              />
            </Tooltip>
            <DropdownMenuContent align="start" side="top">
              {takesFiles && (
                <DropdownMenuItem icon={Paperclip} onSelect={attach}>
                  {t("groupChat.composer.attach")}
                </DropdownMenuItem>
              )}
              {menuItems}
            </DropdownMenuContent>
          </DropdownMenu>
        )}
        {roster && (
          <IconButton
            icon={AtSign}
            label={t("groupChat.composer.mention")}
            onClick={() => {
              editor.current?.focus();
              editor.current?.insert(text === "" || /\s$/.test(text) ? "@" : " @");
            }}
          />
        )}
        <EmojiMenu onPick={(emoji) => editor.current?.insert(emoji)} />
        <div className="grow" />
        {excess > 0 && (
          <span role="status" className="px-2 text-sm text-danger-ink tabular-nums">
            {t("common.limits.excess", { count: excess })}
          </span>
        )}
        {props.actions}
        <IconButton
          tone="primary"
          icon={ArrowUp}
          label={t("groupChat.composer.send")}
          disabled={isEmpty || excess > 0}
          className="ml-1 rounded-full"
          onClick={submit}
        />
      </div>
    </div>
  );
}
