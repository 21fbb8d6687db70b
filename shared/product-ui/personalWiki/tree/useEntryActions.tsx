/*
 * Turns what the user asks for in the wiki tree into calls of the page's callbacks, and keeps the
 * open document sessions in step with the result. Renaming and deleting first save the entry's
 * session and stop if that fails; once the callback has succeeded, the session is moved or
 * forgotten and the documents are told of the path change. Notes are created at once, whereas
 * folders and renames ask for a name in a dialog held as state and handed back to be rendered.
 * Creating, renaming and deleting do nothing while no repository is active.
 */
import { useRef, useState, type ReactNode } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { parentOfWikiPath } from "@corvane/client-sdk/personalWiki/paths.ts";
import { BacklinksNote } from "../dialogs/BacklinksNote.tsx";
import { NameDialog } from "../dialogs/NameDialog.tsx";
import { foldersAbove, renamedWikiPath, wikiEntryTitle } from "../entries.ts";
import { wikiFailureText } from "../errors.ts";
import type { WikiDocuments } from "../notes/useWikiDocuments.ts";
import type { PersonalWikiPageProps } from "../screen.ts";
import type { PersonalWikiEntry } from "../types.ts";
import { useGuardedAction } from "../useGuardedAction.ts";
import type { WikiEntryActions } from "./WikiSidebar.tsx";

/**
 * Keyed by path; undefined when nothing is chosen.
 */
type Chosen = ReadonlyMap<string, PersonalWikiEntry>;

/** What can be done with a wiki's files and folders, and the dialogs for it. */
export function useEntryActions(props: PersonalWikiPageProps, documents: WikiDocuments) {
  const { snapshot, selectedPath = "", expandedPaths, onExpandedPathsChange } = props;
  const repositoryId = snapshot.activeRepositoryId;
  const [t, format] = [useTranslate(), useFormat()];
  const [confirm, guard] = [useConfirm(), useGuardedAction()];
  const [chosen, setChosen] = useState<Chosen>();
  const [dialog, setDialog] = useState<ReactNode>();
  // A ref rather than state, because a call that has been waiting for its confirmation must see
  // the current value, not the one from the render in which it started.
  const isDeleting = useRef(false);
  const closeDialog = () => setDialog(undefined);

  // Opens the folder and its ancestors, as a folder below a closed one would stay out of sight.
  // The top folder "" is left out because it is no entry in the tree, and the set keeps paths that
  // are already open from appearing twice.
  function expand(folder: string): void {
    if (folder !== "")
      onExpandedPathsChange([...new Set([...expandedPaths, ...foldersAbove(folder), folder])]);
  }

  // Without a given folder, the new entry goes beside the selected one. A folder waits for a name
  // from the dialog, while a note gets the translated "untitled" name immediately and runs under
  // the guard, which reports success or failure.
  function createWikiEntry(
    kind: "DIRECTORY" | "MARKDOWN",
    parentPath = parentOfWikiPath(selectedPath),
  ): void {
    if (repositoryId === undefined) return;
    if (kind === "DIRECTORY") {
      // A failure rejects the promise that the name dialog gets back, and the parent folder is
      // then not expanded.
      const create = async (name: string) => {
        await props.onCreateEntry(repositoryId, { kind, name, parentPath });
        expand(parentPath);
      };
      setDialog(
        <NameDialog
          title={t("personalWiki.newFolder")}
          submitLabel={t("common.create")}
          onSubmit={create}
          onClose={closeDialog}
        />,
      );
      return;
    }
    void guard(async () => {
      const name = t("personalWiki.untitledNote");
      documents.requestFocus();
      // The page selects the new note, which then takes the active tab's place.
      await documents.sessions.inTurn(() => props.onCreateEntry(repositoryId, { kind, name, parentPath }));
      expand(parentPath);
      documents.setView("file");
    }, t("personalWiki.entryCreated"));
  }

  function rename(entry: PersonalWikiEntry): void {
    if (repositoryId === undefined) return;
    // The order matters: unsaved text is written to the old path while the file is still there,
    // and the sessions move only after the rename has succeeded. A failure in either step leaves
    // them on the old path, where the file still is.
    const submit = async (name: string) => {
      if (!(await documents.sessions.save(repositoryId, entry.path)))
        throw new Error(t("personalWiki.unsavedFirst"));
      await props.onRenameEntry(repositoryId, entry, name);
      const renamed = renamedWikiPath(entry, name);
      documents.sessions.move(repositoryId, entry.path, renamed);
      documents.sessions.followMoves();
      documents.moved(entry.path, renamed);
    };
    setDialog(
      <NameDialog
        title={t("personalWiki.renameTitle", { name: wikiEntryTitle(entry) })}
        initialName={wikiEntryTitle(entry)}
        submitLabel={t("common.rename")}
        note={entry.kind === "MARKDOWN" && <BacklinksNote path={entry.path} />}
        onSubmit={submit}
        onClose={closeDialog}
      />,
    );
  }

  // Deletes one after another and stops at the first failure. What was deleted before that stays
  // deleted, and the entries not yet handled remain chosen, so the user can try again with them.
  async function deleteSelectedEntries(entries: readonly PersonalWikiEntry[]): Promise<void> {
    const [first] = entries;
    if (repositoryId === undefined || !first || isDeleting.current) return;
    const count = format.number(entries.length);
    const isConfirmed = await confirm({
      title:
        entries.length === 1
          ? t("personalWiki.deleteTitle", { name: wikiEntryTitle(first) })
          : t("personalWiki.deleteSeveralTitle", { count }),
      description: t("personalWiki.deleteDescription"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
    // Checked again because another deletion may have begun while this one waited for the answer.
    if (!isConfirmed || isDeleting.current) return;
    isDeleting.current = true;
    try {
      // An entry inside another chosen folder is skipped: with "a", "a/b.md" and "ab.md" chosen,
      // "a/b.md" starts with "a/" and has gone with its folder, but "ab.md" is deleted by itself.
      for (const entry of entries) {
        // What lay in a folder went with it.
        if (entries.some(({ path }) => entry.path.startsWith(`${path}/`))) continue;
        // The trash gets the text as it is on screen. A conflict's other text would be in no file at all.
        // oxlint-disable-next-line no-await-in-loop -- the first failure stops the rest
        if (!(await documents.sessions.save(repositoryId, entry.path)))
          throw new Error(t("personalWiki.unsavedFirst"));
        // oxlint-disable-next-line no-await-in-loop -- as above
        await props.onDeleteEntry(repositoryId, entry);
        // Only after the deletion has succeeded, so that a failed one leaves the session as it
        // was.
        documents.sessions.forget(repositoryId, entry.path);
        documents.moved(entry.path);
        setChosen(
          (last) =>
            last &&
            new Map([...last].filter(([path]) => path !== entry.path && !path.startsWith(`${entry.path}/`))),
        );
      }
      // Also clears chosen entries that were not among those deleted.
      setChosen(undefined);
      productToast.success(t("personalWiki.bulkDeleted", { count }));
    } catch (failure) {
      productToast.error(wikiFailureText(failure, t("personalWiki.actionFailed")));
    } finally {
      isDeleting.current = false;
    }
  }

  // Adapts a callback that needs the repository to an action that takes just the entry. With no
  // active repository nothing is run and no notice appears.
  const withRepository =
    (run: (repositoryId: string, entry: PersonalWikiEntry) => Promise<void>) => (entry: PersonalWikiEntry) =>
      void guard(async () => repositoryId !== undefined && run(repositoryId, entry));

  const actions: WikiEntryActions = {
    open: documents.openEntry,
    openDraft: documents.openDraft,
    focusText: documents.requestFocus,
    createNote: (folder) => createWikiEntry("MARKDOWN", folder),
    createFolder: (folder) => createWikiEntry("DIRECTORY", folder),
    rename,
    openExternally: withRepository(props.onOpenFileExternally),
    reveal: withRepository(props.onRevealEntry),
    remove: (entries) => void deleteSelectedEntries(entries),
    refresh: () => void guard(props.onRefresh),
    openCopies: props.onOpenCopies,
  };
  return { actions, chosen, setChosen, dialog, setDialog, closeDialog };
}
