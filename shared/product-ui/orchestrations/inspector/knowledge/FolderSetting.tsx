/*
 * Shows and changes the folder id kept inside a nested record of the step's configuration,
 * together with the library that the folder belongs to. The id is read from the record, turned
 * into a readable path through the library's folder list, and shown on a button that opens the
 * picker. Confirming and clearing both go through one local function, which writes library and
 * record in a single patch.
 */
import { isFilledText, isRecord, valueAt } from "@corvane/client-sdk/validation/values.ts";
import Folder from "lucide-react/icons/folder";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { Button } from "../../../components/buttons/Button.tsx";
import { IconButton } from "../../../components/buttons/IconButton.tsx";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { folderPaths } from "../../../knowledge/adding/TargetFields.tsx";
import { useInspector } from "../context.ts";
import { SettingRow } from "../fields/SettingRow.tsx";
import { ManagedFilePickerDialog } from "./ManagedFilePickerDialog.tsx";

/** The folder of a library that a record of the configuration names. */
export function FolderSetting({ field }: { readonly field: "filters" | "metadata" }) {
  const t = useTranslate();
  const { values, patch, disabled, catalogue } = useInspector();
  const [isOpen, setOpen] = useState(false);
  const api = catalogue.knowledge;
  const libraryId = isFilledText(values["knowledgeBaseId"]) ? values["knowledgeBaseId"] : "";
  const record = isRecord(values[field]) ? values[field] : {};
  const given = valueAt(record, "folderId");
  const folderId = isFilledText(given) ? given : null;
  // Serves the path on the button alone, so nothing is fetched while no folder is chosen.
  const folders = useQuery({
    key: ["managedFiles", "folders", libraryId],
    load: async () => api?.listKnowledgeFolders(libraryId),
    enabled: api !== undefined && libraryId !== "" && folderId !== null,
  });
  if (!api) return null;
  // Undefined while the list loads and also when the library has no folder of that id; chosen
  // tells the two apart.
  const path = folderPaths(folders.data?.items ?? []).find(({ folder }) => folder.id === folderId)?.path;
  // Takes the old folderId out and keeps the record's other entries. From { folderId: "a", tag:
  // "x" }, null leaves { tag: "x" } and "b" gives { tag: "x", folderId: "b" }. Without a second
  // argument the library stays as it is.
  const set = (id: string | null, library = libraryId) => {
    const { folderId: _former, ...others } = record;
    patch({ knowledgeBaseId: library, [field]: id === null ? others : { ...others, folderId: id } });
  };
  // A filter without a folder reads as all folders, metadata without one as no folder, hence two
  // labels for null.
  const everywhere = t(
    field === "filters" ? "orchestration.managedFiles.allFolders" : "knowledgeCenter.noFolder",
  );
  const chosen = path?.join(" / ") ?? (folders.isPending ? "…" : t("orchestration.inspector.unavailable"));
  return (
    <SettingRow field={field} label={t("knowledgeCenter.folder")}>
      <div className="flex items-center gap-1">
        <Button
          icon={Folder}
          disabled={disabled}
          className="min-w-0 grow justify-start"
          onClick={() => setOpen(true)}
        >
          <span className="truncate">{folderId === null ? everywhere : chosen}</span>
        </Button>
        {folderId !== null && (
          <IconButton icon={X} label={t("common.clear")} disabled={disabled} onClick={() => set(null)} />
        )}
      </div>
      <ManagedFilePickerDialog
        open={isOpen}
        onOpenChange={setOpen}
        value={{ libraryId, folderId }}
        title={t("orchestration.managedFiles.chooseFolder")}
        hint={t(`orchestration.managedFiles.hint.${field}`)}
        rootLabel={everywhere}
        api={api}
        onConfirm={(selection) => set(selection.folderId, selection.libraryId)}
      />
    </SettingRow>
  );
}
