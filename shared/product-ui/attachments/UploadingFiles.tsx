/*
 * Lists files that are still on their way into a draft, each with a spinner and a button to remove
 * it. Removing one stores a new, shorter list under the same key, and the store then notifies its
 * subscribers.
 */
import { RemovableChip } from "../components/feedback/RemovableChip.tsx";
import { Spinner } from "../components/feedback/Spinner.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { keepFiles } from "./keptFiles.ts";

interface UploadingFilesProps {
  readonly uploadsKey: string;
  /**
   * Must hold the same File objects as the store, since removal compares by identity. Two files of
   * the same name are thus told apart.
   */
  readonly files: readonly File[];
}

/** The files of `useKeptUploads`. One that is removed is not taken into the draft any more. */
export function UploadingFiles({ uploadsKey, files }: UploadingFilesProps) {
  const t = useTranslate();
  if (files.length === 0) return undefined;
  return (
    <ul role="status" className="flex flex-wrap gap-1.5">
      {files.map((file, index) => (
        <li key={`${index}:${file.name}`} className="max-w-full">
          <RemovableChip
            removeLabel={t("work.attachments.remove", { name: file.name })}
            onRemove={() =>
              void keepFiles(
                uploadsKey,
                files.filter((each) => each !== file),
              )
            }
          >
            <Spinner />
            <span className="truncate">{t("quickActions.uploading", { name: file.name })}</span>
          </RemovableChip>
        </li>
      ))}
    </ul>
  );
}
