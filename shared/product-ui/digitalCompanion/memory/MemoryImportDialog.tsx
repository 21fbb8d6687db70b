/*
 * Lists the entries found in a picked file, with a checkbox for each, and imports the ones left
 * checked. The preview supplies the entries and an import id; the dialog itself holds just the
 * indexes that the user has unchecked and sends both back on submit. A successful import tells the
 * other memory views to read again and closes the dialog, while a failure leaves it open with the
 * error inside.
 */
import { useState } from "react";
import type {
  MemoryImportCandidate,
  MemoryImportPreview,
} from "../../../../src/shared/digitalCompanion/types.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { BatchedScrollList } from "../../components/lists/BatchedScrollList.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { announceMemoryUpdate, MEMORY_KEY, useMemorySource } from "./memoryPort.ts";

/** A whole memory has thousands of entries. */
const BATCH = 100;

interface MemoryImportDialogProps {
  readonly preview: MemoryImportPreview;
  readonly onClose: () => void;
}

/** What a file would bring. The user leaves out what the companion needn't know. */
export function MemoryImportDialog({ preview, onClose }: MemoryImportDialogProps) {
  const t = useTranslate();
  const { files } = useMemorySource();
  // Holds what is left out rather than what is wanted, so every ready entry starts checked,
  // including those in a long list that haven't been scrolled to.
  const [excluded, setExcluded] = useState<ReadonlySet<number>>(new Set());
  const { importId, fileName, totalCount, importableCount, candidates } = preview;
  const save = useMutation(() => files.importMemory(importId, [...excluded]), {
    invalidates: [MEMORY_KEY],
    inlineError: true,
    errors: {
      DIGITAL_COMPANION_MEMORY_IMPORT_INVALID: "memoryHub.importExpired",
      fallback: "memoryHub.saveFailed",
    },
    // The announcement reaches views that listen for the page event, in addition to the queries
    // invalidated by key.
    onSuccess({ importedCount }) {
      productToast.success(t("memoryHub.imported", { count: importedCount }));
      announceMemoryUpdate();
      onClose();
    },
  });
  // Builds a new set each time, since React wouldn't notice a change inside the old one. Checking
  // removes the index and unchecking adds it.
  const toggle = ({ index }: MemoryImportCandidate, isWanted: boolean) =>
    setExcluded(new Set(isWanted ? [...excluded].filter((each) => each !== index) : [...excluded, index]));
  // Entries that aren't ready have a disabled checkbox and can't enter `excluded`, so the
  // subtraction holds: 5 importable with 2 unchecked gives 3. At 0 the submit button is disabled.
  const count = importableCount - excluded.size;
  return (
    <FormDialog
      size="large"
      title={t("memoryHub.importTitle", { name: fileName })}
      description={t("memoryHub.importSummary", { total: totalCount, ready: importableCount })}
      submitLabel={t("memoryHub.importConfirm", { count })}
      submitDisabled={count <= 0}
      busy={save.isPending}
      error={save.errorText}
      onSubmit={() => save.mutate()}
      onClose={onClose}
    >
      <BatchedScrollList
        batchSize={candidates.length > BATCH ? BATCH : undefined}
        items={candidates.map((candidate) => {
          const { index, status, reason, summary, content } = candidate;
          // An entry that isn't ready is shown unchecked with its reason, if it has one. Its label
          // falls back from content to summary to a fixed text.
          const isReady = status === "ready";
          return (
            <div key={index} className="border-b border-line py-2 last:border-b-0">
              <Checkbox
                checked={isReady && !excluded.has(index)}
                disabled={!isReady}
                description={reason && t(`memoryHub.importReason.${reason}`)}
                onCheckedChange={(isWanted) => toggle(candidate, isWanted)}
              >
                <span className="wrap-anywhere">{content ?? summary ?? t("memoryHub.importBlocked")}</span>
              </Checkbox>
            </div>
          );
        })}
      />
    </FormDialog>
  );
}
