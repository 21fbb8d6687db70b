/*
 * Lets a setting hold either the id of a stored document or a reference given as text, and tells
 * the two apart by whether the value is a UUID. For a UUID the document is loaded, so that its
 * title can stand beside a button that clears it; other values get the plain setting. The picker
 * writes the id of the document confirmed in it, and the next render follows from that value.
 */
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import FileText from "lucide-react/icons/file-text";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { useInspector } from "../context.ts";
import { Setting } from "../fields/Setting.tsx";
import { SettingRow } from "../fields/SettingRow.tsx";
import { ManagedFilePickerDialog } from "./ManagedFilePickerDialog.tsx";

/** A file: a document of the knowledge centre, or what an earlier step names. */
export function DocumentSetting({ field }: { readonly field: string }) {
  const t = useTranslate();
  const { values, set, disabled, catalogue } = useInspector();
  const [isOpen, setOpen] = useState(false);
  const api = catalogue.knowledge;
  // The one switch between the two forms. Clearing writes an empty string, which is no UUID, so
  // the plain field comes back.
  const id = isUuid(values[field]) ? values[field] : undefined;
  // The id is part of the key, so another choice is another query. An ellipsis stands for the
  // title while it loads; a load that ends without a document shows as unavailable.
  const document = useQuery({
    key: ["managedFiles", "document", id],
    load: async () => (id === undefined ? undefined : api?.getKnowledgeDocument(id)),
    enabled: api !== undefined && id !== undefined,
  });
  // Stands below the hooks, since React needs them in the same order on each render. From here on
  // api is set, as the picker requires.
  if (!api) return <Setting field={field} />;
  return (
    <>
      {id === undefined ? (
        <Setting field={field} />
      ) : (
        <SettingRow field={field}>
          <div className="flex h-8 items-center gap-2">
            <FileText aria-hidden="true" className="size-4 shrink-0 text-muted" />
            <span className="min-w-0 grow truncate">
              {document.data?.title ?? (document.isPending ? "…" : t("orchestration.inspector.unavailable"))}
            </span>
            <IconButton
              icon={X}
              label={t("common.clear")}
              disabled={disabled}
              onClick={() => set(field, "")}
            />
          </div>
        </SettingRow>
      )}
      <Button size="compact" disabled={disabled} className="-mt-2 mb-5" onClick={() => setOpen(true)}>
        {t("orchestration.managedFiles.chooseDocument")}
      </Button>
      <ManagedFilePickerDialog
        documentMode
        open={isOpen}
        onOpenChange={setOpen}
        value={{ libraryId: document.data?.libraryId ?? "", folderId: document.data?.folderId ?? null }}
        title={t("orchestration.managedFiles.chooseDocument")}
        hint={t("orchestration.managedFiles.hint.document")}
        rootLabel={t("orchestration.managedFiles.allFolders")}
        api={api}
        onConfirm={(selection) => selection.document && set(field, selection.document.id)}
      />
    </>
  );
}
