/*
 * Lists the knowledge sources of one digital employee and starts what can be done with them.
 * Search, archive view and paging live in `view`, which is part of the query key, so changing it
 * loads another list. `useSourceCommands` gets the listed sources and supplies the selection, the
 * menu items and a dialog, which the row menus and the toolbar share. What appears depends on two
 * separate rights on the worker and, for the retrieval test, on the role in the workspace.
 */
import { visibleFileName } from "@corvane/client-sdk/files/attachmentNames.ts";
import type { KnowledgeSource } from "@corvane/client-sdk/agents/knowledge.ts";
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import BookOpen from "lucide-react/icons/book-open";
import Download from "lucide-react/icons/download";
import ScanSearch from "lucide-react/icons/scan-search";
import SearchX from "lucide-react/icons/search-x";
import Upload from "lucide-react/icons/upload";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { ProductFileTypeIcon } from "../../components/files/ProductFileTypeIcon.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import { SelectedCount } from "../../components/lists/SelectedCount.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { AGENTS, may, useAgentsScreen, type WorkerTabProps } from "../context.ts";
import { KNOWLEDGE_ERRORS } from "../errors.ts";
import { LinkedLibraries } from "./LinkedLibraries.tsx";
import { RetrievalTestSheet } from "./RetrievalTestSheet.tsx";
import { SourceSheet } from "./SourceSheet.tsx";
import { UploadDialog } from "./UploadDialog.tsx";
import { useSourceCommands } from "./useSourceCommands.tsx";

const STATUS_TONES = {
  PROCESSING: "accent",
  READY: "success",
  FAILED: "danger",
  TERMINATED: "neutral",
} as const;

/**
 * File name with a second line: size, chunk count and age, or the reason if processing failed. A
 * failure code that is missing or has no entry in `KNOWLEDGE_ERRORS` shows the general
 * "unreadable" message.
 */
function SourceName({ source }: { readonly source: KnowledgeSource }) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <div className="flex min-h-11 items-center gap-3">
      <ProductFileTypeIcon filename={source.displayName} />
      <div className="min-w-0">
        <p className="truncate font-medium">{visibleFileName(source.displayName)}</p>
        <p className="truncate text-sm text-muted">
          {source.status === "FAILED" ? (
            t(ownValue(KNOWLEDGE_ERRORS, source.failureCode ?? "") ?? "agents.knowledge.error.unreadable")
          ) : (
            <>
              {format.bytes(source.length)} · {t("agents.knowledge.chunkCount", { count: source.chunkCount })}{" "}
              · <RelativeTime value={source.updatedAt} />
            </>
          )}
        </p>
      </div>
    </div>
  );
}

export function KnowledgeTab({ worker }: WorkerTabProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, role, onChanges, downloadSource } = useAgentsScreen();
  // Changes go in as partial views: the search field sets `query`, the segmented control sets
  // `view`, and the table passes its paging through the same setter.
  const [view, setView] = usePagedView({ query: "", view: "active" as "active" | "archived" });
  // One state for both dialogs, so they can't be open together.
  const [dialog, setDialog] = useState<"upload" | "retrieval">();
  // Keeps the id rather than the source, so the sheet renders the entry of the latest list and not
  // a copy from the moment of the click.
  const [openedId, setOpenedId] = useState<string>();
  const sources = useQuery({
    key: [AGENTS, "sources", worker.id, view, locale],
    // The locale goes into the request as well as the key, so switching the language asks for the
    // list again.
    load: () => api.digitalEmployeeKnowledgeSources(worker.id, { ...view, locale }),
    keepPrevious: true,
    invalidateOn: [onChanges(["knowledge_source"], worker.id)],
  });
  // Empty until the first load succeeds, which lets the lines below work without a check.
  const listed = sources.data?.items ?? [];
  const commands = useSourceCommands(listed);
  // Reduced to sources in the current list. Keys of rows that are no longer listed neither count
  // in the toolbar nor reach its menu.
  const selected = listed.filter(({ id }) => commands.selection.keys.has(id));
  // Becomes undefined when the source leaves the list, for example through another search, and the
  // sheet closes with it. `openedId` stays set, so the sheet would return if the source were
  // listed again.
  const opened = listed.find(({ id }) => id === openedId);
  const mayUpdate = may(worker, "UPDATE");
  // Governs opening a source and its row menu with the download, while `mayUpdate` governs
  // uploading, selecting and the commands. Neither is derived from the other here.
  const manages = may(worker, "MANAGE_PERMISSIONS");

  const columns: Column<KnowledgeSource>[] = [
    { id: "name", header: t("common.name"), cell: (source) => <SourceName source={source} /> },
    {
      id: "status",
      header: t("common.status"),
      width: 120,
      cell: ({ status }) => (
        <Badge dot tone={STATUS_TONES[status]}>
          {t(`agents.knowledge.status.${status}`)}
        </Badge>
      ),
    },
    {
      id: "access",
      header: t("agents.knowledge.access.title"),
      width: 160,
      className: "text-muted",
      cell: ({ access }) => t(`agents.knowledge.access.${access.visibility}`),
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 52,
      // The commands need both rights in this menu. Someone with UPDATE alone sees no row menu but
      // can still select rows and use the same commands from the toolbar. A single source is
      // passed as a list of one.
      cell: (source) =>
        manages && (
          <ActionMenu>
            <DropdownMenuItem icon={Download} onSelect={() => downloadSource(source)}>
              {t("common.download")}
            </DropdownMenuItem>
            {mayUpdate && commands.menuItems([source])}
          </ActionMenu>
        ),
    },
  ];
  // False without the right, which React renders as nothing, so the toolbar and the empty state
  // can both use it unchecked.
  const uploadButton = mayUpdate && (
    <Button icon={Upload} onClick={() => setDialog("upload")}>
      {t("agents.knowledge.upload")}
    </Button>
  );
  // An empty result of a search or of the archive says "no results"; just the plain active list
  // invites an upload.
  const isFiltered = view.query !== "" || view.view === "archived";

  // While rows are selected, the toolbar swaps its buttons for the count and the bulk menu.
  // Without UPDATE the table gets no selection. The sheet opens with MANAGE_PERMISSIONS but is
  // editable just with UPDATE, so it can be shown for reading.
  return (
    <>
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
            <>
              {canManageWorkspace(role) && (
                <Button icon={ScanSearch} onClick={() => setDialog("retrieval")}>
                  {t("agents.knowledge.retrievalTest.title")}
                </Button>
              )}
              {uploadButton}
            </>
          )
        }
      >
        <SearchField
          what={t("agents.knowledge.retrievalTest.sources")}
          className="w-48"
          maxLength={100}
          value={view.query}
          onValueChange={(query) => setView({ query })}
        />
        <SegmentedControl
          aria-label={t("common.status")}
          value={view.view}
          onValueChange={(value) => setView({ view: value })}
          choices={[
            { value: "active", label: t("agents.knowledge.active") },
            { value: "archived", label: t("agents.segment.DISABLED") },
          ]}
        />
      </Toolbar>
      <PageBody>
        <LinkedLibraries worker={worker} />
        <PagedTable
          aria-label={t("agents.tab.knowledge")}
          query={sources}
          columns={columns}
          rowKey={({ id }) => id}
          selection={mayUpdate ? commands.selection : undefined}
          paging={view}
          onPagingChange={setView}
          onOpen={manages ? ({ id }) => setOpenedId(id) : undefined}
          empty={
            isFiltered ? (
              <EmptyState icon={SearchX} title={t("common.noResults")} />
            ) : (
              <EmptyState
                icon={BookOpen}
                title={t("agents.knowledge.empty")}
                description={t("agents.knowledge.hint")}
                action={uploadButton}
              />
            )
          }
        />
      </PageBody>
      {commands.dialog}
      {dialog === "upload" && <UploadDialog worker={worker} onClose={() => setDialog(undefined)} />}
      {opened && <SourceSheet source={opened} editable={mayUpdate} onClose={() => setOpenedId(undefined)} />}
      {dialog === "retrieval" && <RetrievalTestSheet worker={worker} onClose={() => setDialog(undefined)} />}
    </>
  );
}
