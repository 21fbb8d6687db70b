/*
 * Draws the filters of the worker directory that concern runtime, model and squads. The filters
 * hold no state: they show what the view says and report a change as the few fields that differ,
 * which the owner of the view merges. An empty string means that a filter is off, while NOT_SET is
 * a choice of its own for workers without a setting.
 */
import { NOT_SET, SQUAD_ROLE_FILTERS } from "@corvane/client-sdk/agents/directory.ts";
import type { AgentEditorOptions } from "@corvane/client-sdk/agents/pageData.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { availableWorkbenchModelOptions } from "@corvane/client-sdk/modelProviders/options.ts";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import type { Choice } from "../../components/forms/choice.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { deviceLabel, mayChooseRuntime } from "../runtime/choices.ts";
import type { DirectoryView } from "./savedView.ts";

interface AgentFiltersProps {
  readonly view: DirectoryView;
  readonly onViewChange: (change: Partial<DirectoryView>) => void;
}

/** A filter still shows a choice that has since been withdrawn. */
const keeping = (value: string, label: string, choices: readonly Choice[]): readonly Choice[] =>
  choices.some((choice) => choice.value === value) ? choices : [...choices, { value, label }];

/**
 * The runtime filter also appears when it is already set, even if the user may not choose
 * runtimes, because otherwise the list would be narrowed with no way to see or undo it. A value
 * that is not among the choices, as happens before the options have loaded, is added by keeping
 * under a substitute label.
 */
export function SetupFilters({
  view: { runtimeFilter, modelFilter },
  onViewChange,
  options,
}: AgentFiltersProps & { readonly options: AgentEditorOptions | undefined }) {
  const t = useTranslate();
  // Keyed by model, so a model that several providers offer becomes one choice, with the display
  // name of the last one. Without options the map is empty and the two fixed choices remain.
  const models = new Map(
    availableWorkbenchModelOptions(options?.modelProviders ?? []).map((each) => [
      each.model,
      each.displayName,
    ]),
  );
  return (
    <>
      {(mayChooseRuntime(options) || runtimeFilter !== "") && (
        <Combobox
          aria-label={t("agents.runtime")}
          value={runtimeFilter}
          choices={keeping(runtimeFilter, t("agents.runtime.foreign"), [
            { value: "", label: t("agents.directory.allRuntimes") },
            { value: NOT_SET, label: t("agents.runtime.requester") },
            ...(options?.runtimeDevices ?? []).map((device) => ({
              value: device.id,
              label: deviceLabel(device),
            })),
          ])}
          onValueChange={(value) => onViewChange({ runtimeFilter: value })}
        />
      )}
      <Combobox
        aria-label={t("agents.model.label")}
        value={modelFilter}
        choices={keeping(modelFilter, plainModelName(modelFilter), [
          { value: "", label: t("agents.directory.allModels") },
          { value: NOT_SET, label: t("agents.model.default") },
          ...[...models].map(([value, label]) => ({ value, label })),
        ])}
        onValueChange={(value) => onViewChange({ modelFilter: value })}
      />
    </>
  );
}

/**
 * Switching the grouping on or off puts the role back to "ALL". The role can be picked only while
 * grouping is on, so a role left behind would go on filtering with its control hidden.
 */
export function SquadFilters({ view, onViewChange }: AgentFiltersProps) {
  const t = useTranslate();
  return (
    <>
      <Checkbox
        className="mx-1"
        checked={view.groupBySquad}
        onCheckedChange={(groupBySquad) => onViewChange({ groupBySquad, squadRole: "ALL" })}
      >
        {t("agents.directory.groupBySquad")}
      </Checkbox>
      {view.groupBySquad && (
        <Select
          aria-label={t("agents.directory.squadRole")}
          value={view.squadRole}
          choices={SQUAD_ROLE_FILTERS.map((value) => ({ value, label: t(`agents.directory.role.${value}`) }))}
          onValueChange={(squadRole) => onViewChange({ squadRole })}
        />
      )}
    </>
  );
}
