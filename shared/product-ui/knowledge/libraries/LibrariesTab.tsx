/*
 * Shows either the paged list of libraries or one opened library, depending on the place that the
 * route describes. Opening a row and going back are both route changes, so no state here records
 * which library is open. The opened library is loaded first, and its rights are then turned into
 * the two permissions that the document browser needs. Access to library settings is offered from
 * both views, each under its own right: a general capability for the list, the library's own flag
 * for the single view.
 */
import { knowledgePlace } from "@corvane/client-sdk/knowledge/places.ts";
import type { KnowledgeLibrary } from "@corvane/client-sdk/knowledge/records.ts";
import ArrowLeft from "lucide-react/icons/arrow-left";
import Library from "lucide-react/icons/library";
import Lock from "lucide-react/icons/lock";
import Settings from "lucide-react/icons/settings";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { useKnowledgeLibrary } from "../adding/TargetFields.tsx";
import { useKnowledge, useKnowledgeBootstrap, useKnowledgeQuery } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { DocumentBrowser } from "./DocumentBrowser.tsx";

/**
 * Both the target of the back button and the stem of a library's own route, so the two stay in
 * step.
 */
const LIBRARIES_ROUTE = "/knowledge/libraries";
/**
 * Encoding keeps an id within one path segment: "a/b" becomes "/knowledge/libraries/a%2Fb".
 */
const libraryRoute = (id: string) => `${LIBRARIES_ROUTE}/${encodeURIComponent(id)}`;
/**
 * Leads to the settings area, outside the stem above, and encodes the id in the same way.
 */
export const librarySettingsRoute = (id: string) => `/settings/knowledge/libraries/${encodeURIComponent(id)}`;

/**
 * The search text lives in the paged view together with page and page size, so one object drives
 * the query, its key and the table's paging.
 */
function LibraryList() {
  const t = useTranslate();
  const format = useFormat();
  const { navigate } = useKnowledge();
  // Comparing with true makes the answer false while the bootstrap data is still missing, so the
  // manage button stays hidden until the right is known.
  const canManage = useKnowledgeBootstrap().data?.capabilities.manageLibraries === true;
  const [view, setView] = usePagedView({ query: "" });
  // The view is part of the key, which keeps each combination of search text, page and page size
  // as a result of its own.
  const libraries = useKnowledgeQuery({
    key: ["libraries", "list", view],
    load: ({ api }) => api.listKnowledgeLibraries(view.query, view.page, view.pageSize),
    keepPrevious: true,
  });
  const columns: Column<KnowledgeLibrary>[] = [
    {
      id: "name",
      header: t("common.name"),
      minWidth: 260,
      // The least height keeps a row without a description from shrinking below that size. Both
      // texts are cut off rather than wrapped, which needs min-w-0 on their container inside the
      // flex row.
      cell: ({ name, description }) => (
        <div className="flex min-h-11 items-center gap-3">
          <Library aria-hidden="true" className="size-4.5 shrink-0 text-accent-ink" />
          <div className="min-w-0">
            <p className="truncate font-medium">{name}</p>
            {description && <p className="truncate text-sm text-muted">{description}</p>}
          </div>
        </div>
      ),
    },
    {
      id: "visibility",
      header: t("knowledgeCenter.visibility"),
      width: 150,
      secondary: true,
      // A lock marks libraries that are limited to members; other values get a plain badge. The
      // label's key is built from the value, so a new visibility needs a translation of its own.
      cell: ({ visibility }) => (
        <Badge icon={visibility === "members" ? Lock : undefined}>
          {t(`knowledgeCenter.visibility.${visibility}`)}
        </Badge>
      ),
    },
    {
      id: "documents",
      header: t("knowledgeCenter.documents"),
      width: 110,
      align: "end",
      cell: ({ documentCount }) => format.number(documentCount),
    },
    {
      id: "updated",
      header: t("common.updatedAt"),
      width: 150,
      className: "text-muted",
      cell: ({ updatedAt }) => <RelativeTime value={updatedAt} />,
    },
  ];
  // Used twice, in the toolbar and in the empty list. Without the right it is false, which both
  // places render as nothing.
  const manage = canManage && (
    <Button icon={Settings} onClick={() => navigate("/settings/knowledge")}>
      {t("knowledgeCenter.manageLibraries")}
    </Button>
  );
  // The empty list has three forms. After a search it says that there are no results, with neither
  // hint nor button. Without a search, someone who can manage libraries gets the button, and
  // anyone else gets the explanatory hint.
  return (
    <>
      <Toolbar end={manage}>
        <SearchField
          what={t("knowledgeCenter.tab.libraries")}
          className="w-52"
          maxLength={100}
          value={view.query}
          onValueChange={(query) => setView({ query })}
        />
      </Toolbar>
      <PageBody>
        <PagedTable
          aria-label={t("knowledgeCenter.tab.libraries")}
          query={libraries}
          columns={columns}
          rowKey={({ id }) => id}
          paging={view}
          onPagingChange={setView}
          onOpen={({ id }) => navigate(libraryRoute(id))}
          empty={
            <EmptyState
              icon={Library}
              title={t(view.query ? "common.noResults" : "knowledgeCenter.librariesEmpty")}
              description={!view.query && !canManage && t("knowledgeCenter.librariesEmptyHint")}
              action={!view.query && manage}
            />
          }
        />
      </PageBody>
    </>
  );
}

/**
 * Everything below the loading view is built from the loaded library, so the browser does not
 * mount before its rights are known. The id is also the browser's key: moving to another library
 * mounts a fresh one, and the sort order or an open naming dialog does not carry over.
 */
function LibraryView({ id }: { readonly id: string }) {
  const t = useTranslate();
  const { navigate, client } = useKnowledge();
  const library = useKnowledgeLibrary(id);
  // Folders may be arranged by a manager, or by a contributor who is also listed as an editor.
  // Someone with canContribute who is missing from editorIds can add documents but not change
  // folders.
  return (
    <AsyncView query={library} errors={knowledgeErrors}>
      {({ name, description, canContribute, canManage, editorIds }) => (
        <>
          <div className="flex shrink-0 items-center gap-2 px-6 pt-1 pb-3">
            <IconButton
              icon={ArrowLeft}
              label={t("knowledgeCenter.tab.libraries")}
              className="-ml-2"
              onClick={() => navigate(LIBRARIES_ROUTE)}
            />
            <div className="min-w-0 grow">
              <h2 className="truncate text-base font-semibold">{name}</h2>
              {description && <p className="truncate text-sm text-muted">{description}</p>}
            </div>
            {canManage && (
              <IconButton
                icon={Settings}
                label={t("knowledgeCenter.librarySettings")}
                onClick={() => navigate(librarySettingsRoute(id))}
              />
            )}
          </div>
          <DocumentBrowser
            key={id}
            libraryId={id}
            name={name}
            canContribute={canContribute}
            canArrange={canManage || (canContribute && editorIds.includes(client.scope.actorId))}
          />
        </>
      )}
    </AsyncView>
  );
}

/** The libraries, then the folders and documents of the open one. */
export function LibrariesTab() {
  const place = knowledgePlace(useKnowledge().route);
  // Other places may carry an id too, so it counts just within the libraries view. Undefined
  // selects the list.
  const id = place.view === "libraries" ? place.id : undefined;
  return id === undefined ? <LibraryList /> : <LibraryView id={id} />;
}
