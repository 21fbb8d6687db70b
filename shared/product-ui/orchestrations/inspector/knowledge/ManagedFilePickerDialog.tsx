/*
 * Browses the libraries, folders and, in document mode, documents of the knowledge API and hands
 * the choice to the caller. The library decides which folders are loaded; library, folder and
 * search text decide which documents are. Moving to another scope, library or folder goes through
 * open, which drops the picked document and the search, so that no document stays picked from a
 * place that was left. Confirming passes the selection on with an abort signal, and closing the
 * dialog aborts that signal. The state lives in Picker, which is mounted only while the dialog is
 * open.
 */
import type { KnowledgeApi } from "@corvane/client-sdk/knowledge/client.ts";
import {
  PERSONAL_LIBRARY,
  type KnowledgeDocument,
  type KnowledgeFolder,
} from "@corvane/client-sdk/knowledge/records.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import Folder from "lucide-react/icons/folder";
import { useRef, useState, type ReactNode } from "react";
import { AsyncView } from "../../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../../components/feedback/EmptyState.tsx";
import { productToast } from "../../../components/feedback/ProductToaster.tsx";
import { ProductFileTypeIcon } from "../../../components/files/ProductFileTypeIcon.tsx";
import { Combobox } from "../../../components/forms/Combobox.tsx";
import { Field } from "../../../components/forms/Field.tsx";
import { SearchField } from "../../../components/forms/SearchField.tsx";
import { SegmentedControl } from "../../../components/forms/SegmentedControl.tsx";
import { decorativeIcon } from "../../../components/icon.tsx";
import { FormDialog } from "../../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { knowledgeErrors } from "../../../knowledge/errors.ts";
import { loadLibraries } from "./libraries.ts";

/**
 * Size of the one page of documents that is asked for. With 250 matches 100 are listed, and a last
 * row says that there are more.
 */
const SHOWN_DOCUMENTS = 100;
const SCOPES = ["TEAM", "PERSONAL"] as const;

export interface ManagedFileSelection {
  readonly scope: (typeof SCOPES)[number];
  readonly libraryId: string;
  readonly libraryLabel: string;
  /**
   * Null at the top of the library. In document mode it is still the folder that was open, even
   * when a search found the document elsewhere.
   */
  readonly folderId: string | null;
  /** Of the folder that is open; empty at the top. */
  readonly folderPath: string;
  /**
   * Set in document mode, where confirming needs a picked document.
   */
  readonly document?: KnowledgeDocument | undefined;
}

export interface ManagedFilePickerDialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  /**
   * Where the picker starts. It is read once on mounting, so later changes don't move a picker
   * that is open.
   */
  readonly value: Partial<Pick<ManagedFileSelection, "scope" | "libraryId" | "folderId">>;
  readonly title: string;
  readonly hint: string;
  /** Picks a document instead of a folder. */
  readonly documentMode?: boolean;
  readonly allowScopeChange?: boolean;
  readonly rootLabel: string;
  readonly api: KnowledgeApi;
  /**
   * May return a promise: the dialog closes once it is fulfilled, while a rejection shows a toast
   * and leaves it open. The signal aborts when the dialog is closed in the meantime.
   */
  readonly onConfirm: (selection: ManagedFileSelection, signal: AbortSignal) => Promise<void> | void;
}

const rowClass =
  "flex h-9 w-full items-center gap-2 rounded-md px-2 text-left hover:bg-fill aria-pressed:bg-accent-soft";

function Row({
  icon,
  label,
  pressed,
  onClick,
}: {
  readonly icon: ReactNode;
  readonly label: string;
  /**
   * Left out for folders, which are opened rather than selected, so their buttons carry no
   * aria-pressed.
   */
  readonly pressed?: boolean;
  readonly onClick: () => void;
}) {
  return (
    <li>
      <button type="button" aria-pressed={pressed} className={rowClass} onClick={onClick}>
        {icon}
        <span className="truncate">{label}</span>
      </button>
    </li>
  );
}

function Picker({
  onOpenChange,
  value,
  title,
  hint,
  documentMode = false,
  allowScopeChange = false,
  rootLabel,
  api,
  onConfirm,
}: ManagedFilePickerDialogProps) {
  const t = useTranslate();
  const [scope, setScope] = useState(value.scope ?? "TEAM");
  // Kept while the personal scope is shown, so switching back finds the same library again.
  const [chosenLibrary, setLibrary] = useState(value.libraryId ?? "");
  const [folderId, setFolder] = useState(value.folderId ?? null);
  const [document, setDocument] = useState<KnowledgeDocument>();
  const [query, setQuery] = useState("");
  const [confirming, setConfirming] = useState(false);
  // Belongs to the latest confirmation. A ref, because close has to reach it and nothing on screen
  // depends on it.
  const controller = useRef<AbortController>(undefined);
  // The personal scope has one fixed library and needs no choice. An empty id means that a team
  // library is still to be chosen, and it holds back the queries for folders and documents.
  const libraryId = scope === "PERSONAL" ? PERSONAL_LIBRARY : chosenLibrary;

  const libraries = useQuery({ key: ["managedFiles", "libraries"], load: () => loadLibraries(api) });
  const folders = useQuery({
    key: ["managedFiles", "folders", libraryId],
    load: () => api.listKnowledgeFolders(libraryId),
    enabled: libraryId !== "",
  });
  // The search text is part of the key, so typing starts another query; keepPrevious leaves the
  // former rows in place until the new ones arrive. Without a search, "none" stands for the top of
  // the library.
  const documents = useQuery({
    key: ["managedFiles", "documents", libraryId, folderId, query],
    load: () =>
      api.listKnowledgeDocuments({
        libraryId,
        pageSize: SHOWN_DOCUMENTS,
        sort: "title",
        ascending: true,
        // A search looks into all folders.
        ...(query ? { query } : { folderId: folderId ?? "none" }),
      }),
    enabled: documentMode && libraryId !== "",
    keepPrevious: true,
  });
  const all = folders.data?.items ?? [];
  const byId = new Map(all.map((folder) => [folder.id, folder]));
  // Runs from the top down to the open folder. With A at the top and B inside it, opening B puts
  // in B and then A before it: [A, B]. The includes check ends the walk should the parents form a
  // circle. The trail is empty at the top and until the folders are loaded.
  const trail: KnowledgeFolder[] = [];
  let above = byId.get(folderId ?? "");
  while (above && !trail.includes(above)) {
    trail.unshift(above);
    above = byId.get(above.parentId ?? "");
  }
  const isReady = libraryId !== "" && (!documentMode || document !== undefined);

  function open(next: string | null): void {
    setFolder(next);
    setDocument(undefined);
    setQuery("");
  }
  // A folder belongs to one library, so the new library starts at its top.
  function openLibrary(id: string): void {
    setLibrary(id);
    open(null);
  }
  function close(): void {
    controller.current?.abort();
    onOpenChange(false);
  }
  async function confirmManagedFileSelection(): Promise<void> {
    // The submit button is disabled for an incomplete choice as well; confirming keeps a second
    // submit from starting while the first still runs.
    if (confirming || !isReady) return;
    // Also held in a constant, so that the checks below ask about the signal of this very attempt.
    const current = (controller.current = new AbortController());
    setConfirming(true);
    try {
      const libraryLabel = libraries.data?.find(({ id }) => id === libraryId)?.name ?? "";
      // A document found by a search can lie outside the open folder, so its own path counts. The
      // names ["A", "B"] become "A / B".
      const folderPath = (
        documentMode && document ? document.folderPath : trail.map(({ name }) => name)
      ).join(" / ");
      const selection = { scope, libraryId, libraryLabel, folderId, folderPath };
      await onConfirm({ ...selection, ...(documentMode && { document }) }, current.signal);
      // After an abort, close has already told the caller to shut the dialog, so neither a second
      // close nor a toast follows.
      if (!current.signal.aborted) onOpenChange(false);
    } catch (failure) {
      // False for a failure that is no Error, and empty for one without a message; both fall
      // through to the general text.
      const message = failure instanceof Error && failure.message;
      if (!current.signal.aborted)
        productToast.error(message || t("orchestration.managedFiles.error.operation"));
    }
    // Lets another attempt through after a failure, with the choice still in place.
    if (!current.signal.aborted) setConfirming(false);
  }

  // The subfolders of the last folder in the trail; with an empty trail, the folders whose
  // parentId is null.
  const children = all.filter(({ parentId }) => parentId === (trail.at(-1)?.id ?? null));
  // A search spans the whole library, so the trail and the folder rows give way to the documents
  // found.
  const isSearching = documentMode && query !== "";
  const found = documentMode ? (documents.data?.items ?? []) : [];
  return (
    <FormDialog
      title={title}
      description={hint}
      submitLabel={t("common.confirm")}
      submitDisabled={!isReady}
      onSubmit={() => void confirmManagedFileSelection()}
      onClose={close}
    >
      <div className="flex flex-col gap-3 p-1">
        {allowScopeChange && (
          <SegmentedControl
            aria-label={title}
            value={scope}
            onValueChange={(next) => {
              setScope(next);
              open(null);
            }}
            choices={SCOPES.map((each) => ({
              value: each,
              label: t(each === "TEAM" ? "knowledgeCenter.library" : "knowledgeCenter.personalDocuments"),
            }))}
          />
        )}
        {scope === "TEAM" && (
          <Field label={t("knowledgeCenter.library")}>
            <Combobox
              value={chosenLibrary || undefined}
              loading={libraries.isPending}
              choices={(libraries.data ?? []).map(({ id, name, description }) => ({
                value: id,
                label: name,
                description,
              }))}
              onValueChange={openLibrary}
            />
          </Field>
        )}
        {documentMode && libraryId !== "" && (
          <SearchField
            className="w-full"
            maxLength={100}
            placeholder={t("knowledgeCenter.searchTitles")}
            value={query}
            onValueChange={setQuery}
          />
        )}
        {libraryId !== "" && (
          <div className="flex h-72 flex-col rounded-lg border border-line">
            {!isSearching && (
              <nav className="flex shrink-0 flex-wrap items-center gap-1 border-b border-line px-2 py-1.5">
                {[{ id: null, name: rootLabel }, ...trail].map(({ id, name }, index) => (
                  <span key={id} className="flex items-center gap-1">
                    {index > 0 && decorativeIcon(ChevronRight, "size-3.5 text-muted")}
                    <button
                      type="button"
                      className="max-w-48 truncate rounded-sm px-1 hover:underline aria-[current]:font-medium"
                      aria-current={id === folderId || undefined}
                      onClick={() => open(id)}
                    >
                      {name}
                    </button>
                  </span>
                ))}
              </nav>
            )}
            <div className="min-h-0 grow overflow-y-auto p-1">
              <AsyncView query={folders} errors={knowledgeErrors}>
                {() => (
                  <ul>
                    {!isSearching &&
                      children.map(({ id, name }) => (
                        <Row
                          key={id}
                          icon={decorativeIcon(Folder, "text-muted")}
                          label={name}
                          onClick={() => open(id)}
                        />
                      ))}
                    {found.map((each) => (
                      <Row
                        key={each.id}
                        icon={<ProductFileTypeIcon filename={each.fileName} />}
                        label={each.title}
                        pressed={each.id === document?.id}
                        onClick={() => setDocument(each)}
                      />
                    ))}
                    {documentMode && (documents.data?.total ?? 0) > found.length && (
                      <li className="px-2.5 py-2 text-sm text-muted">{t("common.moreResults")}</li>
                    )}
                  </ul>
                )}
              </AsyncView>
              {folders.data && (isSearching || children.length === 0) && found.length === 0 && (
                <EmptyState
                  icon={Folder}
                  title={t(isSearching ? "common.noResults" : "orchestration.managedFiles.empty")}
                />
              )}
            </div>
          </div>
        )}
      </div>
    </FormDialog>
  );
}

/** Picks a folder or a document of the knowledge centre. It begins anew whenever it opens. */
export const ManagedFilePickerDialog = (props: ManagedFilePickerDialogProps) =>
  props.open ? <Picker {...props} /> : null;
