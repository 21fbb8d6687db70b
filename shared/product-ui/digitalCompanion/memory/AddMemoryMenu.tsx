/*
 * Offers the export of memories as a button, and a menu that adds a document or starts an import.
 * Each action is a mutation of its own, whose pending state marks its button as busy and whose
 * failures become translated messages. An import takes two steps: picking yields a preview, and
 * the preview held in state opens the dialog that goes on from there.
 */
import { UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import Download from "lucide-react/icons/download";
import FileInput from "lucide-react/icons/file-input";
import FileText from "lucide-react/icons/file-text";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import type { MemoryImportPreview } from "../../../../src/shared/digitalCompanion/types.ts";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { MemoryImportDialog } from "./MemoryImportDialog.tsx";
import { announceMemoryUpdate, MEMORY_KEY, useMemorySource } from "./memoryPort.ts";

/**
 * In units of 1024 * 1024 bytes, so the limit is 20,971,520 bytes; a file of exactly that size
 * still passes. The error message shows the same number.
 */
const MAX_DOCUMENT_MB = 20;

/** Documents to learn from, and memories as files. */
export function AddMemoryMenu() {
  const t = useTranslate();
  const { files, uploadDocument } = useMemorySource();
  // The dialog is mounted just while this is set; closing it clears the value, so the next import
  // starts with a fresh dialog.
  const [preview, setPreview] = useState<MemoryImportPreview>();

  // Reads the whole file into memory before sending it. The browser leaves the type empty when it
  // doesn't know it, hence the fallback.
  const upload = useMutation(
    async (file: File) =>
      uploadDocument({
        name: file.name,
        mediaType: file.type || UNKNOWN_MEDIA_TYPE,
        bytes: new Uint8Array(await file.arrayBuffer()),
      }),
    {
      invalidates: [MEMORY_KEY],
      errors: { fallback: "memoryHub.documentFailed" },
      onSuccess(_document, { name }) {
        productToast.success(t("memoryHub.documentAdded", { name }));
        announceMemoryUpdate();
      },
    },
  );
  const pickImport = useMutation(() => files.pickMemoryImport(), {
    errors: {
      DIGITAL_COMPANION_MEMORY_IMPORT_INVALID: "memoryHub.importInvalid",
      DIGITAL_COMPANION_MEMORY_IMPORT_READ_FAILED: "memoryHub.importInvalid",
      fallback: "memoryHub.saveFailed",
    },
    onSuccess: setPreview,
  });
  const exportMemory = useMutation(() => files.exportMemory(), {
    errors: { fallback: "memoryHub.exportFailed" },
    // A falsy result is no error: nothing was saved, so there is no message at all.
    onSuccess: (isSaved) => isSaved && productToast.success(t("memoryHub.exported")),
  });

  // The size is checked before the upload reads any bytes. Picking nothing ends it silently.
  async function addDocument(): Promise<void> {
    const [file] = (await pickFiles({ multiple: false })) ?? [];
    if (!file) return;
    if (file.size > MAX_DOCUMENT_MB * 1024 * 1024)
      productToast.error(t("memoryHub.documentTooLarge", { size: MAX_DOCUMENT_MB }));
    else upload.mutate(file);
  }

  return (
    <>
      <Button icon={Download} busy={exportMemory.isPending} onClick={() => exportMemory.mutate()}>
        {t("memoryHub.export")}
      </Button>
      <DropdownMenu>
        <DropdownMenuTrigger variant="field" icon={Plus} busy={upload.isPending || pickImport.isPending}>
          {t("memoryHub.add")}
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem icon={FileText} onSelect={() => void addDocument()}>
            {t("memoryHub.addDocument")}
          </DropdownMenuItem>
          <DropdownMenuItem icon={FileInput} onSelect={() => pickImport.mutate()}>
            {t("memoryHub.import")}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      {preview && <MemoryImportDialog preview={preview} onClose={() => setPreview(undefined)} />}
    </>
  );
}
