/*
 * Shows the chosen library folders as removable chips and lets the member add another through a
 * dialog. There is no list of its own here: each change builds a complete new list from the
 * folders passed in and hands it to save. The chips change when the owner passes the new folders
 * down.
 */
import FolderPlus from "lucide-react/icons/folder-plus";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { SettingsRow } from "../../components/layout/Settings.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { knowledgeErrors } from "../errors.ts";
import { TargetFields, type KnowledgePlaceChoice } from "./TargetFields.tsx";

export interface LearningFolder {
  readonly libraryId: string;
  readonly folderId: string;
  readonly includeChildren: boolean;
}

/**
 * Adds what is needed for display; these extra fields are stripped before saving.
 */
export interface NamedLearningFolder extends LearningFolder {
  readonly libraryName: string;
  readonly folderName: string;
  /** It still exists, and the member may read it. */
  readonly available: boolean;
}

interface LearningFoldersRowProps {
  readonly folders: readonly NamedLearningFolder[];
  readonly save: (folders: readonly LearningFolder[]) => Promise<unknown>;
}

/**
 * Copies the three stored fields by name. Passing the folders on as they are would send the names
 * and the availability along as well.
 */
const toInput = ({ libraryId, folderId, includeChildren }: LearningFolder): LearningFolder => ({
  libraryId,
  folderId,
  includeChildren,
});

function AddFolderDialog({
  onAdd,
  onClose,
}: {
  readonly onAdd: (folder: LearningFolder) => Promise<unknown>;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const [place, setPlace] = useState<KnowledgePlaceChoice>();
  // Subfolders are included unless the member unticks the box.
  const [includeChildren, setIncludeChildren] = useState(true);
  const folderId = place?.folderId;
  // Without a folder onAdd isn't called. The submit button is disabled by the same condition, so a
  // place with a library but a null folder can't be added.
  const form = useWriteForm(
    async () => place && folderId && onAdd({ libraryId: place.libraryId, folderId, includeChildren }),
    { errors: knowledgeErrors, onClose },
  );
  return (
    <FormDialog
      {...form}
      size="large"
      title={t("knowledgeCenter.learning.addTitle")}
      submitLabel={t("common.add")}
      submitDisabled={!folderId}
    >
      <TargetFields reading value={place} onChange={setPlace} />
      <Checkbox checked={includeChildren} onCheckedChange={setIncludeChildren}>
        {t("knowledgeCenter.learning.includeChildren")}
      </Checkbox>
    </FormDialog>
  );
}

/** What the member's assistant knows of the libraries. Each change is saved at once. */
export function LearningFoldersRow({ folders, save }: LearningFoldersRowProps) {
  const t = useTranslate();
  // The dialog is mounted only while this is true, so each opening starts with no place chosen and
  // the box ticked.
  const [isAdding, setAdding] = useState(false);
  // Sends the remaining folders, matched by folder id alone: removing "b" from "a", "b" and "c"
  // saves "a" and "c". An unavailable folder can be removed in the same way, as its id is enough.
  const remove = useMutation(
    (removed: LearningFolder) =>
      save(folders.filter(({ folderId }) => folderId !== removed.folderId).map(toInput)),
    { errors: knowledgeErrors },
  );
  // Adding a folder that is already listed replaces its entry instead of doubling it. With "a" and
  // "b" listed, adding "b" without subfolders saves "a" and then the new "b", which keeps the
  // folder ids unique as chip keys. The add button shows as busy while a removal is being saved,
  // since both changes start from the same list.
  return (
    <SettingsRow
      stacked
      label={t("knowledgeCenter.learning.title")}
      description={t("knowledgeCenter.learning.hint")}
    >
      <div className="flex flex-wrap items-center gap-1.5">
        {folders.map((folder) => {
          const name = [folder.libraryName, folder.folderName].join(" / ");
          return (
            <RemovableChip
              key={folder.folderId}
              removeLabel={t("knowledgeCenter.adding.remove", { name })}
              onRemove={() => remove.mutate(folder)}
            >
              <span className="truncate" title={name}>
                {name}
              </span>
              {!folder.available && (
                <span className="shrink-0 text-warning-ink">{t("knowledgeCenter.learning.unavailable")}</span>
              )}
            </RemovableChip>
          );
        })}
        <Button size="compact" icon={FolderPlus} busy={remove.isPending} onClick={() => setAdding(true)}>
          {t("knowledgeCenter.learning.add")}
        </Button>
      </div>
      {isAdding && (
        <AddFolderDialog
          onAdd={(added) =>
            save([...folders.filter(({ folderId }) => folderId !== added.folderId).map(toInput), added])
          }
          onClose={() => setAdding(false)}
        />
      )}
    </SettingsRow>
  );
}
