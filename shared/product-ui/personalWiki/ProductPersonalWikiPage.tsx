/*
 * Decides which screen the personal notes open with. A document window is shown straight away;
 * otherwise `useOpenedWiki` is asked for a wiki, and its answer leads to the workspace, to a
 * single document or to `NoWiki`. `NoWiki` in turn either offers to open or create a folder, or
 * explains why the first known one can't be shown.
 */
import FolderOpen from "lucide-react/icons/folder-open";
import FolderX from "lucide-react/icons/folder-x";
import { Button } from "../components/buttons/Button.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useRepositoryActions } from "./dialogs/useRepositoryActions.tsx";
import { personalWikiIndexErrorKey } from "./errors.ts";
import { PersonalWikiEmptyState } from "./PersonalWikiEmptyState.tsx";
import type { PersonalWikiPageProps } from "./screen.ts";
import { useOpenedWiki } from "./useOpenedWiki.ts";
import { useGuardedAction } from "./useGuardedAction.ts";
import { WikiDocumentWindow } from "./WikiDocumentWindow.tsx";
import { WikiWorkspace } from "./WikiWorkspace.tsx";

/** There is no folder yet, or the active one is gone or not allowed. */
function NoWiki(props: PersonalWikiPageProps) {
  const t = useTranslate();
  const guard = useGuardedAction();
  const { open, create, remove, menu, dialog } = useRepositoryActions(props);
  const { repositories, index } = props.snapshot;
  // Undefined when the list is empty, which selects the offer to open or create a folder.
  // Otherwise only this first folder is named, and it is the one that Remove acts on.
  const [first] = repositories;
  return (
    <div className="flex size-full flex-col bg-surface">
      {first ? (
        <>
          <div className="flex h-11 shrink-0 items-center border-b border-line px-2">{menu}</div>
          <PersonalWikiEmptyState
            icon={FolderX}
            message={first.name}
            description={t(personalWikiIndexErrorKey(index?.errorCode, "personalWiki.repositoryUnavailable"))}
          >
            <Button onClick={() => void guard(props.onRefresh)}>{t("common.retry")}</Button>
            <Button onClick={() => remove(first)}>{t("common.remove")}</Button>
          </PersonalWikiEmptyState>
        </>
      ) : (
        <PersonalWikiEmptyState
          icon={FolderOpen}
          message={t("personalWiki.noRepository")}
          description={t("personalWiki.noRepositoryDescription")}
        >
          <Button tone="primary" onClick={open}>
            {t("personalWiki.openFolder")}
          </Button>
          <Button onClick={create}>{t("personalWiki.createRepository")}</Button>
          <Button tone="ghost" onClick={props.onOpenCopies}>
            {t("personalWiki.copies")}
          </Button>
        </PersonalWikiEmptyState>
      )}
      {dialog}
    </div>
  );
}

/**
 * The key on the workspace ties its state to one repository: switching to another mounts it
 * afresh, so the reading mode, the open tree and the chosen links panel don't carry over.
 */
function OpenedWiki(props: PersonalWikiPageProps) {
  const { wiki, status, refetchStatus } = useOpenedWiki(props);
  // Without a wiki, a document that was handed in still gets its editor; `NoWiki` is the last
  // resort.
  if (!wiki) return props.document ? <WikiDocumentWindow {...props} /> : <NoWiki {...props} />;
  return (
    <WikiWorkspace
      key={wiki.repositoryId}
      {...props}
      wiki={wiki}
      status={status}
      refetchStatus={refetchStatus}
    />
  );
}

/** The user's own notes: folders of Markdown files on this computer. */
export const ProductPersonalWikiPage = (props: PersonalWikiPageProps) =>
  props.presentation === "document-window" ? <WikiDocumentWindow {...props} /> : <OpenedWiki {...props} />;
