import { useState, useLayoutEffect, useEffectEvent, type ReactNode } from "react";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { DataTable } from "../components/lists/DataTable.tsx";
import { type AsyncState } from "../data/useQuery.ts";
import type { Paging } from "../components/lists/NumberedPagination.tsx";

/** The filters of a list with its page. Changing a filter returns to the first page. */
export function usePagedView<Filters extends object>(filters: Filters & Partial<Paging>) {
  const [view, setView] = useState<Filters & Paging>({ page: 1, pageSize: 20, ...filters });
  return [
    view,
    (change: Partial<Filters & Paging>) => setView((known) => ({ ...known, page: 1, ...change })),
  ] as const;
}

type TableProps<Row> = Parameters<typeof DataTable<Row>>[0];

interface PagedTableProps<Row> extends Omit<TableProps<Row>, "rows" | "pagination" | "footer"> {
  readonly query: AsyncState<{ readonly items: readonly Row[]; readonly total: number }>;
  readonly paging: Paging;
  readonly onPagingChange: (paging: Paging) => void;
  readonly empty: ReactNode;
}

/** A table that the server pages. */
export function PagedTable<Row>({
  query,
  paging: { page, pageSize },
  onPagingChange,
  empty,
  ...table
}: PagedTableProps<Row>) {
  // Without a connection, the rows stay those of the page that was read last.
  const [read, setRead] = useState({ data: query.data, page });
  if (query.data !== read.data) setRead({ data: query.data, page });
  const shownPage = query.error === undefined ? page : read.page;
  const lastPage = Math.max(1, Math.ceil((query.data?.total ?? Infinity) / pageSize));
  // Removing the last rows takes their page with them.
  const goToLastPage = useEffectEvent(() => onPagingChange({ page: lastPage, pageSize }));
  useLayoutEffect(() => {
    if (page > lastPage) goToLastPage();
  }, [page, lastPage]);
  if (query.isPending) return <DataTable {...table} rows={undefined} />;
  return (
    <AsyncView query={query}>
      {({ items, total }) => (
        <DataTable
          {...table}
          rows={items}
          footer={total === 0 && empty}
          pagination={total > 0 ? { page: shownPage, pageSize, total, onChange: onPagingChange } : undefined}
        />
      )}
    </AsyncView>
  );
}
