/*
 * Shares the selection of list rows and draws the toolbar that changes all selected items at once.
 * Rows read the selection from `WorkSelectionContext` and flip their own id through `toggleKey`,
 * which hands a new set to the owner. The toolbar knows the count but not the ids: a pick becomes
 * a function of one item id, passed to `onApply`, and the owner runs it for the selected items.
 * The changes themselves go through `WorkBulkPort`.
 */
import type { WorkItemLabel, WorkItemUpdateInput } from "@corvane/client-sdk/workItems/records.ts";
import CalendarDays from "lucide-react/icons/calendar-days";
import CircleDashed from "lucide-react/icons/circle-dashed";
import FolderKanban from "lucide-react/icons/folder-kanban";
import SignalMedium from "lucide-react/icons/signal-medium";
import Tag from "lucide-react/icons/tag";
import UserRound from "lucide-react/icons/user-round";
import X from "lucide-react/icons/x";
import { createContext, use } from "react";
import { ActorPicker } from "../../actors/ActorPicker.tsx";
import type { ActorSource } from "../../actors/selection.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Spinner } from "../../components/feedback/Spinner.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import type { Choice } from "../../components/forms/choice.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { cn } from "../../components/cn.ts";
import type { Icon } from "../../components/icon.tsx";
import { Toolbar } from "../../components/layout/Page.tsx";
import type { ErrorTexts } from "../../data/errorMessage.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { workLabelChoices, workPriorityChoices, workStatusChoices } from "../fields/pickers.tsx";
import { WorkDatePicker } from "../fields/WorkDatePicker.tsx";
import type { ListedWorkItem } from "./context.ts";
import type { WorkFilterChoices } from "./WorkToolbar.tsx";

export interface WorkBulkPort {
  readonly update: (workItemId: string, patch: WorkItemUpdateInput) => Promise<unknown>;
  /**
   * Adds one label by id, apart from the patches that `update` takes, so the toolbar need not know
   * which labels an item already has.
   */
  readonly addLabel: (workItemId: string, labelId: string) => Promise<unknown>;
  readonly actors: ActorSource;
  readonly errors: ErrorTexts;
}

export interface WorkSelection {
  readonly keys: ReadonlySet<string>;
  readonly onChange: (keys: Set<string>) => void;
}

/** Absent where nothing can be changed. */
export const WorkSelectionContext = createContext<WorkSelection | undefined>(undefined);

export function toggleKey({ keys, onChange }: WorkSelection, id: string): void {
  const next = new Set(keys);
  // `Set.delete` returns true when the id was there, so one call both removes it and tells whether
  // to add it. The work is done on a copy, because `keys` belongs to the owner and React notices a
  // change by the new reference.
  if (!next.delete(id)) next.add(id);
  onChange(next);
}

/** Shown on hover, and in all rows as soon as one is selected. */
export function SelectionBox({ item: { id, title, allowedActions } }: { readonly item: ListedWorkItem }) {
  const t = useTranslate();
  const selection = use(WorkSelectionContext);
  if (!selection) return undefined;
  // The span keeps its width even for an item that may not be updated, so titles stay aligned. The
  // box is out of the tab order; `aria-keyshortcuts` only announces the x key, and the list's
  // owner has to register the handler.
  return (
    <span
      className={cn(
        "relative z-1 flex w-4 shrink-0 group-hover/row:opacity-100",
        selection.keys.size === 0 && "opacity-0",
      )}
    >
      {allowedActions.includes("UPDATE") && (
        <Checkbox
          tabIndex={-1}
          aria-label={`${t("common.selectRow")} ${title}`}
          aria-keyshortcuts="x"
          checked={selection.keys.has(id)}
          onCheckedChange={() => toggleKey(selection, id)}
        />
      )}
    </span>
  );
}

interface BulkActionsProps {
  readonly count: number;
  /** Where "Select all" takes only the rows that have loaded, and there are more. */
  readonly rest?:
    | { readonly total: number; readonly busy: boolean; readonly onSelect: () => void }
    | undefined;
  /**
   * While true, the field triggers and "Select all" are disabled, but clearing the selection still
   * works.
   */
  readonly busy: boolean;
  readonly labels: readonly WorkItemLabel[];
  readonly filters: WorkFilterChoices;
  readonly port: WorkBulkPort;
  /**
   * Takes a function for one item and must run it for each selected id.
   */
  readonly onApply: (change: (workItemId: string) => Promise<unknown>) => void;
  readonly onClear: () => void;
}

/** Takes the place of the list's filters while items are selected. */
export function BulkActions(props: BulkActionsProps) {
  const { count, rest, busy, labels, filters, port, onApply, onClear } = props;
  const t = useTranslate();
  // Each item gets the same patch, which holds only the picked field.
  const update = (patch: WorkItemUpdateInput) => onApply((id) => port.update(id, patch));
  const button = (icon: Icon, label: string) => (
    <Button icon={icon} disabled={busy}>
      {label}
    </Button>
  );
  // No value is set, since the selected items can differ and there is no single current one. Each
  // pick therefore acts as a command.
  const menu = (
    icon: Icon,
    label: string,
    choices: readonly Choice[],
    onValueChange: (value: string) => void,
    reading: { readonly loading?: boolean; readonly onOpen?: () => void } = {},
  ) => (
    <Combobox
      {...reading}
      aria-label={label}
      choices={choices}
      value={undefined}
      onValueChange={onValueChange}
      trigger={button(icon, label)}
    />
  );
  // An empty result from the assignee or date picker means removal and is sent as an explicit
  // flag: no actors become `clearAssignee`, no day becomes `clearDueDate`. A patch without the
  // field would not say that. Labels can only be added here, and the project menu appears only
  // when `filters.projects` is given.
  return (
    <Toolbar end={<IconButton icon={X} label={t("common.clear")} onClick={onClear} />}>
      <span role="status" className="mr-2 flex items-center gap-2 font-medium whitespace-nowrap">
        {rest
          ? t("workItems.list.selectedOf", { count, total: rest.total })
          : t("common.selectedCount", { count })}
        {busy && <Spinner />}
      </span>
      {rest && (
        <Button tone="ghost" busy={rest.busy} disabled={busy} onClick={rest.onSelect}>
          {t("workItems.list.selectAll", { total: rest.total })}
        </Button>
      )}
      {menu(CircleDashed, t("workItems.field.status"), workStatusChoices(t), (status) => update({ status }))}
      {menu(SignalMedium, t("workItems.field.priority"), workPriorityChoices(t), (priority) =>
        update({ priority }),
      )}
      <ActorPicker
        {...port.actors}
        label={t("workItems.field.assignee")}
        clearLabel={t("workItems.field.unassigned")}
        categories={["MEMBER"]}
        selected={[]}
        onChange={(chosen) =>
          update(
            chosen.length > 0
              ? { assignees: chosen.map(({ id }) => ({ type: "MEMBER", id })) }
              : { clearAssignee: true },
          )
        }
        trigger={button(UserRound, t("workItems.field.assignee"))}
      />
      <WorkDatePicker
        label={t("workItems.field.dueDate")}
        value={undefined}
        trigger={button(CalendarDays, t("workItems.field.dueDate"))}
        onChange={(day) => update(day ? { dueDate: day } : { clearDueDate: true })}
      />
      {menu(Tag, t("workItems.field.labels"), workLabelChoices(labels), (labelId) =>
        onApply((id) => port.addLabel(id, labelId)),
      )}
      {filters.projects &&
        menu(
          FolderKanban,
          t("workItems.field.project"),
          filters.projects,
          (projectId) => update({ projectId }),
          {
            loading: filters.loading,
            onOpen: filters.onOffer,
          },
        )}
    </Toolbar>
  );
}
