/*
 * Edits one entry of a worker's parameters as a multiple choice of orchestrations. The current
 * choice is read out of the parameter pairs, and each change hands a new list of pairs to
 * onChange, so the component keeps no copy of its own.
 */
import {
  assignedOrchestrations,
  ORCHESTRATIONS_PARAMETER,
  orchestrationsParameter,
} from "@corvane/client-sdk/agents/orchestrations.ts";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AGENTS, useAgentsScreen } from "../context.ts";
import type { Pair } from "./draft.ts";

/** The orchestrations that a digital employee runs itself. */
export function OrchestrationsField({
  parameters,
  onChange,
}: {
  readonly parameters: readonly Pair[];
  readonly onChange: (parameters: readonly Pair[]) => void;
}) {
  const t = useTranslate();
  const { loadOrchestrations } = useAgentsScreen();
  const { data: published = [], isPending } = useQuery({
    key: [AGENTS, "orchestrations"],
    load: loadOrchestrations,
  });
  const assigned = assignedOrchestrations(Object.fromEntries(parameters));
  // One that was withdrawn since can still be taken out.
  const withdrawn = assigned
    .filter(({ id }) => !published.some(({ value }) => value === id))
    .map(({ id, name }) => ({ value: id, label: name, description: undefined }));
  // Until the published list has loaded it is empty, so each assigned orchestration passes as
  // withdrawn and keeps its saved name. They must be among the choices, because change keeps only
  // the ids it finds there.
  const choices = [...published, ...withdrawn];

  function change(ids: readonly string[]): void {
    const chosen = choices
      .filter(({ value }) => ids.includes(value))
      .map(({ value, label }) => ({ id: value, name: label }));
    // The other parameters keep their order; the orchestrations entry moves to the end, or
    // disappears when nothing is chosen.
    const others = parameters.filter(([key]) => key !== ORCHESTRATIONS_PARAMETER);
    const own: Pair = [ORCHESTRATIONS_PARAMETER, orchestrationsParameter(chosen)];
    onChange(chosen.length > 0 ? [...others, own] : others);
  }
  return (
    <Field
      label={t("digitalEmployees.orchestrations.title")}
      description={t("digitalEmployees.orchestrations.hint")}
    >
      <Combobox
        multiple
        loading={isPending}
        placeholder={t("common.none")}
        choices={choices}
        value={assigned.map(({ id }) => id)}
        onValueChange={change}
      />
    </Field>
  );
}
