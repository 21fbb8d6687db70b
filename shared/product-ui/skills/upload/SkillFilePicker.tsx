/*
 * Lets the user pick the files of a skill and shows what was picked. The parent owns the
 * selection: a pick goes out through `onChange` and returns as `files`. Each new selection is then
 * checked for key files in the background, and the names found are listed under its size.
 */
import { skillUploadFallbackName } from "@corvane/client-sdk/skills/files.ts";
import FileArchive from "lucide-react/icons/file-archive";
import FolderOpen from "lucide-react/icons/folder-open";
import { useEffect, useState } from "react";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { keyFilesAmong } from "./keyFiles.ts";
import { uploadPathOf } from "./serialize.ts";

interface SkillFilePickerProps {
  readonly files: readonly File[];
  readonly onChange: (files: readonly File[]) => void;
}

/** Chooses a skill's folder, archive or Markdown file. */
export function SkillFilePicker({ files, onChange }: SkillFilePickerProps) {
  const t = useTranslate();
  const format = useFormat();
  // A cancelled or empty pick does not call `onChange`, so the earlier selection stays.
  const pick = (options: Parameters<typeof pickFiles>[0]) =>
    void pickFiles({ ...options, source: "skill-hub" }).then((chosen) => chosen?.length && onChange(chosen));
  const [leftOut, setLeftOut] = useState<readonly string[]>([]);
  // A check that fails counts as having found nothing, so the picker stays usable and no rejection
  // goes unhandled.
  useEffect(() => {
    // Checks can finish out of order. If a large archive is replaced by a small file, the late
    // result for the archive must not overwrite the newer one.
    let isCurrent = true;
    void keyFilesAmong(files)
      .catch(() => [])
      .then((found) => isCurrent && setLeftOut(found));
    // Runs before the next check starts and on unmount.
    return () => void (isCurrent = false);
  }, [files]);
  // The sum of the files as picked: an archive counts with its packed size.
  const size = format.bytes(files.reduce((sum, file) => sum + file.size, 0));
  return (
    <div className="mb-4 flex flex-col items-center gap-3 rounded-lg border border-dashed border-edge/60 px-4 py-5 text-center">
      <p aria-live="polite" className="max-w-full text-sm text-muted">
        {files.length === 0 ? (
          t("skills.uploadHint")
        ) : (
          <>
            <span className="block truncate font-medium text-ink">
              {skillUploadFallbackName(files.map(uploadPathOf))}
            </span>
            {t("skills.selection", { count: files.length, size })}
            {leftOut.length > 0 && (
              <span className="mt-1 block wrap-anywhere">
                {t("skills.keyFilesLeftOut", { files: format.list(leftOut) })}
              </span>
            )}
          </>
        )}
      </p>
      <div className="flex gap-2">
        <Button icon={FileArchive} onClick={() => pick({ multiple: false, accept: ".zip,.md,.markdown" })}>
          {t("skills.chooseFile")}
        </Button>
        <Button icon={FolderOpen} onClick={() => pick({ webkitdirectory: true })}>
          {t("skills.chooseFolder")}
        </Button>
      </div>
    </div>
  );
}
