/*
 * Collects the files of one form. Button, paste and drop all end in `add`, which sorts out unfit
 * files, stores the rest and names those it turned away. The list is held by the store of kept
 * files under `draftKey`, and only the rejected names are component state. After a send the form
 * calls `clear`, which removes just the files known to that render.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import {
  PRODUCT_FEEDBACK_ALLOWED_MEDIA_TYPES,
  PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES,
  PRODUCT_FEEDBACK_MAX_ATTACHMENTS,
  productFeedbackAttachmentMediaType,
} from "@corvane/client-sdk/feedback/feedback.ts";
import Paperclip from "lucide-react/icons/paperclip";
import X from "lucide-react/icons/x";
import { useState, type ClipboardEvent, type DragEvent } from "react";
import { copyFiles } from "../attachments/copyFiles.tsx";
import { keepFiles, knownFiles, readKeptFiles, useKeptFiles } from "../attachments/keptFiles.ts";
import { pickFiles } from "../attachments/pickFiles.ts";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { ProductFileTypeIcon } from "../components/files/ProductFileTypeIcon.tsx";
import { FieldMessage } from "../components/forms/Field.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";

/**
 * Empty files are refused, while one of exactly the maximum size passes. The media type is worked
 * out from name and type together, not taken from the browser alone.
 */
const isAllowed = ({ name, type, size }: File) =>
  size > 0 &&
  size <= PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES &&
  PRODUCT_FEEDBACK_ALLOWED_MEDIA_TYPES.includes(productFeedbackAttachmentMediaType(name, type));

/**
 * The files of a form: chosen with `picker`, or pasted and dropped where `dropZone` is spread. They are kept under the key
 * of its text, and as long.
 */
export function useFeedbackFiles(draftKey: string) {
  const t = useTranslate();
  const format = useFormat();
  const files = useKeptFiles(draftKey);
  const setFiles = (next: readonly File[]) => void keepFiles(draftKey, next);
  const [rejected, setRejected] = useState<readonly string[]>([]);

  function add(offered: readonly File[]): void {
    // Asked for at this moment instead of using `files`: a dialog or a copy has finished in
    // between, and the render's list may lack what was added meanwhile.
    const kept = knownFiles(draftKey);
    // Filtered before it is cut, so that unfit files use up no place. With two places left and A,
    // an empty B, C and D offered, A and C are accepted and B and D are named as rejected.
    const accepted = offered.filter(isAllowed).slice(0, PRODUCT_FEEDBACK_MAX_ATTACHMENTS - kept.length);
    setFiles([...kept, ...accepted]);
    // Replaces the earlier names, so the message goes once everything offered is accepted.
    setRejected(offered.filter((file) => !accepted.includes(file)).map(({ name }) => name));
  }

  function take(event: ClipboardEvent | DragEvent, transfer: DataTransfer): void {
    // Leaves pasted or dropped text to the browser.
    if (transfer.files.length === 0) return;
    // Has to happen during the event; a browser may otherwise open a dropped file.
    event.preventDefault();
    // The list is spread into an array right away, because a transfer can't be read once its event
    // is over.
    void copyFiles([...transfer.files]).then(add);
  }

  const dropZone = {
    // A drop is only possible where the drag is cancelled. The files themselves can't be read yet,
    // so the types have to tell.
    onDragOver: (event: DragEvent) => event.dataTransfer.types.includes("Files") && event.preventDefault(),
    onDrop: (event: DragEvent) => take(event, event.dataTransfer),
    // Office programs copy a picture along with their text.
    onPaste: (event: ClipboardEvent) =>
      event.clipboardData.types.includes("text/html") && event.clipboardData.types.includes("text/plain")
        ? undefined
        : take(event, event.clipboardData),
  };

  // The index is part of the key because two files may share a name.
  const picker = (
    <div className="grid min-w-0 gap-2">
      {files.length > 0 && (
        <ul className="flex flex-wrap gap-2">
          {files.map((file, index) => (
            <li
              key={`${index}:${file.name}`}
              className="flex h-8 max-w-72 items-center gap-2 rounded-md bg-fill pr-0.5 pl-2.5"
            >
              <ProductFileTypeIcon filename={file.name} />
              <span className="truncate">{visibleFileName(file.name)}</span>
              <span className="shrink-0 text-xs text-muted">{format.bytes(file.size)}</span>
              <IconButton
                icon={X}
                size="compact"
                label={t("feedback.files.remove", { name: file.name })}
                onClick={() => setFiles(files.toSpliced(index, 1))}
              />
            </li>
          ))}
        </ul>
      )}
      <div className="flex items-center gap-3">
        <Button
          icon={Paperclip}
          disabled={files.length >= PRODUCT_FEEDBACK_MAX_ATTACHMENTS}
          onClick={() => void pickFiles().then((chosen) => chosen && add(chosen))}
        >
          {t("feedback.files.add")}
        </Button>
        <FieldMessage>
          {t("feedback.files.hint", {
            count: PRODUCT_FEEDBACK_MAX_ATTACHMENTS,
            size: format.bytes(PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES),
          })}
        </FieldMessage>
      </div>
      {rejected.length > 0 && (
        <FieldMessage invalid>{t("feedback.files.rejected", { names: format.list(rejected) })}</FieldMessage>
      )}
    </div>
  );

  /** What was pasted while these were being sent stays. */
  function clear(): void {
    // Compares the File objects themselves, not their names. If A and B were sent and C was pasted
    // meanwhile, the kept A, B and C become C alone.
    void readKeptFiles(draftKey).then((kept) => setFiles(kept.filter((file) => !files.includes(file))));
    setRejected([]);
  }

  return { files, picker, dropZone, clear };
}
