/*
 * Opens a sheet with the redacted copy of one file. The bytes are fetched through the port and
 * turned into the state that AttachmentContent draws, and a failure becomes a translated message
 * there.
 */
import { desensitizationErrorMessage } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AttachmentContent } from "../../workAttachments/AttachmentContent.tsx";
import { useAttachmentPreview } from "../../workAttachments/useAttachmentPreview.ts";
import type { DesensitizationPort } from "../port.ts";
import type { FinishedFile } from "./FileResult.tsx";

interface CopyPreviewProps extends FinishedFile {
  readonly api: DesensitizationPort["api"];
  readonly onClose: () => void;
}

/** The copy as it was sent. */
export function CopyPreview({ api, job, file, onClose }: CopyPreviewProps) {
  const t = useTranslate();
  // Without an output name the copy goes by the name of the source file.
  const name = file.outputName ?? file.fileName;
  // The key holds both ids, since a file is looked up within its job.
  const state = useAttachmentPreview(`${job.id}/${file.id}`, async () => {
    try {
      const { kind, mediaType, bytes } = await api.resultPreview(job.id, file.id);
      // The cast only satisfies Blob's typing and converts nothing.
      const content = new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mediaType });
      // Text is handed on as a string, other kinds as the Blob.
      return { status: "ready", kind, content: kind === "TEXT" ? await content.text() : content };
    } catch (error) {
      // The original error stays reachable as the cause.
      throw new Error(desensitizationErrorMessage(error, t) ?? t("attachment.loadFailed"), { cause: error });
    }
  });
  return (
    <Sheet
      size="wide"
      title={name}
      description={t("desensitization.file.previewHint")}
      bodyClassName="flex min-h-0 flex-col p-0"
      onClose={onClose}
    >
      <AttachmentContent name={name} state={state} />
    </Sheet>
  );
}
