/*
 * Draws a message of the viewer that is still in the outbox, in the same two columns as a received
 * one. The content is parsed into a task card or text, files are listed by name, and a status line
 * below follows the state of the message. The row changes nothing itself: retry and discard go to
 * the outbox with the clientMessageId, and the outcome comes back through the props.
 */
import { readContent } from "@corvane/client-sdk/messages/content.ts";
import Clock from "lucide-react/icons/clock";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { outgoingStateKey, type Outbox, type OutgoingMessage } from "../composer/outbox.ts";
import { chatErrors } from "../errors.ts";
import type { ChatMessage } from "../types.ts";
import { TaskCard } from "./cards.tsx";
import { SenderAvatar } from "./MessageRow.tsx";
import { MessageText } from "./MessageText.tsx";

interface OutgoingRowProps {
  readonly message: OutgoingMessage;
  /**
   * Has no senderType, since the row itself passes "MEMBER" to the avatar.
   */
  readonly viewer: Pick<ChatMessage, "senderId" | "senderName" | "senderAvatarObjectId">;
  /**
   * True leaves out name and avatar. An empty span then takes the avatar's column, so that the
   * text stays in the second one.
   */
  readonly continues: boolean;
  readonly outbox: Pick<Outbox, "retry" | "discard">;
}

/** A message that nobody else has yet. */
export function OutgoingRow({ message, viewer, continues, outbox }: OutgoingRowProps) {
  const t = useTranslate();
  // The clientMessageId is what the outbox knows the message by. File names can repeat within one
  // message, which is why the list uses the index as key.
  const { clientMessageId, content, fileNames, state, problem } = message;
  // Only a task or a text that is not empty is drawn from this; a message with nothing but files
  // shows just their names.
  const parsed = readContent(content);
  const confirmDeletion = useConfirmDeletion();
  // Serves both Delete on a failed message and Cancel on a waiting one. The outbox is touched only
  // after the confirmation, and a refusal leaves the message where it is.
  async function discard(): Promise<void> {
    if (await confirmDeletion(t("common.deleteWritten"))) outbox.discard(clientMessageId);
  }
  // The buttons depend on the state: FAILED offers retry and delete beside the error, WAITING
  // offers cancel, and any other state shows its label alone.
  return (
    <div className="grid grid-cols-[2rem_minmax(0,1fr)] gap-x-2.5 px-6 pt-0.5 pb-0.5">
      {continues ? (
        <span aria-hidden="true" />
      ) : (
        <SenderAvatar message={{ ...viewer, senderType: "MEMBER" }} />
      )}
      <div className="min-w-0">
        {!continues && (
          <p className="flex h-5 items-center">
            <bdi className="truncate font-medium">{viewer.senderName}</bdi>
          </p>
        )}
        {parsed.kind === "task" && <TaskCard taskId={parsed.taskId} />}
        {parsed.kind === "text" && parsed.text && <MessageText text={parsed.text} kind="literal" />}
        {fileNames.length > 0 && (
          <ul className="mt-1 flex flex-wrap gap-x-3 gap-y-1 text-sm text-muted">
            {fileNames.map((name, index) => (
              <li key={index} className="flex max-w-72 items-center gap-1.5">
                <ProductFileTypeIcon filename={name} />
                <span className="truncate">{name}</span>
              </li>
            ))}
          </ul>
        )}
        <p role="status" className="flex h-5 items-center gap-2 text-xs text-muted">
          {state === "FAILED" ? (
            <>
              <span className="truncate text-danger-ink" title={errorMessage(problem, chatErrors, t)}>
                {t("groupChat.outbox.failed")} · {errorMessage(problem, chatErrors, t)}
              </span>
              <TextButton className="shrink-0" onClick={() => outbox.retry(clientMessageId)}>
                {t("common.retry")}
              </TextButton>
              <TextButton className="shrink-0" onClick={() => void discard()}>
                {t("common.delete")}
              </TextButton>
            </>
          ) : (
            <>
              <Clock aria-hidden="true" className="size-3" />
              {t(outgoingStateKey(message))}
              {state === "WAITING" && (
                <TextButton onClick={() => void discard()}>{t("common.cancel")}</TextButton>
              )}
            </>
          )}
        </p>
      </div>
    </div>
  );
}
