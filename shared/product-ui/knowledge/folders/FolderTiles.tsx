/*
 * Shows the folders of one level as tiles that open on a click, with the number of documents in
 * each whole subtree. Those who can edit also get a menu: renaming opens `FolderNameDialog`,
 * deleting asks first and then sends the change. The open level belongs to the caller, which
 * passes `parentId` and learns of a click through `onOpen`.
 */
import type { KnowledgeFolder } from "@corvane/client-sdk/knowledge/records.ts";
import Folder from "lucide-react/icons/folder";
import Pencil from "lucide-react/icons/pencil";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { FolderNameDialog } from "./FolderNameDialog.tsx";
import { useFolderChanges } from "./useFolderChanges.ts";

/** Of a folder with all that are in it. */
export function countDocuments(
  folders: readonly KnowledgeFolder[],
  { id, documentCount }: KnowledgeFolder,
): number {
  // Adds the folder's own count to that of each child, level by level. A folder with 3 documents
  // and two children of 2 and 4, the latter with a child of 1, gives 3 + 2 + (4 + 1) = 10. A
  // folder without children gives its own count. The parents must form no cycle, or the recursion
  // would not end.
  return folders
    .filter(({ parentId }) => parentId === id)
    .reduce((sum, child) => sum + countDocuments(folders, child), documentCount);
}

interface FolderTilesProps {
  readonly libraryId: string;
  /**
   * Has to be all the library's folders, not just those of the open level, or the counts would
   * lack what lies deeper.
   */
  readonly folders: readonly KnowledgeFolder[];
  /** The open folder; null shows the library's outermost ones. */
  readonly parentId: string | null;
  /**
   * Only decides whether the menu is shown; opening a folder is possible either way.
   */
  readonly canEdit: boolean;
  readonly onOpen: (folderId: string) => void;
}

/** The folders of one level, above the documents. */
export function FolderTiles({ libraryId, folders, parentId, canEdit, onOpen }: FolderTilesProps) {
  const t = useTranslate();
  const format = useFormat();
  // The folder whose rename dialog is open; undefined when none is.
  const [renamed, setRenamed] = useState<KnowledgeFolder>();
  const confirmDeletion = useConfirmDeletion();
  // Serves deletion only, as the rename dialog writes by itself. No `onConflict` is given, since
  // no drag or other state here has to be reset.
  const changes = useFolderChanges(libraryId);
  // Matches direct children only, and null matches the outermost folders.
  const shown = folders.filter((folder) => folder.parentId === parentId);
  // Stands after all the hooks, which React needs to run in the same order on every render. A
  // level without folders takes no space above the documents.
  if (shown.length === 0) return undefined;
  return (
    <ul
      aria-label={t("knowledgeCenter.folders")}
      className="grid max-h-40 shrink-0 grid-cols-[repeat(auto-fill,minmax(13rem,1fr))] gap-2 overflow-y-auto px-6 pb-3"
    >
      {shown.map((folder) => (
        <li
          key={folder.id}
          className="group/folder flex h-11 min-w-0 items-center rounded-lg border border-line pr-1 hover:bg-fill/50"
        >
          <button
            type="button"
            title={folder.name}
            className="flex h-full min-w-0 grow items-center gap-2.5 rounded-lg pl-3 text-left"
            onClick={() => onOpen(folder.id)}
          >
            <Folder aria-hidden="true" className="size-4 shrink-0 text-muted" />
            <span className="min-w-0 grow truncate font-medium">{folder.name}</span>
            <span className="shrink-0 px-1.5 text-sm text-muted tabular-nums">
              {format.number(countDocuments(folders, folder))}
            </span>
          </button>
          {canEdit && (
            <ActionMenu
              label={t("knowledgeCenter.folderActions", { name: folder.name })}
              className="opacity-0 group-focus-within/folder:opacity-100 group-hover/folder:opacity-100 aria-expanded:opacity-100"
            >
              <DropdownMenuItem icon={Pencil} onSelect={() => setRenamed(folder)}>
                {t("common.rename")}
              </DropdownMenuItem>
              <DropdownMenuItem
                dangerous
                icon={Trash2}
                onSelect={() =>
                  void confirmDeletion(t("knowledgeCenter.deleteFolderTitle", { name: folder.name })).then(
                    (isConfirmed) =>
                      isConfirmed &&
                      changes.mutate({ action: "delete", id: folder.id, version: folder.version }),
                  )
                }
              >
                {t("common.delete")}
              </DropdownMenuItem>
            </ActionMenu>
          )}
        </li>
      ))}
      {renamed && (
        <FolderNameDialog libraryId={libraryId} folder={renamed} onClose={() => setRenamed(undefined)} />
      )}
    </ul>
  );
}
