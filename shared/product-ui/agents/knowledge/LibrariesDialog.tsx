/*
 * Lets the user browse libraries and folders, tick entries, and save all links and unlinks of an
 * employee in one request. `trail` says where the user is and, with the search text, decides what
 * is loaded. Ticks aren't written at once: `toggled` collects the entries that differ from what is
 * stored, and `found` can add every file that a search in one folder matches. Both outlive moving
 * between folders, so a single submit covers choices made in several places.
 */
import type { KnowledgeFolderFiles, KnowledgeLibraryEntry } from "@corvane/client-sdk/agents/knowledge.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import ChevronRight from "lucide-react/icons/chevron-right";
import Library from "lucide-react/icons/library";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import type { ErrorTable } from "../../data/errorMessage.ts";
import { useCursorQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { AGENTS, useAgentsScreen } from "../context.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { agentsWrite } from "../writes.ts";

type EntryKind = "library" | "folder" | "document";
/**
 * The API returns separate lists; the kind is added on loading so that they can be mixed in one
 * and told apart again on saving.
 */
type Entry = KnowledgeLibraryEntry & { readonly kind: EntryKind };

const PAGE_SIZE = 50;
export const LIBRARY_ERRORS: ErrorTable = {
  KNOWLEDGE_SELECTION_TOO_LARGE: "digitalEmployees.knowledgeDocuments.tooMany",
  fallback: "digitalEmployees.knowledgeLibraries.failed",
};

/** Links libraries of the workspace, or folders and documents in them, to an employee. */
export function LibrariesDialog({
  worker,
  onClose,
}: {
  readonly worker: Agent;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useAgentsScreen();
  /** The open library, then its open folders. */
  const [trail, setTrail] = useState<readonly Entry[]>([]);
  const [query, setQuery] = useState("");
  // Entries whose choice differs from their stored `bound`, by id. The whole entry is kept because
  // saving needs its kind and `bound` even when it is no longer listed.
  const [toggled, setToggled] = useState<ReadonlyMap<string, Entry>>(new Map());
  // Undefined at the top level, where the libraries themselves are listed.
  const libraryId = trail[0]?.id;
  // The first step of the trail is the library, not a folder. A trail of library, A, B gives B; a
  // trail with just the library gives undefined, its root.
  const folderId = trail.length > 1 ? trail.at(-1)?.id : undefined;
  /** All files that a search in a folder finds, also those that are not listed yet. */
  const [found, setFound] = useState<KnowledgeFolderFiles>();
  const search = query.trim();
  // True while the list on screen is the very search that `found` stands for. Trimming lets "tax "
  // still match a `found` made for "tax".
  const isFoundShown = found !== undefined && found.folderId === folderId && found.query === search;

  const entries = useCursorQuery<Entry, number>({
    key: [AGENTS, "libraries", worker.id, libraryId, folderId, query],
    async load(page = 1) {
      const paging = { page, pageSize: PAGE_SIZE, locale };
      // Inside a library, folders and documents are loaded for the same page number, folders
      // first. The search text goes to the documents alone, so the subfolders stay listed during a
      // search.
      const lists =
        libraryId === undefined
          ? [
              [
                "library",
                await api.digitalEmployeeLibraries(worker.id, { ...paging, query, scope: "all" }),
              ] as const,
            ]
          : [
              [
                "folder",
                await api.digitalEmployeeKnowledgeFolders(worker.id, libraryId, {
                  ...paging,
                  parentId: folderId,
                }),
              ] as const,
              [
                "document",
                await api.digitalEmployeeKnowledgeDocuments(worker.id, {
                  ...paging,
                  query,
                  libraryId,
                  folderId,
                }),
              ] as const,
            ];
      // Loading continues while either list has pages left. With 1 page of folders and 3 of
      // documents the cursor goes 2, 3, undefined, so folders are also requested for pages 2 and
      // 3, past their end, and must yield no items there or rows would repeat.
      return {
        items: lists.flatMap(([kind, { items }]) => items.map((item) => ({ ...item, kind }))),
        nextCursor: lists.some(([, { totalPages }]) => page < totalPages) ? page + 1 : undefined,
      };
    },
  });

  // Toggled entries that weren't bound are to be linked, and those that were are to be unlinked.
  const idsOf = (kind: EntryKind, wasBound: boolean) =>
    [...toggled.values()]
      .filter((entry) => entry.kind === kind && entry.bound === wasBound)
      .map(({ id }) => id);
  // The lists are told apart by position alone. They are all arrays of ids, so a swapped pair
  // would still compile but link what should be unlinked. Note that the documents to unlink come
  // last, after `found`.
  const form = useWriteForm(
    () =>
      api.associateDigitalEmployeeKnowledgeDocuments(
        worker.id,
        idsOf("document", false),
        idsOf("folder", false),
        idsOf("folder", true),
        idsOf("library", false),
        idsOf("library", true),
        found,
        idsOf("document", true),
      ),
    {
      ...agentsWrite,
      successMessage: t("digitalEmployees.knowledgeDocuments.saved"),
      errors: LIBRARY_ERRORS,
      onClose,
    },
  );
  // Normally a toggle flips the stored state: bound and toggled means not chosen, unbound and
  // toggled means chosen. While the found files are shown, a document is chosen unless it was
  // excluded, whatever its stored state.
  const isChosen = (entry: Entry) =>
    isFoundShown && entry.kind === "document"
      ? !found.excluded.includes(entry.id)
      : entry.bound !== toggled.has(entry.id);
  function toggle(entry: Entry) {
    const willBeChosen = !isChosen(entry);
    const next = new Map(toggled);
    // Going back to the stored state removes the entry instead of recording it, so ticking and
    // unticking leaves `toggled` empty and submit disabled.
    if (willBeChosen === entry.bound) next.delete(entry.id);
    else next.set(entry.id, entry);
    setToggled(next);
    // In the shown search a document's choice is also kept in `found`. Unticking a bound one thus
    // records both an unlink and an exclusion; with the unlink alone, the search would still
    // include it.
    if (!isFoundShown || entry.kind !== "document") return;
    // Taking the id out first keeps `excluded` free of duplicates when it is added again.
    const others = found.excluded.filter((id) => id !== entry.id);
    setFound({ ...found, excluded: willBeChosen ? others : [...others, entry.id] });
  }
  /** Who knows a library or folder knows all that is in it. */
  const isCovered = trail.some(isChosen);
  // Moving to another level clears the search, which belonged to the old one, but leaves `toggled`
  // and `found` alone.
  function open(next: readonly Entry[]) {
    setTrail(next);
    setQuery("");
  }

  // Inside a chosen library or folder the boxes are ticked and locked, as their own state has no
  // effect there. "All found" needs a folder and a search text, and ticking it for another search
  // replaces the earlier `found`. When `found` belongs to a different place or search, the line at
  // the bottom names it and is the way to drop it from here.
  return (
    <FormDialog
      {...form}
      title={t("digitalEmployees.knowledgeDocuments.action")}
      submitDisabled={toggled.size === 0 && !found}
    >
      <div className="mb-2 flex items-center gap-2">
        {trail.length > 0 && (
          <IconButton icon={ArrowLeft} label={t("common.back")} onClick={() => open(trail.slice(0, -1))} />
        )}
        <span className="mr-auto truncate font-medium">{trail.map(({ name }) => name).join(" / ")}</span>
        <SearchField
          what={t("guardrails.option.document")}
          className="w-48 shrink-0"
          maxLength={100}
          value={query}
          onValueChange={setQuery}
        />
      </div>
      <AsyncView
        query={entries}
        errors={LIBRARY_ERRORS}
        empty={
          <EmptyState
            icon={Library}
            title={t(query || libraryId ? "common.noResults" : "digitalEmployees.knowledgeLibraries.empty")}
          />
        }
      >
        {(items) => (
          <>
            {libraryId && folderId && search !== "" && !isCovered && (
              <Checkbox
                className="min-h-9 font-medium"
                checked={isFoundShown}
                onCheckedChange={() =>
                  setFound(isFoundShown ? undefined : { libraryId, folderId, query: search, excluded: [] })
                }
              >
                {t("digitalEmployees.knowledgeDocuments.allFound")}
              </Checkbox>
            )}
            {items.map((entry) => (
              <div key={entry.id} className="flex min-h-9 items-center justify-between gap-2">
                <Checkbox
                  checked={isCovered || isChosen(entry)}
                  disabled={isCovered}
                  onCheckedChange={() => toggle(entry)}
                >
                  {entry.name}
                </Checkbox>
                {entry.kind !== "document" && (
                  <IconButton
                    size="compact"
                    icon={ChevronRight}
                    label={t("common.open")}
                    onClick={() => open([...trail, entry])}
                  />
                )}
              </div>
            ))}
          </>
        )}
      </AsyncView>
      <LoadMore query={entries} />
      {found && !isFoundShown && (
        <p className="mt-2 flex items-center gap-1 text-sm text-muted">
          <span className="min-w-0 truncate">
            {t("digitalEmployees.knowledgeDocuments.alsoFound", { query: found.query })}
          </span>
          <IconButton
            size="compact"
            icon={X}
            label={t("common.remove")}
            onClick={() => setFound(undefined)}
          />
        </p>
      )}
    </FormDialog>
  );
}
