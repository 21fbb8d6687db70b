/*
 * Lists a library's folders as an indented tree in which they can be created, renamed, deleted and
 * reordered. Dragging a row and the menu's up and down entries lead to the same `reorder`, which
 * places a folder before or after a sibling. Reordering and deleting go through one
 * `useFolderChanges`, whose pending state also stops new drags; creating and renaming are left to
 * `FolderNameDialog`. A conflict ends the drag and closes the dialog, because both hold folders
 * from before the lists were read again.
 */
import type { KnowledgeFolder } from "@corvane/client-sdk/knowledge/records.ts";
import Folder from "lucide-react/icons/folder";
import FolderPlus from "lucide-react/icons/folder-plus";
import GripVertical from "lucide-react/icons/grip-vertical";
import Pencil from "lucide-react/icons/pencil";
import Trash2 from "lucide-react/icons/trash-2";
import ArrowUp from "lucide-react/icons/arrow-up";
import ArrowDown from "lucide-react/icons/arrow-down";
import { useState, type DragEvent } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { folderPaths, useKnowledgeFolders } from "../adding/TargetFields.tsx";
import { knowledgeErrors } from "../errors.ts";
import { FolderNameDialog } from "./FolderNameDialog.tsx";
import { useFolderChanges } from "./useFolderChanges.ts";

type Position = "before" | "after";

/** Above the row's vertical middle it goes before it. */
function positionIn({ currentTarget, clientY }: DragEvent): Position {
  // For a row with its top at 100 and a height of 36 the middle is 118: a pointer at 117 gives
  // "before", one at 118 "after".
  const { top, height } = currentTarget.getBoundingClientRect();
  return clientY < top + height / 2 ? "before" : "after";
}

/** A library's folders with all that can be changed about them; dragging one changes their order. */
export function FolderAdministration({ libraryId }: { readonly libraryId: string }) {
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  const folders = useKnowledgeFolders(libraryId);
  // Undefined is closed; with `folder` the dialog renames it, with `parentId` it creates a folder
  // in that one, or at the outermost level for null.
  const [dialog, setDialog] = useState<{ folder?: KnowledgeFolder; parentId?: string | null }>();
  // Kept in state because browsers don't let a page read the transferred data while the pointer is
  // still moving over targets, and `canDropOn` has to decide just then.
  const [dragged, setDragged] = useState<KnowledgeFolder>();
  // The row that shows the insertion line and the edge it is drawn on.
  const [drop, setDrop] = useState<{ readonly id: string; readonly position: Position }>();
  // Also runs when a drag is given up outside the list, so neither the faded row nor the insertion
  // line stays behind.
  const endDrag = () => {
    setDragged(undefined);
    setDrop(undefined);
  };
  const changes = useFolderChanges(libraryId, {
    onConflict() {
      endDrag();
      setDialog(undefined);
    },
  });
  // The toast depends on what `run` resolves to, so a change without a truthy result is not
  // announced as saved.
  async function change(mutation: Parameters<typeof changes.run>[0]) {
    if (await changes.run(mutation)) productToast.success(t("common.saved"));
  }
  // The version is that of the folder as the row showed it, even if the confirmation stays open
  // for long.
  async function remove({ id, version, name }: KnowledgeFolder) {
    if (await confirmDeletion(t("knowledgeCenter.deleteFolderTitle", { name })))
      await change({ action: "delete", id, version });
  }
  // Sends the versions of both folders, as the new position only has meaning relative to the
  // target.
  const reorder = (folder: KnowledgeFolder, target: KnowledgeFolder, position: Position) =>
    void change({
      action: "reorder",
      id: folder.id,
      version: folder.version,
      targetId: target.id,
      targetVersion: target.version,
      position,
    });
  // Only siblings are valid targets: dragging changes the order within one parent and never moves
  // a folder into another. A folder can't be dropped on itself either.
  const canDropOn = (target: KnowledgeFolder) =>
    dragged !== undefined && dragged.id !== target.id && dragged.parentId === target.parentId;

  return (
    <Section
      title={t("knowledgeCenter.folders")}
      description={t("knowledgeCenter.foldersHint")}
      actions={
        <Button icon={FolderPlus} onClick={() => setDialog({ parentId: null })}>
          {t("knowledgeCenter.newFolder")}
        </Button>
      }
    >
      <AsyncView
        query={folders}
        errors={knowledgeErrors}
        empty={
          <p className="rounded-lg border border-line px-4 py-5 text-center text-muted">
            {t("knowledgeCenter.foldersEmpty")}
          </p>
        }
      >
        {({ items }) => (
          <ul
            aria-label={t("knowledgeCenter.folders")}
            aria-busy={changes.isPending}
            className="max-h-120 overflow-y-auto rounded-lg border border-line py-1"
          >
            {folderPaths(items).map(({ folder, path }) => {
              // Filtering keeps the order of `items`, so the neighbours found here are the rows
              // that moving up or down has to pass.
              const siblings = items.filter(({ parentId }) => parentId === folder.parentId);
              const index = siblings.findIndex(({ id }) => id === folder.id);
              // At either end the index falls outside the array and gives undefined, which hides
              // that menu entry: the first folder has no "up", an only child has neither.
              const [previous, next] = [siblings[index - 1], siblings[index + 1]];
              // The indent grows by 20px a level from 8px: a path of one name gives 8px, one of
              // three names 48px.
              return (
                <li
                  key={folder.id}
                  draggable={!changes.isPending}
                  data-drop={drop?.id === folder.id ? drop.position : undefined}
                  style={{ paddingLeft: `${(path.length - 1) * 20 + 8}px` }}
                  className={cn(
                    "group/folder relative flex h-9 items-center gap-2 pr-2 hover:bg-fill/50",
                    dragged?.id === folder.id && "opacity-45",
                    "data-drop:before:absolute data-drop:before:inset-x-2 data-drop:before:h-0.5 data-drop:before:bg-accent data-[drop=after]:before:bottom-0 data-[drop=before]:before:top-0",
                  )}
                  onDragStart={(event) => {
                    event.dataTransfer.effectAllowed = "move";
                    // The transferred text is just the name; the drop takes the folder itself from
                    // `dragged`.
                    event.dataTransfer.setData("text/plain", folder.name);
                    setDragged(folder);
                  }}
                  onDragEnd={endDrag}
                  onDragOver={(event) => {
                    // Returning before `preventDefault` leaves the row an invalid target, so the
                    // browser allows no drop there.
                    if (!canDropOn(folder)) return setDrop(undefined);
                    event.preventDefault();
                    const position = positionIn(event);
                    // The event keeps firing while the pointer is over a row; state is set only
                    // when the row or the half changes, which spares needless renders.
                    if (drop?.id !== folder.id || drop.position !== position)
                      setDrop({ id: folder.id, position });
                  }}
                  onDrop={(event) => {
                    // Keeps the browser from handling the dropped text in its own way.
                    event.preventDefault();
                    // Clearing the state first does no harm: `dragged` below is still the value of
                    // the render that made this handler. The position is measured afresh from the
                    // drop itself.
                    endDrag();
                    if (dragged && canDropOn(folder)) reorder(dragged, folder, positionIn(event));
                  }}
                >
                  <GripVertical
                    aria-hidden="true"
                    className="size-4 shrink-0 cursor-grab text-muted opacity-0 group-hover/folder:opacity-100"
                  />
                  <Folder aria-hidden="true" className="size-4 shrink-0 text-muted" />
                  <span title={path.join(" / ")} className="min-w-0 grow truncate">
                    {folder.name}
                  </span>
                  <span className="shrink-0 text-sm text-muted">
                    {t("knowledgeCenter.documentCount", { count: folder.documentCount })}
                  </span>
                  <ActionMenu label={t("knowledgeCenter.folderActions", { name: folder.name })}>
                    <DropdownMenuItem icon={FolderPlus} onSelect={() => setDialog({ parentId: folder.id })}>
                      {t("knowledgeCenter.newSubfolder")}
                    </DropdownMenuItem>
                    <DropdownMenuItem icon={Pencil} onSelect={() => setDialog({ folder })}>
                      {t("common.rename")}
                    </DropdownMenuItem>
                    {previous && (
                      <DropdownMenuItem icon={ArrowUp} onSelect={() => reorder(folder, previous, "before")}>
                        {t("knowledgeCenter.moveUp")}
                      </DropdownMenuItem>
                    )}
                    {next && (
                      <DropdownMenuItem icon={ArrowDown} onSelect={() => reorder(folder, next, "after")}>
                        {t("knowledgeCenter.moveDown")}
                      </DropdownMenuItem>
                    )}
                    <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void remove(folder)}>
                      {t("common.delete")}
                    </DropdownMenuItem>
                  </ActionMenu>
                </li>
              );
            })}
          </ul>
        )}
      </AsyncView>
      {dialog && <FolderNameDialog libraryId={libraryId} {...dialog} onClose={() => setDialog(undefined)} />}
    </Section>
  );
}
