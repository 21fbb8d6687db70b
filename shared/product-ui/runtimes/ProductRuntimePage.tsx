/*
 * Lists the runtimes of a workspace in a table, with this computer's runtime in a group of its
 * own. The query's data feeds the columns, the counts and the rows, while the filter and the open
 * dialog are local state. Filtering works on the loaded list and requests nothing. Row menus store
 * the id of a runtime, from which the dialog's record is looked up again at each render. Above the
 * table, the state of the host program and a repair of the local identity are shown when there is
 * something to show.
 */
import type { RuntimeOverview, RuntimeView } from "@corvane/client-sdk/runtimes/records.ts";
import CloudUpload from "lucide-react/icons/cloud-upload";
import Monitor from "lucide-react/icons/monitor";
import Pencil from "lucide-react/icons/pencil";
import RefreshCw from "lucide-react/icons/refresh-cw";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { DataTable, type Column, type RowGroup } from "../components/lists/DataTable.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import type { AsyncState } from "../data/useQuery.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { LocalExecutionAlert, type LocalExecution } from "../quickCreate/LocalExecutionAlert.tsx";
import { agentCliKindLabel } from "../skills/list/agentCliKinds.ts";
import { canManageRuntime, loadErrors, type RuntimeActions } from "./actions.ts";
import { runtimeComputerGroupLabels } from "./computerGroups.ts";
import { CloudRuntimeDialog, DeleteDialog, RemarkDialog } from "./dialogs.tsx";
import { HostBanner } from "./HostBanner.tsx";
import { RuntimeStatusBadge, type HostState } from "./status.tsx";

interface RuntimePageProps {
  readonly query: AsyncState<RuntimeOverview>;
  /**
   * Undefined leaves the host banner out altogether.
   */
  readonly hostState: HostState | undefined;
  /**
   * Reaches the banner as an empty string when undefined, and not at all while a repair is
   * offered, as the alert below the banner takes its place then.
   */
  readonly hostFailure: string | undefined;
  /** Offers the repair of this computer's identity, without which its host program cannot start. */
  readonly localExecution: LocalExecution;
  /**
   * While undefined, the group for this computer matches no row and its runtimes are listed with
   * the others.
   */
  readonly localRuntimeId: string | undefined;
  readonly actions: RuntimeActions;
  readonly onOpen: (runtimeId: string) => void;
}

/**
 * Sets the order of the choices and, through `Filter`, the type of the state. Values other than
 * "all" also complete the message key `runtime.status.…`, so a new one needs a text there and a
 * case in `matching`.
 */
const FILTERS = ["all", "online", "offline"] as const;
type Filter = (typeof FILTERS)[number];

export function ProductRuntimePage({
  query,
  hostState,
  hostFailure,
  localExecution,
  localRuntimeId,
  actions,
  onOpen,
}: RuntimePageProps) {
  const t = useTranslate();
  const format = useFormat();
  const [filter, setFilter] = useState<Filter>("all");
  // Holds an id instead of the record, so an open dialog is given the runtime as last loaded. The
  // cloud dialog concerns no existing runtime and has no id.
  const [dialog, setDialog] = useState<{ kind: "remark" | "delete" | "cloud"; id?: string }>();
  // The defaults let the columns, counts and lookups below run before the first load.
  // `runtimeOwnerNames` and `currentRole` have none, so the former is read with `?.` and the
  // latter merely compared.
  const {
    runtimes = [],
    runnerDevices = [],
    fleets = [],
    runtimeUsage = [],
    runtimeOwnerNames,
    currentRole,
    cloudRuntimes = false,
  } = query.data ?? {};
  // Compares two booleans: "online" wants the status to be `ONLINE`, "offline" takes every other
  // status, not one particular value. Of three runtimes with a single `ONLINE` one, the filters
  // find 3, 1 and 2.
  const matching = (value: Filter) =>
    runtimes.filter(({ status }) => value === "all" || (status === "ONLINE") === (value === "online"));
  // Undefined when no dialog is open, for the cloud dialog, and when the runtime has left the list
  // in the meantime. The remark and delete dialogs are rendered only if it is found, so they
  // disappear together with their runtime.
  const chosen = runtimes.find(({ id }) => id === dialog?.id);
  const dialogProps = { actions, onClose: () => setDialog(undefined) };

  // Built during render because the cells read the loaded lists, the translations and `setDialog`.
  const columns: Column<RuntimeView>[] = [
    {
      id: "name",
      header: t("common.name"),
      cell({ id, name, remark }) {
        // A runtime counts as a cloud one when its id is among the nodes of a fleet. The fleet
        // yields the badge and, if the remark is empty, its name and region as the muted text.
        const fleet = fleets.find(({ nodes }) => nodes.some((node) => node.id === id));
        return (
          <span className="flex min-w-0 items-center gap-2">
            <span className="truncate font-medium">{name}</span>
            {fleet && <Badge className="shrink-0">{t("runtime.cloud.badge")}</Badge>}
            {/* Gives way before the name does. */}
            <span className="min-w-0 shrink-[9999] truncate text-sm text-muted">
              {remark || (fleet && `${fleet.name} · ${fleet.region}`)}
            </span>
          </span>
        );
      },
    },
    {
      id: "status",
      header: t("common.status"),
      width: 120,
      cell: ({ status }) => <RuntimeStatusBadge status={status} />,
    },
    {
      id: "tools",
      header: t("runtime.tools"),
      width: 136,
      // Device and runtime share an id. The `||` matters: a missing device gives undefined, but a
      // device without tools gives an empty string, which `??` would let through in place of the
      // dash.
      cell: ({ id }) =>
        runnerDevices
          .find((device) => device.id === id)
          ?.detectedTools.map(({ protocol }) => agentCliKindLabel(protocol))
          .join(", ") || "—",
    },
    {
      id: "owner",
      header: t("runtime.owner"),
      width: 96,
      secondary: true,
      // The cell stays empty as long as the names aren't loaded or don't include this owner.
      cell: ({ ownerActorId }) => runtimeOwnerNames?.[ownerActorId],
    },
    {
      id: "load",
      header: t("runtime.load"),
      width: 100,
      align: "end",
      // A runtime that isn't online still shows its load while executions are counted on it: 2
      // active with 4 slots reads "2 / 4", 0 active reads as a dash.
      cell: ({ status, totalSlots, activeExecutions }) =>
        status === "ONLINE" || activeExecutions > 0 ? `${activeExecutions} / ${totalSlots}` : "—",
    },
    {
      id: "tokens",
      header: t("runtime.weekTokens"),
      width: 124,
      secondary: true,
      align: "end",
      // Tests for the usage entry, not for its number, so a total of 0 is formatted as a number
      // and the dash is left for runtimes without an entry.
      cell({ id }) {
        const usage = runtimeUsage.find(({ runtimeId }) => runtimeId === id);
        return usage ? format.compactNumber(usage.totalTokens) : "—";
      },
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 64,
      // Renders nothing for a runtime the user may not manage; the column itself remains.
      cell: (runtime) =>
        canManageRuntime(runtime) && (
          <ActionMenu>
            <DropdownMenuItem icon={Pencil} onSelect={() => setDialog({ kind: "remark", id: runtime.id })}>
              {t("runtime.remark.edit")}
            </DropdownMenuItem>
            <DropdownMenuItem
              icon={Trash2}
              dangerous
              onSelect={() => setDialog({ kind: "delete", id: runtime.id })}
            >
              {t("common.delete")}
            </DropdownMenuItem>
          </ActionMenu>
        ),
    },
  ];

  // Always asks for the desktop labels, under which `currentId` is simply `localRuntimeId`.
  const labels = runtimeComputerGroupLabels("desktop", { localId: localRuntimeId });
  // The order matters: the second group accepts any row, this computer's included, so keeping that
  // row out of it relies on the first group being asked before.
  const groups: RowGroup<RuntimeView>[] = [
    {
      id: "current",
      heading: (
        <span className="flex items-center gap-2">
          {t(labels.current)}
          <Badge tone="accent">{t(labels.currentBadge)}</Badge>
        </span>
      ),
      has: ({ id }) => id === labels.currentId,
    },
    { id: "others", heading: t(labels.others), has: () => true },
  ];

  // The header count and the numbers in the filter labels depend on `query.data`, not on the
  // defaulted `runtimes`, so that no zero is claimed before the first load; `filter(Boolean)` then
  // drops the missing number from the label. Emptiness is judged after filtering, and the two
  // empty states tell a filter without matches from a workspace without runtimes.
  return (
    <Page>
      <PageHeader
        title={t("nav.runtimes")}
        count={query.data?.runtimes.length}
        actions={
          cloudRuntimes &&
          (currentRole === "OWNER" || currentRole === "ADMIN") && (
            <Button tone="secondary" icon={CloudUpload} onClick={() => setDialog({ kind: "cloud" })}>
              {t("runtime.cloud.create")}
            </Button>
          )
        }
      />
      {hostState && (
        <HostBanner
          state={hostState}
          failure={localExecution.repair ? undefined : (hostFailure ?? "")}
          runtimeId={localRuntimeId}
          actions={actions}
        />
      )}
      {localExecution.repair && <LocalExecutionAlert localExecution={localExecution} className="mx-6 mb-4" />}
      <Toolbar end={<IconButton icon={RefreshCw} label={t("common.refresh")} onClick={query.refetch} />}>
        <SegmentedControl
          aria-label={t("common.status")}
          value={filter}
          onValueChange={setFilter}
          choices={FILTERS.map((value) => ({
            value,
            label: [
              t(value === "all" ? "common.all" : `runtime.status.${value}`),
              query.data && format.number(matching(value).length),
            ]
              .filter(Boolean)
              .join(" "),
          }))}
        />
      </Toolbar>
      <PageBody>
        <AsyncView
          query={query}
          errors={loadErrors}
          skeleton={
            <EmptyState
              icon={Monitor}
              title={t("runtime.workspace.scanning")}
              description={t("runtime.workspace.scanningDescription")}
            />
          }
          isEmpty={() => matching(filter).length === 0}
          empty={
            runtimes.length > 0 ? (
              <EmptyState title={t("common.noResults")} />
            ) : (
              <EmptyState
                icon={Monitor}
                title={t("runtime.workspace.noComputer")}
                description={t("runtime.workspace.noComputerDescription")}
              />
            )
          }
        >
          {() => (
            <DataTable
              aria-label={t("nav.runtimes")}
              columns={columns}
              rows={matching(filter)}
              rowKey={({ id }) => id}
              groups={groups}
              onOpen={({ id }) => onOpen(id)}
            />
          )}
        </AsyncView>
      </PageBody>
      {dialog?.kind === "cloud" && <CloudRuntimeDialog {...dialogProps} />}
      {dialog?.kind === "remark" && chosen && <RemarkDialog runtime={chosen} {...dialogProps} />}
      {dialog?.kind === "delete" && chosen && <DeleteDialog runtime={chosen} {...dialogProps} />}
    </Page>
  );
}
