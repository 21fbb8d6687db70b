/*
 * Lets the user choose a graph file and hands it on, after a confirmation if there is a graph to
 * lose. The menu item only clicks the hidden field through a ref, so the caller must render both.
 */
import { DropdownMenuItem } from "@corvane/product-ui/components/overlays/DropdownMenu.tsx";
import { useConfirm } from "@corvane/product-ui/components/overlays/useConfirm.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import FileInput from "lucide-react/icons/file-input";
import { useRef } from "react";

/** A menu item that puts a file's graph in the place of the present one, and the field that it opens. */
export function useGraphFileImport(isEmpty: () => boolean, onImport: (file: File) => void) {
  const t = useTranslate();
  const confirm = useConfirm();
  const input = useRef<HTMLInputElement>(null);
  const submit = async (file: File) => {
    // `isEmpty` is asked once a file is chosen, not at render, so it sees the graph as it is then.
    const isSure =
      isEmpty() ||
      (await confirm({
        title: t("orchestration.import.replaceTitle"),
        description: t("orchestration.import.replaceDescription"),
        confirmLabel: t("orchestration.transfer.import"),
      }));
    if (isSure) onImport(file);
  };
  return {
    item: (
      <DropdownMenuItem icon={FileInput} onSelect={() => input.current?.click()}>
        {t("orchestration.import.replace")}
      </DropdownMenuItem>
    ),
    field: (
      <input
        ref={input}
        hidden
        type="file"
        accept=".json,application/json"
        aria-label={t("orchestration.import.replace")}
        onChange={({ currentTarget }) => {
          const [file] = currentTarget.files ?? [];
          // Without this, choosing the same file again would fire no change event. The file is
          // taken out first, because clearing the value also clears the selection.
          currentTarget.value = "";
          if (file) void submit(file);
        }}
      />
    ),
  };
}
