/*
 * Shows the files of a message in two groups: pictures as thumbnails that open a viewer in place,
 * everything else as cards that hand the file to openFile from the chat scope. A file counts as a
 * picture if its record has picture data, whatever its name says.
 */
import type { RoomAttachment } from "@corvane/client-sdk/groupChats/records.ts";
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import { useState } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { MediaViewer } from "../../preview/viewers/MediaViewer.tsx";
import { AttachmentPreviewCard, PreviewDialog } from "../../workAttachments/AttachmentPreviewCard.tsx";
import { useChatScope } from "../types.ts";

const MAX_WIDTH = 360;
const MAX_HEIGHT = 260;

type Picture = RoomAttachment & { readonly picture: NonNullable<RoomAttachment["picture"]> };

/**
 * A type guard, so that filter(isPicture) yields files whose width and height can be read without
 * a check.
 */
const isPicture = (file: RoomAttachment): file is Picture => file.picture !== undefined;

/** Its room is there before it has loaded, so that nothing moves. */
function PictureButton({ file }: { readonly file: Picture }) {
  const t = useTranslate();
  const { inlineHref } = useChatScope();
  const [isOpen, setOpen] = useState(false);
  const { width, height } = file.picture;
  // Fits the picture into 360 by 260 and never enlarges it. 1200 by 600 gives min(1, 0.3, 0.43) =
  // 0.3, so it is 360 wide and 180 high. A tiny one of 20 by 20 keeps scale 1, but the button is
  // made 48 wide to remain easy to hit.
  const scale = Math.min(1, MAX_WIDTH / width, MAX_HEIGHT / height);
  const name = visibleFileName(file.fileName);
  // The image has an empty alt because the button already carries the name. The viewer mounts only
  // while open and loads the same address as the thumbnail.
  return (
    <li className="min-w-0">
      <button
        type="button"
        aria-label={t("work.attachments.preview", { name })}
        title={name}
        aria-description=""
        className="block max-w-full overflow-clip rounded-lg border border-line bg-canvas"
        style={{ width: Math.max(48, width * scale), aspectRatio: `${width} / ${height}` }}
        onClick={() => setOpen(true)}
      >
        <img
          src={inlineHref(file)}
          alt=""
          loading="lazy"
          decoding="async"
          className="size-full object-cover"
        />
      </button>
      {isOpen && (
        <PreviewDialog name={name} onClose={() => setOpen(false)}>
          <MediaViewer
            file={{ path: file.fileName }}
            name={name}
            preview={{ status: "ready", kind: "IMAGE", content: inlineHref(file) }}
          />
        </PreviewDialog>
      )}
    </li>
  );
}

export function MessageFiles({ files }: { readonly files: readonly RoomAttachment[] }) {
  const { downloadHref, openFile } = useChatScope();
  if (files.length === 0) return undefined;
  // Pictures come first and the other files after them; within each group the given order stays.
  // If fewer files are left here than came in, there is at least one picture.
  const others = files.filter((file) => !isPicture(file));
  return (
    <>
      {others.length < files.length && (
        <ul className="mt-1.5 flex flex-wrap gap-2">
          {files.filter(isPicture).map((file) => (
            <PictureButton key={file.id} file={file} />
          ))}
        </ul>
      )}
      {others.length > 0 && (
        <ul className="mt-1.5 flex flex-wrap gap-2 *:max-w-72">
          {others.map((file) => (
            <AttachmentPreviewCard
              key={file.id}
              fileName={file.fileName}
              length={file.length}
              downloadUrl={downloadHref(file)}
              onPreview={() => openFile(file)}
            />
          ))}
        </ul>
      )}
    </>
  );
}
