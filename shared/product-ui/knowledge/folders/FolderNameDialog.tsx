/*
 * One dialog for both creating and renaming a folder, told apart by whether `folder` is given. The
 * name passes through the shared edit, which can load the folder again, and is then sent with the
 * version of the folder it hands back.
 */
import type { KnowledgeFolder } from "@corvane/client-sdk/knowledge/records.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledge } from "../context.ts";
import { foldersWrite, useFolderWrite } from "./useFolderChanges.ts";

interface FolderNameDialogProps {
  readonly libraryId: string;
  /** The folder to rename, or the one in which a new one is made. */
  readonly folder?: KnowledgeFolder | undefined;
  /**
   * Used only when creating; null, the default, makes an outermost folder.
   */
  readonly parentId?: string | null;
  readonly onClose: () => void;
}

export function FolderNameDialog({ libraryId, folder, parentId = null, onClose }: FolderNameDialogProps) {
  const t = useTranslate();
  const { api } = useKnowledge().client;
  const [name, setName] = useState(folder?.name ?? "");
  const send = useFolderWrite(libraryId);
  // The name is trimmed here, and the submit button is disabled while nothing but spaces is
  // entered.
  const write = useSharedEdit(
    folder,
    { name: name.trim() },
    {
      fieldsOf: (shown) => ({ name: shown?.name ?? "" }),
      // The folder is looked up in the library's full list. If it is no longer there, the one
      // given is used again, so a rename doesn't turn into a creation.
      load: async () =>
        (await api.listKnowledgeFolders(libraryId)).items.find(({ id }) => id === folder?.id) ?? folder,
      labels: { name: t("common.name") },
    },
  );
  const form = useWriteForm(
    () =>
      write((fields, newest) =>
        send(
          newest
            ? { action: "rename", id: newest.id, version: newest.version, ...fields }
            : { action: "create", parentId, ...fields },
        ),
      ),
    { ...foldersWrite, onClose },
  );
  return (
    <FormDialog
      {...form}
      size="small"
      title={t(folder ? "knowledgeCenter.renameFolder" : "knowledgeCenter.newFolder")}
      submitLabel={t(folder ? "common.save" : "common.create")}
      submitDisabled={name.trim() === ""}
    >
      <Field label={t("common.name")}>
        <Input autoFocus maxLength={100} value={name} onValueChange={setName} />
      </Field>
    </FormDialog>
  );
}
