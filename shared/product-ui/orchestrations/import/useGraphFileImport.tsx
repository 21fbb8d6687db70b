/*
 * Offers a menu item that picks one JSON file and hands it to `onImport`, asking for confirmation
 * first unless the graph is empty. Reading and checking the file is left to the callback.
 */
import FileInput from "lucide-react/icons/file-input";
import { pickFiles } from "../../attachments/pickFiles.ts";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** A menu item that puts a file's graph in the place of the present one. */
export function useGraphFileImport(isEmpty: () => boolean, onImport: (file: File) => void) {
  const t = useTranslate();
  const confirm = useConfirm();
  const submit = async (file: File) => {
    // Emptiness is asked for after the file has been picked, so it reflects the graph at that
    // moment.
    const isSure =
      isEmpty() ||
      (await confirm({
        title: t("orchestration.import.replaceTitle"),
        description: t("orchestration.import.replaceDescription"),
        confirmLabel: t("orchestration.transfer.import"),
      }));
    if (isSure) onImport(file);
  };
  async function choose() {
    // Without a picked file, nothing happens.
    const [file] = (await pickFiles({ multiple: false, accept: ".json,application/json" })) ?? [];
    if (file) await submit(file);
  }
  return (
    <DropdownMenuItem icon={FileInput} onSelect={() => void choose()}>
      {t("orchestration.import.replace")}
    </DropdownMenuItem>
  );
}
