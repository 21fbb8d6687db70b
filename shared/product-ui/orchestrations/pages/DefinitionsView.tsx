/*
 * Lists orchestrations page by page, with a search and filters for status and creator that go
 * along with each request. The ticked rows are kept as a set of ids next to the view's state. As
 * soon as one of them is on the loaded page, a bar with batch actions takes the place of the
 * filters. A lifecycle command sends the ids with their versions and clears the selection when it
 * succeeds, after which the filters come back as they were.
 */
import type { OrchestrationSummary } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import Download from "lucide-react/icons/download";
import Plus from "lucide-react/icons/plus";
import Power from "lucide-react/icons/power";
import PowerOff from "lucide-react/icons/power-off";
import Trash from "lucide-react/icons/trash-2";
import Workflow from "lucide-react/icons/workflow";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { MemberChip } from "../../components/identity/MemberChip.tsx";
import { MemberFilter } from "../../components/identity/MemberFilter.tsx";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { TIME_COLUMN_WIDTH } from "../../components/lists/timeColumn.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable, usePagedView } from "../../memberships/PagedTable.tsx";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { componentIcon } from "../componentIcons.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { StatusBadge } from "./StatusBadge.tsx";
import { useExport, useSummaryActions } from "./SummaryMenu.tsx";
import { useLifecycleCommand } from "./useLifecycleCommand.tsx";

/**
 * "ALL" exists for the control alone: the load leaves it out of the request, and the others are
 * sent as they are.
 */
const STATUSES = ["ALL", "PUBLISHED", "DRAFT", "DISABLED"] as const;

/**
 * The actions come from a hook, so each row needs a component of its own to call it in. The
 * dialogs stand beside the menu and not in it, so that they don't go away with the menu's content
 * when it closes.
 */
function RowMenu({
  summary,
  canEdit,
}: {
  readonly summary: OrchestrationSummary;
  readonly canEdit: boolean;
}) {
  const { items, dialogs, isBusy } = useSummaryActions(summary, canEdit);
  return (
    <>
      <ActionMenu busy={isBusy}>{items}</ActionMenu>
      {dialogs}
    </>
  );
}

/**
 * `canEdit` matters to the row menu alone; the other columns are the same for everybody. Those
 * marked as secondary hold details that the list can be read without.
 */
function useColumns(canEdit: boolean): Column<OrchestrationSummary>[] {
  const t = useTranslate();
  return [
    {
      id: "name",
      header: t("common.name"),
      cell: ({ name, description }) => (
        <span title={description || name}>
          <span className="font-medium">{name}</span>
          {description && <span className="ml-2 text-muted">{description}</span>}
        </span>
      ),
    },
    {
      id: "status",
      header: t("common.status"),
      width: 148,
      cell: (summary) => <StatusBadge summary={summary} />,
    },
    {
      id: "starts",
      header: t("orchestration.list.startedBy"),
      width: 120,
      secondary: true,
      // Several entries can be of the same component: keys "a", "a", "b" give two icons, in the
      // order of their first appearance. Without the set, React would also get the same key twice.
      // No entry at all gives a dash.
      cell: ({ entryComponentKeys }) => (
        <span className="flex gap-1.5 text-muted">
          {[...new Set(entryComponentKeys)].map((key) => (
            <span key={key}>{decorativeIcon(componentIcon(key))}</span>
          ))}
          {entryComponentKeys.length === 0 && "—"}
        </span>
      ),
    },
    {
      id: "nodes",
      header: t("orchestration.list.nodes"),
      width: 88,
      align: "end",
      secondary: true,
      cell: ({ nodeCount }) => nodeCount,
    },
    {
      id: "creator",
      header: t("workItems.field.creator"),
      width: 128,
      secondary: true,
      cell: ({ createdBy }) => <MemberChip actorId={createdBy} />,
    },
    {
      id: "changed",
      header: t("common.updatedAt"),
      width: TIME_COLUMN_WIDTH,
      className: "text-muted",
      cell: ({ updatedAt }) => <RelativeTime value={updatedAt} />,
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 52,
      className: "px-1",
      cell: (summary) => <RowMenu summary={summary} canEdit={canEdit} />,
    },
  ];
}

function BatchBar({
  chosen,
  canEdit,
  onDone,
}: {
  readonly chosen: readonly OrchestrationSummary[];
  readonly canEdit: boolean;
  readonly onDone: () => void;
}) {
  const t = useTranslate();
  const confirm = useConfirm();
  // Success empties the set of ids, so nothing is chosen any more and this bar gives way to the
  // filters. After a failure the selection stays for another try.
  const command = useLifecycleCommand({ onSuccess: onDone });
  // An export changes nothing, so it needs no versions, is offered without the right to edit, and
  // keeps the selection.
  const exporting = useExport();
  const count = chosen.length;
  // Two lists in step: the version at a place belongs to the id at the same place. Rows "a" at
  // version 3 and "b" at version 7 are sent as ["a", "b"] and [3, 7]. Both lists must come from
  // the same `chosen`, in the same order.
  const send = (name: string) =>
    command.mutate({
      command: name,
      orchestrationId: chosen.map(({ id }) => id),
      version: chosen.map(({ version }) => version),
    });
  // `send` and `count` belong to the render in which the button was pressed. What is deleted is
  // therefore what the question counted, even when the list loads again while the dialog is open.
  const remove = async () => {
    const isSure = await confirm({
      title: t("orchestration.delete.several", { count }),
      description: t("orchestration.delete.hint"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
    if (isSure) send("delete-batch");
  };
  return (
    <Toolbar
      end={
        <>
          <Button
            icon={Download}
            busy={exporting.isPending}
            onClick={() => exporting.mutate(chosen.map(({ id }) => id))}
          >
            {t("orchestration.transfer.export")}
          </Button>
          {canEdit && (
            <>
              <Button icon={Power} disabled={command.isPending} onClick={() => send("enable-batch")}>
                {t("orchestration.lifecycle.enable")}
              </Button>
              <Button icon={PowerOff} disabled={command.isPending} onClick={() => send("disable-batch")}>
                {t("orchestration.lifecycle.disable")}
              </Button>
              <Button tone="danger" icon={Trash} disabled={command.isPending} onClick={() => void remove()}>
                {t("common.delete")}
              </Button>
            </>
          )}
        </>
      }
    >
      <span className="min-h-8 py-1.5 font-medium">{t("common.selectedCount", { count })}</span>
      {command.blockedDialog}
    </Toolbar>
  );
}

interface DefinitionsViewProps {
  readonly canEdit: boolean;
  readonly onCreate: () => void;
}

export function DefinitionsView({ canEdit, onCreate }: DefinitionsViewProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, navigate, onChanges } = useOrchestrationsScreen();
  // Ids and not summaries, so that a reload brings the rows' new versions without touching the
  // selection.
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set());
  // The filters share one state with the page and its size. The cast widens "ALL" to the whole set
  // of statuses; without it, `change` couldn't be typed to take another one.
  const [view, change] = usePagedView({
    query: "",
    status: "ALL" as (typeof STATUSES)[number],
    creatorId: "",
  });
  const { query, status, creatorId, page, pageSize } = view;
  // The whole view is in the key, so each combination of page, size and filters is an entry of its
  // own.
  const list = useQuery({
    key: [ORCHESTRATIONS, "list", view],
    // Filters that are off are left out altogether, as spreading "" or false adds no property. The
    // second page of drafts asks for `page: 2`, the page size and `status: "DRAFT"`, with neither
    // a query nor an actor.
    load: () =>
      api.loadDefinitionPage(
        {
          page,
          pageSize,
          ...(query && { query }),
          ...(status !== "ALL" && { status }),
          ...(creatorId && { actorId: creatorId }),
        },
        locale,
      ),
    keepPrevious: "offline",
    invalidateOn: [onChanges(["orchestration_definition"])],
  });
  const columns = useColumns(canEdit);
  // Counts just the ids on the loaded page. With "a" and "b" ticked and a page of "b" and "c",
  // only "b" is acted on. An id whose row has gone does no harm, and before the first load nothing
  // is chosen.
  const chosen = list.data?.items.filter(({ id }) => keys.has(id)) ?? [];
  // Tells a search without hits from a list with nothing in it; only the latter offers to create
  // an orchestration. The page doesn't count as a filter.
  const isFiltered = query !== "" || status !== "ALL" || creatorId !== "";
  return (
    <>
      {chosen.length > 0 ? (
        <BatchBar chosen={chosen} canEdit={canEdit} onDone={() => setKeys(new Set())} />
      ) : (
        <Toolbar>
          <SearchField
            what={t("nav.orchestrations")}
            value={query}
            onValueChange={(next) => change({ query: next })}
          />
          <SegmentedControl
            aria-label={t("common.status")}
            value={status}
            onValueChange={(next) => change({ status: next })}
            choices={STATUSES.map((value) => ({
              value,
              label: value === "ALL" ? t("common.all") : t(`orchestration.status.${value}`),
            }))}
          />
          <MemberFilter
            aria-label={t("workItems.field.creator")}
            everybody={t("orchestration.list.anyCreator")}
            value={creatorId}
            onValueChange={(next) => change({ creatorId: next })}
          />
        </Toolbar>
      )}
      <PageBody>
        <PagedTable
          aria-label={t("nav.orchestrations")}
          query={list}
          paging={view}
          onPagingChange={change}
          columns={columns}
          rowKey={({ id }) => id}
          selection={{ keys, onChange: setKeys }}
          onOpen={({ id }) => navigate(`/orchestrations/${id}`)}
          empty={
            isFiltered ? (
              <EmptyState icon={Workflow} title={t("common.noResults")} />
            ) : (
              <EmptyState
                icon={Workflow}
                title={t("orchestration.list.empty")}
                description={t("orchestration.list.emptyHint")}
                action={
                  canEdit && (
                    <Button tone="primary" icon={Plus} onClick={onCreate}>
                      {t("orchestration.new.title")}
                    </Button>
                  )
                }
              />
            )
          }
        />
      </PageBody>
    </>
  );
}
