/*
 * Lists deleted orchestrations and lets members who can edit restore them or remove them for good,
 * one row or several at a time. The table keeps the selected ids in `keys`; `chosen` narrows these
 * to the loaded rows, and `send` turns rows into one batch command. Restoring goes out at once,
 * while purging first passes through a confirmation. A successful command clears the selection.
 */
import type { OrchestrationSummary } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import Trash from "lucide-react/icons/trash-2";
import Undo from "lucide-react/icons/undo-2";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { ORCHESTRATIONS, useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";

/** What has been deleted, until somebody restores it or deletes it for good. */
export function TrashView({ canEdit }: { readonly canEdit: boolean }) {
  const t = useTranslate();
  const locale = useLocale();
  const confirm = useConfirm();
  const { api } = useOrchestrationsScreen();
  // Holds ids, not rows, so the versions sent later come from the rows as last loaded.
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set());
  const [view, change] = usePagedView({ query: "" });
  const { query, page, pageSize } = view;
  // `view` in the key makes each search text and page a query of its own, and the rows shown stay
  // until the next ones have arrived.
  const list = useQuery({
    key: [ORCHESTRATIONS, "trash", view],
    // `deleted: true` turns the ordinary definition list into the trash. The search text is added
    // only when there is one.
    load: () => api.loadDefinitionPage({ page, pageSize, deleted: true, ...(query && { query }) }, locale),
    keepPrevious: true,
  });
  // Empties the whole selection after any success, including a restore by a single row's button.
  const command = useOrchestrationCommand({ onSuccess: () => setKeys(new Set()) });
  // Selected ids that are not among the loaded rows are passed over, as their versions are not
  // known here. With "a", "b" and "c" selected and only "a" and "c" on the page, two rows are
  // chosen, and the batch covers those two.
  const chosen = list.data?.items.filter(({ id }) => keys.has(id)) ?? [];
  // Both actions travel as "purge-batch"; only `batchAction` tells restoring from purging. Ids and
  // versions are parallel lists, so they must come from the same `items` in the same order: rows
  // "a" at version 3 and "b" at 7 give ["a", "b"] and [3, 7]. Without `items` the current
  // selection is meant.
  const send = (batchAction: "restore" | "purge", items: readonly OrchestrationSummary[] = chosen) =>
    command.mutate({
      command: "purge-batch",
      batchAction,
      orchestrationId: items.map(({ id }) => id),
      version: items.map(({ version }) => version),
    });
  // The number in the question and the rows sent come from the same render, so what was confirmed
  // is what is purged, even if the selection changes while the question is open.
  const purge = async () => {
    const isSure = await confirm({
      title: t("orchestration.trash.purgeTitle", { count: chosen.length }),
      description: t("common.irreversible"),
      confirmLabel: t("orchestration.trash.purge"),
      dangerous: true,
    });
    if (isSure) send("purge");
  };
  const columns: Column<OrchestrationSummary>[] = [
    { id: "name", header: t("common.name"), className: "font-medium", cell: ({ name }) => name },
    {
      id: "deleted",
      header: t("orchestration.trash.deletedAt"),
      width: 160,
      className: "text-muted",
      // Falls back on the last update when a row has no `deletedAt`.
      cell: ({ deletedAt, updatedAt }) => <RelativeTime value={deletedAt ?? updatedAt} />,
    },
    {
      id: "restore",
      header: t("common.actions"),
      hideHeader: true,
      width: 110,
      // Sends a list of just this row and leaves other selected rows out. While any command is
      // pending, all these buttons are disabled, which keeps a second batch from starting with the
      // same versions.
      cell: (summary) =>
        canEdit && (
          <Button size="compact" disabled={command.isPending} onClick={() => send("restore", [summary])}>
            {t("orchestration.trash.restore")}
          </Button>
        ),
    },
  ];
  // Without `canEdit` the table gets no `selection` at all, so `keys` stays empty and the batch
  // buttons have nothing to act on. With it, they appear once at least one loaded row is chosen.
  return (
    <>
      <Toolbar
        end={
          canEdit &&
          chosen.length > 0 && (
            <>
              <Button icon={Undo} disabled={command.isPending} onClick={() => send("restore")}>
                {t("orchestration.trash.restore")}
              </Button>
              <Button tone="danger" icon={Trash} disabled={command.isPending} onClick={() => void purge()}>
                {t("orchestration.trash.purge")}
              </Button>
            </>
          )
        }
      >
        <SearchField
          what={t("nav.orchestrations")}
          value={query}
          onValueChange={(next) => change({ query: next })}
        />
      </Toolbar>
      <PageBody>
        <PagedTable
          aria-label={t("orchestration.trash.title")}
          query={list}
          paging={view}
          onPagingChange={change}
          columns={columns}
          rowKey={({ id }) => id}
          {...(canEdit && { selection: { keys, onChange: setKeys } })}
          empty={<EmptyState icon={Trash} title={t("orchestration.trash.empty")} />}
        />
      </PageBody>
    </>
  );
}
