/*
 * Shows one feedback item with its conversation, and lets its sender comment on it or close it.
 * The official reply and the comments are merged into one thread by time. Unsent text and files
 * are kept under the draft key, so they are cleared only when a comment has been sent or the item
 * has been closed. Sending, closing and marking as read all invalidate the history, which is how
 * the item gets its new state.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import {
  hasUnreadReply,
  MAX_FEEDBACK_TEXT_LENGTH,
  type ProductFeedbackAttachment,
  type ProductFeedbackItem,
} from "@corvane/client-sdk/feedback/feedback.ts";
import { useEffect, useRef, useState } from "react";
import { keepFiles } from "../attachments/keptFiles.ts";
import { Button } from "../components/buttons/Button.tsx";
import { cn } from "../components/cn.ts";
import { Alert } from "../components/feedback/Alert.tsx";
import { ProductFileTypeIcon } from "../components/files/ProductFileTypeIcon.tsx";
import { Textarea } from "../components/forms/Input.tsx";
import { useConfirm } from "../components/overlays/useConfirm.tsx";
import { takeLostFocus } from "../components/overlays/useReturnFocus.ts";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { StructuredText } from "../components/text/StructuredText.tsx";
import { useTextDraft, writeDraft } from "../data/drafts.ts";
import { useDraftMutation } from "../data/useDraftMutation.ts";
import { useMutation } from "../data/useMutation.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { AttachmentViewer } from "./AttachmentViewer.tsx";
import { FeedbackStatusBadge } from "./labels.tsx";
import { HISTORY_KEY, readFeedbackFiles, SEND_ERRORS } from "./requests.ts";
import type { FeedbackActions } from "./types.ts";
import { useFeedbackFiles } from "./useFeedbackFiles.tsx";

interface FeedbackDetailProps {
  readonly item: ProductFeedbackItem;
  readonly actions: FeedbackActions;
  /** The unsent comment is kept under it. */
  readonly draftKey: string;
}

/**
 * Text and files share one draft key, so both belong to the same unsent comment and have to be
 * cleared together.
 */
function CommentForm({ item, actions, draftKey }: FeedbackDetailProps) {
  const t = useTranslate();
  const [comment = "", setComment] = useTextDraft(draftKey);
  const { files, picker, dropZone, clear } = useFeedbackFiles(draftKey);
  // The files are read only when the comment is sent, so a file that can't be read makes the
  // sending fail rather than the picking.
  const send = useDraftMutation(
    draftKey,
    async (_input: void, requestId) =>
      actions.comment(item.id, comment, await readFeedbackFiles(files), requestId),
    {
      invalidates: [HISTORY_KEY],
      errors: { ...SEND_ERRORS, fallback: "feedback.history.commentFailed" },
      inlineError: true,
      successMessage: t("feedback.history.commentAdded"),
      // Runs on success only. After a failure the text and the files are still there for another
      // attempt.
      onSuccess() {
        setComment(undefined);
        clear();
      },
    },
  );
  // The text and the picker are locked while sending, because success clears the draft and would
  // take anything typed meanwhile with it. Either text or a file is enough to send: three spaces
  // without a file keep the button disabled, while no text with one file enables it.
  return (
    <div {...dropZone} className="grid gap-3">
      <Textarea
        rows={3}
        aria-label={t("feedback.comment")}
        placeholder={t("feedback.comment")}
        maxLength={MAX_FEEDBACK_TEXT_LENGTH}
        readOnly={send.isPending}
        value={comment}
        onValueChange={setComment}
      />
      {send.errorText && <Alert>{send.errorText}</Alert>}
      <div className="flex items-end justify-between gap-4">
        <fieldset disabled={send.isPending} className="min-w-0">
          {picker}
        </fieldset>
        <Button
          tone="primary"
          disabled={!comment.trim() && files.length === 0}
          busy={send.isPending}
          onClick={() => send.mutate()}
        >
          {t("feedback.sendComment")}
        </Button>
      </div>
    </div>
  );
}

export function FeedbackDetail(props: FeedbackDetailProps) {
  const { item, actions, draftKey } = props;
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirm();
  // The attachment open in the viewer. Clearing it unmounts the viewer together with the loaded
  // bytes.
  const [viewed, setViewed] = useState<ProductFeedbackAttachment>();
  const close = useMutation(() => actions.close(item.id), {
    invalidates: [HISTORY_KEY],
    // A closed item has no comment form any more, so a draft left behind could be neither seen nor
    // sent. Its text and files are dropped here.
    onSuccess() {
      writeDraft(draftKey, undefined);
      void keepFiles(draftKey, []);
    },
  });
  // A failure only leaves the reply marked as new.
  const { mutate: markRead } = useMutation(() => actions.markReplyRead(item.id), {
    invalidates: [HISTORY_KEY],
    inlineError: true,
  });
  const unread = hasUnreadReply(item);
  // Opening an item with a new reply marks it as read. The effect depends on the flag rather than
  // on the item, so a refreshed item with the same flag doesn't send the request again.
  useEffect(() => {
    if (unread) markRead();
  }, [unread, markRead]);

  // The article has a tabIndex of -1, which lets code focus it without adding a stop for the Tab
  // key.
  const root = useRef<HTMLElement>(null);
  // What has just been sent takes the place of its form.
  useEffect(() => takeLostFocus(root.current), []);

  // Closing also discards the unsent comment, so it waits for a confirmation.
  async function askToClose(): Promise<void> {
    const title = t("feedback.closeTitle", { title: item.title });
    if (
      await confirm({ title, description: t("feedback.closeDescription"), confirmLabel: t("feedback.close") })
    )
      close.mutate();
  }

  // Renders the first message and every entry of the thread alike. An entry may consist of files
  // alone, so empty text is skipped, and an empty file row is hidden to avoid a gap.
  const body = (text: string, attachments: readonly ProductFeedbackAttachment[]) => (
    <>
      {text && <StructuredText text={text} />}
      <div className="flex flex-wrap gap-2 empty:hidden">
        {attachments.map((file) => (
          <Button key={file.id} className="max-w-72 font-normal" onClick={() => setViewed(file)}>
            <ProductFileTypeIcon filename={file.fileName} />
            <span className="truncate">{visibleFileName(file.fileName)}</span>
            <span className="shrink-0 text-xs text-muted">{format.bytes(file.length)}</span>
          </Button>
        ))}
      </div>
    </>
  );

  // Gives the reply the shape of a comment, so it can be sorted and drawn with the others. Without
  // a reply time it takes the time of submission and so comes before later comments.
  const reply = {
    id: "reply",
    authorName: t("feedback.reply"),
    content: item.reply,
    createdAt: item.replyAt ?? item.submittedAt,
    attachments: [],
  };
  // The spread makes a new array, so sorting leaves the comments of the item untouched. With
  // comments at 9:00 and 11:00 and a reply at 10:00, the reply lands in the middle; at equal times
  // it comes first, since the sort is stable. The very same reply object goes in, which is how the
  // list below recognises it and colours it differently.
  const thread = [...(item.reply ? [reply] : []), ...item.comments].sort(
    (a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt),
  );
  // Closing ends the conversation: the close button, the comment form and the note about a missing
  // reply all disappear, while the thread stays readable.
  const isClosed = item.status === "CLOSED";

  return (
    <article ref={root} tabIndex={-1} className="grid grid-cols-1 gap-4 outline-none">
      <div className="flex items-start gap-4">
        <div className="min-w-0 grow">
          <h2 className="text-lg font-semibold wrap-anywhere">{item.title}</h2>
          <p className="mt-1 flex items-center gap-2 text-sm text-muted">
            <FeedbackStatusBadge status={item.status} />
            {t(`feedback.category.${item.category}`)} · {format.dateTime(item.submittedAt)}
          </p>
        </div>
        {!isClosed && (
          <Button busy={close.isPending} onClick={() => void askToClose()}>
            {t("feedback.close")}
          </Button>
        )}
      </div>
      {body(item.message, item.attachments)}
      <hr className="my-1 border-line" />
      {!item.reply && !isClosed && <p className="text-muted">{t("feedback.noReply")}</p>}
      {thread.map((entry) => (
        <div
          key={entry.id}
          className={cn(
            "grid grid-cols-1 gap-1.5 rounded-lg px-4 py-3",
            entry === reply ? "bg-accent-soft" : "border border-line",
          )}
        >
          <p className="flex items-baseline gap-2">
            <span className="truncate font-medium">{entry.authorName}</span>
            <RelativeTime value={entry.createdAt} className="text-xs text-muted" />
          </p>
          {body(entry.content, entry.attachments)}
        </div>
      ))}
      {isClosed ? <p className="text-muted">{t("feedback.closed")}</p> : <CommentForm {...props} />}
      {viewed && (
        <AttachmentViewer
          attachment={viewed}
          load={() => actions.attachment(item.id, viewed.id)}
          onClose={() => setViewed(undefined)}
        />
      )}
    </article>
  );
}
