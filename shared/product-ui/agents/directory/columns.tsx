/*
 * Turns a page of the directory into table rows and defines the columns that draw them. A row is a
 * worker together with the squad it is listed under, since grouping can list the same worker more
 * than once. The squad column is separate from the others because it is added only when the page
 * carries squads. The columns also depend on the groups, the runtime options and the user's
 * rights, so they are built anew on a render. Assigning a category is written from here, while the
 * other menu items are handed in.
 */
import type { DirectoryPage, DirectorySquad } from "@corvane/client-sdk/agents/directory.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import Lock from "lucide-react/icons/lock";
import type { ReactNode } from "react";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import type { Choice } from "../../components/forms/choice.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import type { Column } from "../../components/lists/DataTable.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import {
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { AgentAvatar } from "../AgentAvatar.tsx";
import { may, surfaceOf, useAgentsScreen } from "../context.ts";
import { mayChooseRuntime, type RuntimeOptions } from "../runtime/choices.ts";
import { WorkerRuntime } from "../runtime/WorkerRuntime.tsx";
import { lastActiveText, WorkerStatus } from "../status.tsx";
import { useWrite } from "../writes.ts";

export interface DirectoryRow extends Agent {
  /**
   * Unique in the list even when a worker is not, so the table must use this and not the id.
   */
  readonly rowKey: string;
  readonly squad: DirectorySquad | undefined;
  /** The first of its squad on the page. */
  readonly startsGroup: boolean;
}

/**
 * The squads are matched to the items by position, so neither list may be sorted or filtered on
 * its own before this. Workers a, b and c with squads s1, s1 and s2 get startsGroup true, false
 * and true, and b gets the key "s1:b". Without squads the key is the plain id.
 */
export const directoryRows = ({ items, itemSquads = [] }: DirectoryPage): DirectoryRow[] =>
  items.map((worker, index) => {
    const squad = itemSquads[index] ?? undefined;
    // Compares with the row before, so it relies on the rows of a squad being next to each other.
    // Rows without a squad compare as undefined and form one group.
    const startsGroup = index === 0 || squad?.id !== itemSquads[index - 1]?.id;
    // The squad comes after the spread, so the one this row is listed under is the one the cells
    // see.
    return { ...worker, rowKey: squad ? `${squad.id}:${worker.id}` : worker.id, squad, startsGroup };
  });

export function useSquadColumn(openSquad: (squadId: string) => void): Column<DirectoryRow> {
  const t = useTranslate();
  return {
    id: "squad",
    header: t("nav.squads"),
    width: 150,
    // The name appears only on the first row of a group, and the rows below stay blank so that the
    // group reads as one block.
    cell({ squad, startsGroup }) {
      if (!startsGroup) return null;
      if (!squad) return <span className="text-muted">{t("agents.directory.noSquad")}</span>;
      return (
        <TextButton className="max-w-full truncate" onClick={() => openSquad(squad.id)}>
          {squad.name}
        </TextButton>
      );
    },
  };
}

/** The column of squads needs the room of the runs in a narrow window. */
export const besideSquads = (column: Column<DirectoryRow>): Column<DirectoryRow> =>
  column.id === "runs" ? { ...column, secondary: true } : column;

export function useDirectoryColumns(
  groups: readonly Choice[],
  options: RuntimeOptions | undefined,
  menuItems: (worker: Agent) => ReactNode,
): Column<DirectoryRow>[] {
  const t = useTranslate();
  const format = useFormat();
  const nameOf = useMemberNames();
  const { api, kind } = useAgentsScreen();
  const isEmployee = kind === "DIGITAL_EMPLOYEE";
  // Sends the worker's version with the change. The menu uses "" for no category, which becomes
  // undefined in the call.
  const assign = useWrite(
    ({ worker, categoryId }: { worker: Agent; categoryId: string }) =>
      api.updateCategoryAssignment(worker.id, worker.version, categoryId || undefined, kind),
    { concurrent: true, successMessage: t("agents.notice.updated") },
  );
  const categoryMenu = (worker: Agent) => (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger>{t("agents.category.assign")}</DropdownMenuSubTrigger>
      <DropdownMenuSubContent>
        <DropdownMenuRadioGroup
          value={worker.categoryId ?? ""}
          onValueChange={(categoryId) => assign.mutate({ worker, categoryId })}
        >
          {[{ value: "", label: t("common.none") }, ...groups].map(({ value, label }) => (
            <DropdownMenuRadioItem key={value} value={value}>
              {label}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  );
  // Added only when there are groups to show. A worker whose group is not among the choices gets
  // an empty cell.
  const groupColumn: Column<Agent> = {
    id: "group",
    header: t(`${surfaceOf(kind)}.group`),
    width: 120,
    secondary: true,
    className: "text-muted",
    cell: (worker) =>
      groups.find(({ value }) => value === (isEmployee ? worker.organizationId : worker.categoryId))?.label,
  };
  return [
    {
      id: "name",
      header: t("common.name"),
      minWidth: 260,
      // The leader badge compares against the squad of the row, so a worker who leads one of two
      // squads wears it only in that squad's row. The second line falls back to the
      // responsibilities when the description is empty, and drops the separator when only one part
      // is left.
      cell: (worker) => (
        <div className="flex min-h-11 items-center gap-3">
          <AgentAvatar agent={worker} />
          <div className="min-w-0">
            <div className="flex items-center gap-2">
              <span className="truncate font-medium">{worker.name}</span>
              {worker.visibility === "PRIVATE" && (
                <span
                  role="img"
                  aria-label={t("agents.restricted")}
                  title={t("agents.restricted")}
                  className="shrink-0 text-muted"
                >
                  <Lock className="size-3.5" />
                </span>
              )}
              {worker.squad?.leaderId === worker.id && <Badge tone="accent">{t("squads.leader")}</Badge>}
              <WorkerStatus worker={worker} />
            </div>
            <p className="truncate text-sm text-muted">
              {[worker.roleTitle, worker.description || worker.responsibilities].filter(Boolean).join(" · ")}
            </p>
          </div>
        </div>
      ),
    },
    ...(groups.length > 0 ? [groupColumn] : []),
    {
      id: "owner",
      header: t("permissions.owner"),
      width: 100,
      secondary: true,
      className: "text-muted",
      cell: ({ ownerId }) => nameOf(ownerId, t("permissions.formerMember")),
    },
    {
      id: "model",
      header: t("agents.model.label"),
      width: 150,
      className: "text-muted",
      cell: ({ model }) => plainModelName(model ?? t("agents.model.default")),
    },
    {
      id: "runtime",
      header: t("agents.runtime"),
      width: 210,
      className: "text-muted",
      // Tells three cases apart. A user who may not choose runtimes gets the display without a
      // device, whatever the worker has set. A runtime id that is not among the known devices is
      // labelled as foreign. Otherwise the device is shown, or none if the worker has no runtime
      // id.
      cell({ runtimeId }) {
        if (!mayChooseRuntime(options)) return <WorkerRuntime compact device={undefined} />;
        const device = options?.runtimeDevices.find(({ id }) => id === runtimeId);
        return runtimeId && !device ? t("agents.runtime.foreign") : <WorkerRuntime compact device={device} />;
      },
    },
    {
      id: "runs",
      header: t("agents.runs.count"),
      width: 80,
      align: "end",
      cell: ({ runCount }) => format.number(runCount),
    },
    {
      id: "activity",
      header: t("agents.lastActive"),
      width: 120,
      className: "text-muted",
      cell: ({ lastActivityAt }) => lastActiveText(lastActivityAt, t, format),
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 52,
      // Without the right to manage permissions the cell is false, which React draws as nothing.
      // The category menu further needs the right to update and at least one category, and
      // employees do not get it because their groups are organizations.
      cell: (worker) =>
        may(worker, "MANAGE_PERMISSIONS") && (
          <ActionMenu>
            {!isEmployee && groups.length > 0 && may(worker, "UPDATE") && categoryMenu(worker)}
            {menuItems(worker)}
          </ActionMenu>
        ),
    },
  ];
}
