/*
 * Shows two paged logs of the to-do centre, one of what was received and one of the suggestions
 * made, with a control to switch between them. Both share one page number, and only the query of
 * the log on display is enabled. Each has its own columns, while the result badge, the paging and
 * the text for an empty log are common to both. Opening a received entry keeps its id, which
 * mounts a sheet that loads the payload.
 */
import type {
  UnifiedTodoIngressLog,
  UnifiedTodoSuggestionLog,
} from "@corvane/client-sdk/externalTodos/centre.ts";
import { useState } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { DataTable, type Column } from "../../components/lists/DataTable.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { UnifiedTodoApi } from "./api.ts";
import { unifiedTodoErrors } from "./errors.ts";

/**
 * Used for the requests as well as the pager, which must agree for the page numbers to fit.
 */
const PAGE_SIZE = 20;

/**
 * Covers the results of both logs. Its keys are the type that the badge accepts, so a result added
 * to either log needs a tone here, and a text under settings.unifiedTodos.result, before it can be
 * shown.
 */
const TONES = {
  ACCEPTED: "success",
  READY: "success",
  PARTIAL: "warning",
  RUNNING: "neutral",
  REJECTED: "danger",
  FAILED: "danger",
} as const;

/**
 * Mounted only while an entry is open, so a payload is not requested along with the list. React
 * renders it as plain text, so markup inside it is shown rather than interpreted.
 */
function Payload({
  api,
  logId,
  onClose,
}: {
  readonly api: UnifiedTodoApi;
  readonly logId: string;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  // The id in the key gives every entry a cached payload of its own.
  const payload = useQuery({
    key: ["unifiedTodos", "payload", logId],
    load: () => api.loadUnifiedTodoLogPayload(logId),
  });
  return (
    <Sheet title={t("settings.unifiedTodos.payload")} size="large" onClose={onClose}>
      <AsyncView query={payload} errors={unifiedTodoErrors}>
        {(text) => <pre className="font-mono text-sm break-all whitespace-pre-wrap">{text}</pre>}
      </AsyncView>
    </Sheet>
  );
}

export function TodoLogs({ api }: { readonly api: UnifiedTodoApi }) {
  const t = useTranslate();
  const format = useFormat();
  // Decides which query may load and which table is rendered; the two must go by the same value,
  // or the table shown would wait for a query that is disabled.
  const [kind, setKind] = useState<"received" | "suggestions">("received");
  const [page, setPage] = useState(1);
  // Only the received table sets this. Rows of suggestions have no onOpen and so no payload to
  // show.
  const [openedId, setOpenedId] = useState<string>();
  // The page is part of the key, and keepPrevious leaves the former page in view while the next
  // one loads.
  const received = useQuery({
    key: ["unifiedTodos", "received", page],
    enabled: kind === "received",
    keepPrevious: true,
    load: () => api.listUnifiedTodoLogs(page, PAGE_SIZE),
  });
  const suggestions = useQuery({
    key: ["unifiedTodos", "suggestions", page],
    enabled: kind === "suggestions",
    keepPrevious: true,
    load: () => api.listUnifiedTodoSuggestionLogs(page, PAGE_SIZE),
  });
  const result = (value: keyof typeof TONES) => (
    <Badge tone={TONES[value]}>{t(`settings.unifiedTodos.result.${value}`)}</Badge>
  );
  const receivedColumns: readonly Column<UnifiedTodoIngressLog>[] = [
    {
      id: "time",
      header: t("settings.unifiedTodos.time"),
      width: 200,
      cell: ({ receivedAt }) => format.dateTime(receivedAt),
    },
    {
      id: "system",
      header: t("externalTodos.system"),
      // An entry may lack a system name, for which a fixed text stands in.
      cell: ({ systemName }) => systemName ?? t("settings.unifiedTodos.unknownSystem"),
    },
    {
      id: "counts",
      header: t("settings.unifiedTodos.counts"),
      width: 150,
      cell: ({ accepted, rejected }) => t("settings.unifiedTodos.countsOf", { accepted, rejected }),
    },
    { id: "result", header: t("common.status"), width: 110, cell: (log) => result(log.result) },
  ];
  const suggestionColumns: readonly Column<UnifiedTodoSuggestionLog>[] = [
    {
      id: "time",
      header: t("settings.unifiedTodos.time"),
      width: 200,
      cell: ({ startedAt }) => format.dateTime(startedAt),
    },
    { id: "title", header: t("settings.unifiedTodos.todo"), cell: ({ title }) => title },
    {
      id: "stage",
      header: t("settings.unifiedTodos.stage"),
      width: 130,
      // An entry without a stage leaves the cell blank instead of looking up a text for a stage
      // that isn't there.
      cell: ({ stage }) => stage && t(`settings.unifiedTodos.stage.${stage}`),
    },
    { id: "result", header: t("common.status"), width: 110, cell: (log) => result(log.result) },
  ];
  // Gives the table its pagination only if the log exceeds one page: a total of 20 yields false,
  // which spreads to nothing, and 21 yields a pager. It works for either log because the page is
  // shared.
  const paging = (total: number) =>
    total > PAGE_SIZE && {
      pagination: {
        page,
        pageSize: PAGE_SIZE,
        pageSizes: [],
        total,
        // The list of page sizes is empty and only the page is taken from the change, so the size
        // stays fixed.
        onChange: (next: { readonly page: number }) => setPage(next.page),
      },
    };
  const none = <p className="py-3 text-muted">{t("settings.unifiedTodos.noLogs")}</p>;
  return (
    <Section
      title={t("settings.unifiedTodos.logs")}
      actions={
        <SegmentedControl
          aria-label={t("settings.unifiedTodos.logs")}
          value={kind}
          onValueChange={(next) => {
            setKind(next);
            // Back to the first page, since the other log may be shorter: page 7 of the received
            // entries needn't exist among the suggestions.
            setPage(1);
          }}
          choices={[
            { value: "received", label: t("settings.unifiedTodos.logs.received") },
            { value: "suggestions", label: t("settings.unifiedTodos.logs.suggestions") },
          ]}
        />
      }
    >
      {kind === "received" ? (
        <AsyncView query={received} errors={unifiedTodoErrors} empty={none}>
          {({ items, total }) => (
            <DataTable
              aria-label={t("settings.unifiedTodos.logs")}
              columns={receivedColumns}
              rows={items}
              rowKey={({ id }) => id}
              onOpen={({ id }) => setOpenedId(id)}
              {...paging(total)}
            />
          )}
        </AsyncView>
      ) : (
        <AsyncView query={suggestions} errors={unifiedTodoErrors} empty={none}>
          {({ items, total }) => (
            <DataTable
              aria-label={t("settings.unifiedTodos.logs")}
              columns={suggestionColumns}
              rows={items}
              rowKey={({ id }) => id}
              {...paging(total)}
            />
          )}
        </AsyncView>
      )}
      {openedId !== undefined && (
        <Payload api={api} logId={openedId} onClose={() => setOpenedId(undefined)} />
      )}
    </Section>
  );
}
