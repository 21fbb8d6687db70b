/*
 * Shows the search, sort, view and filter controls of a work list and reports each edit through
 * onChange, keeping no state itself. Every filter but the search text is described as a facet,
 * which offers its values as a list and takes a list back, whatever shape the state has. The
 * common menu mixes the choices of all facets, so its values carry the facet's name in front,
 * while a chip's own menu works with bare values. The toggle function leads a change in the common
 * menu back to the one facet it belongs to.
 */
import { WORK_MONITOR_SCOPES, WORK_MONITOR_SORTS } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import {
  NO_WORK_FILTER,
  WORK_VIEWS,
  type WorkFilter,
  type WorkListState,
} from "@corvane/client-sdk/workItems/monitorRoute.ts";
import type { WorkItemAssignee, WorkItemLabel } from "@corvane/client-sdk/workItems/records.ts";
import Columns3 from "lucide-react/icons/columns-3";
import List from "lucide-react/icons/list";
import ListFilter from "lucide-react/icons/list-filter";
import Rows3 from "lucide-react/icons/rows-3";
import Table2 from "lucide-react/icons/table-2";
import { ActorAvatar } from "../../actors/ActorAvatar.tsx";
import { Button } from "../../components/buttons/Button.tsx";
import { RemovableChip } from "../../components/feedback/RemovableChip.tsx";
import type { Choice } from "../../components/forms/choice.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { Toolbar } from "../../components/layout/Page.tsx";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useAssigneeNames } from "../fields/chips.tsx";
import { workLabelChoices, workPriorityChoices, workStatusChoices } from "../fields/pickers.tsx";
import { SortMenu } from "./SortMenu.tsx";

/**
 * Looked up by the view's value, so a view added to WORK_VIEWS needs an icon here.
 */
const VIEW_ICONS = { list: List, board: Columns3, table: Table2, swimlane: Rows3 };

export interface WorkFilterChoices {
  readonly assignees: readonly Choice[];
  /** Absent inside a project. */
  readonly projects: readonly Choice[] | undefined;
  /**
   * Passed to the common menu and to each chip's menu alike, whichever facet is still waiting for
   * its choices.
   */
  readonly loading: boolean;
  /** Both are read only when a menu is about to offer them. */
  readonly onOffer: () => void;
}

interface WorkToolbarProps {
  readonly filters: WorkFilterChoices;
  readonly state: WorkListState;
  readonly labels: readonly WorkItemLabel[];
  /**
   * Offered after the current assignees, so that a filter set to one of them still shows a name.
   * The two lists are joined as they are, so an id should be in only one of them.
   */
  readonly formerAssignees: readonly WorkItemAssignee[];
  /**
   * Gets only the keys that change, such as { sort } or { view }, and the receiver has to merge
   * them into the state.
   */
  readonly onChange: (change: Partial<WorkListState>) => void;
}

/** One searchable menu holds all filters; each one in use is a chip that can be edited or removed. */
export function WorkToolbar({ filters, state, labels, formerAssignees, onChange }: WorkToolbarProps) {
  // Without projects the facet adds nothing to the common menu, but a projectId already in the
  // state still counts as active and gets its chip.
  const { assignees, projects = [], loading, onOffer } = filters;
  const t = useTranslate();
  const format = useFormat();
  const nameOf = useAssigneeNames();
  const former = formerAssignees.map((assignee) => ({
    value: assignee.id,
    label: nameOf(assignee),
    icon: <ActorAvatar actor={{ id: assignee.id, type: assignee.type, name: nameOf(assignee) }} />,
  }));
  // Hides from the menus whether a filter holds one value or many. The neutral value in
  // NO_WORK_FILTER decides: if it is an array, the filter takes many.
  const facet = (name: Exclude<keyof WorkFilter, "q">, title: string, choices: readonly Choice[]) => {
    const none = NO_WORK_FILTER[name];
    // A missing value becomes [], a single "running" becomes ["running"], and an array is
    // flattened into itself. A single value equal to the neutral one is dropped, so a filter at
    // rest has no values and no chip.
    return {
      name,
      title,
      choices,
      values: [state[name] ?? []].flat().filter((value) => value !== none) as string[],
      // With a single-valued filter the last value wins: ["running", "waiting"] stores "waiting".
      // This relies on the menu putting the newest pick at the end. An empty list restores the
      // neutral value.
      set: (values: readonly string[]) =>
        onChange({ [name]: Array.isArray(none) ? values : (values.at(-1) ?? none) }),
    };
  };
  // The order here is the order of the groups in the menu and of the chips below it. Scopes are
  // offered from the second entry on, so reordering WORK_MONITOR_SCOPES changes which one cannot
  // be picked.
  const facets = [
    facet("statuses", t("workItems.field.status"), workStatusChoices(t)),
    facet("priorities", t("workItems.field.priority"), workPriorityChoices(t)),
    facet("execution", t("workItems.filters.execution"), [
      { value: "running", label: t("workItems.attention.running") },
      { value: "waiting", label: t("workItems.filters.waiting") },
    ]),
    facet(
      "scope",
      t("workItems.filters.scope"),
      WORK_MONITOR_SCOPES.slice(1).map((value) => ({ value, label: t(`workItems.scope.${value}`) })),
    ),
    facet("labelIds", t("workItems.field.labels"), workLabelChoices(labels)),
    facet("projectId", t("workItems.field.project"), projects),
    facet("assigneeIds", t("workItems.field.assignee"), [...assignees, ...former]),
  ];
  const active = facets.filter(({ values }) => values.length > 0);
  // The name in front keeps equal values of different facets apart, as in "statuses:x" and
  // "labelIds:x".
  const selected = active.flatMap(({ name, values }) => values.map((value) => `${name}:${value}`));
  // The menu hands over its whole new selection, but only one facet is updated per call. From
  // ["execution:running"] to ["execution:running", "labelIds:7"] the added key is "labelIds:7", so
  // the labels are set to ["7"] and the execution filter is not touched.
  function toggle(next: readonly string[]): void {
    // An added key is looked for first, then a removed one. If the selection is unchanged, neither
    // is found and nothing is reported.
    const toggled =
      next.find((key) => !selected.includes(key)) ?? selected.find((key) => !next.includes(key));
    // The colon is part of the comparison, so a facet whose name begins with another's name would
    // not be mistaken for it.
    const target = facets.find(({ name }) => toggled?.startsWith(`${name}:`));
    // Cuts off the name and one colon by length, so a value that contains a colon itself stays
    // whole.
    target?.set(
      next.filter((key) => key.startsWith(`${target.name}:`)).map((key) => key.slice(target.name.length + 1)),
    );
  }

  // A chip lists the labels of its values. If that text is empty, as it can be before the choices
  // have loaded, the chip shows the number of values instead.
  return (
    <>
      <Toolbar
        end={
          <>
            <SortMenu
              value={state.sort}
              choices={WORK_MONITOR_SORTS.map((value) => ({ value, label: t(`workItems.sort.${value}`) }))}
              onValueChange={(sort) => onChange({ sort })}
            />
            <SegmentedControl
              iconOnly
              aria-label={t("workItems.view.label")}
              value={state.view}
              choices={WORK_VIEWS.map((value) => ({
                value,
                label: t(`workItems.view.${value}`),
                icon: decorativeIcon(VIEW_ICONS[value]),
              }))}
              onValueChange={(view) => onChange({ view })}
            />
          </>
        }
      >
        <SearchField
          className="w-40 max-w-64 grow"
          placeholder={t("workItems.filters.search")}
          value={state.q}
          onValueChange={(q) => onChange({ q })}
        />
        <Combobox
          multiple
          aria-label={t("workItems.filters.add")}
          choices={facets.flatMap(({ name, title, choices }) =>
            choices.map((choice) => ({ ...choice, value: `${name}:${choice.value}`, group: title })),
          )}
          loading={loading}
          value={selected}
          onOpen={onOffer}
          onValueChange={toggle}
          trigger={
            <Button tone="ghost" icon={ListFilter} className="font-normal">
              {t("workItems.filters.add")}
            </Button>
          }
        />
      </Toolbar>
      {active.length > 0 && (
        <div className="flex shrink-0 flex-wrap gap-1.5 px-6 pb-3">
          {active.map(({ name, title, choices, values, set }) => (
            <RemovableChip
              key={name}
              removeLabel={t("workItems.filters.remove", { name: title })}
              onRemove={() => set([])}
            >
              <Combobox
                multiple
                aria-label={title}
                choices={choices}
                loading={loading}
                value={values}
                onOpen={onOffer}
                onValueChange={set}
                trigger={
                  <button type="button" className="flex min-w-0 gap-1.5 rounded-sm">
                    <span className="shrink-0 text-muted">{title}</span>
                    <span className="truncate">
                      {format.list(
                        choices.filter(({ value }) => values.includes(value)).map(({ label }) => label),
                      ) || t("common.selectedCount", { count: values.length })}
                    </span>
                  </button>
                }
              />
            </RemovableChip>
          ))}
          <Button
            tone="ghost"
            size="compact"
            className="font-normal text-muted"
            onClick={() => onChange(NO_WORK_FILTER)}
          >
            {t("workItems.filters.clear")}
          </Button>
        </div>
      )}
    </>
  );
}
