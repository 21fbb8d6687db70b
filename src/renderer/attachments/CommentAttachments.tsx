/*
 * Draws the files of a comment, draft or reply as a grid of cards. The port that the cards work
 * with also gives the address under which a file opens in a new tab.
 */
import { IconButton } from "@corvane/product-ui/components/buttons/IconButton.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { ATTACHMENT_GRID } from "@corvane/product-ui/workAttachments/AttachmentPreviewCard.tsx";
import { StoredAttachmentCard } from "@corvane/product-ui/workAttachments/StoredAttachmentCard.tsx";
import type { AttachmentFile } from "@corvane/product-ui/workAttachments/types.ts";
import X from "lucide-react/icons/x";
import { useNavigation } from "../shell/context.ts";
import { useWorkAttachmentPort } from "./workAttachmentPort.ts";

interface CommentAttachmentsProps<File> {
  /** Absent for files of no work item's. */
  readonly workItemId?: string | undefined;
  readonly files: readonly File[];
  /** Absent for a draft or a reply. */
  readonly commentId?: string | undefined;
  /**
   * Without it the cards have no remove button.
   */
  readonly onRemove?: ((file: File) => void) | undefined;
}

/**
 * Generic so that onRemove gets the caller's own object back, with whatever more it holds, and not
 * the copy made for the card.
 */
export function CommentAttachments<File extends AttachmentFile>({
  workItemId,
  files,
  commentId,
  onRemove,
}: CommentAttachmentsProps<File>) {
  const t = useTranslate();
  const port = useWorkAttachmentPort();
  const { openNewTab } = useNavigation();
  // Stands after the hooks, which have to run in the same order on every render. No files leave no
  // empty list behind.
  if (files.length === 0) return null;
  // The card expects a list of comments: "c1" becomes ["c1"], and a draft gets an empty one.
  return (
    <ul className={ATTACHMENT_GRID}>
      {files.map((file) => (
        <StoredAttachmentCard
          key={file.id}
          file={{ ...file, commentIds: commentId === undefined ? [] : [commentId] }}
          port={port}
          onOpen={(opened) => void openNewTab(port.previewHref(opened, workItemId), file.fileName)}
          actions={
            onRemove && (
              <IconButton
                size="compact"
                icon={X}
                label={t("work.attachments.remove", { name: file.fileName })}
                onClick={() => onRemove(file)}
              />
            )
          }
        />
      ))}
    </ul>
  );
}
