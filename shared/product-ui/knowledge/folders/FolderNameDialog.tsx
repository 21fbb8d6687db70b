import type { KnowledgeFolder } from "@corvane/client-sdk/knowledge/records.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useFolderChanges } from "./useFolderChanges.ts";

interface FolderNameDialogProps {
  readonly libraryId: string;
  /** The folder to rename, or the one in which a new one is made. */
  readonly folder?: KnowledgeFolder | undefined;
  readonly parentId?: string | null;
  readonly onClose: () => void;
}

export function FolderNameDialog({ libraryId, folder, parentId = null, onClose }: FolderNameDialogProps) {
  const t = useTranslate();
  const [name, setName] = useState(folder?.name ?? "");
  const changes = useFolderChanges(libraryId, { inlineError: true });
  async function save() {
    const trimmed = name.trim();
    const isSaved = await changes.run(
      folder
        ? { action: "rename", id: folder.id, version: folder.version, name: trimmed }
        : { action: "create", name: trimmed, parentId },
    );
    if (isSaved) onClose();
  }
  return (
    <FormDialog
      size="small"
      title={t(folder ? "knowledgeCenter.renameFolder" : "knowledgeCenter.newFolder")}
      submitLabel={t(folder ? "common.save" : "common.create")}
      submitDisabled={name.trim() === ""}
      busy={changes.isPending}
      error={changes.errorText}
      onSubmit={() => void save()}
      onClose={onClose}
    >
      <Field label={t("common.name")}>
        <Input autoFocus maxLength={100} value={name} onValueChange={setName} />
      </Field>
    </FormDialog>
  );
}
