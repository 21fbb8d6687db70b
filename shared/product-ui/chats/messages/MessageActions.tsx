/*
 * Draws the small toolbar on a message: reply, copy and forward as buttons, the rest in a menu.
 * Which controls appear depends on three things together: the commands that the caller passes,
 * whether the message has been recalled and whether it is the pinned one. Nothing is changed here;
 * each control only hands the message to its command.
 */
import Copy from "lucide-react/icons/copy";
import Forward from "lucide-react/icons/forward";
import ListChecks from "lucide-react/icons/list-checks";
import ListPlus from "lucide-react/icons/list-plus";
import Pin from "lucide-react/icons/pin";
import PinOff from "lucide-react/icons/pin-off";
import Reply from "lucide-react/icons/reply";
import Trash2 from "lucide-react/icons/trash-2";
import Undo2 from "lucide-react/icons/undo-2";
import type { ReactNode } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { ChatMessage } from "../types.ts";

/** What can be done with messages. A missing command hides its control. Keep it stable. */
export interface MessageCommands {
  readonly reply?: ((message: ChatMessage) => void) | undefined;
  readonly copy?: ((message: ChatMessage) => void) | undefined;
  /**
   * Takes a list, like remove, so that the same command can serve one message or several. The
   * toolbar passes a list of one.
   */
  readonly forward?: ((messages: readonly ChatMessage[]) => void) | undefined;
  readonly pin?: ((message: ChatMessage) => void) | undefined;
  /**
   * Needs no message, because pinnedId names a single one.
   */
  readonly unpin?: (() => void) | undefined;
  /**
   * While undefined it matches no message, so pin is offered and unpin isn't.
   */
  readonly pinnedId?: string | undefined;
  readonly createTask?: ((message: ChatMessage) => void) | undefined;
  readonly select?: ((message: ChatMessage) => void) | undefined;
  /** Takes it back from everybody. */
  readonly recall?: ((message: ChatMessage) => void) | undefined;
  /**
   * Asked for each message at render. Without it recall isn't offered at all, even if the recall
   * command is there.
   */
  readonly canRecall?: ((message: ChatMessage) => boolean) | undefined;
  /** Only for the reader. */
  readonly remove?: ((messages: readonly ChatMessage[]) => void) | undefined;
}

interface MessageActionsProps {
  readonly message: ChatMessage;
  readonly commands: MessageCommands;
  /** Before the buttons. */
  readonly children?: ReactNode;
}

/** Shown on one message at a time: below the pointer, or the one with the focus. */
export function MessageActions({ message, commands, children }: MessageActionsProps) {
  const t = useTranslate();
  const { reply, copy, forward, pin, unpin, createTask, select, recall, canRecall, remove } = commands;
  const isPinned = commands.pinnedId === message.id;
  // Judged by the presence of the time alone. A recalled message loses reply, copy, forward, pin,
  // task and recall, the controls that need its content or would take it back twice.
  const isRecalled = message.recalledAt !== undefined;
  // Unpin, select and remove don't check for a recall: a message that was pinned before it was
  // recalled can still be unpinned, and the reader can still delete it for themselves. Pin and
  // unpin exclude each other through isPinned, so the menu shows at most one of them. The span
  // around the children has padding of its own and is hidden when empty, otherwise it would leave
  // a gap before the first button.
  return (
    <div className="absolute -top-3.5 right-4 z-10 flex rounded-lg border border-line bg-raised p-0.5 shadow-raised">
      <span className="flex items-center px-1.5 empty:hidden">{children}</span>
      {reply && !isRecalled && (
        <IconButton
          size="compact"
          icon={Reply}
          label={t("groupChat.message.reply")}
          onClick={() => reply(message)}
        />
      )}
      {copy && !isRecalled && (
        <IconButton size="compact" icon={Copy} label={t("common.copy")} onClick={() => copy(message)} />
      )}
      {forward && !isRecalled && (
        <IconButton
          size="compact"
          icon={Forward}
          label={t("groupChat.message.forward")}
          onClick={() => forward([message])}
        />
      )}
      <ActionMenu>
        {!isRecalled && pin && !isPinned && (
          <DropdownMenuItem icon={Pin} onSelect={() => pin(message)}>
            {t("groupChat.message.pin")}
          </DropdownMenuItem>
        )}
        {unpin && isPinned && (
          <DropdownMenuItem icon={PinOff} onSelect={unpin}>
            {t("groupChat.message.unpin")}
          </DropdownMenuItem>
        )}
        {!isRecalled && createTask && (
          <DropdownMenuItem icon={ListPlus} onSelect={() => createTask(message)}>
            {t("groupChat.message.createTask")}
          </DropdownMenuItem>
        )}
        {select && (
          <DropdownMenuItem icon={ListChecks} onSelect={() => select(message)}>
            {t("groupChat.message.select")}
          </DropdownMenuItem>
        )}
        {(recall || remove) && <DropdownMenuSeparator />}
        {!isRecalled && recall && canRecall?.(message) && (
          <DropdownMenuItem icon={Undo2} onSelect={() => recall(message)}>
            {t("groupChat.message.recall")}
          </DropdownMenuItem>
        )}
        {remove && (
          <DropdownMenuItem icon={Trash2} dangerous onSelect={() => remove([message])}>
            {t("groupChat.message.deleteForMe")}
          </DropdownMenuItem>
        )}
      </ActionMenu>
    </div>
  );
}
