/*
 * Lists documents in a table with paging and, where the caller wants them, sorting, selection and
 * a menu per row. The caller owns the paging, sorting and selection and hears of changes through
 * callbacks; nothing is sorted or cut into pages here. `AsyncView` picks what to show, and the
 * same `table` function draws both the loaded rows and the skeleton. The place of a document is
 * also available as text for use outside the table.
 */
import { knowledgeDocumentRoute } from "@corvane/client-sdk/knowledge/places.ts";
import {
  PERSONAL_LIBRARY,
  type KnowledgeDocument,
  type KnowledgePage,
} from "@corvane/client-sdk/knowledge/records.ts";
import type { ReactNode } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { DataTable, type Column } from "../../components/lists/DataTable.tsx";
import type { Paging } from "../../components/lists/NumberedPagination.tsx";
import type { Sort } from "../../components/lists/sorting.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import type { AsyncState } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledge } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";
import { KnowledgeFileTypeIcon } from "./KnowledgeFileTypeIcon.tsx";
import { KnowledgeStatusBadge } from "./KnowledgeStatusBadge.tsx";

/** The library and folders that a document is in. */
export const documentLocation = ({
  libraryName,
  folderPath,
}: Pick<KnowledgeDocument, "libraryName" | "folderPath">): string =>
  [libraryName, ...folderPath].filter(Boolean).join(" / ");

/** The same for one document by itself, which may be somebody else's own. */
export function useDocumentPlace(): (document: KnowledgeDocument) => string {
  // Translation and the current member are read once here, so the returned function calls no hooks
  // and may be used in loops and callbacks.
  const t = useTranslate();
  const { actorId } = useKnowledge().client.scope;
  return (document) => {
    const { id, displayName } = document.owner;
    // A document in somebody else's personal library is named by its owner, and its folders are
    // left out.
    const isShared = document.libraryId === PERSONAL_LIBRARY && id !== actorId;
    if (isShared) return `${t("knowledgeCenter.personalSharedWithMe")} · ${displayName}`;
    // Needs `||` and not `??`: without a library name and folders the location is an empty string,
    // not undefined. With the library "Sales" and the folders "2024" and "Offers" it is "Sales /
    // 2024 / Offers".
    return documentLocation(document) || t("knowledgeCenter.personalDocuments");
  };
}

interface DocumentTableProps {
  readonly "aria-label": string;
  readonly documents: AsyncState<KnowledgePage<KnowledgeDocument>>;
  readonly paging: Paging;
  readonly onPagingChange: (paging: Paging) => void;
  readonly sort?: Sort | undefined;
  readonly onSortChange?: (sort: Sort | undefined) => void;
  /**
   * The caller's set is read-only here; a change hands over another set of keys.
   */
  readonly selection?: { readonly keys: ReadonlySet<string>; readonly onChange: (keys: Set<string>) => void };
  /** Left out where all documents have the same. */
  readonly hides?: readonly ("location" | "owner")[];
  /** A row's menu. */
  readonly actions?: (document: KnowledgeDocument) => ReactNode;
  readonly empty: ReactNode;
}

/** Documents as rows. A click opens one in its own tab. */
export function DocumentTable({
  "aria-label": label,
  documents,
  paging,
  onPagingChange,
  sort,
  onSortChange,
  selection,
  hides = [],
  actions,
  empty,
}: DocumentTableProps) {
  const t = useTranslate();
  const format = useFormat();
  const { openDocument } = useKnowledge();
  // Without a handler for sorting, no column offers it.
  const isSortable = onSortChange !== undefined;
  // The ids "location" and "owner" must match the values of `hides`, which are compared with them
  // below. The column for `actions` exists only if the caller gives them, so no empty column is
  // left at the end.
  const columns: Column<KnowledgeDocument>[] = [
    {
      id: "title",
      header: t("common.name"),
      sortable: isSortable,
      minWidth: 240,
      cell: (document) => (
        <span className="flex items-center gap-2.5">
          <KnowledgeFileTypeIcon filename={document.fileName} />
          <span className="truncate font-medium">{document.title}</span>
          <KnowledgeStatusBadge document={document} />
        </span>
      ),
    },
    {
      id: "location",
      header: t("knowledgeCenter.location"),
      width: 200,
      secondary: true,
      className: "text-muted",
      cell: documentLocation,
    },
    {
      id: "owner",
      header: t("knowledgeCenter.owner"),
      width: 130,
      secondary: true,
      className: "text-muted",
      cell: ({ owner }) => owner.displayName,
    },
    {
      id: "size",
      header: t("knowledgeCenter.size"),
      width: 96,
      align: "end",
      sortable: isSortable,
      secondary: true,
      className: "text-muted",
      cell: ({ byteSize }) => format.bytes(byteSize),
    },
    {
      id: "updated",
      header: t("knowledgeCenter.updated"),
      width: 140,
      sortable: isSortable,
      className: "text-muted",
      cell: ({ updatedAt }) => <RelativeTime value={updatedAt} />,
    },
    ...(actions
      ? [{ id: "actions", header: t("common.actions"), hideHeader: true, width: 52, cell: actions }]
      : []),
  ];
  // Called without rows, this draws the skeleton; `total` is then 0 and no pagination appears.
  // Otherwise pagination needs more documents than fit on one page: with a page size of 50, a
  // total of 50 shows none and 51 does.
  const table = (rows: readonly KnowledgeDocument[] | undefined, total = 0) => (
    <DataTable
      aria-label={label}
      columns={columns.filter(({ id }) => !hides.some((hidden) => hidden === id))}
      rows={rows}
      rowKey={({ id }) => id}
      onOpen={({ id, title }) => openDocument(knowledgeDocumentRoute(id), title)}
      {...{ selection, sort, onSortChange }}
      {...(total > paging.pageSize && { pagination: { ...paging, total, onChange: onPagingChange } })}
    />
  );
  return (
    <AsyncView query={documents} errors={knowledgeErrors} skeleton={table(undefined)} empty={empty}>
      {({ items, total }) => table(items, total)}
    </AsyncView>
  );
}
