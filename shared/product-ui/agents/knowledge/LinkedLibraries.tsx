/*
 * Shows what is bound to an employee as a row of chips, each of which opens its place in the
 * knowledge centre. Entries arrive page by page through a cursor query keyed by the employee's id,
 * and the query is tied to that employee's knowledge_source changes. Without the UPDATE right the
 * chips can only be opened; with it they also get a remove control, and a button opens the dialog
 * for linking more.
 */
import type { KnowledgeLibraryEntry } from "@corvane/client-sdk/agents/knowledge.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { knowledgeDocumentRoute, knowledgeTabRoute } from "@corvane/client-sdk/knowledge/places.ts";
import FileText from "lucide-react/icons/file-text";
import Folder from "lucide-react/icons/folder";
import Library from "lucide-react/icons/library";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { useCursorQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { AGENTS, may, useAgentsScreen } from "../context.ts";
import { useWrite } from "../writes.ts";
import { LIBRARY_ERRORS, LibrariesDialog } from "./LibrariesDialog.tsx";

const PAGE_SIZE = 50;
/**
 * Keyed by an entry's kind. The kind is optional, so the lookup below has to supply "library" when
 * it is missing.
 */
const ICONS = { library: Library, folder: Folder, document: FileText };

/**
 * The defaults cover entries that carry only an id: no kind means a library, and no libraryId
 * means that the entry's own id names the library. A folder "f 1" in library "a" gives the
 * libraries tab's route followed by "/a?folder=f%201", while a document has a route of its own and
 * ignores libraryId.
 */
function routeOf({ kind = "library", id, libraryId = id }: KnowledgeLibraryEntry): string {
  if (kind === "document") return knowledgeDocumentRoute(id);
  const library = `${knowledgeTabRoute("libraries")}/${encodeURIComponent(libraryId)}`;
  return kind === "folder" ? `${library}?folder=${encodeURIComponent(id)}` : library;
}

/** The libraries, folders and documents of the knowledge centre that an employee answers from. */
export function LinkedLibraries({ worker }: { readonly worker: Agent }) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, navigate, onChanges } = useAgentsScreen();
  const [isLinking, setLinking] = useState(false);
  const mayUpdate = may(worker, "UPDATE");
  const linked = useCursorQuery<KnowledgeLibraryEntry, number>({
    key: [AGENTS, "linked-libraries", worker.id],
    // The cursor is simply the page number, and the first call comes without one, hence the
    // default. With three pages, page 1 hands on 2, page 2 hands on 3, and page 3 hands on
    // undefined, which ends the list. A totalPages of 0 ends it at once.
    async load(page = 1) {
      const query = { scope: "bound", query: "", page, pageSize: PAGE_SIZE, locale } as const;
      const { items, totalPages } = await api.digitalEmployeeLibraries(worker.id, query);
      return { items, nextCursor: page < totalPages ? page + 1 : undefined };
    },
    invalidateOn: [onChanges(["knowledge_source"], worker.id)],
  });
  const unlink = useWrite(
    ({ kind, id }: KnowledgeLibraryEntry) => {
      const removed = (wanted: typeof kind) => (kind === wanted ? [id] : []);
      return api.associateDigitalEmployeeKnowledgeDocuments(
        worker.id,
        [],
        [],
        removed("folder"),
        [],
        removed("library"),
        undefined,
        removed("document"),
      );
    },
    { errors: LIBRARY_ERRORS },
  );
  const items = linked.data ?? [];
  // Data that has not loaded counts as empty here, so a reader without the UPDATE right sees no
  // section until entries exist. Someone who may update gets it even when empty, as it holds the
  // button for linking. This return has to stay below the hooks, which React needs to run in the
  // same order on each render.
  if (items.length === 0 && !mayUpdate) return undefined;
  return (
    <section
      aria-label={t("digitalEmployees.knowledgeLibraries.title")}
      className="mb-4 flex flex-wrap items-center gap-1.5"
    >
      {items.length > 0 && (
        <h2 className="mr-1.5 text-sm text-muted">{t("digitalEmployees.knowledgeLibraries.title")}</h2>
      )}
      {items.map((entry) => {
        const Icon = ICONS[entry.kind ?? "library"];
        const name = (
          <button
            type="button"
            title={entry.name}
            className="inline-flex min-w-0 items-center gap-1.5 hover:underline"
            onClick={() => navigate(routeOf(entry))}
          >
            <Icon aria-hidden="true" className="size-3.5 shrink-0 text-muted" />
            <span className="truncate">{entry.name}</span>
          </button>
        );
        return mayUpdate ? (
          <RemovableChip
            key={entry.id}
            removeLabel={t("digitalEmployees.knowledgeLibraries.unlink", { name: entry.name })}
            onRemove={() => unlink.mutate(entry)}
          >
            {name}
          </RemovableChip>
        ) : (
          <span
            key={entry.id}
            className="inline-flex h-7 max-w-72 items-center rounded-md bg-fill px-2 text-sm"
          >
            {name}
          </span>
        );
      })}
      <LoadMore query={linked} />
      {mayUpdate && (
        <Button size="compact" icon={Library} busy={unlink.isPending} onClick={() => setLinking(true)}>
          {t("digitalEmployees.knowledgeDocuments.action")}
        </Button>
      )}
      {isLinking && <LibrariesDialog worker={worker} onClose={() => setLinking(false)} />}
    </section>
  );
}
