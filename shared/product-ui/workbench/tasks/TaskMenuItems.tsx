/*
 * Renders the entries of one task's menu, each present only if the host supplies the action that
 * it depends on. Renaming merely puts the session into the screen's store as `renaming`; the
 * others call the host or pass the screen and session on to the task and project functions.
 * Whatever the caller nests lands after the folder entries and before the separator, which keeps
 * archiving and deleting apart at the end.
 */
import Archive from "lucide-react/icons/archive";
import FolderInput from "lucide-react/icons/folder-input";
import FolderOpen from "lucide-react/icons/folder-open";
import Pencil from "lucide-react/icons/pencil";
import Trash2 from "lucide-react/icons/trash-2";
import type { ReactNode } from "react";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { saveTaskToProject } from "../state/projects.ts";
import { useScreen } from "../state/screen.ts";
import { projectPathOf } from "../state/sessions.ts";
import { archiveTask, deleteTask } from "../state/tasks.ts";
import type { LocalWorkbenchSession } from "../types.ts";

export function TaskMenuItems({
  session,
  children,
}: {
  readonly session: LocalWorkbenchSession;
  readonly children?: ReactNode;
}) {
  const t = useTranslate();
  const { screen, props } = useScreen();
  // `archivedPage` is only checked for presence here: a host that can't list archived tasks gets
  // no entry for archiving.
  const { renameSession, openSessionDirectory, saveSessionToProject, archivedPage, deleteSession } =
    props.actions;
  // Opening the folder and saving to a project both depend on this, so a cloud task shows neither,
  // even if the host has both actions.
  const isLocal = session.executionLocation === "local";
  return (
    <>
      {renameSession && (
        <DropdownMenuItem icon={Pencil} onSelect={() => screen.store.set({ renaming: session })}>
          {t("common.rename")}
        </DropdownMenuItem>
      )}
      {openSessionDirectory && isLocal && (
        <DropdownMenuItem
          icon={FolderOpen}
          onSelect={() => void openSessionDirectory(session.id).catch(screen.report)}
        >
          {t("desktop.workbench.openFolder")}
        </DropdownMenuItem>
      )}
      {saveSessionToProject && isLocal && projectPathOf(session) === undefined && (
        <DropdownMenuItem icon={FolderInput} onSelect={() => void saveTaskToProject(screen, session)}>
          {t("desktop.workbench.saveToProject")}
        </DropdownMenuItem>
      )}
      {children}
      <DropdownMenuSeparator />
      {archivedPage && (
        <DropdownMenuItem icon={Archive} onSelect={() => archiveTask(screen, session)}>
          {t("desktop.workbench.archive")}
        </DropdownMenuItem>
      )}
      {deleteSession && (
        <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void deleteTask(screen, session)}>
          {t("common.delete")}
        </DropdownMenuItem>
      )}
    </>
  );
}
