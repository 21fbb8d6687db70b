/*
 * Lists files picked in the browser as cards and previews them in a dialog. A preview takes one of
 * three routes: the file is its own content, the host from the context loads a local HTML page, or
 * the host stages a copy and loads the preview from that. Staged copies are remembered per File
 * outside the components, so reopening a preview doesn't stage the same file again.
 */
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { isSafePreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import type { StagedAttachment } from "@corvane/client-sdk/workItems/attachments.ts";
import X from "lucide-react/icons/x";
import { createContext, use, useState } from "react";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { errorMessage } from "../data/errorMessage.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { contentUrl } from "../preview/contentUrl.ts";
import { AttachmentContent } from "./AttachmentContent.tsx";
import { ATTACHMENT_GRID, AttachmentPreviewCard, PreviewDialog } from "./AttachmentPreviewCard.tsx";
import { ATTACHMENT_ERRORS } from "./errors.ts";
import type { AttachmentPreviewResult } from "./types.ts";
import { useAttachmentPreview } from "./useAttachmentPreview.ts";

/** Previews files that were picked for something that doesn't exist yet. */
export interface EntryPreviewHost {
  /** Uploads a private copy, redacted under the policy of that context. */
  readonly stage: (file: File, redactionContextId: string | undefined) => Promise<StagedAttachment>;
  readonly loadPreview: (staged: StagedAttachment, signal: AbortSignal) => Promise<AttachmentPreviewResult>;
  readonly loadLocalHtml: (file: File, signal: AbortSignal) => Promise<AttachmentPreviewResult>;
}

/**
 * Undefined without a provider. No file is staged then, and one of no known local kind is shown as
 * a DOWNLOAD.
 */
export const ProductEntryAttachmentPreviewProvider = createContext<EntryPreviewHost | undefined>(undefined);

/**
 * Keyed weakly by the File object, so an entry doesn't keep its file in memory once nothing else
 * holds it.
 */
const staged = new WeakMap<File, StagedAttachment>();

/** What a browser shows by itself need not leave this computer. */
const localKind = ({ name }: File) =>
  (["IMAGE", "PDF", "VIDEO", "AUDIO", "HTML_SANDBOX"] as const).find((kind) =>
    isSafePreviewMediaType(kind, attachmentUploadMediaType(name)),
  );

interface EntryFile {
  readonly file: File;
  readonly redactionContextId: string | undefined;
}

function EntryPreview({ file, redactionContextId }: EntryFile) {
  const t = useTranslate();
  const host = use(ProductEntryAttachmentPreviewProvider);
  const kind = localKind(file);
  const state = useAttachmentPreview(file.name, async (signal) => {
    // HTML has to pass this check when there is a host, since loadLocalHtml prepares it. Pictures,
    // PDFs, video and audio stop here with the File itself as content.
    if (!host || (kind && kind !== "HTML_SANDBOX"))
      return { status: "ready", kind: kind ?? "DOWNLOAD", content: file };
    if (kind) return host.loadLocalHtml(file, signal);
    const copy =
      staged.get(file) ??
      (await host.stage(file, redactionContextId).catch((cause: unknown) => {
        // Thrown before the copy is remembered, so a retry after a failed upload stages the file
        // again. The first error is kept as the cause.
        throw new Error(errorMessage(cause, ATTACHMENT_ERRORS, t), { cause });
      }));
    // Remembered before the preview is loaded: if only that load fails, a retry uses the same
    // copy.
    staged.set(file, copy);
    return host.loadPreview(copy, signal);
  });
  return <AttachmentContent name={file.name} state={state} inlineUrl={contentUrl(file)} />;
}

function EntryCard({
  file,
  redactionContextId,
  onRemove,
}: EntryFile & { readonly onRemove: (() => void) | undefined }) {
  const t = useTranslate();
  // EntryPreview is mounted only while this is true, so a file isn't staged just because it was
  // picked. A file with an imageUrl opens in the card's own dialog instead.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <AttachmentPreviewCard
        fileName={file.name}
        length={file.size}
        imageUrl={contentUrl(localKind(file) === "IMAGE" ? file : undefined)}
        onPreview={() => setOpen(true)}
        actions={
          onRemove && (
            <IconButton
              size="compact"
              icon={X}
              label={t("work.attachments.remove", { name: file.name })}
              onClick={onRemove}
            />
          )
        }
      />
      {isOpen && (
        <PreviewDialog name={file.name} onClose={() => setOpen(false)}>
          <EntryPreview file={file} redactionContextId={redactionContextId} />
        </PreviewDialog>
      )}
    </>
  );
}

/**
 * Name, size and time of change together tell files apart: a.txt/10/5 and a.txt/10/6 are two
 * entries. Files equal in all three get the same key, and React needs the keys within a list to be
 * unique.
 */
export const entryFileKey = ({ name, size, lastModified }: File): string => `${name}/${size}/${lastModified}`;

export function EntryAttachments({
  files,
  redactionContextId,
  onRemove,
}: {
  readonly files: readonly File[];
  readonly redactionContextId?: string | undefined;
  /**
   * Left out, the cards have no remove button.
   */
  readonly onRemove?: ((file: File) => void) | undefined;
}) {
  return (
    files.length > 0 && (
      <ul className={ATTACHMENT_GRID}>
        {files.map((file) => (
          <EntryCard
            key={entryFileKey(file)}
            file={file}
            redactionContextId={redactionContextId}
            onRemove={onRemove && (() => onRemove(file))}
          />
        ))}
      </ul>
    )
  );
}
