/*
 * Draws message contents that are more than text: a task with its live state, an announcement, and
 * a record of forwarded messages. The task card loads its data through the chat scope and can
 * carry a decision to take. The record card previews the first messages and opens a dialog with
 * them all, where each message is parsed again and may itself be a task or another record. Record
 * card and dialog therefore call each other, one level for each opening.
 */
import { readContent, withMentionTokens } from "@corvane/client-sdk/messages/content.ts";
import type { ForwardedRecord } from "@corvane/client-sdk/messages/forwardedRecord.ts";
import { messageTextKind } from "@corvane/client-sdk/text/textKind.ts";
import CornerUpLeft from "lucide-react/icons/corner-up-left";
import ListTodo from "lucide-react/icons/list-todo";
import Megaphone from "lucide-react/icons/megaphone";
import { useState } from "react";
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogHeader,
  DialogTitle,
} from "../../components/overlays/Dialog.tsx";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { WorkStatusIcon } from "../../workItems/fields/glyphs.tsx";
import { HumanDecisionCard } from "../../workItems/detail/HumanDecisionCard.tsx";
import { workStatusLabel } from "../../workItems/fields/labels.ts";
import { useChatScope } from "../types.ts";
import { previewText } from "./content.ts";
import { MessageText } from "./MessageText.tsx";

const CARD =
  "mt-1 block w-full max-w-100 rounded-lg border border-line bg-surface px-3 py-2 text-left transition-colors";

/**
 * Goes through three stages: a note that the task is unavailable, a placeholder while it loads,
 * then the card with the decision below it, if there is one.
 */
export function TaskCard({ taskId }: { readonly taskId: string }) {
  const [t, format] = [useTranslate(), useFormat()];
  const { loadTask, onTaskChanged, openTask, decideTask, viewerId, workspaceId } = useChatScope();
  // The task id is part of the key, so each task has its own entry. A change reported by
  // onTaskChanged makes the entry invalid without waiting for the 30 seconds to pass.
  const task = useQuery({
    key: ["chats", "task", taskId],
    load: () => loadTask(taskId),
    invalidateOn: [onTaskChanged(taskId)],
    staleMs: 30_000,
  });
  // An error counts only while there is no data. When a later load fails, the card goes on showing
  // what it had.
  if (task.error !== undefined && !task.data) {
    return (
      <p className={`${CARD} flex items-center gap-2 text-muted`}>
        <ListTodo aria-hidden="true" size={16} />
        {t("groupChat.task.unavailable")}
      </p>
    );
  }
  // The placeholder has a fixed height, which keeps the messages around it from moving much when
  // the card arrives.
  if (!task.data) {
    return (
      <div className={`${CARD} grid h-14.5 content-center gap-2`}>
        <Skeleton className="w-3/5" />
        <Skeleton className="w-2/5" />
      </div>
    );
  }
  // The version goes back with the decision, so that it refers to the state that the viewer saw.
  // The refetch hangs on finally and thus runs after a failure too, and the failure still reaches
  // the decision card.
  const { identifier, title, status, assigneeName, dueDate, decision, fullText, version } = task.data;
  // Parts that are missing are filtered out before joining. With identifier "T-7", a status shown
  // as "Open", no assignee and no due date, the line reads "T-7 · Open" without stray separators.
  const facts = [identifier, workStatusLabel(status, t), assigneeName, dueDate && format.date(dueDate)];
  return (
    <>
      <button type="button" className={`${CARD} hover:border-edge`} onClick={() => openTask(taskId)}>
        <span className="flex items-center gap-2.5">
          <WorkStatusIcon status={status} />
          <span className="min-w-0">
            <span className="block truncate font-medium">{title}</span>
            <span className="block truncate text-sm text-muted">{facts.filter(Boolean).join(" · ")}</span>
          </span>
        </span>
      </button>
      {decision && (
        <div className="mt-1 max-w-100">
          <HumanDecisionCard
            draftOf={{ viewerId, workspaceId, workItemId: taskId }}
            canDecide
            decision={decision}
            fullText={fullText}
            onDecide={async (choice, comment) => {
              // Somebody else may have changed the item: then the card shows how it stands now.
              await decideTask(taskId, version, choice, comment).finally(task.refetch);
            }}
          />
        </div>
      )}
    </>
  );
}

/**
 * Expects text whose mentions are already tokens. It is drawn as literal text, so Markdown signs
 * stay visible, and a long announcement folds as other texts do.
 */
export function AnnouncementCard({ text }: { readonly text: string }) {
  const t = useTranslate();
  return (
    <div className={`${CARD} max-w-150`}>
      <p className="mb-0.5 flex items-center gap-1.5 text-sm font-medium text-accent-ink">
        <Megaphone aria-hidden="true" size={14} />
        {t("groupChat.announcement.title")}
      </p>
      <MessageText text={text} kind="literal" />
    </div>
  );
}

/**
 * Limits the preview on the card, not the count below it: of 5 messages the first 3 are shown and
 * the count says 5. A shorter record simply shows what it has.
 */
const SHOWN_MESSAGES = 3;

/** Without it, a "yes" would be about what stands above. */
const Quotation = ({ of: { inReplyTo } }: { readonly of: ForwardedRecord["messages"][number] }) =>
  inReplyTo && (
    <>
      <CornerUpLeft aria-hidden="true" className="mx-1 inline size-3.5" />
      {inReplyTo}
    </>
  );

/**
 * Mounted only while it is open, hence the constant open, and any change of that state counts as
 * closing. A message that answers nothing leaves its quotation paragraph empty, and the
 * empty:hidden class takes it out of the layout.
 */
function RecordDialog({
  record,
  title,
  onClose,
}: {
  readonly record: ForwardedRecord;
  readonly title: string;
  readonly onClose: () => void;
}) {
  const [t, format] = [useTranslate(), useFormat()];
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle className="truncate">{title}</DialogTitle>
        </DialogHeader>
        <DialogBody className="grid gap-3">
          {record.messages.map((message, index) => {
            // Parsed for each message, since one record can mix kinds. Text and announcement share
            // the last branch, which passes an empty list of mentions.
            const content = readContent(message.content);
            return (
              <div key={index}>
                <p className="flex gap-2 text-sm text-muted">
                  <bdi className="truncate font-medium text-ink">{message.senderName}</bdi>
                  <time className="shrink-0">{format.dateTime(message.createdAt)}</time>
                </p>
                <p className="-ml-1 truncate text-sm text-muted empty:hidden">
                  <Quotation of={message} />
                </p>
                {content.kind === "record" ? (
                  <RecordCard record={content.record} />
                ) : content.kind === "task" ? (
                  <TaskCard taskId={content.taskId} />
                ) : (
                  <MessageText text={withMentionTokens(content.text, [])} kind={messageTextKind(message)} />
                )}
                {message.attachmentNames.length > 0 && (
                  <p className="text-sm text-muted">
                    {message.attachmentNames.join(t("common.listSeparator"))}
                  </p>
                )}
              </div>
            );
          })}
        </DialogBody>
      </DialogContent>
    </Dialog>
  );
}

/** Several messages that were forwarded as one. */
export function RecordCard({ record }: { readonly record: ForwardedRecord }) {
  const t = useTranslate();
  // The dialog and all that it parses are created only once this is true, so a record within a
  // record costs no more than its card until somebody opens it.
  const [isOpen, setOpen] = useState(false);
  const { roomTitle, messages } = record;
  // Used for the card and the dialog alike. A missing or empty room title gives the general
  // wording.
  const title = roomTitle
    ? t("groupChat.forward.recordOf", { name: roomTitle })
    : t("groupChat.forward.recordTitle");
  // The dialog stands beside the button and not inside it. React passes clicks up its own tree, so
  // a click within the dialog would otherwise reach the button's handler and set it open again.
  return (
    <>
      <button type="button" className={`${CARD} hover:border-edge`} onClick={() => setOpen(true)}>
        <span className="block truncate font-medium">{title}</span>
        {messages.slice(0, SHOWN_MESSAGES).map((message, index) => (
          <span key={index} className="block truncate text-sm text-muted">
            {t("common.labelled", {
              label: message.senderName,
              text: previewText(message.content, messageTextKind(message), t, message.attachmentNames),
            })}
            <Quotation of={message} />
          </span>
        ))}
        <span className="mt-1 block border-t border-line pt-1 text-xs text-muted">
          {t("groupChat.forward.recordCount", { count: messages.length })}
        </span>
      </button>
      {isOpen && <RecordDialog record={record} title={title} onClose={() => setOpen(false)} />}
    </>
  );
}
