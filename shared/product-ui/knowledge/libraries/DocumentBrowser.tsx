/*
 * Lists one level of a library's folders and documents, with search, filters, sorting, paging and
 * actions on selected documents. The open folder comes from the route, while search text, filters,
 * page and sort are held as view state. Both flow into a single request object that serves as the
 * query's key and as its argument, so a change to either asks for another list. The folder list is
 * loaded separately and feeds the path above the toolbar as well as the tiles. Commands for
 * documents bring their own selection, menu items and dialog, which the table, the toolbar and the
 * end of the markup share.
 */
import {
  DOCUMENT_KINDS,
  PERSONAL_LIBRARY,
  REVIEW_STATUSES,
  type KnowledgeDocumentKind,
  type KnowledgeReviewStatus,
} from "@corvane/client-sdk/knowledge/records.ts";
import { routeParameter, routePath, withRouteParameters } from "@corvane/client-sdk/navigation/routes.ts";
import ChevronRight from "lucide-react/icons/chevron-right";
import FileText from "lucide-react/icons/file-text";
import FolderPlus from "lucide-react/icons/folder-plus";
import SearchX from "lucide-react/icons/search-x";
import { Fragment, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import { SelectedCount } from "../../components/lists/SelectedCount.tsx";
import type { Sort } from "../../components/lists/sorting.ts";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { usePagedView } from "../../memberships/PagedTable.tsx";
import { requestKnowledgeAddition } from "../adding/requests.ts";
import { folderPaths, useKnowledgeFolders } from "../adding/TargetFields.tsx";
import { useKnowledge, useKnowledgeQuery } from "../context.ts";
import { DocumentTable } from "../documents/DocumentTable.tsx";
import { useDocumentCommands } from "../documents/useDocumentCommands.tsx";
import { FolderNameDialog } from "../folders/FolderNameDialog.tsx";
import { FolderTiles } from "../folders/FolderTiles.tsx";

/**
 * The column ids that may go into the request as a sort. The table reports its column as a plain
 * id, which is looked up here before it is sent.
 */
const SORTS = ["updated", "title", "size"] as const;
/**
 * Serves both as the starting view and as what the clear button sets. An empty string stands for
 * no filter, and the casts keep the two choices from being typed as plain strings.
 */
const NO_FILTERS = {
  query: "",
  kind: "" as KnowledgeDocumentKind | "",
  reviewStatus: "" as KnowledgeReviewStatus | "",
};

interface DocumentBrowserProps {
  /**
   * May also be PERSONAL_LIBRARY, which removes the review status filter.
   */
  readonly libraryId: string;
  /** What stands before the folders' names above the list. */
  readonly name: string;
  /**
   * Decides whether an empty, unfiltered list offers the button for adding documents.
   */
  readonly canContribute: boolean;
  /** May change the folders. */
  readonly canArrange: boolean;
}

/** The folders and documents of a library, or of the member's own. The open folder is part of the route. */
export function DocumentBrowser({ libraryId, name, canContribute, canArrange }: DocumentBrowserProps) {
  const t = useTranslate();
  const { route, navigate } = useKnowledge();
  // An empty folder parameter counts as none, so null is the one value that means the top level.
  const folderId = routeParameter(route, "folder") || null;
  const [view, setView] = usePagedView({ ...NO_FILTERS, pageSize: 50 });
  // Sorting is kept apart from the filters, so clearing those leaves the chosen order alone.
  const [sort, setSort] = useState<Sort | undefined>({ columnId: "updated", direction: "descending" });
  const [isNaming, setNaming] = useState(false);
  // Until the folders have loaded this is an empty list. The path then has no entries and is not
  // drawn, even if the route names a folder.
  const folders = useKnowledgeFolders(libraryId).data?.items ?? [];
  // One instance has to serve the whole component: the table writes its selection, the menus take
  // their items and busy state from it, and its dialog is rendered at the end.
  const commands = useDocumentCommands();
  const isPersonal = libraryId === PERSONAL_LIBRARY;

  // Empty filters become undefined here, and so does a null folder. At the start this gives no
  // kind, no status, sort "updated", ascending false and a page size of 50. A sort column that
  // SORTS lacks is sent as undefined, and without any sort ascending is false. The open folder is
  // sent along with a search too.
  const request = {
    libraryId,
    folderId: folderId ?? undefined,
    query: view.query,
    kind: view.kind || undefined,
    reviewStatus: view.reviewStatus || undefined,
    sort: SORTS.find((each) => each === sort?.columnId),
    ascending: sort?.direction === "ascending",
    page: view.page,
    pageSize: view.pageSize,
  };
  // The whole request is in the key, so any value added to the request also separates the cached
  // results.
  const documents = useKnowledgeQuery({
    key: ["documents", request],
    load: ({ api }) => api.listKnowledgeDocuments(request),
    keepPrevious: true,
  });
  // Selected keys are matched against the loaded page, so the count and the menu cover documents
  // whose rows are at hand. With keys a, b and c and a page holding a and c, two documents are
  // selected.
  const selected = documents.data?.items.filter(({ id }) => commands.selection.keys.has(id)) ?? [];
  // Decides between two layouts: a filtered list hides the folder tiles, and when empty it offers
  // to clear the filters instead of adding documents.
  const isFiltered = view.query !== "" || view.kind !== "" || view.reviewStatus !== "";

  // Changes the route rather than any local state; the next render reads the folder back from it.
  // Null stands for the library itself and leaves the folder parameter out.
  const open = (folder: string | null) => {
    setView({});
    navigate(folder === null ? routePath(route) : withRouteParameters(route, { folder }));
  };
  const trail = folderPaths(folders).find(({ folder }) => folder.id === folderId);
  const ancestors: { readonly id: string; readonly name: string }[] = [];
  // Climbs from the open folder to its parents and puts each in front, so the outermost comes
  // first: for C inside B inside A the list grows from C to B, C and then A, B, C. It stops at a
  // folder whose parent is not in the list, so parent links must not form a circle.
  for (let next = trail?.folder; next;) {
    // The folder's name is renamed because name already means the library's label in this scope.
    const { id, name: folderName, parentId } = next;
    ancestors.unshift({ id, name: folderName });
    next = folders.find((folder) => folder.id === parentId);
  }

  // False for someone who may not contribute, which renders nothing in the empty list. The current
  // folder goes along, so the addition starts where the member is.
  const add = canContribute && (
    <Button onClick={() => requestKnowledgeAddition({ libraryId, folderId })}>
      {t("knowledgeCenter.addHere")}
    </Button>
  );
  // The right end of the toolbar has two uses: with documents selected it shows their count and
  // actions, otherwise the new folder button for those who may arrange. The naming dialog is
  // mounted just while it is open, under the folder that is open.
  return (
    <>
      {ancestors.length > 0 && (
        <nav
          aria-label={t("knowledgeCenter.folder")}
          className="flex min-w-0 items-center gap-1 px-6 pb-2 text-sm"
        >
          <TextButton className="shrink-0" onClick={() => open(null)}>
            {name}
          </TextButton>
          {ancestors.map((folder) => (
            <Fragment key={folder.id}>
              <ChevronRight aria-hidden="true" className="size-3.5 shrink-0 text-muted" />
              <TextButton
                className="truncate"
                disabled={folder.id === folderId}
                onClick={() => open(folder.id)}
              >
                {folder.name}
              </TextButton>
            </Fragment>
          ))}
        </nav>
      )}
      <Toolbar
        end={
          selected.length > 0 ? (
            <>
              <SelectedCount count={selected.length} />
              <ActionMenu size="default" label={t("common.actions")} busy={commands.isPending}>
                {commands.menuItems(selected)}
              </ActionMenu>
            </>
          ) : (
            canArrange && (
              <IconButton
                icon={FolderPlus}
                label={t("knowledgeCenter.newFolder")}
                onClick={() => setNaming(true)}
              />
            )
          )
        }
      >
        <SearchField
          className="w-52"
          maxLength={100}
          placeholder={t("knowledgeCenter.searchTitles")}
          value={view.query}
          onValueChange={(query) => setView({ query })}
        />
        <Select
          aria-label={t("knowledgeCenter.kind")}
          value={view.kind}
          onValueChange={(kind) => setView({ kind })}
          choices={[
            { value: "", label: t("knowledgeCenter.allKinds") },
            ...DOCUMENT_KINDS.map((value) => ({ value, label: t(`knowledgeCenter.kind.${value}`) })),
          ]}
        />
        {!isPersonal && (
          <Select
            aria-label={t("common.status")}
            value={view.reviewStatus}
            onValueChange={(reviewStatus) => setView({ reviewStatus })}
            choices={[
              { value: "", label: t("knowledgeCenter.allStatuses") },
              ...REVIEW_STATUSES.map((value) => ({ value, label: t(`knowledgeCenter.${value}`) })),
            ]}
          />
        )}
      </Toolbar>
      {!isFiltered && (
        <FolderTiles
          libraryId={libraryId}
          folders={folders}
          parentId={folderId}
          canEdit={canArrange}
          onOpen={open}
        />
      )}
      <PageBody>
        <DocumentTable
          aria-label={name}
          documents={documents}
          paging={view}
          onPagingChange={setView}
          sort={sort}
          onSortChange={setSort}
          selection={commands.selection}
          hides={["owner"]}
          actions={(document) => {
            // A document without actions yields false, so its row gets no menu button at all. The
            // shared menu items expect a list, hence the array of one.
            const items = document.actions.length > 0 && commands.menuItems([document]);
            return items && <ActionMenu busy={commands.isPending}>{items}</ActionMenu>;
          }}
          empty={
            isFiltered ? (
              <EmptyState
                icon={SearchX}
                title={t("common.noResults")}
                action={<Button onClick={() => setView(NO_FILTERS)}>{t("common.clear")}</Button>}
              />
            ) : (
              <EmptyState
                icon={FileText}
                title={t(folderId ? "knowledgeCenter.folderEmpty" : "knowledgeCenter.libraryEmpty")}
                action={add}
              />
            )
          }
        />
      </PageBody>
      {commands.dialog}
      {isNaming && (
        <FolderNameDialog libraryId={libraryId} parentId={folderId} onClose={() => setNaming(false)} />
      )}
    </>
  );
}
