/*
 * Shows the files of a draft as a wrapping row of chips, each with its name, size and a button
 * that removes it. The list keeps no files itself: a removal hands a shortened copy to `onChange`,
 * and the chip goes once the parent passes that copy back as `files`. A chip starts with its file
 * type icon and swaps it for a thumbnail when the head of the file shows a picture that may be
 * shown.
 */
import { IMAGE_HEAD_BYTES, isShowable, readImageSize } from "@corvane/client-sdk/files/imageSize.ts";
import X from "lucide-react/icons/x";
import { useEffect, useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";

/** A URL for a picture that the browser can unpack without harm. */
function useThumbnail(file: File): string | undefined {
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    let created: string | undefined;
    let isActive = true;
    void file
      .slice(0, IMAGE_HEAD_BYTES)
      .arrayBuffer()
      .then((head) => {
        const size = readImageSize(new Uint8Array(head));
        // The chip may be gone while the head is still being read. A URL made after the cleanup
        // would never be revoked, so this check has to stand before `createObjectURL`.
        if (!isActive || !size || !isShowable(size)) return;
        created = URL.createObjectURL(file);
        setUrl(created);
      });
    return () => {
      isActive = false;
      if (created) URL.revokeObjectURL(created);
    };
  }, [file]);
  return url;
}

function DraftFile({ file, onRemove }: { readonly file: File; readonly onRemove: () => void }) {
  const [t, format] = [useTranslate(), useFormat()];
  const url = useThumbnail(file);
  return (
    <li className="flex h-11 max-w-64 min-w-0 items-center gap-2 rounded-lg border border-line bg-surface pr-1 pl-1.5">
      <span className="grid size-8 shrink-0 place-items-center overflow-hidden rounded-md bg-canvas">
        {url ? (
          <img src={url} alt="" className="size-8 object-cover" />
        ) : (
          <ProductFileTypeIcon filename={file.name} />
        )}
      </span>
      <span className="grid min-w-0">
        <span title={file.name} className="truncate text-sm/4.5">
          {file.name}
        </span>
        <span className="text-xs/4 text-muted">{format.bytes(file.size)}</span>
      </span>
      <IconButton
        size="compact"
        icon={X}
        label={t("work.attachments.remove", { name: file.name })}
        onClick={onRemove}
      />
    </li>
  );
}

interface DraftFilesProps {
  readonly files: readonly File[];
  readonly onChange: (files: readonly File[]) => void;
}

/**
 * The index in the key keeps two equal files apart. Removing the first of two turns `1:b.png:5`
 * into `0:b.png:5`, so the later chip mounts anew and reads its head again.
 */
export const DraftFiles = ({ files, onChange }: DraftFilesProps) =>
  files.length > 0 && (
    <ul className="flex max-h-32 flex-wrap gap-2 overflow-y-auto px-3 pt-3">
      {files.map((file, index) => (
        <DraftFile
          key={`${index}:${file.name}:${file.size}`}
          file={file}
          onRemove={() => onChange(files.toSpliced(index, 1))}
        />
      ))}
    </ul>
  );
