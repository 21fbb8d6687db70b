/*
 * Shows the workflow log of a to-do as a timeline, one page at a time. The page number held here
 * is part of the query key, so choosing another page in the pager leads to a load of that page
 * through the source. An answer without entries gets one of two texts, depending on whether the
 * log was available at all, and a failure to load is worded with the name of the system.
 */
import { useState } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { EXTERNAL_TODOS_KEY, type ExternalTodoSource } from "../source.ts";
import { readingErrors } from "./useDecision.ts";

/**
 * Also stands in for a missing total: on page 2 with more to come the pager gets 2 * 20 + 1 = 41,
 * enough for a third page, and with nothing more 40, so that page 2 is the last.
 */
const PAGE_SIZE = 20;

interface WorkflowHistoryProps {
  readonly todoId: string;
  readonly systemName: string;
  readonly source: Pick<ExternalTodoSource, "loadWorkflowLog">;
}

/** Who has done what with the request. */
export function WorkflowHistory({ todoId, systemName, source }: WorkflowHistoryProps) {
  const t = useTranslate();
  const format = useFormat();
  // Counts from 1. The pager is also shown whenever this is above 1, since the last page has no
  // more to come and would otherwise offer no way back.
  const [page, setPage] = useState(1);
  const log = useQuery({
    key: [EXTERNAL_TODOS_KEY, "log", todoId, page],
    keepPrevious: true,
    load: () => source.loadWorkflowLog(todoId, { page, pageSize: PAGE_SIZE }),
  });
  // A time that Date.parse can't read is shown just as it came, instead of being given to the
  // formatter.
  const timeOf = (time: string) => (Number.isNaN(Date.parse(time)) ? time : format.dateTime(time));
  return (
    <AsyncView query={log} errors={readingErrors(systemName, "externalTodos.historyFailed")}>
      {({ available, items, hasMore, total }) => (
        <>
          {items.length === 0 && (
            <p className="text-muted">
              {t(available ? "externalTodos.historyEmpty" : "externalTodos.historyUnavailable")}
            </p>
          )}
          <ol>
            {items.map(({ operator, action, time, opinion }, index) => (
              // oxlint-disable-next-line react/no-array-index-key -- The platform's entries have no ids.
              <li key={index} className="relative flex gap-3 pb-4 last:pb-1">
                <span
                  aria-hidden="true"
                  className="relative mt-1.5 size-2 shrink-0 rounded-full bg-fill-strong after:absolute after:top-3.5 after:left-[3.5px] after:h-9 after:w-px after:bg-line in-[li:last-child]:after:hidden"
                />
                <div className="min-w-0 grow">
                  <p className="flex flex-wrap items-baseline gap-x-2">
                    <span className="font-medium">{operator}</span>
                    <span>{action}</span>
                    <time className="ml-auto text-sm text-muted tabular-nums">{timeOf(time)}</time>
                  </p>
                  {opinion && (
                    <p className="mt-0.5 wrap-anywhere whitespace-pre-wrap text-muted">{opinion}</p>
                  )}
                </div>
              </li>
            ))}
          </ol>
          {(hasMore || page > 1) && (
            <NumberedPagination
              page={page}
              pageSize={PAGE_SIZE}
              pageSizes={[]}
              total={total ?? page * PAGE_SIZE + Number(hasMore)}
              onChange={(paging) => setPage(paging.page)}
            />
          )}
        </>
      )}
    </AsyncView>
  );
}
