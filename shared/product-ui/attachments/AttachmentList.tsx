/*
 * Lists attachments as chips, with the files of one folder gathered into a single chip. The same
 * two builders make the buttons of both kinds: a folder's chip passes them all of its files, a
 * file's chip passes a list of one. Each builder gives nothing when its callback is absent, so a
 * list without callbacks can only be looked at. The directory from the surrounding scope goes into
 * the path that each file's chip opens.
 */
import {
  groupAttachmentsByFolder,
  messageAttachmentPath,
  type AttachmentRecord,
} from "@corvane/client-sdk/workbench/messageAttachments.ts";
import FolderSearch from "lucide-react/icons/folder-search";
import X from "lucide-react/icons/x";
import type { ReactNode } from "react";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { cn } from "../components/cn.ts";
import { isRedacted, redactionText, type FileRedaction } from "../desensitization/fileState.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { useResources } from "../preview/resourceScope.tsx";
import { FileChip, FolderChip } from "./FileChip.tsx";

export interface ListedAttachment extends AttachmentRecord {
  readonly size?: number;
  readonly redaction?: FileRedaction | undefined;
  readonly isMissing?: boolean;
}

export interface AttachmentListProps<Attachment extends ListedAttachment = ListedAttachment> {
  /**
   * Undefined and an empty list both render nothing.
   */
  readonly attachments: readonly Attachment[] | undefined;
  /** What else can be done with a single file. */
  readonly renderControls?: ((attachment: Attachment) => ReactNode) | undefined;
  /** For a chip with files that are missing; a folder's has several. */
  readonly onChooseAgain?: ((attachments: readonly Attachment[]) => void) | undefined;
  /** A folder's chip removes all of its files at once. */
  readonly onRemove?: ((ids: readonly string[]) => void) | undefined;
  readonly className?: string | undefined;
}

/** Needs a `ResourceScope` for previews and menus. */
export function AttachmentList<Attachment extends ListedAttachment>({
  attachments,
  renderControls,
  onChooseAgain,
  onRemove,
  className,
}: AttachmentListProps<Attachment>) {
  const [t, format] = [useTranslate(), useFormat()];
  const { directory } = useResources();
  // Has to stay below the hooks, since React needs the same hooks to run on every render, also
  // when the list becomes empty.
  if (!attachments?.length) return null;
  // Calls back once with all ids, so removing a folder of three files is one change and not three.
  const removeButton = (name: string, removed: readonly AttachmentRecord[]) =>
    onRemove && (
      <IconButton
        size="compact"
        icon={X}
        label={t("desktop.workbench.attachments.remove", { name })}
        onClick={() => onRemove(removed.map(({ id }) => id))}
      />
    );
  // Appears as soon as one file is missing, but hands over the whole group: with one of five files
  // missing, the callback gets all five and has to tell them apart by their flag.
  const chooseButton = (name: string, chosen: readonly Attachment[]) =>
    onChooseAgain &&
    chosen.some(({ isMissing }) => isMissing) && (
      <IconButton
        size="compact"
        icon={FolderSearch}
        label={t("desktop.workbench.attachments.chooseNamed", { name })}
        onClick={() => onChooseAgain(chosen)}
      />
    );
  return (
    <ul className={cn("flex flex-wrap gap-2", className)}>
      {groupAttachmentsByFolder(attachments).map((group) => {
        // The extra controls are not rendered for a folder, as they take a single attachment.
        if (group.kind === "folder") {
          return (
            <FolderChip
              key={group.key}
              name={group.name}
              count={group.attachments.length}
              missing={group.attachments.some(({ isMissing }) => isMissing)}
            >
              {chooseButton(group.name, group.attachments)}
              {removeButton(group.name, group.attachments)}
            </FolderChip>
          );
        }
        // The chip shows the relative path where there is one, while the labels of its buttons use
        // the bare name. What the redaction says takes the place of the size. The size is compared
        // with undefined, so an empty file still shows its 0 bytes.
        const { id, name, relativePath, size, redaction, isMissing } = group.attachment;
        const file = { path: messageAttachmentPath(group.attachment, directory), attachment: { id, name } };
        return (
          <FileChip
            key={group.key}
            file={file}
            name={relativePath ?? name}
            detail={redactionText(redaction, t) ?? (size === undefined ? undefined : format.bytes(size))}
            redacted={isRedacted(redaction)}
            missing={isMissing}
          >
            {chooseButton(name, [group.attachment])}
            {renderControls?.(group.attachment)}
            {removeButton(name, [group.attachment])}
          </FileChip>
        );
      })}
    </ul>
  );
}
